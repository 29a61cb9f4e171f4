/*
 * Tests attribute objects by themselves and then through the objects that have them. The first
 * fixture asks an attribute for its getter and setter and calls them on a plain block of bytes
 * that serves as the owner, so a test can check each byte that was written. It covers conversion,
 * storage inside the attribute or at an offset in the owner, filters, values per thread,
 * concurrent access, text and failing allocations. The second fixture reads and writes the
 * attributes of a thing by name, as C values and arrays.
 */
#include "kernel/attributes/attributes.h"
#include "tests/kernel/attributes/thing.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/kernel.h"
#include "zub/atom.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <atomic>
#include <cmath>
#include <memory>
#include <set>
#include <thread>

using Atoms = std::vector<atom>;

// Attributes alone, read and written the way that objects do it.
class Attributes : public KernelTest {
protected:
    long set(void* attribute, Atoms atoms) { return set(attribute, atoms.size(), atoms.data()); }
    // The setter is asked for on each call, as an object would do it. The caller's pointer is
    // passed on unchanged, so a test can check afterwards that its atoms were left alone.
    long set(void* attribute, long count, atom* atoms) {
        auto setter = (method)object_method(attribute, gensym("getmethod"), gensym("set"));
        return (long)setter(owner, attribute, count, atoms);
    }
    // The null pointer makes the getter allocate the atoms, which are freed here once they are
    // described. A failure becomes text such as "error -4", so it can be compared like a value.
    std::string get(void* attribute) {
        auto getter = (method)object_method(attribute, gensym("getmethod"), gensym("get"));
        long count = 0;
        atom* atoms = nullptr;
        if (long result = (long)getter(owner, attribute, &count, &atoms))
            return "error " + std::to_string(result);
        std::string result = describe(count, atoms);
        sysmem_freeptr(atoms);
        return result;
    }
    // Zeroed for each test and aligned, since the tests place 8-byte values at offsets such as 48
    // and 96 and read them back through int64_t pointers.
    alignas(16) char owner[256] = {};
};

