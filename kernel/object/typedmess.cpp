/*
 * Finds the function that answers a selector for an object and calls it, with plain machine words
 * or with atoms checked against the types the entry declares. Atom messages run through
 * typedmess_lookup to typedmess_fun, which passes fitting atoms straight on and converts the rest.
 * Word messages run through object_method_imp, which branches on the kind of class and, for obex
 * objects, tries methods, then attributes, then a decorator. The getfn family and object_getmethod
 * look up without calling. Super calls keep their place in a thread-specific attribute of the
 * object, and the vbl pointers need obex_vbl_init first.
 */
#include "kernel/object/typedmess.h"

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/registry.h"
#include "kernel/numbers.h"
#include "kernel/object/class.h"
#include "kernel/object/funcall.h"
#include "kernel/object/methodcache.h"
#include "kernel/upcalls.h"
#include "zub/atomlist.h"
#include "zub/commonsyms.h"
#include "zub/legacy.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <mutex>

// The macros fill up missing arguments; here the functions themselves are defined.
#undef object_method
#undef object_super_method
#undef object_this_method

// What the last constructor called through typedmess_fun on this thread returned, null included.
// Ordinary messages leave it alone.
constinit thread_local void* g_zub_newest;

// These stay null until obex_vbl_init fills them from the library, so code here calls one only
// after that function has returned nonzero.
method ptr_vbl_object_method;
method ptr_vbl_object_getmethod;
method ptr_vbl_object_findregistered;
method ptr_vbl_obex_vblob_get;
method ptr_vbl_method_is_attr;
method ptr_vbl_method_is_undocumented;
method ptr_vbl_method_is_groupreference;
method ptr_vbl_obex_attrlist_get;
method ptr_vbl_mop_ioproc_tosym;
method ptr_vbl_classex_get;
method ptr_vbl_defer_method;
method ptr_vbl_usurp_method;

