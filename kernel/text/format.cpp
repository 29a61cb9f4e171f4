// Atoms from a format and arguments, and back.
#include "kernel/text/format.h"

#include "kernel/object/valueatoms.h"
#include "kernel/text/textbuffer.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <sstream>
#include <string>

namespace {

using ::to_atom;

// With the global overloads that the using-declaration keeps visible, these to_atom functions let
// the templates below pick a conversion from the C++ type alone. Without that declaration, the
// overloads here would hide the global ones from calls with plain numbers. This one turns a byte
// into an integer atom from 0 to 255.
atom to_atom(unsigned char value) {
    return long_value(value);
}
// A text becomes a symbol atom. Null becomes the symbol "<NULL>", so gensym is not given a null
// pointer.
atom to_atom(const char* text) {
    return to_atom(gensym(text ? text : "<NULL>"));
}
// The identity case lets arrays of atoms go through the same templates as arrays of plain values.
atom to_atom(const atom& value) {
    return value;
}

// The from_atom overloads mirror to_atom: the type of the destination selects the conversion. Here
// the atom is read as an integer and then narrowed to a char, so larger values lose their upper
// bits.
void from_atom(const atom* from, char* to) {
    *to = char(atom_getlong(from));
}
// Narrowing keeps the value modulo 256: an atom holding 300 is stored as 44.
void from_atom(const atom* from, unsigned char* to) {
    *to = (unsigned char)(atom_getlong(from));
}
void from_atom(const atom* from, int64_t* to) {
    *to = atom_getlong(from);
}
void from_atom(const atom* from, float* to) {
    *to = float(atom_getfloat(from));
}
void from_atom(const atom* from, double* to) {
    *to = atom_getfloat(from);
}
void from_atom(const atom* from, symbol** to) {
    *to = atom_getsym(from);
}
// The result points at the symbol's own name, so the caller must neither free nor change it. An
// atom that yields no symbol gives an empty text instead of a null pointer.
void from_atom(const atom* from, const char** to) {
    symbol* name = atom_getsym(from);
    *to = name ? name->name : "";
}
void from_atom(const atom* from, void** to) {
    *to = atom_getobj(from);
}
void from_atom(const atom* from, atom* to) {
    *to = *from;
}

// Converts as many values as both sides allow, then reports through the result whether all of them
// fitted. With ac 3 and count 5, the first three atoms are written and KERR_GENERIC comes back, so
// an error does not mean that av is unchanged.
template <class T> long set_array(long ac, atom* av, long count, const T* values) {
    if (av && values && ac > 0 && count > 0)
        for (long i = 0; i < std::min(ac, count); ++i)
            av[i] = to_atom(values[i]);
    return count > ac ? KERR_GENERIC : KERR_NONE;
}

// The counterpart of set_array, where the error means that atoms were left over. With ac 5 and
// count 3, three values are read and KERR_GENERIC comes back. With ac 2 and count 4, the first two
// are written, the other two keep their old contents, and the result is KERR_NONE.
template <class T> long get_array(long ac, const atom* av, long count, T* values) {
    if (av && values && ac > 0 && count > 0)
        for (long i = 0; i < std::min(ac, count); ++i)
            from_atom(&av[i], &values[i]);
    return count < ac ? KERR_GENERIC : KERR_NONE;
}

// Hands atoms to the caller, in the array given or in a new one.
long deliver(const AtomBuffer& from, long* ac, atom** av) {
    // Both a nonzero count and an array are needed to select the caller's own memory. If either is
    // missing, a new array is made, so callers who want one must clear *ac or *av first.
    if (*ac && *av) {
        *ac = std::clamp(*ac, 0L, from.count);
        memcpy(*av, from.items, *ac * sizeof(atom));
        return KERR_NONE;
    }
    *ac = 0;
    // From here on *ac is already 0, so a failure leaves the caller with a count of zero and *av
    // as it was.
    if (from.failed)
        return KERR_OUT_OF_MEMORY;
    // Having no atoms is a success without an allocation: *av is not written, and the caller must
    // go by *ac.
    if (!from.count)
        return KERR_NONE;
    // The new array passes to the caller, who releases it with sysmem_freeptr, as built_atoms
    // does.
    auto* made = static_cast<atom*>(sysmem_newptr(from.count * sizeof(atom)));
    if (!made)
        return KERR_OUT_OF_MEMORY;
    memcpy(made, from.items, from.count * sizeof(atom));
    *av = made;
    *ac = from.count;
    return KERR_NONE;
}

// How many atoms the caller wants: as many as fit into the array given, else `most`.
long capacity(const long* ac, atom* const* av, long most) {
    // Uses the same test as deliver, so the limit while collecting and the choice of memory at the
    // end agree. Evaluate it before deliver, which overwrites *ac.
    return *ac && *av ? *ac : most;
}

// The atoms of a source for the duration of a call.
struct built_atoms {
    // Zero and null make a builder allocate its own array instead of writing into one that was
    // given.
    long ac = 0;
    atom* av = nullptr;

