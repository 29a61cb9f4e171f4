// The short helpers of the kernel's headers, and its tables.
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/cleaning.h"
#include "kernel/codecs/json.h"
#include "kernel/codecs/parametersyms.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/containers/heldpath.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "tests/kernel/attributes/thing.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "tests/support/stored.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>
#include <thread>
#include <vector>

using SmallParts = KernelTest;

// The gensym_tr upcall is replaced by one that adds ", translated" to its text, so the stored list
// shows which parameter symbols are made through translation and which are not.
TEST_F(SmallParts, SymbolsOfParametersHaveTheirTexts) {
    const auto translated = g_upcalls.gensym_tr;
    g_upcalls.gensym_tr = [](const char* text) {
        return gensym((std::string(text) + ", translated").c_str());
    };
    // parameter_symbol_init works on a global table. The old pointers are kept here and copied
    // back before the comparison, so tests that run later see the table as it was.
    const std::vector<symbol*> before(s_param_syms, s_param_syms + PARAMETER_SYMBOLS_COUNT);
    parameter_symbol_init();
    std::string all;
    for (int i = 0; i < PARAMETER_SYMBOLS_COUNT; ++i)
        all += std::to_string(i) + " " + (s_ps[i] ? s_ps[i]->name : "none") + "\n";
    g_upcalls.gensym_tr = translated;
    std::copy(before.begin(), before.end(), s_param_syms);
    expect_stored("tests/kernel/parametersymbols.txt", all);
}

TEST_F(SmallParts, TextsNestAsDeepAsTheyMay) {
    // The outer object counts as one level, so depth - 1 brackets bring the total to depth. With
    // 2000 that is 1999 arrays in one object, which must parse, and with 2001 the result must be
    // null. The literal 2000 also pins the value of json_max_nesting.
    for (const long depth : {json_max_nesting, json_max_nesting + 1}) {
        const std::string inner = std::string(depth - 1, '[') + std::string(depth - 1, ']');
        _dictionary* const d = dictionary_fromjson(("{\"a\":" + inner + "}").c_str());
        EXPECT_EQ(d != nullptr, depth == 2000) << depth;
        if (d)
            object_free(d);
    }
}

// A blank follows each name, the last one too, so one key "x" gives "x " and no keys give an empty
// text.
static std::string names_of(const std::vector<symbol*>& keys) {
    std::string all;
    for (const symbol* const key : keys)
        all += key->name + std::string(" ");
    return all;
}

TEST_F(SmallParts, DictionariesGiveTheirParts) {
    _dictionary* const d = dictionary_fromjson(
        R"({"z":1,"a":{"b":2},"m":[{"c":3},4,{"d":5}],"e":{},"text":"x","one":[7]})");
    EXPECT_EQ(names_of(keys_of(d)), "z a m e text one ");
    // The cast picks the overload, since a bare nullptr would fit the dictionary and the hashtab
    // version alike.
    EXPECT_EQ(names_of(keys_of((_dictionary*)nullptr)), "");
    _hashtab* const table = hashtab_new(0);
    EXPECT_EQ(names_of(keys_of(table)), "");
    hashtab_storelong(table, "x"_sym, 1);
    EXPECT_EQ(names_of(keys_of(table)), "x ");
    hashtab_storelong(table, "y"_sym, 1);
    // With two keys just the number is compared, so the test does not depend on the order in which
    // a hashtab lists them.
    EXPECT_EQ(keys_of(table).size(), 2u);
    EXPECT_EQ(keys_of((_hashtab*)nullptr).size(), 0u);
    object_free(table);

    EXPECT_EQ(names_of(keys_of(dictionary_in(d, "a"_sym))), "b ");
    // In turn a number, an array, a string, a missing key and a null key: none of them is a
    // dictionary, so each gives null.
    for (symbol* const key : {"z"_sym, "m"_sym, "text"_sym, "absent"_sym, (symbol*)nullptr})
        EXPECT_EQ(dictionary_in(d, key), nullptr);
    EXPECT_EQ(dictionary_in((_dictionary*)nullptr, "a"_sym), nullptr);
    const atom holder = object_atom(d), number = long_atom(1);
    EXPECT_EQ(dictionary_in(&holder, "a"_sym), dictionary_in(d, "a"_sym));
    EXPECT_EQ(dictionary_in(&number, "a"_sym), nullptr);

    std::string parts;
    for (const char* key : {"m", "a", "e", "one", "z", "absent"}) {
        for (_dictionary* const each : dictionaries_in(d, gensym(key)))
            parts += "{" + names_of(keys_of(each)) + "}";
        parts += ";";
    }
    // "m" gives its two dictionaries and passes over the 4 between them, "a" counts as a list of
    // one, and "e" is found although it is empty. The array of a number, the plain number and the
    // missing key leave just their semicolons.
    EXPECT_EQ(parts, "{c }{d };{b };{};;;;");
    EXPECT_TRUE(dictionaries_in(nullptr, "m"_sym).empty());

    // A walk links a dictionary to the walk around it. is_inside follows these links outwards: "a"
    // is inside itself and d, while d is not inside "a", and the sibling "e" is not on the chain.
    const dictionary_walk outer = {d, nullptr}, walk = {dictionary_in(d, "a"_sym), &outer};
    EXPECT_TRUE(walk.is_inside(d) && walk.is_inside(walk.dictionary) && outer.is_inside(d));
    EXPECT_FALSE(outer.is_inside(walk.dictionary) || walk.is_inside(dictionary_in(d, "e"_sym)));
    object_free(d);
}