namespace {

// Methods take counts of 16 bits: a longer list would arrive negative or cut short.
constexpr long max_message_atoms = 32767;

using eight_words = void* (*)(void*, void*, void*, void*, void*, void*, void*, void*, void*);
using gimme = void* (*)(void*, symbol*, long, atom*);
using new_gimme = void* (*)(symbol*, long, atom*);
using gimmeback = void* (*)(void*, symbol*, long, atom*, atom*);
using attribute_call = void* (*)(void*, void*, void*, void*, void*, void*, void*, void*, void*,
                                 void*);

// True for null and for an object whose entry is null. It reads the field directly, so a pointer
// that isn't null must point to readable memory.
bool headless(const void* x) {
    return !x || !((const object*)x)->entry;
}

// The comparison stops at the first character that differs, the closing zero included, so a short
// name such as "ob" isn't read past its end.
bool names_object(const symbol* selector) {
    const char* name = selector->name; // a call of strncmp costs more than most messages
    return name[0] == 'o' && name[1] == 'b' && name[2] == 'j' && name[3] == ':';
}

// The class's catch-all entry, or null when the class has none.
messlist* anything_entry(zubclass* c) {
    return methodcache_find(c, ps_anything);
}

// Declared ahead because the two lookups call each other: an "obj:" selector starts a second
// search under the class name of the object it names.
messlist* find_entry(void* target, symbol* selector, long exact);

// What answers when the class's own messages don't.
__attribute__((noinline)) messlist* find_other_entry(void* target, zubclass* c, symbol* selector,
                                                     long exact) {
    // Remembers that the attribute exists but its user access was denied. An exact search then
    // still ends at the catch-all entry instead of null.
    bool refused = false;
    if (!(c->flags & CLASS_FLAG_NOATTRIBUTES)) {
        void* attribute = nullptr;
        long reads = 0;
        // The lookup tells through reads whether the selector gets or sets the attribute, which
        // decides both the permission to ask for and the shared entry to return.
        if (object_attr_method(target, selector, &attribute, &reads)) {
            symbol* question = reads ? common_sym(usercanget) : common_sym(usercanset);
            if (object_method_imp(attribute, question, ZUB_WORDS()))
                return reads ? &g_mess_attr_getdump : &g_mess_attr_setvalueof;
            refused = true;
        }
    }
    // A selector that starts with "obj:" stands for a registered object. The message is looked up
    // again under that object's class name, so a target can have one method for a whole class of
    // objects. Exact searches skip this.
    if (!exact && names_object(selector)) {
        symbol* name_space;
        symbol* name;
        if (reg_object_singlesym_split(selector, &name_space, &name) == KERR_NONE) {
            symbol* named = object_classname(object_findregistered(name_space, name));
            if (named && *named->name) {
                messlist* entry = find_entry(target, named, 0);
                if (entry != anything_entry(c))
                    return entry;
            }
        }
    }
    // The name of an attribute that users may not touch is a message like any other.
    return !exact || refused ? anything_entry(c) : nullptr;
}

// Searches from the most specific to the most general: the object's own methods, the class's
// messages, then attributes and the catch-all. An entry marked ATYPE_CANT can't take atoms, so a
// typed wrapper is looked for in its place.
inline messlist* find_entry(void* target, symbol* selector, long exact) {
    if (!header_alive(target)) {
        bug("typedmess: %s: corrupt object", selector->name);
        return nullptr;
    }
    zubclass* c = header_class(target);
    // The messages of a classic class stand in its table alone.
    const bool mixed = c->flags & CLASS_FLAG_OBJECTMETHODS;
    // The cheap test of the selector comes first, so that most of the cost of searching the
    // object's own table is spared for selectors that can't be there.
    if (__builtin_expect(mixed, 0) && may_be_own(selector))
        if (method_object* found = object_getmethod_object(target, selector)) {
            messlist* entry = method_object_getmesslist(found);
            return entry->types[0] == ATYPE_CANT ? object_typedwrapper_get(target, selector)
                                                 : entry;
        }
    if (messlist* entry = methodcache_find(c, selector)) {
        if (entry->types[0] != ATYPE_CANT)
            return entry;
        messlist* wrapper = object_typedwrapper_get(target, selector);
        // Without a wrapper, a class with object methods gives null, while a classic class gives
        // the ATYPE_CANT entry itself. Callers that get an entry must therefore still look at its
        // first type.
        return wrapper || mixed ? wrapper : entry;
    }
    return find_other_entry(target, c, selector, exact);
}

// object_mess of an object that has a class.
inline messlist* find_method(void* target, symbol* selector) {
    // The header is read without a test, so callers rule out headless targets first.
    zubclass* c = header_class(target);
    // Messages for "free" and classes without a message table are left to class_mess and don't go
    // through the method cache.
    if (__builtin_expect(selector == common_sym(free) || !c->messages, 0))
        return class_mess(c, selector);
    if (__builtin_expect(c->flags & CLASS_FLAG_OBJECTMETHODS, 0) && may_be_own(selector))
        if (method_object* found = object_getmethod_object(target, selector))
            return method_object_getmesslist(found);
    return methodcache_find(c, selector);
}

// Returns null so that typedmess_fun can hand the refusal straight back as its own result.
void* refuse_count(void* target, symbol* selector, long count) {
    object_error(target, "message \"%s\" refused: %ld is not a number of atoms that fits into it",
                 selector->name, count);
    return nullptr;
}

// A symbol that starts with '#', such as "#1", is accepted where a number is wanted and counts as
// 0.
bool is_placeholder(const atom& a) {
    return a.type == ATYPE_SYM && a.value.as_sym->name[0] == '#';
}

// Gives 0 with converted filled in, or -1. A symbol is resolved through the object bound to its
// name, and the two failures of that step are reported here, before the caller's general complaint
// about bad arguments.
int object_argument(const atom& given, atom& converted) {
    if (given.type == ATYPE_OBJ) {
        converted = given;
        return 0;
    }
    if (given.type != ATYPE_SYM)
        return -1;
    // The binding can hold something other than an object, so it is tested before it goes out as
    // one.
    void* named = given.value.as_sym->thing;
    if (!named) {
        error("%s: no such object", given.value.as_sym->name);
        return -1;
    }
    if (!looks_like_object(named)) {
        bug("%s: garbage object", given.value.as_sym->name);
        return -1;
    }
    converted.type = ATYPE_OBJ;
    converted.value.as_obj = named;
    return 0;
}

// Returns 0 when all fits, -1 for a wrong type, -2 for atoms left over and -3 for a missing
// argument. converted_count is set for 0 and -2 alone. With the types ATYPE_LONG, ATYPE_DEFFLOAT
// and the end mark, the single atom 3 becomes 3 and 0.0, with a count of 2.
inline int check_and_convert(const messlist* entry, long count, const atom* atoms,
                             long* converted_count, atom* converted) {
    const int8_t* types = entry->types;
    long i = 0;
    for (; i < count; ++i) {
        const atom& given = atoms[i];
        atom& result = converted[i];
        switch (types[i]) {
        // The declared types ended before the atoms did. What was converted so far stays usable,
        // and an end mark is written behind it, so converted needs one slot more than there are
        // types.
        case ATYPE_NOTHING:
            *converted_count = i;
            result.type = ATYPE_NOTHING;
            return -2;
        case ATYPE_LONG:
        case ATYPE_DEFLONG:
            if (given.type == ATYPE_LONG)
                result.value.as_long = given.value.as_long;
            else if (given.type == ATYPE_FLOAT)
                result.value.as_long = float_to_long(given.value.as_float);
            else if (is_placeholder(given))
                result.value.as_long = 0;
            else
                return -1;
            result.type = ATYPE_LONG;
            break;
        case ATYPE_FLOAT:
        case ATYPE_DEFFLOAT:
            if (given.type == ATYPE_FLOAT)
                result.value.as_float = given.value.as_float;
            else if (given.type == ATYPE_LONG)
                result.value.as_float = (double)given.value.as_long;
            else if (is_placeholder(given))
                result.value.as_float = 0;
            else
                return -1;
            result.type = ATYPE_FLOAT;
            break;
        case ATYPE_SYM:
        case ATYPE_DEFSYM:
            if (given.type != ATYPE_SYM)
                return -1;
            result = given;
            break;
        // Objects have no default type: a missing one ends in -3 below.
        case ATYPE_OBJ:
            if (object_argument(given, result))
                return -1;
            break;
        default:
            bug("unknown message argument type");
            return -1;
        }
    }
    // Goes on at the type where the atoms ran out. Types with a default get 0, 0.0 or the ps_
    // symbol; the first one without a default makes the message incomplete.
    for (; types[i] != ATYPE_NOTHING; ++i) {
        atom& result = converted[i];
        switch (types[i]) {
        case ATYPE_DEFLONG:
            result.type = ATYPE_LONG;
            result.value.as_long = 0;
            break;
        case ATYPE_DEFFLOAT:
            result.type = ATYPE_FLOAT;
            result.value.as_float = 0;
            break;
        case ATYPE_DEFSYM:
            result.type = ATYPE_SYM;
            result.value.as_sym = ps_;
            break;
        default:
            return -3;
        }
    }
    *converted_count = i;
    return 0;
}

// Which of ob_funcall_callers passes these atoms as they are; 0 when they have to be converted, or
// don't fit.
inline unsigned caller_as_they_are(const int8_t* types, long count, const atom* atoms) {
    // The callers take at most four arguments; longer lists go through conversion.
    if (count > 4)
        return 0;
    // One bit for each argument that is a float, the first argument in the lowest bit, because
    // floats travel in other registers than words do.
    unsigned floats = 0;
    for (long i = 0; i < count; ++i) {
        // A type with a default lies 4 above its plain type, so the subtraction lets both match
        // the same atom type.
        const int declared = types[i] >= ATYPE_DEFLONG ? types[i] - 4 : types[i];
        // The last test keeps out types above ATYPE_DEFSYM, which could otherwise land on a plain
        // type after the subtraction.
        if (atoms[i].type != declared || declared == ATYPE_NOTHING || types[i] > ATYPE_DEFSYM)
            return 0;
        floats |= unsigned(declared == ATYPE_FLOAT) << i;
    }
    // A type left over here needs a default or is missing, which is work for the conversion.
    // Otherwise the count sets a bit above the float bits: a float and then a long give 1 | 4 = 5,
    // a long and then a float give 2 | 4 = 6, and no arguments give 1. A valid index is thus never
    // 0.
    return types[count] ? 0 : floats | 1u << count;
}

// Returns true when the call must not happen. Takes the negative results of check_and_convert.
__attribute__((noinline)) bool report_mismatch(int result, void* target, symbol* selector) {
    if (result == -3) {
        object_error(target, "missing arguments for message \"%s\"", selector->name);
    } else if (result == -1) {
        object_error(target, "bad arguments for message \"%s\"", selector->name);
    } else {
        // The class name is fetched from the header, so a headless target is printed as "(null)".
        symbol* name = headless(target) ? nullptr : object_classname(target);
        warn("%s: extra arguments for message \"%s\"", name ? name->name : "(null)",
             selector->name);
        return false; // the call still happens
    }
    return true;
}

// Asks the target's decorator for the object that should answer the selector. The flag keeps two
// null results apart: no decorator at all, or a decorator that offers nothing.
void* decorated(void* target, symbol* selector, bool* has_decorator) {
    messlist* decorator = object_mess(target, common_sym(decorator));
    *has_decorator = decorator != nullptr;
    return decorator ? ((void* (*)(void*, symbol*))decorator->function)(target, selector) : nullptr;
}

// What an "obex" object does with a message that its class doesn't know.
__attribute__((noinline)) void* unknown_method(void* target, symbol* selector, void* a1, void* a2,
                                               void* a3, void* a4, void* a5, void* a6, void* a7,
                                               void* a8) {
    void* attribute = nullptr;
    long reads = 0;
    // The accessor gets the attribute in front of the caller's arguments, which is why its call
    // type has one word more than that of a method.
    if (method accessor = object_attr_method(target, selector, &attribute, &reads)) {
        void* result =
            ((attribute_call)accessor)(target, attribute, a1, a2, a3, a4, a5, a6, a7, a8);
        // Setting through a message tells listeners that the attribute changed; reading doesn't.
        if (!reads)
            object_notify(target, common_sym(attr_modified), attribute);
        return result;
    }
    bool has_decorator;
    void* other = decorated(target, selector, &has_decorator);
    // Once there is a decorator, its answer is final. If it offers no object, the result is null
    // and the default for getvalueof below isn't tried.
    if (has_decorator)
        return other ? object_method_imp(other, selector, a1, a2, a3, a4, a5, a6, a7, a8) : nullptr;
    // The default writes through both pointers, so it needs both.
    if (selector == common_sym(getvalueof) && a1 && a2)
        return (void*)(intptr_t)object_getvalueof_default(target, (long*)a1, (atom**)a2);
    return nullptr;
}

// Sends to objects that aren't of the obex kind. Null is the answer both when nothing understands
// the selector and when the method itself returns null.
__attribute__((noinline)) void* classic_method(void* target, symbol* selector, void* a1, void* a2,
                                               void* a3, void* a4, void* a5, void* a6, void* a7,
                                               void* a8) {
    // Video objects belong to the library. As long as it can't be bound, they go through the
    // ordinary search below.
    if (header_kind(target) == CLASS_KIND_VIDEO && obex_vbl_init())
        return ((attribute_call)ptr_vbl_object_method)(target, selector, a1, a2, a3, a4, a5, a6, a7,
                                                       a8);
    // This destroys the object, so it comes before the lookup and the target must not be touched
    // afterwards.
    if (selector == common_sym(free)) {
        freeobject(target);
        return nullptr;
    }
    if (method function = zgetfn(target, selector))
        return ((eight_words)function)(target, a1, a2, a3, a4, a5, a6, a7, a8);
    // A box passes on what it doesn't know to the object inside it. The comparison with target
    // prevents endless recursion when a box is its own object.
    if (isnewex(target)) {
        void* inside = g_upcalls.jbox_get_object(target);
        if (inside && inside != target)
            return object_method_imp(inside, selector, a1, a2, a3, a4, a5, a6, a7, a8);
    }
    return nullptr;
}

// A missing selector is reported first. For a headless target the warning is given without an
// object, since there is no header to describe it by.
void* invalid_call(void* target, symbol* selector) {
    if (!selector)
        object_warn(target, "trying to call NULL method");
    else
        object_warn(nullptr, "method %s called on invalid object", selector->name);
    return nullptr;
}

// The name is looked up once, at the first call, and then kept.
symbol* class_stack_name() {
    static symbol* name = gensym("class_stack");
    return name;
}

// Gives a holder only when there is a function in it, so callers can call what it holds without a
// further test.
method_object* entry_holder(zubclass* c, symbol* selector) {
    auto holder = (method_object*)class_getmethod_object(c, selector);
    return holder && method_object_getmethod(holder) ? holder : nullptr;
}

__attribute__((noinline)) void* convert_and_call(void* target, messlist* entry, symbol* selector,
                                                 long count, atom* atoms, bool constructs) {
    // Must hold the converted arguments and the end mark that check_and_convert may write behind
    // them.
    atom converted[8];
    long converted_count = 0;
    const int mismatch = check_and_convert(entry, count, atoms, &converted_count, converted);
    // Extra atoms are a mismatch too, but they only bring a warning: the call goes on with
    // converted_count, which leaves them out.
    if (mismatch && report_mismatch(mismatch, target, selector))
        return nullptr;
    if (!constructs)
        return ob_funcall(entry->function, target, selector, converted_count, converted);
    return g_zub_newest = funcall(entry->function, selector, converted_count, converted);
}

} // namespace