// Each value goes to three places: inside the attribute, to one field at 48 and to an array of
// three at 96. A char keeps the low 8 bits without a sign, so 300 reads as 300 - 256 = 44 and -1
// as 255; an int32 keeps 32 bits with a sign, so 2^32 - 1 reads as -1. A float becomes an integer
// by dropping its fraction, -2.7 to -2. Only "filepath" reads differently by place.
TEST_F(Attributes, ConvertValuesByTheirType) {
    const struct {
        const char* type;
        atom value;
        const char *inside, *at_offset; // what a value of each place reads back as
    } cases[] = {
        {"char", long_atom(300), "l44", "l44"},
        {"char", long_atom(-1), "l255", "l255"},
        {"long", long_atom(-5000000000), "l-5000000000", "l-5000000000"},
        {"atom_long", float_atom(-2.7), "l-2", "l-2"},
        {"int32", long_atom((1L << 32) - 1), "l-1", "l-1"},
        {"float32", float_atom(0.5), "f0.5", "f0.5"},
        {"float64", long_atom(3), "f3", "f3"},
        {"symbol", symbol_atom("hello"), "shello", "shello"},
        {"symbol", long_atom(3), "s", "s"},
        {"atom", symbol_atom("hello"), "shello", "shello"},
        {"atom", long_atom(3), "l3", "l3"},
        {"filepath", long_atom(-7), "l0", "l-7"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        // The check of the neighbouring bytes below relies on zeros, so what the last case wrote
        // has to go.
        for (char& each : owner)
            each = 0;
        void* inside = attribute_new("a", gensym(c.type), 0, nullptr, nullptr);
        void* offset = attr_offset_new("a", gensym(c.type), 0, nullptr, nullptr, 48);
        void* array = attr_offset_array_new("a", gensym(c.type), 3, 0, nullptr, nullptr, 0, 96);
        EXPECT_EQ(set(inside, {c.value, c.value}), KERR_NONE);
        EXPECT_EQ(get(inside), std::string(c.inside) + " " + c.inside);
        EXPECT_EQ(set(offset, {c.value}), KERR_NONE);
        EXPECT_EQ(get(offset), c.at_offset);
        // Four values for an array of three: the last one is dropped and must not land behind the
        // array.
        EXPECT_EQ(set(array, {c.value, c.value, c.value, c.value}), KERR_NONE);
        EXPECT_EQ(get(array), std::string(c.at_offset) + " " + c.at_offset + " " + c.at_offset);

        // Nothing next to the value was touched.
        const long size = attribute_sizeof(gensym(c.type));
        // Allowed to change are the field at 48 and three elements from 96. With a size of 8 these
        // are the bytes 48 to 55 and 96 to 119.
        for (size_t i = 0; i < sizeof owner; ++i)
            if (i < 48 || (i >= 48 + (size_t)size && i < 96) || i >= 96 + 3 * (size_t)size) {
                ASSERT_EQ(owner[i], 0) << i;
            }
        for (void* x : {inside, offset, array})
            object_free(x);
    }
    EXPECT_EQ(posted(), "");
    // An unknown type has size 0 and is reported, and a null type is reported as 'NULL'.
    EXPECT_EQ(attribute_sizeof(gensym("colour")), 0);
    EXPECT_EQ(attribute_sizeof(nullptr), 0);
    EXPECT_EQ(posted(), "attribute: unknown type 'colour'\nattribute: unknown type 'NULL'");
}

// A value kept inside starts as a single zero and takes its size from the last list set. The
// "size" message cuts it or fills it up with zeros: after 3 was cut off, growing to four elements
// gives 0 in its place and not the old 3.
TEST_F(Attributes, HoldAnyNumberOfValuesInside) {
    void* a = attribute_new("a", gensym("float64"), 0, nullptr, nullptr);
    EXPECT_EQ(get(a), "f0");
    set(a, {float_atom(1), float_atom(2), float_atom(3)});
    EXPECT_EQ(get(a), "f1 f2 f3");
    object_method(a, gensym("size"), 2);
    EXPECT_EQ(get(a), "f1 f2");
    object_method(a, gensym("size"), 4);
    EXPECT_EQ(get(a), "f1 f2 f0 f0");
    EXPECT_EQ(set(a, {}), KERR_NONE);
    EXPECT_EQ(get(a), "");
    EXPECT_EQ(set(a, Atoms(1000, long_atom(1))), KERR_NONE);
    EXPECT_EQ((long)object_method(a, gensym("getsize")), 1000);
    object_free(a);
}

TEST_F(Attributes, CountArraysOrFillThemUp) {
    // The 0 before the 96 is the offset of the count, and 0 means that there is none. Every read
    // then gives all four elements, so a shorter list has to zero the rest: 7 8 becomes 7 8 0 0.
    void* fixed = attr_offset_array_new("a", gensym("long"), 4, 0, nullptr, nullptr, 0, 96);
    set(fixed, {long_atom(1), long_atom(2), long_atom(3), long_atom(4)});
    set(fixed, {long_atom(7), long_atom(8)});
    EXPECT_EQ(get(fixed), "l7 l8 l0 l0");

    // Here the number of elements is kept in the owner at 48, so a read gives just those that were
    // set. Five values are cut to the array's four, and an empty list leaves a count of 0.
    void* counted = attr_offset_array_new("a", gensym("long"), 4, 0, nullptr, nullptr, 48, 96);
    set(counted, {long_atom(5), long_atom(6)});
    EXPECT_EQ(*(int64_t*)(owner + 48), 2);
    EXPECT_EQ(get(counted), "l5 l6");
    set(counted, {long_atom(1), long_atom(2), long_atom(3), long_atom(4), long_atom(5)});
    EXPECT_EQ(get(counted), "l1 l2 l3 l4");
    set(counted, {});
    EXPECT_EQ(get(counted), "");
    object_free(fixed);
    object_free(counted);
}

// An attribute can be given new offsets, a new size and a new name while in use. Later access goes
// to the new place, and what was stored at the old one is neither moved nor cleared.
TEST_F(Attributes, FollowTheirFieldsToAnotherPlace) {
    const auto at = [this](long place) { return *(int64_t*)(owner + place); };
    void* const list = attr_offset_array_new("list", gensym("long"), 2, 0, nullptr, nullptr, 0, 16);
    EXPECT_EQ(set(list, {long_atom(1), long_atom(2), long_atom(3)}), 0);
    EXPECT_EQ(get(list), "l1 l2");
    // From here on the elements start at 64, their count is at 8 and up to four fit. The three
    // values 7, 8 and 9 therefore lie at 64, 72 and 80.
    object_method(list, gensym("offset"), 64L);
    object_method(list, gensym("offsetcount"), 8L);
    object_method(list, gensym("size"), 4L);
    object_method(list, gensym("setname"), gensym("places"));
    EXPECT_EQ(set(list, {long_atom(7), long_atom(8), long_atom(9)}), 0);
    EXPECT_EQ(get(list), "l7 l8 l9");
    EXPECT_EQ(at(8), 3);
    EXPECT_EQ(at(64), 7);
    EXPECT_EQ(at(80), 9);
    EXPECT_EQ(at(16), 1); // as it was left
    EXPECT_EQ(object_method(list, gensym("getoffset")), (void*)64);
    EXPECT_EQ(object_method(list, gensym("getoffsetcount")), (void*)8);
    EXPECT_EQ(object_method(list, gensym("getsize")), (void*)4);
    EXPECT_EQ(object_method(list, gensym("getname")), gensym("places"));
    object_free(list);

    void* const one = attr_offset_new("one", gensym("long"), 0, nullptr, nullptr, 16);
    object_method(one, gensym("offset"), 24L);
    EXPECT_EQ(set(one, {long_atom(5)}), 0);
    EXPECT_EQ(at(24), 5);
    // Still the 1 that the list wrote there before it was moved; the write to 24 didn't touch it.
    EXPECT_EQ(at(16), 1);
    object_free(one);
}

// If the caller passes its own array, the count says on entry how many atoms fit and on return how
// many were written. With room for 2 of the 4 values, two are written; with room for 6, the count
// comes back as 4.
TEST_F(Attributes, FillTheCallersArrayAsFarAsItGoes) {
    void* array = attr_offset_array_new("a", gensym("long"), 4, 0, nullptr, nullptr, 0, 96);
    void* inside = attribute_new("a", gensym("long"), 0, nullptr, nullptr);
    set(array, {long_atom(1), long_atom(2), long_atom(3), long_atom(4)});
    set(inside, {long_atom(1), long_atom(2), long_atom(3), long_atom(4)});
    for (void* a : {array, inside}) {
        auto getter = (method)object_method(a, gensym("getmethod"), gensym("get"));
        atom room[6];
        atom* atoms = room;
        long count = 2;
        // The -1 marks atoms that the getter hasn't written, so a write past the allowed count
        // would show.
        std::fill(std::begin(room), std::end(room), long_atom(-1));
        getter(owner, a, &count, &atoms);
        EXPECT_EQ(atoms, room);
        EXPECT_EQ(describe(3, room), "l1 l2 l-1");
        EXPECT_EQ(count, 2);
        count = 6;
        getter(owner, a, &count, &atoms);
        EXPECT_EQ(count, 4);
        EXPECT_EQ(describe(5, room), "l1 l2 l3 l4 l-1");
        object_free(a);
    }
}

// The value is scaled first and then clipped, and only the upper limit is switched on. So 3
// becomes 6, 7 becomes 14 and then 10, and -9 becomes -18. The work is done on a copy of the
// atoms.
TEST_F(Attributes, ScaleAndClipWhatIsSetNotTheCallersAtoms) {
    void* a = attribute_new("a", gensym("long"), 0, nullptr, nullptr);
    EXPECT_EQ(attr_addfilterset_clip_scale(a, 2, 0, 10, 0, 1), KERR_NONE);
    Atoms atoms = {long_atom(3), long_atom(7), long_atom(-9)};
    set(a, 3, atoms.data());
    EXPECT_EQ(get(a), "l6 l10 l-18");
    EXPECT_EQ(describe(3, atoms.data()), "l3 l7 l-9");
    set(a, Atoms(300, long_atom(1)));
    // With a filter for setting, a list is cut to 256 values; without one, a thousand are kept, as
    // shown in another test.
    EXPECT_EQ((long)object_method(a, gensym("getsize")), 256);

    // A copy has filters of its own.
    void* copy = object_clone(a);
    // Passing null takes the filter away from the original only. The copy still turns 50 into 100
    // and clips it to 10.
    EXPECT_EQ(object_method(a, gensym("filterset"), nullptr), nullptr);
    set(a, {long_atom(50)});
    set(copy, {long_atom(50)});
    EXPECT_EQ(get(a), "l50");
    EXPECT_EQ(get(copy), "l10");
    object_free(a);
    object_free(copy);

    void* scaled = attribute_new("a", gensym("float64"), 0, nullptr, nullptr);
    // This filter works in both directions: 2.5 is stored as 25 and divided by 10 again when read.
    // Once the filter for reading is removed, the stored 25 shows.
    EXPECT_EQ(attr_addfilter_clip_scale(scaled, 10, 0, 0, 0, 0), KERR_NONE);
    set(scaled, {float_atom(2.5)});
    EXPECT_EQ(get(scaled), "f2.5");
    object_method(scaled, gensym("filterget"), nullptr);
    EXPECT_EQ(get(scaled), "f25");
    object_free(scaled);
    EXPECT_EQ(attr_addfilter_clip(nullptr, 0, 1, 1, 1), KERR_GENERIC);
}

// NAN compares false with everything, so plain comparisons would let it through both limits. It
// becomes the lower limit if that is switched on, else the upper one, and it does so before an
// integer type has to convert it.
TEST_F(Attributes, KeepWhatIsNoNumberWithinTheirLimits) {
    const struct {
        const char* type;
        bool min, max;
        const char* value;
    } cases[] = {{"float64", true, true, "f2"},   {"float64", true, false, "f2"},
                 {"float64", false, true, "f10"}, {"long", true, true, "l2"},
                 {"long", false, true, "l10"},    {"char", true, true, "l2"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.type) + " " + c.value);
        void* const a = attribute_new("a", gensym(c.type), 0, nullptr, nullptr);
        attr_addfilterset_clip(a, 2, 10, c.min, c.max);
        set(a, {float_atom(NAN)});
        EXPECT_EQ(get(a), c.value);
        object_free(a);
    }
}

