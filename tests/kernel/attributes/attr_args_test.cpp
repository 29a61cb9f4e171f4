/*
 * Tests how attribute arguments are found, applied to an object and collected in a dictionary: a
 * symbol such as @count names an attribute, and the atoms up to the next such name are its values.
 * The fixture gives each test a fresh object and a fresh dictionary. Arguments go either straight
 * to the object through attr_args_process, or into the dictionary through attr_args_dictionary and
 * from there to the object through attr_dictionary_process. The tests then read back what was
 * stored and what was posted.
 */
#include "tests/kernel/attributes/thing.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/zubstring.h"

class AttributeArguments : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        x = thing_new();
        d = dictionary_new();
    }
    void TearDown() override {
        object_free(x);
        object_free(d);
        KernelTest::TearDown();
    }
    // Any nonzero result of dictionary_getatoms reads as "(none)", so a key without a stored value
    // differs from one that describes as text.
    std::string stored(const char* key) {
        long count = 0;
        atom* atoms = nullptr;
        return dictionary_getatoms(d, gensym(key), &count, &atoms) ? "(none)"
                                                                   : describe(count, atoms);
    }
    std::string value(const char* name) { return describe(x, name); }
    thing* x;
    _dictionary* d;
};

// The offset is the index of the first atom that names an attribute, or the count if there is
// none. In the first case two plain values precede "@size", so it is 2; a lone "@" is no name, so
// one atom gives 1.
TEST_F(AttributeArguments, StandBehindTheOrdinaryOnes) {
    const struct {
        std::vector<atom> atoms;
        long offset;
    } cases[] = {
        {{long_atom(1), long_atom(2), symbol_atom("@size"), long_atom(3)}, 2},
        {{long_atom(1), long_atom(2)}, 2},
        {{symbol_atom("@")}, 1},
        {{symbol_atom("@size")}, 0},
    };
    for (auto c : cases)
        EXPECT_EQ(attr_args_offset(c.atoms.size(), c.atoms.data()), c.offset) << c.offset;
    // Without atoms to look at, the count comes back as it was given.
    EXPECT_EQ(attr_args_offset(3, nullptr), 3);
}

// One bad name doesn't end the run: the 99 before the first name is ignored, "@wrong" and
// "@secret" are reported and their values dropped, and the rest is still applied. The second
// "@count" replaces the 1 by 7. "@numbers" gets two values and its other elements read 0, while
// "@list", followed at once by the next name, becomes empty.
TEST_F(AttributeArguments, AreAppliedAsFarAsTheyAreValid) {
    std::vector<atom> atoms = {
        long_atom(99),    symbol_atom("@count"),  long_atom(1),         symbol_atom("@wrong"),
        long_atom(2),     symbol_atom("@secret"), long_atom(3),         symbol_atom("@numbers"),
        long_atom(4),     long_atom(5),           symbol_atom("@list"), symbol_atom("@label"),
        symbol_atom("@"), symbol_atom("@count"),  long_atom(7),
    };
    attr_args_process(x, atoms.size(), atoms.data());
    EXPECT_EQ(x->count, 7);
    EXPECT_EQ(x->label, gensym("@")); // alone it is a value
    EXPECT_EQ(value("numbers"), "l4 l5 l0 l0");
    EXPECT_EQ(value("list"), "");
    EXPECT_EQ(posted(), "\"wrong\" is not a valid attribute argument\n"
                        "\"secret\" is not a valid attribute argument");
}

TEST_F(AttributeArguments, EndWhenAListenerFreesTheObject) {
    std::vector<atom> atoms = {symbol_atom("@count"), long_atom(1), symbol_atom("@small"),
                               long_atom(2)};
    attr_args_dictionary(d, atoms.size(), atoms.data());
    for (bool from_dictionary : {false, true}) {
        SCOPED_TRACE(from_dictionary);
        thing* client = thing_new();
        std::function<void(symbol*)> free_it = [&](symbol*) {
            // Cleared before the object is freed, so that a further notification can't call this
            // function again and free x twice.
            client->on_notify = nullptr;
            object_free(x);
            x = nullptr;
        };
        client->on_notify = &free_it;
        object_attach_byptr_register(client, x, common_sym(nobox));
        if (from_dictionary)
            attr_dictionary_process(x, d);
        else
            attr_args_process(x, atoms.size(), atoms.data());
        EXPECT_EQ(x, nullptr);
        EXPECT_EQ(posted(), "");
        object_free(client);
        // The next round needs a live object, and after the last round TearDown frees this one.
        x = thing_new();
    }
}