messlist* typedmess_lookup(void* target, symbol* selector, long exact) {
    // Null means that there is nothing to call and that the user has been told, as long as the
    // header is alive. For a dead header find_entry has already reported the corrupt object.
    messlist* entry = find_entry(target, selector, exact);
    if (!entry && header_alive(target))
        object_error(target, "doesn't understand \"%s\"", selector->name);
    return entry;
}

int typedmess_checkandconverttypes(messlist* entry, long count, atom* atoms, long* converted_count,
                                   atom* converted) {
    return check_and_convert(entry, count, atoms, converted_count, converted);
}

void* typedmess_fun(void* target, messlist* entry, symbol* selector, long count, atom* atoms) {
    // The cast turns a negative count into a huge one, so a single comparison catches both ends:
    // -1 is refused just like 32768.
    if ((unsigned long)count > max_message_atoms)
        return refuse_count(target, selector, count);

    // Stands outside the block below because atoms may point to it until the call is over.
    atom object_name;
    // When an "obj:" message without arguments was matched to a method, the method gets its own
    // selector and the object's name as its one argument. The catch-all entry keeps the message as
    // it was sent. The headless test comes first because the other one reads the header.
    if (count == 0 && names_object(selector) &&
        (headless(target) || entry != anything_entry(header_class(target)))) {
        symbol* name_space;
        symbol* name;
        if (reg_object_singlesym_split(selector, &name_space, &name) == KERR_NONE) {
            selector = entry->selector;
            object_name = {ATYPE_SYM, {.as_sym = name}};
            atoms = &object_name;
            count = 1;
        }
    }

    // The object bound to hash_N stands for the making of new objects. Its entries are
    // constructors, which are called without a target and whose result is kept in g_zub_newest.
    const bool constructs = target == common_sym(hash_N)->thing;
    // Such a method takes the atoms as a list, so nothing is checked or converted.
    if (entry->types[0] == ATYPE_GIMME) {
        if (!constructs)
            return ((gimme)entry->function)(target, selector, count, atoms);
        return g_zub_newest = ((new_gimme)entry->function)(selector, count, atoms);
    }

    // Constructors can't take this short way, because these callers pass the target along.
    if (!constructs)
        if (const unsigned caller = caller_as_they_are(entry->types, count, atoms))
            return ob_funcall_callers[caller](entry->function, target, atoms);

    return convert_and_call(target, entry, selector, count, atoms, constructs);
}