// "get_filterset" answers only with the filter for setting, and with null if there is just one for
// reading.
TEST_F(Attributes, HandOutTheirFilterForSetting) {
    for (const bool sets : {false, true})
        for (const bool gets : {false, true}) {
            SCOPED_TRACE(testing::Message() << sets << gets);
            void* const a = attribute_new("a", gensym("long"), 0, nullptr, nullptr);
            if (sets)
                attr_addfilterset_clip(a, 0, 10, 1, 1);
            if (gets)
                attr_addfilterget_clip(a, 0, 20, 1, 1);
            void* const filter = object_method(a, gensym("get_filterset"));
            EXPECT_EQ(filter != nullptr, sets);
            if (filter) {
                EXPECT_EQ(object_attr_getfloat(filter, gensym("max")), 10);
                // A change to the filter that was handed out counts at once: 50 is now clipped to
                // 15 and no longer to 10. The reading limit of 20 then has nothing left to cut, so
                // it shows only if no filter for setting exists.
                object_attr_setfloat(filter, gensym("max"), 15); // it is the attribute's own
            }
            set(a, {long_atom(50)});
            EXPECT_EQ(get(a), sets ? "l15" : gets ? "l20" : "l50");
            object_free(a);
        }
}

// A filter procedure changes the atoms it is given in place, with the arguments that a setter has.
static long add_one(void* owner, void* attribute, long count, atom* atoms) {
    for (long i = 0; i < count; ++i)
        atom_setlong(atoms + i, atom_getlong(atoms + i) + 1);
    return KERR_NONE;
}