    // Takes a function that starts with a count and an array pointer, and passes it the remaining
    // arguments in order. The builder's result is dropped, so users of this type see only ac and
    // av; for a builder that ends in deliver, failure to allocate shows as ac 0.
    template <class Builder, class... Source> built_atoms(Builder* build, Source... source) {
        build(&ac, &av, source...);
    }
    // Reads the arguments out of values before it returns, so the caller may call va_end as soon
    // as the object exists.
    built_atoms(const char* format, va_list values) { atom_setformat_va(&ac, &av, format, values); }
    // A copy would hold the same av, and both destructors would free it.
    built_atoms(const built_atoms&) = delete;
    // The atoms go when the scope ends, so whatever receives av must copy the atoms it wants to
    // keep.
    ~built_atoms() { sysmem_freeptr(av); }
};

} // namespace

// Splits a text into atoms by calling readatom until it returns false or the limit is reached. A
// null text counts as having no atoms, which sets *ac to 0 and still returns KERR_NONE.
long atom_setparse(long* ac, atom** av, const char* text) {
    // This limit of 1,048,576 atoms applies when the caller gives no array; otherwise the size of
    // that array is the limit.
    constexpr long most = 0x100000;
    if (!ac || !av)
        return KERR_NONE;
    AtomBuffer atoms;
    if (text) {
        // One buffer serves for each token in turn, so its contents last only until the next call
        // to readatom.
        char token[READATOM_TOKEN_SIZE];
        auto* characters = const_cast<char*>(text);
        const long length = long(strlen(text));
        // Read before the loop so that parsing stops once the given array is full, leaving the
        // rest of the text unread.
        const long wanted = capacity(ac, av, most);
        long position = 0;
        for (atom next;
             atoms.count < wanted && readatom(token, &characters, &position, length, &next);)
            atoms.add(next);
    }
    return deliver(atoms, ac, av);
}

// A number with a point or a comma, and with an exponent.
static bool read_typednumber(std::string word, atom* out) {
    // The first comma is taken as a decimal point, so "2,5" reads as 2.5. A second comma stays in
    // the word and makes it fail below.
    const size_t comma = word.find(',');
    if (comma != word.npos)
        word[comma] = '.';
    // Holds 1 if the word starts with a sign and 0 if not, and so serves as the place where the
    // search for digits starts. The word must not be empty, which reading with >> ensures.
    const size_t sign = word[0] == '+' || word[0] == '-';
    // The end of the part made of digits and points, or npos if the whole word is of that kind.
    // For "-1.5e3" sign is 1, end is 4 and digits is "-1.5".
    const size_t end = word.find_first_not_of("0123456789.", sign);
    const bool exponent = end != word.npos && (word[end] == 'e' || word[end] == 'E');
    const std::string digits = word.substr(0, end);
    // Rejects a word without a digit before the exponent, such as "-" or ".e3", one with two
    // points, such as "1.2.3", and one that goes on with anything but an exponent, such as "12x".
    if (digits.find_first_of("0123456789") == word.npos || digits.find('.') != digits.rfind('.') ||
        (end != word.npos && !exponent))
        return false;
    // Skips a leading plus, which std::from_chars does not accept; a minus stays, as it belongs to
    // the number.
    const char* const first = word.c_str() + (word[0] == '+');
    const char* const last = word.c_str() + word.size();
    // Only a word without a point and without an exponent becomes an integer atom: "3" is an
    // integer, while "3.0" and "3e0" are floats.
    if (!exponent && digits.find('.') == digits.npos) {
        atom_setlong(out, read_integer(first, last));
        return true;
    }
    if (exponent) {
        // The index of the first exponent digit, after an optional sign. In "1e-3" end is 1 and
        // power is 3. In "1e" power is 2, the size of the word, so the word is rejected; reading
        // word[end + 1] there is still allowed and gives the terminating null.
        const size_t power = end + 1 + (word[end + 1] == '+' || word[end + 1] == '-');
        if (power >= word.size() || word.find_first_not_of("0123456789", power) != word.npos)
            return false;
    }
    double value = 0;
    // A value outside the range of a double, such as "1e999", fails instead of being stored as
    // something else.
    if (std::from_chars(first, last, value).ec == std::errc::result_out_of_range)
        return false;
    atom_setfloat(out, value);
    return true;
}

