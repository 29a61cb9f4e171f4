// What an attribute of each kind answers, and what those who listen to its owner hear.
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/attributes/registry.h"
#include "tests/kernel/attributes/thing.h"
#include "tests/support/toldcalls.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>

namespace {

// Sends messages to attributes, to objects and classes that carry them and to registered names,
// and hands each block of CALL rows to tell_calls with the path of a text file. The helpers here
// turn values into text and free the atoms they received, so a row holds no borrowed memory. Two
// hooks, state and happened, supply the condition of the objects and the notices heard. state is a
// lambda over a test's own locals, so each test sets it to nullptr before freeing what it reads.
// g_heard outlives a test, so the tests that listen empty it first.
class AttributeCalls : public ToldCalls<KernelTest> {
protected:
    // Takes the collected notices out of g_heard and leaves it empty, so two readings in a row
    // never report the same notice. Notices "a" and "b" come back as "a, b"; with nothing heard
    // the text is empty.
    static std::string notices() {
        std::string all;
        for (const std::string& each : std::exchange(g_heard, {}))
            all += all.empty() ? each : ", " + each;
        return all;
    }
    // Asks by name, through the object. A non-zero result is reported as a number instead of the
    // value: a result of 5 reads "error 5".
    static std::string read(void* x, const char* name) {
        long count = 0;
        atom* atoms = nullptr;
        const long result = object_attr_getvalueof(x, gensym(name), &count, &atoms);
        // The text has to be complete before the atoms are freed, because describe reads them.
        const std::string text =
            result ? "error " + std::to_string(result) : describe(count, atoms);
        sysmem_freeptr(atoms);
        return text;
    }
    // An attribute by itself: what a getter hands out.
    static std::string held(void* attribute, void* owner = nullptr) {
        // Starting from zero and null gives describe an empty list if the getter writes nothing.
        // The result of get itself is dropped, so a refusal shows here as missing atoms and not as
        // an error.
        long count = 0;
        atom* atoms = nullptr;
        object_method(attribute, gensym("get"), owner, &count, &atoms);
        const std::string text = describe(count, atoms);
        sysmem_freeptr(atoms);
        return text;
    }
};

// A getter that ignores the attribute and the owner. Its answer, 7 8, differs from the 5 that the
// tested attribute is given, so the text shows which getter was used.
long by_hand(void*, void*, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "ll", 7, 8);
}
// Reads and writes none of its arguments, so it can serve as a setter and as a filter function,
// even with a null owner or attribute. The 5 is a non-zero result, not a value.
long refuse_value(void*, void*, long, atom*) {
    return 5;
}
// Doubles in place, in the array it is handed: -5 becomes -10 and 30 becomes 60. Each atom is read
// as a long and written back as one, so a float atom changes its type here as well.
long twice(void*, void*, long count, atom* atoms) {
    for (long i = 0; i < count; ++i)
        atom_setlong(atoms + i, 2 * atom_getlong(atoms + i));
    return 0;
}

} // namespace