// The procedure runs once on the way in and once on the way out: 1 is stored as 2 and read as 3.
// After the refused replacement 5 still reads as 7, so both filters are in place.
TEST_F(Attributes, RunValuesThroughAProcedure) {
    void* a = attr_offset_new("a", gensym("long"), 0, nullptr, nullptr, 64);
    EXPECT_EQ(attr_addfilterset_proc(a, (method)add_one), KERR_NONE);
    EXPECT_EQ(attr_addfilterget_proc(a, (method)add_one), KERR_NONE);
    set(a, {long_atom(1)});
    EXPECT_EQ(*(int64_t*)(owner + 64), 2);
    EXPECT_EQ(get(a), "l3");
    // What can't filter is refused, and the old filter stays.
    void* no_filter = attribute_new("b", gensym("long"), 0, nullptr, nullptr);
    EXPECT_EQ((long)object_method(a, gensym("filterset"), no_filter), KERR_GENERIC);
    set(a, {long_atom(5)});
    EXPECT_EQ(get(a), "l7");
    object_free(no_filter);
    object_free(a);
}

// A thread that hasn't set the value reads 0, and what it sets stays its own: the first thread
// still sees 5 after the other one set 6. A clone starts at 0 as well, since the value isn't
// copied.
TEST_F(Attributes, KeepOneValueForEachThread) {
    void* a = attribute_threadspecific_new("a", gensym("long"), 0, nullptr, nullptr);
    set(a, {long_atom(5)});
    std::thread([&] {
        EXPECT_EQ(get(a), "l0");
        set(a, {long_atom(6)});
        EXPECT_EQ(get(a), "l6");
    }).join();
    EXPECT_EQ(get(a), "l5");
    void* copy = object_clone(a);
    EXPECT_EQ(get(copy), "l0");
    object_free(copy);
    object_free(a);
    // More at once than a process has keys.
    std::vector<void*> many;
    for (int i = 0; i < 3000; ++i) {
        many.push_back(attribute_threadspecific_new("a", gensym("long"), 0, nullptr, nullptr));
        set(many.back(), {long_atom(i)});
    }
    // Each attribute is freed right after its check while the later ones are still waiting for
    // theirs, so freeing one must leave the values of the others alone.
    for (int i = 0; i < 3000; ++i) {
        ASSERT_EQ(get(many[i]), "l" + std::to_string(i));
        object_free(many[i]);
    }
}