// Reads words separated by white space, each of which has to be a number: "1 2,5 1e3" gives the
// integer 1 and the floats 2.5 and 1000. One bad word rejects the whole text, and since deliver
// comes last, *ac and *av are then untouched. A text without words is an error too, unlike in
// atom_setparse.
long atom_settypednumbers(long* ac, atom** av, const char* text) {
    if (!ac || !av || !text)
        return KERR_GENERIC;
    AtomBuffer atoms;
    std::istringstream words(text);
    for (std::string word; words >> word;) {
        atom number;
        if (!read_typednumber(word, &number))
            return KERR_GENERIC;
        atoms.add(number);
    }
    return atoms.count ? deliver(atoms, ac, av) : (long)KERR_GENERIC;
}

// Copies atoms out of a binbuf from its start. A null buffer gives no atoms and no error, and an
// allocation failure in deliver is reported as KERR_GENERIC.
long atom_setbinbuf(long* ac, atom** av, binbuf* buffer) {
    if (!ac || !av)
        return KERR_NONE;
    AtomBuffer atoms;
    if (buffer) {
        const long wanted = capacity(ac, av, binbuf_countatoms(buffer));
        // binbuf_getatom moves both positions forward, so they have to live across the loop. A
        // nonzero result from it ends the loop.
        long type_position = 0, value_position = 0;
        for (atom next; atoms.count < wanted &&
                        !binbuf_getatom(buffer, &type_position, &value_position, &next);)
            atoms.add(next);
    }
    return deliver(atoms, ac, av) ? KERR_GENERIC : KERR_NONE;
}

// The attribute's value is handed over by object_attr_getvalueof itself, without deliver. The
// arguments follow the order of the other builders, name before object, so that built_atoms can
// call it.
long atom_setattrval(long* ac, atom** av, symbol* attrname, void* x) {
    return object_attr_getvalueof(x, attrname, ac, av);
}

long atom_setobjval(long* ac, atom** av, void* x) {
    return object_getvalueof(x, ac, av);
}

// Only wraps the arguments in a va_list; the letters are explained at atom_setformat_va.
long atom_setformat(long* ac, atom** av, const char* format, ...) {
    va_list values;
    va_start(values, format);
    const long result = atom_setformat_va(ac, av, format, values);
    va_end(values);
    return result;
}

namespace {

// Collects the output of atom_setformat_va and keeps atoms.count from passing wanted. The single
// add relies on the loop there for this, while the two that add several atoms cut their input to
// the room left.
struct format_writer {
    AtomBuffer atoms;
    long wanted;

    void add(const atom& value) { atoms.add(value); }

    void add(const built_atoms& built) {
        // With wanted 10 and 8 atoms collected, a source of 5 atoms adds its first 2. The source
        // may be a temporary, since its atoms are added before it is destroyed.
        atoms.add(built.av, std::clamp(built.ac, 0L, wanted - atoms.count));
    }

    // The places of a missing array hold zeros, or "<NULL>" for texts.
    template <class T> void add(int count, const T* values) {
        // A negative count is treated as 0, and a large one is cut to the room left.
        const long fitting = std::clamp(long(count), 0L, wanted - atoms.count);
        for (long i = 0; i < fitting; ++i)
            if (values)
                atoms.add(to_atom(values[i]));
            else if constexpr (std::is_same_v<T, const char*>)
                atoms.add(to_atom(T(nullptr)));
            else
                atoms.add(to_atom(int64_t(0)));
    }
};

} // namespace