// The count is widened from short to long here. A failed lookup has had its report by now, so null
// is returned quietly.
void* typedmess(void* target, symbol* selector, short count, atom* atoms) {
    messlist* entry = typedmess_lookup(target, selector, 0);
    return entry ? typedmess_fun(target, entry, selector, count, atoms) : nullptr;
}

int object_method_typed(void* target, symbol* selector, long count, atom* atoms, atom* result) {
    // Without a selector the atoms supply it. A leading symbol is taken off, so "foo 1 2" becomes
    // the message foo with two atoms, while "1 2" is sent as a list with both.
    if (!selector) {
        if (count == 0 || !atoms)
            return -1;
        if (atoms[0].type == ATYPE_SYM) {
            selector = atoms[0].value.as_sym;
            --count;
            ++atoms;
        } else {
            selector = ps_list;
        }
    }
    // Tested before the lookup, so a headless target is reported here and nothing is sent.
    if (headless(target)) {
        invalid_call(target, selector);
        return -1;
    }
    return object_method_typedfun(target, typedmess_lookup(target, selector, 0), selector, count,
                                  atoms, result);
}

int object_method_typedfun(void* target, messlist* entry, symbol* selector, long count, atom* atoms,
                           atom* result) {
    // Cleared first, so the caller finds a defined atom on every way out, including failures.
    if (result)
        *result = {ATYPE_NOTHING, {0}};
    if (!entry)
        return -1;
    // The listed types get the raw atoms and are called below. All other types go through
    // typedmess_fun, whose return value is dropped: 0 then doesn't tell whether the atoms fitted.
    switch (entry->types[0]) {
    case ATYPE_GIMME:
    case ATYPE_MODE_A:
    case ATYPE_MODE_B:
    case ATYPE_MODE_C:
    case ATYPE_MODE_D:
    case ATYPE_GIMMEBACK:
        break;
    case ATYPE_CANT:
        return -1;
    default:
        typedmess_fun(target, entry, selector, count, atoms);
        return 0;
    }
    // The calls below bypass typedmess_fun, so its limit on the count has to be applied here as
    // well.
    if ((unsigned long)count > max_message_atoms) {
        refuse_count(target, selector, count);
        return -1;
    }
    // This kind writes its answer into result, so it can't be called without one. Its own return
    // value becomes the error code.
    if (entry->types[0] == ATYPE_GIMMEBACK) {
        if (!result)
            return -1;
        return (int)(intptr_t)((gimmeback)entry->function)(target, selector, count, atoms, result);
    }
    ((gimme)entry->function)(target, selector, count, atoms);
    return 0;
}