// Two write lists of the same length and of others, and one reads.
TEST_F(Attributes, ShowWholeListsWhileOthersSetThem) {
    void* a = attribute_new("a", gensym("long"), 0, nullptr, nullptr);
    // Every element of a list is the same number, and multiples of 5 make it 30 long instead of
    // 20. A mixture of two lists, or a list of the wrong length, therefore matches none of the
    // expected texts.
    const auto list = [](long value) { return Atoms(value % 5 ? 20 : 30, long_atom(value)); };
    // The reader may come before the first write, so the initial value counts as whole too.
    std::set<std::string> whole = {get(a)};
    for (long value = 1; value <= 20; ++value)
        whole.insert(describe(list(value)));
    std::atomic<int> writers{2};
    // One thread writes the values 1 to 10 and the other 11 to 20, which together are the lists in
    // the set above.
    const auto write = [&](long first) {
        for (long i = 0; i < 20000; ++i)
            set(a, list(first + i % 10));
        --writers;
    };
    std::thread one(write, 1), other(write, 11);
    // Reads until both threads have counted themselves out. They are joined before the attribute
    // is freed, as they use it up to their last write.
    while (writers) {
        const std::string seen = get(a);
        EXPECT_TRUE(whole.contains(seen)) << seen;
    }
    one.join();
    other.join();
    object_free(a);
}