// Walks the format letter by letter, and each known letter takes its own arguments from values.
// Small letters and '@' describe one source, capitals take an int count and then a pointer. The
// format "lF" with 7, 2 and an array of 0.5 and 1.5 gives the atoms 7, 0.5 and 1.5. An unknown
// letter is skipped without taking an argument. Afterwards the caller may use values only for
// va_end.
long atom_setformat_va(long* ac, atom** av, const char* format, va_list values) {
    // Without an array from the caller, the result is limited to 2048 atoms, including those that
    // come from nested texts, binbufs and objects.
    constexpr long most = 2048;
    format_writer to;
    to.wanted = capacity(ac, av, most);
    // Stops as soon as the output is full or memory has run out; the arguments of the remaining
    // letters are then not read.
    for (; *format && to.atoms.count < to.wanted && !to.atoms.failed; ++format) {
        switch (*format) {
        case 'c':
        case 'l':
            // Variable arguments promote a char to int, and 'l' reads an int as well, so a 64-bit
            // value needs 'x'. The cast selects the integer overload of to_atom.
            to.add(to_atom(int64_t(va_arg(values, int))));
            break;
        case 'x':
            to.add(to_atom(va_arg(values, int64_t)));
            break;
        case 'f':
        case 'd':
            // A float is promoted to double when passed this way, which is why both letters read a
            // double.
            to.add(to_atom(va_arg(values, double)));
            break;
        case 's':
            to.add(to_atom(va_arg(values, symbol*)));
            break;
        case 'z':
            to.add(to_atom(va_arg(values, const char*)));
            break;
        case 'o':
            to.add(to_atom(va_arg(values, void*)));
            break;
        case 'a': {
            const atom* value = va_arg(values, const atom*);
            // A null pointer still fills its place, with the integer 0, so the atoms after it keep
            // their positions.
            to.add(value ? *value : to_atom(int64_t(0)));
            break;
        }
        case 'p':
            // The text is parsed into an array of its own first, so one letter may add many atoms
            // or none.
            to.add(built_atoms(atom_setparse, va_arg(values, const char*)));
            break;
        case 'b':
            to.add(built_atoms(atom_setbinbuf, va_arg(values, binbuf*)));
            break;
        case 'v':
            to.add(built_atoms(atom_setobjval, va_arg(values, void*)));
            break;
        case '@': {
            // Read in a statement of its own, because the order in which function arguments are
            // evaluated is not fixed and the name has to be taken before the object. The counts
            // below are read first for the same reason.
            symbol* name = va_arg(values, symbol*);
            to.add(built_atoms(atom_setattrval, name, va_arg(values, void*)));
            break;
        }
        case 'C': {
            const int count = va_arg(values, int);
            to.add(count, va_arg(values, const unsigned char*));
            break;
        }
        case 'X': {
            const int count = va_arg(values, int);
            to.add(count, va_arg(values, const int64_t*));
            break;
        }
        case 'L': {
            // The width of a long depends on the platform: 32 bits on 64-bit Windows, 64 on 64-bit
            // macOS. 'X' takes elements of a fixed 64 bits.
            post("atom_setformat: warning! 'L' is ambiguous!");
            const int count = va_arg(values, int);
            to.add(count, va_arg(values, const long*));
            break;
        }
        case 'F': {
            const int count = va_arg(values, int);
            to.add(count, va_arg(values, const float*));
            break;
        }
        case 'D': {
            const int count = va_arg(values, int);
            to.add(count, va_arg(values, const double*));
            break;
        }
        case 'S': {
            const int count = va_arg(values, int);
            to.add(count, va_arg(values, symbol* const*));
            break;
        }
        case 'O': {
            const int count = va_arg(values, int);
            to.add(count, va_arg(values, void* const*));
            break;
        }
        case 'Z': {
            const int count = va_arg(values, int);
            to.add(count, va_arg(values, const char* const*));
            break;
        }
        case 'A': {
            const int count = va_arg(values, int);
            to.add(count, va_arg(values, const atom*));
            break;
        }
        }
    }
    return deliver(to.atoms, ac, av);
}

// Reads atoms into the destinations through atom_getformat_va, whose rules for the letters apply.
long atom_getformat(long ac, const atom* av, const char* format, ...) {
    va_list destinations;
    va_start(destinations, format);
    const long result = atom_getformat_va(ac, av, format, destinations);
    va_end(destinations);
    return result;
}

namespace {

// A cursor over the atoms, with at never beyond end. The single take needs at least one atom left,
// which the loop in atom_getformat_va checks before each letter.
struct format_reader {
    const atom* at;
    const atom* end;

    template <class T> void take(T* destination) {
        // A null destination skips its atom, so a caller can pass over values it does not want.
        if (destination)
            from_atom(at, destination);
        ++at;
    }

    template <class T> void take(int count, T* destinations) {
        // Cut to the atoms left: with a count of 4 and 2 atoms, two elements are written and the
        // rest stay as they were. The cursor moves on by the same number even if there is no
        // destination.
        const long taken = std::clamp(long(count), 0L, long(end - at));
        if (destinations)
            for (long i = 0; i < taken; ++i)
                from_atom(&at[i], &destinations[i]);
        at += taken;
    }
};

} // namespace