// Works on attributes directly, with raw bytes for an owner. It goes through the kinds under each
// type name first, then through what can be changed on a single attribute, then through filters.
// The attribute a and the atom five from the second part are used again in the third, so a is
// freed at the very end.
TEST_F(AttributeCalls, EachKindAndType) {
    thing_class();
    tell_calls(
        "tests/kernel/attributes/calls/kinds.txt",
        [&] {
            // Stands in for an object's memory, and the offsets below are laid out by hand to keep
            // the fields apart. With elements of up to 16 bytes, the single value at 16 ends by
            // 32, three values at 32 end by 80, and three at 96 end by 144. A larger element or a
            // longer array needs new offsets.
            alignas(16) char owner[256] = {};
            symbol *const get = gensym("get"), *const set = gensym("set");
            for (const char* type :
                 {"char", "long", "int32", "atom_long", "float32", "float64", "symbol", "object",
                  "pointer", "atom", "filepath", "colour", ""}) {
                title(type);
                CALL(attribute_sizeof(gensym(type)));
                // Every kind carries a different access flag, from none to ATTR_FLAG_USER_NOGET,
                // so the four questions about getting and setting are put to each of these cases.
                // Kind and flag change together here, so a difference between two kinds may come
                // from either.
                void* const attributes[] = {
                    attribute_new("inside", gensym(type), 0, nullptr, nullptr),
                    attr_offset_new("offset", gensym(type), ATTR_FLAG_NOGET, nullptr, nullptr, 16),
                    attr_offset_array_new("array", gensym(type), 3, ATTR_FLAG_NOSET, nullptr,
                                          nullptr, 0, 32),
                    attr_offset_array_new("counted", gensym(type), 3, ATTR_FLAG_USER_NOSET, nullptr,
                                          nullptr, 8, 96),
                    attribute_threadspecific_new("threads", gensym(type), ATTR_FLAG_USER_NOGET,
                                                 nullptr, nullptr)};
                for (void* const a : attributes) {
                    // The five attributes share this memory, and so do the types of the outer
                    // loop. Without clearing it, bytes stored as a number under one type could be
                    // read as a pointer under "symbol" or "object".
                    std::fill(std::begin(owner), std::end(owner), 0);
                    const auto ask = [a](const char* message) {
                        return (long)object_method(a, gensym(message));
                    };
                    title(((symbol*)object_method(a, gensym("getname")))->name);
                    CALL(ask("canget"), ask("canset"), ask("usercanget"), ask("usercanset"),
                         ask("getflags"), ask("getsize"));
                    CALL((symbol*)object_method(a, gensym("gettype")));
                    // These two types hold addresses, so the plain numbers and words in the lists
                    // below would not do as values for them.
                    const bool objects = !strcmp(type, "object") || !strcmp(type, "pointer");
                    // The lists cover a negative number, two floats of which one has a fraction
                    // and the other exceeds a byte, four atoms for arrays made with a size of 3,
                    // and no atoms at all. The loop variable is a copy, so replacing its atoms
                    // does not affect the next pass.
                    for (std::vector<atom> value :
                         {std::vector<atom>{long_atom(-3)},
                          {float_atom(2.75), float_atom(300)},
                          {symbol_atom("word"), long_atom(1), long_atom(2), long_atom(3)},
                          {}}) {
                        // Puts the attribute itself in place of every atom, because it is an
                        // object at hand that stays alive until the kinds of this type are done.
                        // The empty list stays empty.
                        if (objects)
                            for (atom& each : value)
                                each = object_atom(a);
                        const auto give = [&] {
                            return (long)object_method(a, set, owner, (long)value.size(),
                                                       value.data());
                        };
                        // Result, caller's atoms and stored value stand side by side, which tells
                        // a refused value from one that was converted and shows whether the setter
                        // wrote into the caller's array. The set has to come before the get for
                        // the row to show the new value.
                        CALL(give(), describe(value), held(a, owner));
                        // Into a room of that size, or as long a text as that.
                        const auto as_text = [&](bool into, long most) {
                            // The eight underscores show which characters were left alone. The
                            // array has twelve bytes although only 8 are offered as the size, so
                            // after eight written characters the ninth byte is still zero and ends
                            // the text.
                            char room[12] = "________";
                            // Null leaves it to the attribute to supply the memory, which is then
                            // freed below. The local array must not be freed, hence the test on
                            // into there.
                            char* text = into ? room : nullptr;
                            long size = into ? 8 : 0;
                            // The number most travels in one of two places while the other is 0:
                            // as_text(true, 2) passes 2 and 0, as_text(false, 2) passes 0 and 2.
                            // The size goes in by address, so what is printed at the end is what
                            // the call left in it.
                            const long result =
                                (long)object_method(a, gensym("gettext"), owner, &size, &text,
                                                    into ? most : 0, into ? 0 : most, 0);
                            const std::string answer = (result ? "error " : "") + shown(text);
                            if (!into)
                                sysmem_freeptr(text);
                            return answer + " " + std::to_string(size);
                        };
                        CALL(as_text(false, 0), as_text(true, 1), as_text(true, 2),
                             as_text(true, 3), as_text(false, 1), as_text(false, 2),
                             as_text(false, 3));
                    }
                    long count = 0;
                    atom* atoms = nullptr;
                    // The atoms are copied into a vector so that they can be printed as a list. If
                    // nothing comes back, count 0 and the null pointer make an empty vector.
                    CALL((long)object_method(a, gensym("getformat"), owner, &count, &atoms),
                         std::vector<atom>(atoms, atoms + count));
                    sysmem_freeptr(atoms);
                    // The copy is asked for its value on the same owner and is freed while the
                    // original lives on. The original is freed later, after the loop, so the two
                    // must not both own the same memory.
                    void* const copy = object_clone(a);
                    CALL((symbol*)object_method(copy, gensym("getname")), held(copy, owner));
                    object_free(copy);
                }
                for (void* const a : attributes)
                    object_free(a);
            }

            title("what can be changed");
            void* const a = attribute_new("a", common_sym(long), 0, nullptr, nullptr);
            atom five = long_atom(5);
            object_method(a, set, nullptr, 1, &five);
            // Reads the name and type straight from _attr and not by message. Both pointers are
            // followed without a test, so this relies on them staying non-null through the null
            // setname and settype below.
            state = [&] {
                return held(a, owner) + " " + ((_attr*)a)->name->name + " " +
                       ((_attr*)a)->type->name;
            };
            // The answer is compared with a and printed as true or false, because a raw address
            // would differ from run to run.
            CALL(object_method(a, gensym("setname"), gensym("b")) != a);
            CALL(object_method(a, gensym("setname"), nullptr) != a);
            // The type goes to float64 and, after a null, back to long, so the sizes and setters
            // that follow are tried on an attribute of the type it began with.
            CALL(object_method(a, gensym("settype"), common_sym(float64)) != a);
            CALL(object_method(a, gensym("settype"), nullptr) != a);
            CALL(object_method(a, gensym("settype"), common_sym(long)) != a);
            // Tries a larger size, a negative one and then 1, with state showing what becomes of
            // the stored 5 along the way.
            CALL(object_method(a, gensym("size"), 3) != a);
            CALL(object_method(a, gensym("size"), -1) != a);
            CALL(object_method(a, gensym("size"), 1) != a);
            CALL(object_method(a, gensym("setflags"), 5) != a,
                 (long)object_method(a, gensym("getflags")));
            // Since state goes through get, its text shows whether by_hand has taken over (7 8)
            // and whether the null on the next line takes it away again.
            CALL(object_method(a, gensym("setmethod"), get, (method)by_hand) != a);
            CALL(object_method(a, gensym("setmethod"), get, nullptr) != a);
            // The same set is sent twice, once with refuse_value in place and once after it is
            // removed. A 5 in the first of those rows is the result of refuse_value, not the atom,
            // which happens to be 5 too.
            CALL(object_method(a, gensym("setmethod"), set, (method)refuse_value) != a);
            CALL((long)object_method(a, set, nullptr, 1, &five));
            CALL(object_method(a, gensym("setmethod"), set, nullptr) != a);
            CALL((long)object_method(a, set, nullptr, 1, &five));
            // A name that is neither get nor set. It is asked about again below, through
            // getmethodtype and getmethod.
            CALL(object_method(a, gensym("setmethod"), gensym("other"), (method)by_hand) != a);
            state = nullptr;
            // Four neighbouring bits one at a time, then four higher ones, then each group
            // together: 0x10000 to 0x80000 add up to 0xf0000, and 0x1000000 to 0x8000000 to
            // 0xf000000. The 0 comes last and clears the flags, since a is used again among the
            // filters.
            for (const long flags : {0x10000L, 0x20000L, 0x40000L, 0x80000L, 0x1000000L, 0x2000000L,
                                     0x4000000L, 0x8000000L, 0xf0000L, 0xf000000L, 0L}) {
                object_method(a, gensym("setflags"), flags);
                CALL((long)object_method(a, gensym("getmethodtype"), get), flags,
                     (long)object_method(a, gensym("getmethodtype"), set),
                     (long)object_method(a, gensym("getmethodtype"), gensym("other")));
            }
            CALL(object_method(a, gensym("getmethod"), gensym("other")));

            title("filters");
            // Chosen against the range 0 to 10 used below: -5 lies under it, 30 over it, and 0.6
            // inside it with a fraction that an integer type cannot keep.
            const std::vector<atom> values = {long_atom(-5), float_atom(0.6), long_atom(30)};
            // Copies the three values for each run, so a filter that works in place cannot spoil
            // the next run. The copy is printed after the set to show whether the caller's atoms
            // were altered.
            const auto pass = [&](void* attribute) {
                std::vector<atom> given = values;
                object_method(attribute, set, owner, (long)given.size(), given.data());
                return held(attribute, owner) + ", caller's " + describe(given);
            };
            for (const char* type : {"char", "long", "int32", "float32", "float64", "symbol"})
                for (int way = 0; way < 9; ++way) {
                    // A new attribute for each way, because a filter stays on the attribute it was
                    // added to and would act together with the next one.
                    void* const filtered = attribute_new("f", gensym(type), 0, nullptr, nullptr);
                    // Ways 0 to 2 clip on set with both switches on, then only the second, then
                    // only the first; way 3 clips on get. Ways 4 to 6 add a scale of 2, on set, on
                    // get and through the call that names neither. Ways 7 and 8 use twice, on set
                    // and on get.
                    CALL(way == 0   ? attr_addfilterset_clip(filtered, 0, 10, 1, 1)
                         : way == 1 ? attr_addfilterset_clip(filtered, 0, 10, 0, 1)
                         : way == 2 ? attr_addfilterset_clip(filtered, 0, 10, 1, 0)
                         : way == 3 ? attr_addfilterget_clip(filtered, 0, 10, 1, 1)
                         : way == 4 ? attr_addfilterset_clip_scale(filtered, 2, 0, 10, 1, 1)
                         : way == 5 ? attr_addfilterget_clip_scale(filtered, 2, 0, 10, 1, 1)
                         : way == 6 ? attr_addfilter_clip_scale(filtered, 2, 0, 10, 1, 1)
                         : way == 7 ? attr_addfilterset_proc(filtered, (method)twice)
                                    : attr_addfilterget_proc(filtered, (method)twice),
                         type, way, pass(filtered));
                    // The original is freed before the copy is used, so the copy's filters must
                    // not depend on the attribute they were copied from.
                    void* const copy = object_clone(filtered);
                    object_free(filtered);
                    CALL(pass(copy));
                    object_free(copy);
                }
            CALL(attr_addfilterset_clip(nullptr, 0, 1, 1, 1));
            CALL(attr_addfilterset_proc(nullptr, (method)twice));
            void* const proc = attr_filter_proc_new((method)twice);
            // Function addresses differ between builds, so the row prints whether they match and
            // not the pointer.
            CALL(object_method(proc, gensym("getproc")) == (void*)twice);
            CALL(object_method(proc, gensym("setproc"), (method)refuse_value) != proc,
                 object_method(proc, gensym("getproc")) == (void*)refuse_value);
            // The function is refuse_value by now, which answers 5 and leaves five untouched. It
            // ignores the owner and the attribute, so a different answer in the next two rows,
            // where one of them is null, comes from the filter object itself.
            CALL((long)object_method(proc, gensym("filter"), gensym("filter"), 1, &five, owner, a));
            CALL((long)object_method(proc, gensym("filter"), gensym("filter"), 1, &five, nullptr,
                                     a));
            CALL((long)object_method(proc, gensym("filter"), gensym("filter"), 1, &five, owner,
                                     nullptr));
            // With no function set, the next row shows what the filter object answers by itself.
            object_method(proc, gensym("setproc"), nullptr);
            CALL((long)object_method(proc, gensym("filter"), gensym("filter"), 1, &five, owner, a));
            object_free(proc);
            void* const clip = attr_filter_clip_new();
            // Nothing has been set on this filter yet, so these rows show the values it is created
            // with.
            for (const char* each : {"type", "scale", "min", "max", "usescale", "usemin", "usemax"})
                CALL(read(clip, each), each);
            object_free(clip);
            object_free(a);
        },
        20);
}