// True if the calling thread holds the lock and another thread, asking the same lock, is told that
// it does not. The join comes before held is read, so the two threads do not race.
static bool is_held(_dictionary* d) {
    bool held = true;
    std::thread([&] { held = ((recursive_wordlock*)d->mutex)->isheld(); }).join();
    return lock_isheld(*(recursive_wordlock*)d->mutex) && !held;
}

TEST_F(SmallParts, DictionariesOnAPathStayLocked) {
    _dictionary* const d = dictionary_fromjson(R"({"a":{"b":{"c":5}}})");
    _dictionary *const a = dictionary_in(d, "a"_sym), *const b = dictionary_in(a, "b"_sym);
    dictionary_readonly(d, 0); // what is read from a text takes no locks
    long count = 0;
    atom* atoms = nullptr;
    dictionary_transaction_lock(d);
    {
        // The inner locks last as long as path does. When this block ends, a and b are free again,
        // while d stays locked by the transaction around it.
        HeldPath path;
        EXPECT_EQ(dictionary_get_held(path, d, "a::b::c"_sym, &count, &atoms, nullptr), 0);
        EXPECT_EQ(describe(count, atoms), "l5");
        EXPECT_TRUE(is_held(a) && is_held(b));
    }
    EXPECT_FALSE(is_held(a) || is_held(b));
    {
        HeldPath path;
        _dictionary* found = nullptr;
        symbol* key = nullptr;
        int32_t index = 0;
        atom name = symbol_atom("a::b::c");
        // The parse stops at the dictionary that holds the last key, so for a::b::c it finds b,
        // with a and b locked on the way.
        EXPECT_EQ(dictobj_key_parse_held(path, nullptr, d, &name, 0, &found, &key, &index), 0);
        EXPECT_TRUE(found == b && is_held(a) && is_held(b));
    }
    EXPECT_FALSE(is_held(a) || is_held(b));
    dictionary_transaction_unlock(d);
    EXPECT_FALSE(is_held(d));
    // The fast style forks without starting the test program anew, so the child process has d in
    // the state reached here, with its lock released.
    GTEST_FLAG_SET(death_test_style, "fast");
    EXPECT_DEATH(needs_transaction(d), "without the lock");
    // A read-only dictionary needs no transaction, and neither does a null pointer. Both calls
    // must return, where the one above ended its process.
    dictionary_readonly(d, 1);
    needs_transaction(d);
    needs_transaction(nullptr);
    object_free(d);
}