// The reverse of atom_setformat_va, with pointers as arguments. It ends when either the letters or
// the atoms run out, and returns KERR_NONE in both cases, so callers should fill in defaults
// first: "ll" with one atom leaves the second destination alone. 'p', 'b', 'v' and '@' have no
// meaning here and are skipped without taking an argument.
long atom_getformat_va(long ac, const atom* av, const char* format, va_list destinations) {
    // A negative ac counts as 0, which keeps end from lying before at.
    format_reader from = {av, av + std::max(ac, 0L)};
    for (; *format && from.at < from.end; ++format) {
        switch (*format) {
        case 'c':
            from.take(va_arg(destinations, char*));
            break;
        case 'l':
        case 'x':
            // Here 'l' writes 64 bits, although atom_setformat_va reads only an int for it. The
            // destination has to be an int64_t.
            from.take(va_arg(destinations, int64_t*));
            break;
        case 'f':
            // Unlike when setting, 'f' and 'd' differ here, because pointers are not promoted: the
            // destination must have exactly the type of its letter.
            from.take(va_arg(destinations, float*));
            break;
        case 'd':
            from.take(va_arg(destinations, double*));
            break;
        case 's':
            from.take(va_arg(destinations, symbol**));
            break;
        case 'z':
            from.take(va_arg(destinations, const char**));
            break;
        case 'o':
            from.take(va_arg(destinations, void**));
            break;
        case 'a':
            from.take(va_arg(destinations, atom*));
            break;
        case 'C': {
            const int count = va_arg(destinations, int);
            from.take(count, va_arg(destinations, unsigned char*));
            break;
        }
        case 'X': {
            const int count = va_arg(destinations, int);
            from.take(count, va_arg(destinations, int64_t*));
            break;
        }
        case 'L': {
            post("atom_getformat: warning! 'L' is ambiguous!");
            const int count = va_arg(destinations, int);
            from.take(count, va_arg(destinations, long*));
            break;
        }
        case 'F': {
            const int count = va_arg(destinations, int);
            from.take(count, va_arg(destinations, float*));
            break;
        }
        case 'D': {
            const int count = va_arg(destinations, int);
            from.take(count, va_arg(destinations, double*));
            break;
        }
        case 'S': {
            const int count = va_arg(destinations, int);
            from.take(count, va_arg(destinations, symbol**));
            break;
        }
        case 'O': {
            const int count = va_arg(destinations, int);
            from.take(count, va_arg(destinations, void**));
            break;
        }
        case 'Z': {
            const int count = va_arg(destinations, int);
            from.take(count, va_arg(destinations, const char**));
            break;
        }
        case 'A': {
            const int count = va_arg(destinations, int);
            from.take(count, va_arg(destinations, atom*));
            break;
        }
        }
    }
    return KERR_NONE;
}

// This function and the setters after it fix the element type for set_array, which holds the rules
// for counts and results.
long atom_setchar_array(long ac, atom* av, long count, const unsigned char* values) {
    return set_array(ac, av, count, values);
}

long atom_setlong_array(long ac, atom* av, long count, const int64_t* values) {
    return set_array(ac, av, count, values);
}

long atom_setplatformlong_array(long ac, atom* av, long count, const long* values) {
    return set_array(ac, av, count, values);
}

long atom_setfloat_array(long ac, atom* av, long count, const float* values) {
    return set_array(ac, av, count, values);
}

long atom_setdouble_array(long ac, atom* av, long count, const double* values) {
    return set_array(ac, av, count, values);
}

long atom_setsym_array(long ac, atom* av, long count, symbol* const* values) {
    return set_array(ac, av, count, values);
}

long atom_setobj_array(long ac, atom* av, long count, void* const* values) {
    return set_array(ac, av, count, values);
}

long atom_setatom_array(long ac, atom* av, long count, const atom* values) {
    return set_array(ac, av, count, values);
}

// The getters from here on do the same for get_array, so they report an error if atoms are left
// over and not if values are.
long atom_getchar_array(long ac, const atom* av, long count, unsigned char* values) {
    return get_array(ac, av, count, values);
}

long atom_getlong_array(long ac, const atom* av, long count, int64_t* values) {
    return get_array(ac, av, count, values);
}

long atom_getplatformlong_array(long ac, const atom* av, long count, long* values) {
    return get_array(ac, av, count, values);
}