// Goes through one thing in order: each attribute by name, attributes added to the object and to
// its attributes, the disabled, hidden and frozen states, then arguments and dictionaries. Values
// carry over from one section to the next, so moving a call changes the rows after it.
TEST_F(AttributeCalls, OfAnObject) {
    thing_class();
    tell_calls("tests/kernel/attributes/calls/object.txt", [&] {
        // Drops what another test may have left, which would otherwise turn up in the first report
        // of notices.
        g_heard.clear();
        thing* const x = thing_new();
        thing* const client = thing_new();
        symbol* const own = gensym("owner");
        // Registering x and attaching client come before the hooks are set, so the client is
        // already listening when the first row is made.
        object_register(common_sym(nobox), own, x);
        object_attach_byptr(client, x);
        object_attr_setvalueof(x, gensym("list"), 0, nullptr); // the class holds it
        // Reads all six attributes and not just the one being set, so a change that spills into
        // another attribute can be seen.
        state = [&] {
            std::string text;
            for (const char* each : {"count", "level", "label", "small", "numbers", "list"})
                text += each + (" " + read(x, each)) + "; ";
            return text;
        };
        happened = notices;
        symbol* const absent = gensym("absent");
        for (const char* each :
             {"count", "level", "label", "small", "numbers", "list", "secret", "absent", ""}) {
            symbol* const name = gensym(each);
            title(each);
            CALL(object_attr_setlong(x, name, 300), object_attr_getlong(x, name));
            CALL(object_attr_setfloat(x, name, 2.75), object_attr_getfloat(x, name));
            CALL(object_attr_setsym(x, name, gensym("word")), object_attr_getsym(x, name));
            // The cast makes the answer a number and not a character; -2 shows what happens to the
            // sign.
            CALL(object_attr_setchar(x, name, -2), (long)object_attr_getchar(x, name));
            CALL(object_attr_getobj(x, name));
            const long longs[] = {1, 2, 3};
            const unsigned char chars[] = {4, 255, 6};
            const float floats[] = {0.5, 1.5, 2.5};
            const double doubles[] = {-0.5, 3, 4};
            symbol* const symbols[] = {gensym("a"), gensym("b"), gensym("c")};
            // These are zeroed for every name, so elements that a call does not fill print as 0 or
            // null and not as the previous attribute's values.
            long longs_back[3] = {};
            unsigned char chars_back[3] = {};
            float floats_back[3] = {};
            double doubles_back[3] = {};
            symbol* symbols_back[3] = {};
            CALL(object_attr_setlong_array(x, name, 3, longs));
            // Asks for two of the three, and prints the third as well to show whether the call
            // wrote past the count it was given.
            CALL(object_attr_getlong_array(x, name, 2, longs_back), longs_back[0], longs_back[1],
                 longs_back[2]);
            CALL(object_attr_setchar_array(x, name, 3, chars));
            CALL(object_attr_getchar_array(x, name, 3, chars_back), chars_back[0], chars_back[1],
                 chars_back[2]);
            CALL(object_attr_setfloat_array(x, name, 3, floats));
            CALL(object_attr_getfloat_array(x, name, 3, floats_back), floats_back[0],
                 floats_back[1], floats_back[2]);
            CALL(object_attr_setdouble_array(x, name, 3, doubles));
            CALL(object_attr_getdouble_array(x, name, 3, doubles_back), doubles_back[0],
                 doubles_back[2]);
            CALL(object_attr_setsym_array(x, name, 3, symbols));
            CALL(object_attr_getsym_array(x, name, 3, symbols_back), symbols_back[0],
                 symbols_back[2]);
            for (const char* text :
                 {"12", "1,5", "two words", "\"quoted one\"", "", " ", "5 6", "5 x", "1e3"}) {
                // Reset for each text, so one that yields nothing is described as empty and not by
                // atoms freed in the previous pass.
                long count = 0;
                atom* atoms = nullptr;
                CALL(object_attr_readtyped(x, name, text, &count, &atoms), text,
                     describe(count, atoms));
                sysmem_freeptr(atoms);
            }
            CALL(object_attr_usercanget(x, name), object_attr_usercanset(x, name));
            CALL(object_attr_gettarget(x, name) == x);
            // An absent attribute prints -1, which also avoids sending getflags to null. Otherwise
            // the mask leaves just the touched bit, so the row does not depend on the other flags.
            CALL(object_attr_touch(x, name),
                 (long)(object_attr_get(x, name)
                            ? (long)object_method(object_attr_get(x, name), gensym("getflags")) &
                                  ATTR_FLAG_TOUCHED
                            : -1));
            void* attribute = nullptr;
            // 7 is neither 0 nor 1, so it shows whether the call wrote an answer. The second call,
            // with "get" in front of the name, starts from what the first one left.
            long is_get = 7;
            CALL(object_attr_method(x, name, &attribute, &is_get) != nullptr, attribute != nullptr,
                 is_get);
            CALL(object_attr_method(x, gensym((std::string("get") + each).c_str()), &attribute,
                                    &is_get) != nullptr,
                 attribute != nullptr, is_get);
        }
        // count was touched in the loop above, so its flags show here whether cleaning takes the
        // mark off again.
        object_attr_cleanall(x);
        CALL((long)object_method(object_attr_get(x, gensym("count")), gensym("getflags")));

        title("attributes of its own");
        atom two[] = {long_atom(1), symbol_atom("b")};
        CALL(object_addattr_atoms(x, "made", common_sym(atom), 0, 2, two), read(x, "made"));
        CALL(object_addattr_parse(x, "parsed", common_sym(long), 0, "5 6"), read(x, "parsed"));
        CALL(object_addattr_format(x, "formatted", common_sym(atom), 0, "ls", 5, own),
             read(x, "formatted"));
        CALL(object_addattr_parse(nullptr, "parsed", common_sym(long), 0, "5 6"));
        // An attribute is an object too and can have attributes of its own. That is why read is
        // given the attribute count here and not x.
        CALL(object_attr_addattr_atoms(x, "count", "first", common_sym(atom), 0, 2, two),
             read(object_attr_get(x, gensym("count")), "first"));
        CALL(object_attr_addattr_parse(x, "count", "second", common_sym(long), 0, "5 6"),
             read(object_attr_get(x, gensym("count")), "second"));
        CALL(object_attr_addattr_format(x, "count", "third", common_sym(atom), 0, "ls", 5, own),
             read(object_attr_get(x, gensym("count")), "third"));
        CALL(object_attr_addattr_parse(x, "absent", "second", common_sym(long), 0, "5 6"));
        CALL(object_attr_enforcelocal(x, gensym("count")));
        CALL(object_attr_enforcelocal(x, gensym("label")));
        CALL(object_attr_enforcelocal(x, absent));
        CALL(object_attr_enforcelocal(x, nullptr));
        CALL(object_attr_attr_get(x, gensym("count"), gensym("first")) != nullptr);
        CALL(object_attr_attr_get(x, absent, gensym("first")));
        CALL(object_attr_attr_getlong(x, gensym("count"), gensym("second")));
        CALL(object_attr_attr_getsym(x, gensym("count"), gensym("third")));
        // second was made as a long from "5 6" and now gets 1 and the symbol b, which shows what a
        // long attribute makes of a symbol.
        CALL(object_attr_attr_setvalueof(x, gensym("count"), gensym("second"), 2, two),
             read(object_attr_get(x, gensym("count")), "second"));
        CALL(object_attr_attr_setvalueof(x, absent, gensym("second"), 2, two));
        long count = 0;
        atom* atoms = nullptr;
        CALL(object_attr_attr_getvalueof(x, gensym("count"), gensym("first"), &count, &atoms),
             describe(count, atoms));
        sysmem_freeptr(atoms);
        // The array has just been freed, so the pointer and the count are cleared before they are
        // passed in again.
        atoms = nullptr;
        count = 0;
        CALL(object_attr_attr_getvalueof(x, absent, gensym("first"), &count, &atoms), count);
        symbol** names = nullptr;
        CALL(object_attr_getnames(x, &count, &names), count);
        // Sorted by text, because the order of the names is not what is tested. Comparing the
        // symbol pointers would give an order that changes between runs.
        std::sort(names, names + count,
                  [](symbol* a, symbol* b) { return strcmp(a->name, b->name) < 0; });
        for (long i = 0; i < count; ++i)
            CALL(names[i]);
        sysmem_freeptr(names);

        title("disabled, hidden, frozen");
        for (symbol* const name : {gensym("label"), absent}) {
            CALL(object_attr_getdisabled(x, name));
            // 5 and not 1, to show whether the number is kept or reduced to yes or no. level is
            // read alongside to show that only the named attribute is affected.
            CALL(object_attr_setdisabled(x, name, 5), object_attr_getdisabled(x, name),
                 object_attr_getdisabled(x, gensym("level")));
            CALL(object_attr_setdisabled(x, name, 0), object_attr_getdisabled(x, name));
            CALL(object_attr_setinvisible(x, name, 1),
                 object_attr_attr_getlong(x, name, gensym("invisible")));
            CALL(object_attr_setinvisible(x, name, 0),
                 object_attr_attr_getlong(x, name, gensym("invisible")));
            CALL(object_attr_freeze(x, name, 0));
            // Gives the result and the value in one text and passes only straight through, so each
            // state below can be asked for in both forms.
            const auto frozen = [&](long only) {
                long ac = 0;
                atom* av = nullptr;
                const long result = object_attr_getvalueof_frozen(x, name, only, &ac, &av);
                const std::string text = std::to_string(result) + " " + describe(ac, av);
                sysmem_freeptr(av);
                return text;
            };
            CALL(frozen(0), frozen(1));
            CALL(object_attr_freeze(x, name, 1), frozen(0), frozen(1));
            // The value moves on while the earlier one is frozen, so the next row can tell the two
            // apart. The freeze after it shows whether a second freeze takes up the new value.
            object_attr_setsym(x, name, gensym("later"));
            CALL(frozen(0), frozen(1));
            CALL(object_attr_freeze(x, name, 1), frozen(1));
            CALL(object_attr_freeze(x, name, 0), frozen(0), frozen(1));
            atom* enabled = nullptr;
            count = 0;
            CALL(object_attr_getenumenabled(x, name, &count, &enabled), count);
            CALL(object_attr_setenumenabled(x, name, 2, two));
            CALL(object_attr_getenumenabled(x, name, &count, &enabled), describe(count, enabled));
            sysmem_freeptr(enabled);
        }

        title("arguments");
        // Thirteen atoms: a plain 1 and a lone "@" come before the first named attribute at index
        // 2. @numbers has two values, while @absent and @list have none after them.
        std::vector<atom> arguments = {long_atom(1),
                                       symbol_atom("@"),
                                       symbol_atom("@count"),
                                       long_atom(5),
                                       symbol_atom("@label"),
                                       symbol_atom("word"),
                                       symbol_atom("@numbers"),
                                       long_atom(7),
                                       long_atom(8),
                                       symbol_atom("@secret"),
                                       long_atom(9),
                                       symbol_atom("@absent"),
                                       symbol_atom("@list")};
        CALL(attr_args_offset((short)arguments.size(), arguments.data()));
        // A length of 2 ends just before @count, so just the 1 and the lone "@" are in view.
        CALL(attr_args_offset(2, arguments.data()));
        CALL(attr_args_offset(0, arguments.data()));
        CALL(attr_args_offset(3, nullptr));
        CALL(attr_args_process(x, (short)arguments.size(), arguments.data()));
        CALL(attr_args_process(x, 0, arguments.data()));
        _dictionary* const d = dictionary_new();
        CALL(attr_args_dictionary(d, (short)arguments.size(), arguments.data()), json(d));
        // d already holds what the arguments gave, so these entries are added to it before the
        // whole is applied to x.
        dictionary_appendstring(d, gensym("label"), "a string");
        dictionary_appendfloat(d, gensym("level"), 0.25);
        dictionary_appendsym(d, gensym("style"), gensym("ignored"));
        // Neither a number nor a symbol, this atom is put under label and count before the second
        // run, to show what attributes make of such a value.
        atom mark = typed_atom(ATYPE_DOLLAR, 3);
        CALL(attr_dictionary_process(x, d));
        dictionary_appendatom(d, gensym("label"), &mark);
        dictionary_appendatom(d, gensym("count"), &mark);
        dictionary_appenddictionary(d, gensym("list"), dictionary_new());
        CALL(attr_dictionary_process(x, d));
        CALL(attr_dictionary_check(x, d));
        // The dictionary gives level 0.5 next, where it gave 0.25 before, so the state after
        // processing shows whether the flag kept the new value out.
        object_method(object_attr_get(x, gensym("level")), gensym("setflags"),
                      (long)ATTR_FLAG_NODICT);
        dictionary_appendfloat(d, gensym("level"), 0.5);
        CALL(attr_dictionary_process(x, d));
        CALL(attr_dictionary_check(x, d));
        // Puts the flags back, so the mark does not stay on the attribute for later use.
        object_method(object_attr_get(x, gensym("level")), gensym("setflags"), 0L);
        object_free(d);
        for (const char* each : {"count", "list", "absent"}) {
            // value and again are two separate reads of one attribute, compared by content; frozen
            // asks for the frozen value. They live for one pass of the loop, so they are gone
            // before x is freed.
            const AttributeValue value(x, gensym(each)), again(x, gensym(each)),
                frozen(x, gensym(each), true);
            CALL(value.count, value.equals(again.count, again.atoms), value.equals(0, nullptr),
                 frozen.count);
        }
        CALL(AttributeValue(nullptr, own).count);
        // state reads x, so it is cleared before x goes. The client is freed first, while the
        // object it is attached to still exists.
        state = nullptr;
        object_free(client);
        object_free(x);
    });
}