// All eight words are passed on whatever the method declares, and no types are checked. The caller
// must know the method's signature.
void* object_method_imp(void* target, symbol* selector, void* a1, void* a2, void* a3, void* a4,
                        void* a5, void* a6, void* a7, void* a8) {
    if (!selector || headless(target))
        return invalid_call(target, selector);
    if (header_kind(target) != CLASS_KIND_OBEX)
        return classic_method(target, selector, a1, a2, a3, a4, a5, a6, a7, a8);
    if (messlist* entry = find_method(target, selector))
        return ((eight_words)entry->function)(target, a1, a2, a3, a4, a5, a6, a7, a8);
    return unknown_method(target, selector, a1, a2, a3, a4, a5, a6, a7, a8);
}

// Callers that look these three up by name always pass all eight arguments.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wattribute-alias"
void* object_method(void* target, symbol* selector, ...)
    __attribute__((alias("object_method_imp")));
void* object_super_method(void* target, symbol* selector, ...)
    __attribute__((alias("object_super_method_imp")));
void* object_this_method(void* target, symbol* selector, ...)
    __attribute__((alias("object_this_method_imp")));
#pragma GCC diagnostic pop

// Calls the method of the class above the one whose method is running. On success the return value
// is the method's; null also stands for failure.
void* object_super_method_imp(void* target, symbol* selector, void* a1, void* a2, void* a3,
                              void* a4, void* a5, void* a6, void* a7, void* a8) {
    // The attribute tells how far up the super calls have come. For an object of class C, with B
    // above it and A above B, a super call from C runs B's method and records B. A super call from
    // there starts at B and reaches A. Starting from the object's class again would call B's
    // method without end.
    auto before =
        headless(target) ? nullptr : (zubclass*)object_attr_getlong(target, class_stack_name());
    zubclass* current = before ? before : object_class(target);
    zubclass* above = current ? current->superclass : nullptr;
    method_object* holder = above && selector ? entry_holder(above, selector) : nullptr;
    if (!holder) {
        object_error(target, "object_super_method: no super class or method for %s",
                     selector ? selector->name : "(null)");
        return nullptr;
    }
    // Must be set before the call, since the method may make super calls of its own.
    object_class_stack_set(target, above);
    void* result =
        ((eight_words)method_object_getmethod(holder))(target, a1, a2, a3, a4, a5, a6, a7, a8);
    if (!object_isnogood(target)) // the method may have freed it
        object_class_stack_set(target, before);
    return result;
}