// The flags for users and those for everyone are separate, and so are getting and setting:
// forbidding the user to set leaves "usercanget" at 1.
TEST_F(Attributes, AnswerWhatTheyAre) {
    const struct {
        const char* message;
        long flags, answer;
    } cases[] = {
        {"canget", 0, 1},
        {"canget", ATTR_FLAG_NOGET, 0},
        {"canset", ATTR_FLAG_NOSET, 0},
        {"usercanget", ATTR_FLAG_USER_NOSET, 1},
        {"usercanget", ATTR_FLAG_USER_NOGET, 0},
        {"usercanset", ATTR_FLAG_USER_NOSET, 0},
        {"getflags", 0x303, 0x303},
        {"class_attribute", 0, 1},
    };
    for (const auto& c : cases) {
        void* a = attribute_new("a", gensym("long"), c.flags, nullptr, nullptr);
        EXPECT_EQ((long)object_method(a, gensym(c.message)), c.answer) << c.message;
        object_free(a);
    }
    void* a = attr_offset_new("a", gensym("long"),
                              ATTR_FLAG_GETMODE_A | ATTR_FLAG_GETMODE_B | ATTR_FLAG_SETMODE_C,
                              nullptr, nullptr, 0);
    symbol* type = gensym("getmethodtype");
    // Two mode bits for the getter are read together as one mode, B, while the setter's single bit
    // gives C. A method other than get and set has no mode and answers ATYPE_GIMME.
    EXPECT_EQ((long)object_method(a, type, gensym("get")), ATYPE_MODE_B);
    EXPECT_EQ((long)object_method(a, type, gensym("set")), ATYPE_MODE_C);
    EXPECT_EQ((long)object_method(a, type, gensym("other")), ATYPE_GIMME);
    object_method(a, gensym("settype"), gensym(""));
    EXPECT_EQ(object_method(a, gensym("gettype")), gensym("atom"));
    object_free(a);
}

// A new type keeps the number of elements but not their contents, since the old bytes would mean
// something else: a number would be taken for a pointer to a symbol.
TEST_F(Attributes, StartFromNothingWhenTheirTypeChanges) {
    void* a = attribute_new("a", gensym("char"), 0, nullptr, nullptr);
    const atom set[3] = {{ATYPE_LONG, {.as_long = 1}}, {ATYPE_LONG, {.as_long = 2}}, {}};
    object_method(a, gensym("set"), a, 3, set);
    for (const char* type : {"symbol", "atom", "float64"}) {
        object_method(a, gensym("settype"), gensym(type));
        long count = 0;
        atom* atoms = nullptr;
        object_method(a, gensym("get"), a, &count, &atoms);
        ASSERT_EQ(count, 3) << type;
        for (long i = 0; i < count; ++i)
            EXPECT_EQ(atoms[i].value.as_long, 0) << type;
        sysmem_freeptr(atoms);
        // Going from char to larger types, this would write past the storage if that had kept its
        // old size. It also leaves something nonzero for the next change of type to clear.
        object_method(a, gensym("set"), a, 3, set); // into elements of their size
    }
    object_free(a);
}