long atom_getfloat_array(long ac, const atom* av, long count, float* values) {
    return get_array(ac, av, count, values);
}

long atom_getdouble_array(long ac, const atom* av, long count, double* values) {
    return get_array(ac, av, count, values);
}

long atom_getsym_array(long ac, const atom* av, long count, symbol** values) {
    return get_array(ac, av, count, values);
}

long atom_getobj_array(long ac, const atom* av, long count, void** values) {
    return get_array(ac, av, count, values);
}

long atom_getatom_array(long ac, const atom* av, long count, atom* values) {
    return get_array(ac, av, count, values);
}

// Sends a message with a single argument. The atom lives on the stack, so the receiver must not
// keep the pointer to it.
template <class T> static long method_with_one(void* x, symbol* s, T value, atom* result) {
    atom argument = to_atom(value);
    return object_method_typed(x, s, 1, &argument, result);
}

// The same for a function that is called directly instead of being looked up by the symbol s.
template <class T> static long call_with_one(method fn, void* x, symbol* s, T value, atom* result) {
    atom argument = to_atom(value);
    return call_method_typed(fn, x, s, 1, &argument, result);
}

// False when memory ran out.
template <class T> static bool from_array(AtomBuffer& atoms, long count, const T* values) {
    // A count of zero or less adds nothing and succeeds, so the message is then sent without
    // arguments.
    for (long i = 0; i < count; ++i)
        atoms.add(to_atom(values[i]));
    return !atoms.failed;
}

// Converts the whole array before sending, so that if memory runs out the method is not called at
// all. The atoms belong to the local buffer and last only for the call.
template <class T>
static long method_with_array(void* x, symbol* s, long count, const T* values, atom* result) {
    AtomBuffer atoms;
    if (!from_array(atoms, count, values))
        return KERR_OUT_OF_MEMORY;
    return object_method_typed(x, s, atoms.count, atoms.items, result);
}

template <class T>
static long call_with_array(method fn, void* x, symbol* s, long count, const T* values,
                            atom* result) {
    AtomBuffer atoms;
    if (!from_array(atoms, count, values))
        return KERR_OUT_OF_MEMORY;
    return call_method_typed(fn, x, s, atoms.count, atoms.items, result);
}

// This and the next functions build the arguments from one kind of source, send them and free them
// on return. An empty source still sends the message, with no arguments.
long object_method_parse(void* x, symbol* s, const char* text, atom* result) {
    built_atoms built(atom_setparse, text);
    return object_method_typed(x, s, built.ac, built.av, result);
}

long object_method_binbuf(void* x, symbol* s, binbuf* buffer, atom* result) {
    built_atoms built(atom_setbinbuf, buffer);
    return object_method_typed(x, s, built.ac, built.av, result);
}

// Two objects take part: the value is read from source, and the message goes to x.
long object_method_attrval(void* x, symbol* s, symbol* attrname, void* source, atom* result) {
    built_atoms built(atom_setattrval, attrname, source);
    return object_method_typed(x, s, built.ac, built.av, result);
}

long object_method_objval(void* x, symbol* s, void* source, atom* result) {
    built_atoms built(atom_setobjval, source);
    return object_method_typed(x, s, built.ac, built.av, result);
}

// The result stands before the format because the variable arguments have to come last.
long object_method_format(void* x, symbol* s, atom* result, const char* format, ...) {
    va_list values;
    va_start(values, format);
    built_atoms built(format, values);
    // The atoms have been built by now, so the list can be closed before the message is sent.
    va_end(values);
    return object_method_typed(x, s, built.ac, built.av, result);
}

long object_method_char(void* x, symbol* s, unsigned char value, atom* result) {
    return method_with_one(x, s, value, result);
}

long object_method_long(void* x, symbol* s, int64_t value, atom* result) {
    return method_with_one(x, s, value, result);
}

long object_method_float(void* x, symbol* s, float value, atom* result) {
    return method_with_one(x, s, value, result);
}

long object_method_double(void* x, symbol* s, double value, atom* result) {
    return method_with_one(x, s, value, result);
}

long object_method_sym(void* x, symbol* s, symbol* value, atom* result) {
    return method_with_one(x, s, value, result);
}

long object_method_obj(void* x, symbol* s, void* value, atom* result) {
    return method_with_one(x, s, value, result);
}

long object_method_char_array(void* x, symbol* s, long count, const unsigned char* values,
                              atom* result) {
    return method_with_array(x, s, count, values, result);
}