TEST_F(AttributeArguments, GoIntoADictionary) {
    std::vector<atom> atoms = {symbol_atom("@a"), long_atom(1), long_atom(2),
                               symbol_atom("@b"), long_atom(3), symbol_atom("@c")};
    attr_args_dictionary(d, atoms.size(), atoms.data());
    EXPECT_EQ(stored("a"), "l1 l2");
    EXPECT_EQ(stored("b"), "l3");
    // A single value is stored as itself and not as an array of one, though dictionary_getatoms
    // reads both kinds.
    EXPECT_FALSE(dictionary_entryisatomarray(d, gensym("b")));
    EXPECT_EQ(stored("c"), "(none)");
}

// What is set last sees what was set before.
static std::vector<std::string> s_order;

// Stands in as setter and only records the call, so s_order shows which attributes were set, in
// which order and with what atoms.
static long note_set(thing* owner, _attr* attribute, long count, atom* atoms) {
    s_order.push_back(std::string(attribute->name->name) + "=" + describe(count, atoms));
    return KERR_NONE;
}

static void add_noting(void* x, const char* name, long flags = 0) {
    object_addattr(x, attribute_new(name, gensym("atom"), flags, nullptr, (method)note_set));
}

// The dictionary holds "parameter_enable" second, yet it is set last. "style", "hidden" and
// "nowhere" never reach a setter, and processing says nothing about them; only
// attr_dictionary_check names the last two.
TEST_F(AttributeArguments, ComeFromADictionaryWithParameterEnableLast) {
    s_order.clear();
    for (const char* name : {"style", "parameter_enable", "text", "many", "whole"})
        add_noting(x, name);
    add_noting(x, "hidden", ATTR_FLAG_NODICT);
    atom yes = long_atom(1);
    // This mark on the attribute makes its setter receive the array as one object, hence
    // "whole=o", where "many" gets its atoms one by one.
    object_attr_addattr_atoms(x, "whole", "atomarray", gensym("long"), 0, 1, &yes);
    object_attr_setlong(x, gensym("count"), 5); // touched

    // The string object among the atoms arrives at the setter as a symbol, hence "many=l1 stwo".
    atom mixed[] = {long_atom(1), {}};
    mixed[1].type = ATYPE_OBJ;
    mixed[1].value.as_obj = string_new("two");
    dictionary_appendsym(d, gensym("style"), gensym("s"));
    dictionary_appendlong(d, gensym("parameter_enable"), 1);
    dictionary_appendstring(d, gensym("text"), "hello");
    dictionary_appendatoms(d, gensym("many"), 2, mixed);
    dictionary_appendatoms(d, gensym("whole"), 1, &yes);
    dictionary_appendlong(d, gensym("hidden"), 1);
    dictionary_appendlong(d, gensym("nowhere"), 1);
    EXPECT_EQ(attr_dictionary_process(x, d), KERR_NONE);
    EXPECT_EQ(s_order, (std::vector<std::string>{"text=shello", "many=l1 stwo", "whole=o",
                                                 "parameter_enable=l1"}));

    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    // Six attributes were added to the object itself, so more than six names means that those of
    // its class are listed too.
    EXPECT_GT(count, 6);
    for (long i = 0; i < count; ++i)
        EXPECT_FALSE(((_attr*)object_attr_get(x, names[i]))->flags & ATTR_FLAG_TOUCHED)
            << names[i]->name;
    sysmem_freeptr(names);

    EXPECT_EQ(posted(), "");
    attr_dictionary_check(x, d);
    EXPECT_EQ(posted(), "invalid attribute hidden\ninvalid attribute nowhere");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