// Whether attributes say that somebody touched them.
static std::string touched(void* x) {
    std::string all;
    // The & binds tighter than the ?:, and += takes the whole conditional, so a name is added when
    // its touched bit is set.
    for (const char* each : {"count", "level"})
        all += (long)object_method(object_attr_get(x, gensym(each)), "getflags"_sym) &
                       ATTR_FLAG_TOUCHED
                   ? std::string(each) + " "
                   : "";
    return all;
}

TEST_F(SmallParts, ObjectsShareTheCleaningOfTheirClass) {
    thing *const x = thing_new(), *const other = thing_new(other_thing_class());
    // x gets a "level" of its own here, while its "count" stays the one of the class. The two
    // therefore behave differently once cleaning is shared.
    object_attr_enforcelocal(x, "level"_sym);
    const auto touch = [&] {
        for (thing* const each : {x, other})
            for (symbol* const name : {"count"_sym, "level"_sym})
                object_attr_touch(each, name);
    };
    touch();
    EXPECT_EQ(touched(x) + touched(other), "count level count level ");
    object_attr_cleanall(x);
    EXPECT_EQ(touched(x) + touched(other), "count level ");
    object_attr_cleanall(other);
    EXPECT_EQ(touched(other), "");
    touch();
    {
        // While a SharedCleaning lives, cleaning the attributes of a class is put off until the
        // outermost one ends. The end of inner therefore leaves "count" of x and both attributes
        // of other touched, and the end of outer cleans them.
        const SharedCleaning outer;
        {
            const SharedCleaning inner;
            object_attr_cleanall(x);
            object_attr_cleanall(x);
            object_attr_cleanall(other);
        }
        EXPECT_EQ(touched(x) + touched(other), "count count level "); // its own one is clean
    }
    EXPECT_EQ(touched(x) + touched(other), "");
    touch();
    { const SharedCleaning again; }
    EXPECT_EQ(touched(x) + touched(other), "count level count level "); // nobody asked for it
    object_attr_cleanall(x);
    object_attr_cleanall(other);
    object_free(x);
    object_free(other);
}

namespace {

// The object comes first, so a pointer to an Answering is also a pointer to its object.
struct Answering {
    object ob;
    symbol* word;
};
long answer_number(Answering*) {
    return 5;
}
symbol* answer_word(Answering* x) {
    return x->word;
}
void* answer_object(Answering* x) {
    return x;
}

} // namespace

TEST_F(SmallParts, GettersHandOutWhatAFunctionAnswers) {
    // The initialiser of a static runs once, so the class is built a single time even if the test
    // is repeated in one process.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("answering", nullptr, nullptr, sizeof(Answering), nullptr, 0);
        class_addrows(made, std::initializer_list<attributerow>{
                                {.name = "number", .type = "long", .get = get_value<answer_number>},
                                {.name = "word", .type = "symbol", .get = get_value<answer_word>},
                                {.name = "itself", .type = "object", .get = get_value<answer_object>},
                            });
        return made;
    }();
    auto* const x = (Answering*)object_alloc(c);
    x->word = nullptr;
    EXPECT_EQ(object_attr_getlong(x, "number"_sym), 5);
    // A function that answers a null symbol must not hand out a null pointer: the getter gives ps_
    // in its place.
    EXPECT_EQ(object_attr_getsym(x, "word"_sym), ps_);
    x->word = "word"_sym;
    EXPECT_EQ(describe(x, "word"), "sword");
    EXPECT_EQ(object_attr_getobj(x, "itself"_sym), x);
    atom room[2] = {};
    long count = 2;
    atom* atoms = room;
    // With room from the caller the getter writes there: the count drops from 2 to 1 and the
    // pointer stays. Without a count it refuses.
    EXPECT_EQ(get_value<answer_number>(x, nullptr, &count, &atoms), 0);
    EXPECT_TRUE(count == 1 && atoms == room);
    EXPECT_EQ(get_value<answer_number>(x, nullptr, nullptr, &atoms), KERR_GENERIC);
    object_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