long object_method_long_array(void* x, symbol* s, long count, const int64_t* values, atom* result) {
    return method_with_array(x, s, count, values, result);
}

long object_method_float_array(void* x, symbol* s, long count, const float* values, atom* result) {
    return method_with_array(x, s, count, values, result);
}

long object_method_double_array(void* x, symbol* s, long count, const double* values,
                                atom* result) {
    return method_with_array(x, s, count, values, result);
}

long object_method_sym_array(void* x, symbol* s, long count, symbol* const* values, atom* result) {
    return method_with_array(x, s, count, values, result);
}

long object_method_obj_array(void* x, symbol* s, long count, void* const* values, atom* result) {
    return method_with_array(x, s, count, values, result);
}

// The common end of the call_method functions. It calls fn directly, with s merely passed along,
// so fn must have exactly these five parameters; its returned pointer is taken as the error code.
long call_method_typed(method fn, void* x, symbol* s, long ac, atom* av, atom* result) {
    if (!fn)
        return KERR_INVALID_PTR;
    return reinterpret_cast<long>(fn(x, s, ac, av, result));
}

// The arguments are built before call_method_typed tests fn, so a null fn costs the parsing but
// still gives KERR_INVALID_PTR.
long call_method_parse(method fn, void* x, symbol* s, const char* text, atom* result) {
    built_atoms built(atom_setparse, text);
    return call_method_typed(fn, x, s, built.ac, built.av, result);
}

long call_method_binbuf(method fn, void* x, symbol* s, binbuf* buffer, atom* result) {
    built_atoms built(atom_setbinbuf, buffer);
    return call_method_typed(fn, x, s, built.ac, built.av, result);
}

long call_method_attrval(method fn, void* x, symbol* s, symbol* attrname, void* source,
                         atom* result) {
    built_atoms built(atom_setattrval, attrname, source);
    return call_method_typed(fn, x, s, built.ac, built.av, result);
}

long call_method_objval(method fn, void* x, symbol* s, void* source, atom* result) {
    built_atoms built(atom_setobjval, source);
    return call_method_typed(fn, x, s, built.ac, built.av, result);
}

long call_method_format(method fn, void* x, symbol* s, atom* result, const char* format, ...) {
    va_list values;
    va_start(values, format);
    built_atoms built(format, values);
    va_end(values);
    return call_method_typed(fn, x, s, built.ac, built.av, result);
}

long call_method_char(method fn, void* x, symbol* s, unsigned char value, atom* result) {
    return call_with_one(fn, x, s, value, result);
}

long call_method_long(method fn, void* x, symbol* s, int64_t value, atom* result) {
    return call_with_one(fn, x, s, value, result);
}

long call_method_float(method fn, void* x, symbol* s, float value, atom* result) {
    return call_with_one(fn, x, s, value, result);
}

long call_method_double(method fn, void* x, symbol* s, double value, atom* result) {
    return call_with_one(fn, x, s, value, result);
}

long call_method_sym(method fn, void* x, symbol* s, symbol* value, atom* result) {
    return call_with_one(fn, x, s, value, result);
}

long call_method_obj(method fn, void* x, symbol* s, void* value, atom* result) {
    return call_with_one(fn, x, s, value, result);
}

long call_method_char_array(method fn, void* x, symbol* s, long count, const unsigned char* values,
                            atom* result) {
    return call_with_array(fn, x, s, count, values, result);
}

long call_method_long_array(method fn, void* x, symbol* s, long count, const int64_t* values,
                            atom* result) {
    return call_with_array(fn, x, s, count, values, result);
}

long call_method_float_array(method fn, void* x, symbol* s, long count, const float* values,
                             atom* result) {
    return call_with_array(fn, x, s, count, values, result);
}

long call_method_double_array(method fn, void* x, symbol* s, long count, const double* values,
                              atom* result) {
    return call_with_array(fn, x, s, count, values, result);
}

long call_method_sym_array(method fn, void* x, symbol* s, long count, symbol* const* values,
                           atom* result) {
    return call_with_array(fn, x, s, count, values, result);
}

long call_method_obj_array(method fn, void* x, symbol* s, long count, void* const* values,
                           atom* result) {
    return call_with_array(fn, x, s, count, values, result);
}

// The object_attr_set functions hand the atoms built from a source to object_attr_setvalueof as
// the new value of the attribute.
long object_attr_setparse(void* x, symbol* attrname, const char* text) {
    built_atoms built(atom_setparse, text);
    return object_attr_setvalueof(x, attrname, built.ac, built.av);
}