// A limit on atoms or characters cuts the text and adds " ...", and 0 means no limit. Characters
// are counted, not bytes, so two of them keep the two-byte letter whole. The size of the caller's
// buffer includes the ending zero: in 3 bytes only "s" fits, as the next letter would need 4, and
// in 8 bytes "1 2 3 ..." is cut to seven characters.
TEST_F(Attributes, ShowTheirValueAsText) {
    const struct {
        const char* type;
        Atoms value;
        long max_atoms, max_chars, room;
        const char* expected;
    } cases[] = {
        {"long", {long_atom(1), long_atom(2), long_atom(3), long_atom(4)}, 3, 0, 0, "1 2 3 ..."},
        {"long", {long_atom(1), long_atom(2)}, 3, 0, 0, "1 2"},
        {"symbol", {symbol_atom("sesame")}, 0, 4, 0, "sesa ..."},
        {"symbol", {symbol_atom("s\xC3\xA4same")}, 0, 2, 0, "s\xC3\xA4 ..."},
        {"symbol", {symbol_atom("s\xC3\xA4same")}, 0, 0, 3, "s"}, // no half characters
        {"long", {long_atom(1), long_atom(2), long_atom(3), long_atom(4)}, 3, 0, 8, "1 2 3 ."},
        {"object", {long_atom(1)}, 0, 0, 0, nullptr},
    };
    for (const auto& c : cases) {
        void* a = attribute_new("a", gensym(c.type), 0, nullptr, nullptr);
        set(a, c.value);
        char room[16] = "";
        long size = c.room;
        // Null asks for an allocated text, which the test then frees. A buffer of the caller's is
        // used as it is and must not be freed.
        char* shown = c.room ? room : nullptr;
        object_method(a, gensym("gettext"), owner, &size, &shown, c.max_atoms, c.max_chars, 0);
        EXPECT_STREQ(shown, c.expected);
        if (!c.room && shown) {
            EXPECT_GT(size, (long)strlen(shown));
            sysmem_freeptr(shown);
        }
        object_free(a);
    }
}

// The format lists the placeholders $1, $2 and so on, one for each element but at least one and at
// most nine: size 0 gives one, and size 12 gives nine.
TEST_F(Attributes, TellTheArgumentsOfTheirMessage) {
    void* a = attribute_new("a", gensym("long"), 0, nullptr, nullptr);
    for (long size : {0, 1, 3, 12}) {
        object_method(a, gensym("size"), size);
        long count = 0;
        atom* atoms = nullptr;
        const long n = (long)object_method(a, gensym("getformat"), owner, &count, &atoms);
        EXPECT_EQ(n, std::clamp(size, 1L, 9L));
        EXPECT_EQ(count, n);
        EXPECT_EQ(describe(1, atoms), "$1");
        EXPECT_EQ(atoms[n - 1].value.as_long, n);
        sysmem_freeptr(atoms);
    }
    object_free(a);
}

// Whichever allocation fails, the original has to stay as it was, and a clone is either missing or
// usable. This is why each step in the body accepts more than one outcome.
TEST_F(Attributes, KeepTheirValueWhenMemoryRunsOut) {
    void* a = attribute_new("a", gensym("long"), 0, nullptr, nullptr);
    set(a, {long_atom(1), long_atom(2)});
    Atoms many(100, long_atom(5));
    for_each_failing_allocation([&] {
        void* copy = object_clone(a);
        if (copy) {
            const std::string before = get(copy);
            // A clone may exist although its value couldn't be copied or couldn't be read.
            EXPECT_TRUE(before == "l1 l2" || before == "" || before == "error -4") << before;
            const long result = set(copy, many);
            const long size = (long)object_method(copy, gensym("getsize"));
            // Setting either succeeds with all 100 values or reports that memory ran out. In the
            // second case the size must not be 100 already, or the attribute would claim elements
            // that it never got.
            EXPECT_EQ(result ? result : size, result ? KERR_OUT_OF_MEMORY : 100);
            EXPECT_NE(result ? size : 0, 100);
            object_free(copy);
        }
        long size = 0;
        char* shown = nullptr;
        object_method(a, gensym("gettext"), owner, &size, &shown, 1, 0, 0);
        // The text is either missing or complete, never cut short by the failure.
        EXPECT_TRUE(!shown || shown == std::string("1 ..."));
        if (shown)
            sysmem_freeptr(shown);
    });
    EXPECT_EQ(get(a), "l1 l2");
    object_free(a);
}