namespace {

// The header comes first so that a pointer to a rowed can be used as an object. The rows below
// take their offsets from these fields, and the length of numbers has to match the .size of 3
// given there.
struct rowed {
    object header;
    int64_t number;
    int64_t numbers[3];
    object* owner;
};

// Answers one more than the number of atoms, so even a call without any gives a non-null result;
// one atom gives 2.
void* run_command(void*, symbol* name, long argc, atom*, atom*) {
    post("command %s %ld", name->name, argc);
    return (void*)(argc + 1);
}
// Says yes to every name, so what it posts shows whether it was asked at all.
void* may_run(void*, symbol* name) {
    post("enabler %s", name->name);
    return (void*)1;
}
// Answers null, which tells it apart from run_command, whose answer to one atom is 2.
void* handle_message(void*, symbol* name, long, atom*, atom*) {
    post("handler %s", name->name);
    return nullptr;
}

} // namespace

TEST_F(AttributeCalls, OfAClass) {
    // Static, so the class is made and registered once and stays. Changes to its attributes
    // therefore outlast the test body, which is why min is put back further down.
    static zubclass* const c = [] {
        zubclass* const made = class_new("rowed", nullptr, nullptr, sizeof(rowed), nullptr, 0);
        // Values are written as text, and fields left out of a row take their defaults: inside
        // gives no offset, so no field of rowed belongs to it. owner and fixed name the same field
        // and differ by ATTR_FLAG_NOSET, so a set can be compared with and without the flag.
        class_addrows(
            made,
            std::initializer_list<attributerow>{
                {.name = "number",
                 .type = "long",
                 .offset = offsetof(rowed, number),
                 .category = "Kind",
                 .label = "A Number",
                 .style = "onoff",
                 .marks = "save basic",
                 .standard = "5",
                 .defaultname = "6",
                 .enumvals = "Off On 3",
                 .alias = "numbers",
                 .min = "1"},
                {.name = "numbers", .type = "long", .offset = offsetof(rowed, numbers), .size = 3},
                {.name = "inside", .type = "symbol", .marks = "save"},
                {.name = "owner",
                 .type = "object",
                 .flags = ATTR_FLAG_NOSET,
                 .offset = offsetof(rowed, owner)},
                {.name = "fixed", .type = "object", .offset = offsetof(rowed, owner)},
            });
        // run has an enabler and no handler, handled the other way round, so each of the two is
        // seen working alone.
        class_addcommand(made, (method)run_command, (method)may_run, nullptr, "run");
        class_addcommand(made, (method)run_command, nullptr, (method)handle_message, "handled");
        class_register(common_sym(nobox), made);
        return made;
    }();
    tell_calls("tests/kernel/attributes/calls/class.txt", [&] {
        auto* const x = (rowed*)object_alloc(c);
        // The owner is printed as a word, since its address would change between runs. The first
        // and last of numbers show whether a set reached the whole length.
        state = [x] {
            return std::to_string(x->number) + ", " + std::to_string(x->numbers[0]) + " " +
                   std::to_string(x->numbers[2]) + (x->owner ? ", owned" : "");
        };
        for (const char* each : {"number", "numbers", "inside", "owner", "fixed"}) {
            title(each);
            void* const attribute = class_attr_get(c, gensym(each));
            for (const char* part : {"label", "category", "style", "alias", "save", "basic",
                                     "default", "defaultname", "min", "enumvals"})
                CALL(class_attr_attr_get(c, gensym(each), gensym(part)) != nullptr, part,
                     read(attribute, part));
            const atom three[] = {long_atom(7), long_atom(8), long_atom(9)};
            // x given as its own value can leave x->owner pointing at x when set through fixed,
            // which names the same field without the flag.
            const atom itself = object_atom(x);
            CALL(object_attr_setvalueof(x, gensym(each), 3, (atom*)three));
            CALL(object_attr_setvalueof(x, gensym(each), 1, (atom*)&itself), read(x, each));
        }
        atom seven = long_atom(7);
        CALL(class_attr_attr_setvalueof(c, gensym("number"), gensym("min"), 1, &seven));
        long count = 0;
        atom* atoms = nullptr;
        CALL(class_attr_attr_getvalueof(c, gensym("number"), gensym("min"), &count, &atoms),
             describe(count, atoms));
        sysmem_freeptr(atoms);
        // Returns min to the 1 it had in its row, because the class is kept after this block.
        atom one = long_atom(1);
        class_attr_attr_setvalueof(c, gensym("number"), gensym("min"), 1, &one);
        CALL(class_attr_attr_get(c, gensym("absent"), gensym("min")));
        CALL(class_attr_attr_setvalueof(c, gensym("absent"), gensym("min"), 1, &seven));
        CALL(class_attr_addattr_parse(c, "absent", "min", common_sym(long), 0, "1"));

        title("commands");
        for (const char* each : {"run", "handled", "absent"}) {
            symbol* const name = gensym(each);
            // Starts as run_command, so a false in the next row means that the call wrote
            // something else. No earlier step stores may_run, so a match with it further down must
            // come from object_getenabler.
            method function = (method)run_command;
            CALL(object_getcommand(x, name, &function), each, function == (method)run_command);
            CALL(object_getcommand(x, name, nullptr));
            CALL(object_getenabler(x, name, &function), function == (method)may_run);
            CALL(object_commandenabled(x, name));
            CALL(object_handlecommand(x, name, 1, &seven, nullptr));
            CALL(object_method_typed(x, name, 1, &seven, nullptr));
        }
        CALL(class_addcommand(nullptr, (method)run_command, nullptr, nullptr, "x"));
        CALL(class_addcommand(c, (method)run_command, nullptr, nullptr, nullptr));
        // A count of 7 and a pointer to a local atom make it visible whether the getter overwrites
        // them. Neither is freed afterwards, since the atom is not allocated memory.
        count = 7;
        atoms = &seven;
        CALL(object_attr_obsolete_getter(x, nullptr, &count, &atoms), count, atoms);
        CALL(object_attr_obsolete_setter(x, nullptr, 1, &seven));
        CALL(object_method_obsolete(x));
        // state follows x and is cleared first. The owner may be x itself after the sets above, so
        // the field is emptied before the object is freed.
        state = nullptr;
        x->owner = nullptr;
        object_free(x);
    });
}