// Calls the method of the class that the running super call has reached, not the one of the
// object's own class. It leaves the class stack as it is.
void* object_this_method_imp(void* target, symbol* selector, void* a1, void* a2, void* a3, void* a4,
                             void* a5, void* a6, void* a7, void* a8) {
    zubclass* current = nullptr;
    if (!headless(target))
        current = (zubclass*)object_attr_getlong(target, class_stack_name());
    // Outside a super call nothing is recorded, and the object's own class counts.
    if (!current)
        current = object_class(target);
    method_object* holder = current && selector ? entry_holder(current, selector) : nullptr;
    if (!holder) {
        object_error(target, "object_this_method: no method for %s",
                     selector ? selector->name : "(null)");
        return nullptr;
    }
    return ((eight_words)method_object_getmethod(holder))(target, a1, a2, a3, a4, a5, a6, a7, a8);
}

void object_class_stack_set(void* target, zubclass* current) {
    // The first test avoids the lock once the attribute exists; the second, under the lock, keeps
    // a thread that had to wait from adding it again. The value is separate for each thread, so
    // concurrent super calls on one object don't disturb each other.
    if (!object_attr_get(target, class_stack_name())) {
        // A second thread that comes now would free the attribute of the first.
        static std::mutex adding;
        std::lock_guard hold(adding);
        if (!object_attr_get(target, class_stack_name()))
            object_addattr(target,
                           attribute_threadspecific_new("class_stack", gensym("long"),
                                                        ATTR_FLAG_USER_NOSET, nullptr, nullptr));
    }
    // The class pointer is stored as a number. Null becomes 0, which the readers take to mean that
    // no super call is running.
    object_attr_setlong(target, class_stack_name(), (long)current);
}

// Looks up in the same order as object_method_imp, without calling. "Not found" has more than one
// form: obex objects give method_false, classic ones can give null, and a decorator's object can
// give nullfn. Use answers() to test for all three.
method object_getmethod(void* target, symbol* selector) {
    if (headless(target))
        return (method)method_false;
    if (header_kind(target) != CLASS_KIND_OBEX) {
        if (header_kind(target) == CLASS_KIND_VIDEO && obex_vbl_init())
            return (method)ptr_vbl_object_getmethod(target, selector);
        return selector == common_sym(free) ? (method)freeobject : zgetfn(target, selector);
    }
    method function = class_method(header_class(target), selector);
    if (function != (method)method_false)
        return function;
    void* attribute;
    long reads;
    // This function expects the attribute as its second argument, before the value or the places
    // to fill.
    if (method accessor = object_attr_method(target, selector, &attribute, &reads))
        return accessor;
    bool has_decorator;
    void* other = decorated(target, selector, &has_decorator);
    return has_decorator && other ? egetfn(other, selector) : (method)method_false;
}

// Gives a function that can be called with the message's arguments alone, or else nullfn. It
// belongs together with object_method_direct_getobject, which names the object to call it on.
method object_method_direct_getmethod(void* target, symbol* selector) {
    if (!selector || headless(target)) {
        invalid_call(target, selector);
        return (method)nullfn;
    }
    if (header_kind(target) != CLASS_KIND_OBEX)
        return egetfn(target, selector);
    if (messlist* entry = object_mess(target, selector))
        return entry->function;
    void* attribute;
    long reads;
    // An attribute's accessor needs the attribute as an extra argument, which a direct caller
    // wouldn't pass, so it isn't handed out.
    if (object_attr_method(target, selector, &attribute, &reads)) {
        object_warn(target, "not allowed to get attr method %s with object_method_get",
                    selector->name);
        return (method)nullfn;
    }
    bool has_decorator;
    void* other = decorated(target, selector, &has_decorator);
    if (has_decorator)
        return other ? egetfn(other, selector) : (method)nullfn;
    // The default answer comes from unknown_method and has no function of its own to give.
    if (selector == common_sym(getvalueof))
        object_warn(target, "not allowed to get getvalueof method %s with object_method_get",
                    selector->name);
    return (method)nullfn;
}