long object_attr_setbinbuf(void* x, symbol* attrname, binbuf* buffer) {
    built_atoms built(atom_setbinbuf, buffer);
    return object_attr_setvalueof(x, attrname, built.ac, built.av);
}

// Copies a value between attributes: source_attrname is read from source, then attrname is set on
// x.
long object_attr_setattrval(void* x, symbol* attrname, symbol* source_attrname, void* source) {
    built_atoms built(atom_setattrval, source_attrname, source);
    return object_attr_setvalueof(x, attrname, built.ac, built.av);
}

long object_attr_setobjval(void* x, symbol* attrname, void* source) {
    built_atoms built(atom_setobjval, source);
    return object_attr_setvalueof(x, attrname, built.ac, built.av);
}

long object_attr_setformat(void* x, symbol* attrname, const char* format, ...) {
    va_list values;
    va_start(values, format);
    built_atoms built(format, values);
    va_end(values);
    return object_attr_setvalueof(x, attrname, built.ac, built.av);
}

// Creates an attribute without accessors of its own and then gives it its first value through the
// ps_set message. The atoms are only lent for that message.
void* attribute_new_atoms(const char* name, symbol* type, long flags, long ac, atom* av) {
    void* made = attribute_new(name, type, flags, nullptr, nullptr);
    if (!made)
        return nullptr;
    // Declared outside the if because av may point to it until the message below has been sent.
    atom empty = to_atom(ps_);
    // A symbol attribute without a value gets the single atom ps_ instead of an empty list. Other
    // types are sent the empty list as it is.
    if (!ac && type == ps_symbol) {
        ac = 1;
        av = &empty;
    }
    object_method(made, ps_set, nullptr, ac, av);
    return made;
}

void* attribute_new_parse(const char* name, symbol* type, long flags, const char* text) {
    built_atoms built(atom_setparse, text);
    return attribute_new_atoms(name, type, flags, built.ac, built.av);
}

void* attribute_new_binbuf(const char* name, symbol* type, long flags, binbuf* buffer) {
    built_atoms built(atom_setbinbuf, buffer);
    return attribute_new_atoms(name, type, flags, built.ac, built.av);
}

void* attribute_new_attrval(const char* name, symbol* type, long flags, symbol* source_attrname,
                            void* source) {
    built_atoms built(atom_setattrval, source_attrname, source);
    return attribute_new_atoms(name, type, flags, built.ac, built.av);
}

void* attribute_new_objval(const char* name, symbol* type, long flags, void* source) {
    built_atoms built(atom_setobjval, source);
    return attribute_new_atoms(name, type, flags, built.ac, built.av);
}

// Leaves the work to the va_list form and closes the list only after that has returned, since the
// arguments are read there.
void* attribute_new_format(const char* name, symbol* type, long flags, const char* format, ...) {
    va_list values;
    va_start(values, format);
    void* made = attribute_new_format_valist(name, type, flags, format, values);
    va_end(values);
    return made;
}

void* attribute_new_format_valist(const char* name, symbol* type, long flags, const char* format,
                                  va_list values) {
    built_atoms built(format, values);
    return attribute_new_atoms(name, type, flags, built.ac, built.av);
}

// In this group the atoms become the creation arguments of the new object, and are freed once
// object_new_typed has returned.
void* object_new_parse(symbol* name_space, symbol* classname, const char* text) {
    built_atoms built(atom_setparse, text);
    return object_new_typed(name_space, classname, built.ac, built.av);
}

void* object_new_binbuf(symbol* name_space, symbol* classname, binbuf* buffer) {
    built_atoms built(atom_setbinbuf, buffer);
    return object_new_typed(name_space, classname, built.ac, built.av);
}

void* object_new_attrval(symbol* name_space, symbol* classname, symbol* attrname, void* source) {
    built_atoms built(atom_setattrval, attrname, source);
    return object_new_typed(name_space, classname, built.ac, built.av);
}

void* object_new_objval(symbol* name_space, symbol* classname, void* source) {
    built_atoms built(atom_setobjval, source);
    return object_new_typed(name_space, classname, built.ac, built.av);
}

// An argument that the format refers to, such as a text for 'z', is needed only until built
// exists, as the constructor gets its atoms.
void* object_new_format(symbol* name_space, symbol* classname, const char* format, ...) {
    va_list values;
    va_start(values, format);
    built_atoms built(format, values);
    va_end(values);
    return object_new_typed(name_space, classname, built.ac, built.av);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