// Attributes of objects, by name.
class ObjectAttributes : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        x = thing_new();
    }
    void TearDown() override {
        object_free(x);
        KernelTest::TearDown();
    }
    thing* x;
};

// Each type of value can be read from an attribute of another type, as the integer 5 is read as
// 5.0.
TEST_F(ObjectAttributes, AreReadAndWrittenAsCValues) {
    EXPECT_EQ(object_attr_setlong(x, gensym("count"), 5), KERR_NONE);
    EXPECT_EQ(x->count, 5);
    EXPECT_EQ(object_attr_getlong(x, gensym("count")), 5);
    EXPECT_EQ(object_attr_getfloat(x, gensym("count")), 5.0);
    object_attr_setfloat(x, gensym("level"), 0.25);
    EXPECT_EQ(object_attr_getfloat(x, gensym("level")), 0.25);
    object_attr_setsym(x, gensym("label"), gensym("hi"));
    EXPECT_EQ(object_attr_getsym(x, gensym("label")), gensym("hi"));

    // One keeps the sign, the other doesn't.
    const unsigned char big = 200;
    // As a signed char 200 is 200 - 256 = -56, and so it is stored. The array function takes
    // unsigned chars and stores 200, which reading a single char turns into -56 again.
    object_attr_setchar(x, gensym("count"), (signed char)big);
    EXPECT_EQ(x->count, -56);
    object_attr_setchar_array(x, gensym("count"), 1, &big);
    EXPECT_EQ(x->count, 200);
    EXPECT_EQ(object_attr_getchar(x, gensym("count")), -56);

    symbol* missing = gensym("missing");
    // Reading what doesn't exist gives zero or null without an error, so only setting can tell a
    // caller that the name is wrong. A null object is refused in the same way.
    EXPECT_EQ(object_attr_getsym(x, missing), nullptr);
    EXPECT_EQ(object_attr_getlong(x, missing), 0);
    EXPECT_EQ(object_attr_getfloat(x, missing), 0.0);
    EXPECT_EQ(object_attr_getobj(x, missing), nullptr);
    EXPECT_EQ(object_attr_setlong(x, missing, 1), KERR_GENERIC);
    EXPECT_EQ(object_attr_setlong(nullptr, missing, 1), KERR_GENERIC);
}

TEST_F(ObjectAttributes, AreReadAndWrittenAsArrays) {
    symbol* list = gensym("list");
    const long few[] = {1, 2, 3, 4, 5};
    EXPECT_EQ(object_attr_setlong_array(x, list, 5, few), KERR_NONE);
    double two[3] = {0, 0, -1};
    // The result is the number of values that the attribute has, 5, even though only two were
    // asked for. A caller must not take it for the number written: the third element still holds
    // its -1.
    EXPECT_EQ(object_attr_getdouble_array(x, list, 2, two), 5);
    EXPECT_EQ(two[1], 2.0);
    EXPECT_EQ(two[2], -1.0);

    std::vector<float> many(1000);
    for (size_t i = 0; i < many.size(); ++i)
        many[i] = i / 4.f;
    EXPECT_EQ(object_attr_setfloat_array(x, list, many.size(), many.data()), KERR_NONE);
    std::vector<float> back(many.size());
    EXPECT_EQ(object_attr_getfloat_array(x, list, back.size(), back.data()), 1000);
    EXPECT_EQ(back, many);
    // Nothing is written for a missing attribute, so the buffer of another type serves only as a
    // valid pointer.
    EXPECT_EQ(object_attr_getlong_array(x, gensym("missing"), 2, (long*)two), 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