// Follows four things through registering, attaching, subscribing and back. The rows build on each
// other: the first section needs the space to be empty, and the second starts from a registered as
// one.
TEST_F(AttributeCalls, NamesAndClients) {
    thing_class();
    other_thing_class();
    tell_calls(
        "tests/kernel/attributes/calls/names.txt",
        [&] {
            g_heard.clear();
            symbol *const space = gensym("callspace"), *const nowhere = gensym("no such space");
            symbol *const one = gensym("one"), *const two = gensym("two");
            thing *const a = thing_new(), *const b = thing_new(), *const client = thing_new();
            thing* const other = thing_new(other_thing_class());
            // Gives each thing a name to print in place of its address, which would differ from
            // run to run. state looks names up here too, so a thing added to its list needs an
            // entry.
            names_of_pointers() = {{a, "a"}, {b, "b"}, {client, "client"}, {other, "other"}};
            state = [&] {
                std::string text;
                for (thing* const each : {a, b, client, other}) {
                    // Null at first, so a thing that is not registered prints "-". A thing without
                    // a mobex prints -1 for both counts, which keeps it apart from a count of 0.
                    symbol *name = nullptr, *held = nullptr;
                    object_findregisteredbyptr(&held, &name, each);
                    const mobex* const m = object_mobex_get(each);
                    text += names_of_pointers()[each] + " " + (name ? name->name : "-") + " " +
                            std::to_string(m ? m->retain_count : -1) + " " +
                            std::to_string(m ? m->server_count : -1) + "; ";
                }
                return text;
            };
            happened = notices;
            title("nothing there");
            CALL(object_register(space, one, nullptr));
            CALL(object_register_unique(nullptr, one, a));
            CALL(object_register_unique(gensym(""), one, a));
            CALL(object_register_unique(space, nullptr, a));
            CALL(object_register_unique(space, one, nullptr));
            CALL(object_findregistered(space, one));
            CALL(object_findregistered(space, nullptr));
            CALL(object_findregistered(nullptr, one));
            CALL(object_findregistered(gensym(""), one));
            CALL(object_attach(space, one, client));
            CALL(object_attach(space, nullptr, client));
            CALL(object_attach(space, gensym(""), client));
            CALL(object_detach(space, one, client));
            CALL(object_detach(space, nullptr, client));
            CALL(object_detach_byptr(client, a));
            CALL(object_attach_byptr(client, a));
            CALL(object_subscribe(nullptr, one, nullptr, client));
            CALL(object_subscribe(space, nullptr, nullptr, client));
            CALL(object_subscribe(space, one, nullptr, nullptr));
            CALL(object_unsubscribe(space, one, nullptr, client));
            CALL(object_unsubscribe(space, one, nullptr, nullptr));
            CALL(reg_object_singlesym(nullptr, one));
            CALL(reg_object_singlesym(space, nullptr));
            CALL(object_notify_specific(nullptr, one, nullptr, client));
            CALL(object_notify_specific(a, one, nullptr, nullptr));
            CALL(object_notify_specific(a, one, nullptr, client));
            CALL(object_decrement_registered(a));
            CALL(object_unregister(a));

            title("with each other");
            CALL(object_register(space, one, a));
            // The same object under the same name again, so the counts in state show what a
            // repeated registration adds.
            CALL(object_register(space, one, a));
            CALL(object_findregistered(space, one));
            CALL(object_findregistered(nowhere, one));
            symbol *held = nullptr, *name = nullptr;
            CALL(object_findregisteredbyptr(&held, &name, a), held, name);
            CALL(object_findregisteredbyptr(nullptr, nullptr, a));
            CALL(object_findregisteredbyptr(&held, &name, b), held, name);
            CALL(object_attach(space, one, client));
            // a attached to itself, so it is both the sender and a listener in the notifications
            // below.
            CALL(object_attach(space, one, a));
            CALL(object_attach_byptr(client, a));
            CALL(object_attach_byptr(other, a));
            CALL(object_notify(a, two, nullptr));
            // b has not been attached to a, so this shows whether a notice aimed at one object
            // needs an attachment.
            CALL(object_notify_specific(a, two, nullptr, b));
            CALL(object_detach(space, one, a));
            CALL(object_detach(space, two, client));
            CALL(object_detach(space, one, b));
            CALL(object_notify(a, two, nullptr));
            // b has no name in the space at this point and is to be registered by the attaching
            // call. The answer is printed just as zero or not; the next row then asks for b under
            // a name chosen here.
            CALL(object_attach_byptr_register(client, b, space) == 0,
                 object_findregistered(space, one));
            CALL(object_register(space, two, b));
            CALL(object_decrement_registered(a));
            CALL(object_unregister(a));
            CALL(object_register(space, gensym("three"), a));
            CALL(object_register(space, two, other));
            // Both subscriptions are made while nothing is registered as later, one for a class
            // name and one without. Registering a under that name two rows on shows in the notices
            // what reaches the client.
            CALL(object_subscribe(space, gensym("later"), gensym("test_other_thing"), client));
            CALL(object_subscribe(space, gensym("later"), nullptr, client));
            CALL(object_register(space, gensym("later"), a));
            object_unregister(a);
            CALL(object_unregister(a));
            CALL(object_register(space, gensym("later"), a));
            CALL(object_unsubscribe(space, gensym("later"), nullptr, client));
            long count = 0;
            symbol** names = nullptr;
            CALL(object_register_getnames(space, &count, &names), count);
            std::sort(names, names + count,
                      [](symbol* x, symbol* y) { return strcmp(x->name, y->name) < 0; });
            for (long i = 0; i < count; ++i)
                CALL(names[i]);
            sysmem_freeptr(names);
            CALL(object_register_getnames(nullptr, &count, &names));
            // state looks at all four things, so it is cleared before they are freed. The
            // unregistering comes next, so the names are given up while the objects still exist.
            state = nullptr;
            object_unregister(a);
            object_unregister(a);
            object_unregister(b);
            for (thing* each : {client, a, a, b}) // a is held twice
                object_free(each);
        },
        0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