// Gives the decorator's object where the decorator would answer, which can be null, and the target
// in all other cases, unknown selectors and invalid targets included.
void* object_method_direct_getobject(void* target, symbol* selector) {
    if (!selector || headless(target) || header_kind(target) != CLASS_KIND_OBEX ||
        object_mess(target, selector))
        return target;
    void* attribute;
    long reads;
    if (object_attr_method(target, selector, &attribute, &reads))
        return target;
    bool has_decorator;
    void* other = decorated(target, selector, &has_decorator);
    return has_decorator ? other : target;
}

// Reads the header untested, so the public functions below check the target first. Null means that
// neither the object nor its class has the method; attributes and decorators aren't asked.
method getfn_shared(void* target, symbol* selector) {
    zubclass* c = header_class(target);
    if (c->flags & CLASS_FLAG_OBJECTMETHODS && may_be_own(selector))
        if (method_object* found = object_getmethod_object(target, selector))
            return method_object_getmethod(found);
    messlist* entry = methodcache_find(c, selector);
    return entry ? entry->function : nullptr;
}

// For callers that expect the method to exist: a miss is reported and nullfn is returned, so the
// result can be called without a test.
method getfn(void* target, symbol* selector) {
    if (object_isnogood(target)) {
        bug("getfn (%s): corrupt object", selector->name);
        return (method)nullfn;
    }
    if (method function = getfn_shared(target, selector))
        return function;
    object_error(target, "doesn't understand \"%s\"", selector->name);
    return (method)nullfn;
}

// Like getfn, but a miss stays silent.
method egetfn(void* target, symbol* selector) {
    if (object_isnogood(target)) {
        bug("egetfn (%s): corrupt object", selector->name);
        return (method)nullfn;
    }
    method function = getfn_shared(target, selector);
    return function ? function : (method)nullfn;
}

// Gives null for an unknown selector, so callers can tell. A corrupt object still gives nullfn,
// which isn't null.
method zgetfn(void* target, symbol* selector) {
    if (object_isnogood(target)) {
        bug("zgetfn (%s): corrupt object", selector->name);
        return (method)nullfn;
    }
    return getfn_shared(target, selector);
}

messlist* getml(void* target, symbol* selector) {
    // Walks the class's own table from its second slot up to the entry without a selector. Neither
    // the cache nor the object's own methods take part, and the class must have a table.
    for (messlist* entry = header_class(target)->messages + 1; entry->selector; ++entry)
        if (entry->selector == selector)
            return entry;
    return nullptr;
}

// Stands in for a missing method: it ignores its arguments and returns null.
void* nullfn(void* target, ...) {
    return nullptr;
}

// A headless target gives a shared entry rather than null, so null here means that a valid object
// lacks the method.
messlist* object_mess(void* target, symbol* selector) {
    return headless(target) ? &g_mess_nonmethod : find_method(target, selector);
}

method_object* object_getmethod_object(void* target, symbol* selector) {
    if (headless(target))
        return nullptr;
    // Methods added to this one object hide those of its class. An empty slot in its table counts
    // as not found.
    void* own = nullptr;
    if (object_obex_lookup(target, common_sym(methods), &own) == KERR_NONE && own) {
        void* found = nullptr;
        if (hashtab_lookup((_hashtab*)own, selector, &found) == KERR_NONE && found)
            return (method_object*)found;
    }
    return (method_object*)class_getmethod_object(header_class(target), selector);
}

// Goes out as an ordinary message, so an obex object without a method for it can still answer
// through its decorator or the default.
int object_getvalueof(void* target, long* count, atom** atoms) {
    if (!count || !atoms)
        return KERR_INVALID_PTR;
    return (int)(intptr_t)object_method_imp(target, common_sym(getvalueof),
                                            ZUB_WORDS(count, atoms));
}

int object_setvalueof(void* target, long count, atom* atoms) {
    // A count of 0 is refused like a null list, so a value can't be emptied this way.
    if (!count || !atoms)
        return KERR_INVALID_PTR;
    auto result =
        (int)(intptr_t)object_method_imp(target, common_sym(setvalueof), ZUB_WORDS(count, atoms));
    // Listeners are told whatever the method returned.
    object_notify(target, common_sym(setvalueof), nullptr);
    return result;
}

// Filters out null, method_false and nullfn, the forms in which a failed lookup can come back.
static bool answers(void* target, symbol* selector) {
    method function = headless(target) ? nullptr : object_getmethod(target, selector);
    return function && function != (method)method_false && function != (method)nullfn;
}

int object_getvalueof_ext(void* target, long* count, atom** atoms, void* extra) {
    if (!count || !atoms)
        return KERR_INVALID_PTR;
    static symbol* extended = gensym("getvalueof_ext");
    // Tested first because object_method_imp returns null for an unknown message, which would look
    // like success with nothing filled in.
    if (answers(target, extended))
        return (int)(intptr_t)object_method_imp(target, extended, ZUB_WORDS(count, atoms, extra));
    return object_getvalueof(target, count, atoms);
}

int object_setvalueof_ext(void* target, long count, atom* atoms, void* extra) {
    if (!count || !atoms)
        return KERR_INVALID_PTR;
    static symbol* extended = gensym("setvalueof_ext");
    // The plain version sends its own notice, so returning here keeps it at one notice for each
    // call.
    if (!answers(target, extended))
        return object_setvalueof(target, count, atoms);
    auto result =
        (int)(intptr_t)object_method_imp(target, extended, ZUB_WORDS(count, atoms, extra));
    object_notify(target, common_sym(setvalueof), nullptr);
    return result;
}

int object_getvalueof_default(void* target, long* count, atom** atoms) {
    // Gets the room for the answer first. A failure is passed on as the error code, and nothing is
    // written.
    if (const long failed = atom_alloc(count, atoms, nullptr))
        return (int)failed;
    char text[1024];
    symbol* name = object_classname(target);
    // The answer is one symbol, such as "object (foo)" for class foo. A text longer than 1023
    // characters is cut to fit.
    snprintf(text, sizeof(text), "object (%s)", name ? name->name : "");
    *count = 1;
    **atoms = {ATYPE_SYM, {.as_sym = gensym(text)}};
    return KERR_NONE;
}

// Sets an attribute by sending the atoms to the method object it holds. A missing method object is
// reported to the user, yet the return value is still KERR_NONE.
int attr_typedfun_set(void* target, void* attribute, long count, atom* atoms) {
    if (!attribute)
        return KERR_INVALID_PTR;
    static symbol* name = gensym("typedfun");
    void* holder = object_attr_getobj(attribute, name);
    if (!holder) {
        error("attr_typedfun_set: no method object");
        return KERR_NONE;
    }
    messlist* entry = method_object_getmesslist(holder);
    object_method_typedfun(target, entry, entry->selector, count, atoms, nullptr);
    return KERR_NONE;
}

// Returns 1 once every entry point has been found and 0 before that. Callers may ask as often as
// they like, since a finished binding costs one atomic read.
int obex_vbl_init() {
    static const struct {
        method* function;
        const char* name;
    } entry_points[] = {
        {&ptr_vbl_object_method, "exp_vbl_object_method"},
        {&ptr_vbl_object_getmethod, "exp_vbl_object_getmethod"},
        {&ptr_vbl_object_findregistered, "exp_vbl_object_findregistered"},
        {&ptr_vbl_obex_vblob_get, "exp_zub_vbl_obex_vblob_get"},
        {&ptr_vbl_method_is_attr, "exp_zub_vbl_method_is_attr"},
        {&ptr_vbl_method_is_undocumented, "exp_zub_vbl_method_is_undocumented"},
        {&ptr_vbl_method_is_groupreference, "exp_zub_vbl_method_is_groupreference"},
        {&ptr_vbl_obex_attrlist_get, "exp_zub_vbl_obex_attrlist_get"},
        {&ptr_vbl_mop_ioproc_tosym, "exp_vbl_mop_ioproc_tosym"},
        {&ptr_vbl_classex_get, "exp_zub_vbl_classex_get"},
        {&ptr_vbl_defer_method, "exp_zub_defer_method"},
        {&ptr_vbl_usurp_method, "exp_zub_vbl_usurp_method"},
    };
    // Pairs with the release store at the end: a thread that reads true here also sees the
    // pointers written before it.
    static std::atomic<bool> bound;
    if (bound.load(std::memory_order_acquire))
        return 1;
    static symbol* name = gensym("vurble");
    // The library is found through its symbol. While nothing is bound to that name, the answer is
    // 0 and the next call looks again.
    void* library = name->thing;
    if (!library)
        return 0;
    // One missing function leaves the flag false, though those that were found stay in their
    // pointers. The next call then repeats the whole search.
    bool complete = true;
    for (const auto& point : entry_points) {
        *point.function = zgetfn(library, gensym(point.name));
        complete &= *point.function != nullptr;
    }
    bound.store(complete, std::memory_order_release);
    return complete;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
