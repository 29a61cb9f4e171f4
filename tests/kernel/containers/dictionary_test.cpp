/*
 * Tests the dictionary in memory: the order of its keys, who frees its values, what the getters
 * convert, paths into nested dictionaries, and use by several threads. The fixture gives each test
 * an empty dictionary d and frees it afterwards, so values that d owns need no cleanup, while
 * borrowed ones are freed by the test. text_of() walks d in order and is the usual way to compare
 * contents. Several tests also look at d->table and d->order directly, as these have to agree with
 * what the dictionary's own functions answer.
 */
#include "kernel/containers/atomlist.h"
#include "kernel/containers/dictionary.h"
#include "kernel/object/sysmem.h"
#include "tests/kernel/attributes/thing.h"
#include "tests/support/counted.h"
#include "tests/support/kernel.h"
#include "tests/support/listener.h"
#include "zub/atom.h"
#include "zub/symbol.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace {

struct Dictionary : KernelTest {
    void SetUp() override {
        KernelTest::SetUp();
        counted::class_of();
        counted::alive = 0;
        d = dictionary_new();
    }
    void TearDown() override {
        // The hook is global and would outlive the test, so it is taken out before anything is
        // freed or the next test starts.
        g_sysmem_refuse = nullptr;
        if (d)
            object_free(d);
        KernelTest::TearDown();
    }
    // The keys in order, each with its value.
    static std::string text_of(_dictionary* d) {
        std::string text;
        // No captures, since it is handed on as a plain function pointer; the string comes in
        // through the last argument of the walk. Objects show up by their class name, as in
        // b:string.
        const auto add = [](_dictionary_entry* entry, std::string* text) -> long {
            *text += std::string(dictionary_entry_getkey(entry)->name) + ":" +
                     atom_string(&entry->value) + " ";
            return 0;
        };
        dictionary_funall(d, (method)(long (*)(_dictionary_entry*, std::string*))add, &text);
        return text;
    }
    void set(const char* key, long value) { dictionary_appendlong(d, gensym(key), value); }

    _dictionary* d;
    // Members are initialized before SetUp() runs, and gensym() needs the kernel. The comma
    // operator starts it first and then yields the symbol.
    symbol* const a = (start_kernel(), gensym("a"));
};

} // namespace

// A new value for a leaves a in front, but b goes to the end once it has been deleted and set
// again. Ordered keys count from 0, so 1 is c and 3 lies past the end.
TEST_F(Dictionary, KeysKeepTheirPlace) {
    set("a", 1);
    set("b", 2);
    set("c", 3);
    set("a", 4);
    EXPECT_EQ(text_of(d), "a:4 b:2 c:3 ");
    EXPECT_EQ(dictionary_deleteentry(d, gensym("b")), KERR_NONE);
    EXPECT_EQ(dictionary_deleteentry(d, gensym("b")), KERR_GENERIC);
    set("b", 5);
    EXPECT_EQ(text_of(d), "a:4 c:3 b:5 ");
    EXPECT_EQ(dictionary_getorderedkey(d, 1), gensym("c"));
    EXPECT_EQ(dictionary_getorderedkey(d, 3), nullptr);
    // Swapped in the list itself, behind the dictionary's back. Walking and deleting must follow
    // the list as it is now, not a place remembered from before.
    linklist_swap(d->order, 0, 2);
    EXPECT_EQ(text_of(d), "b:5 c:3 a:4 ");
    dictionary_deleteentry(d, gensym("b"));
    EXPECT_EQ(text_of(d), "c:3 a:4 ");
    EXPECT_EQ(dictionary_hasentry(d, a), 1);
    EXPECT_EQ(dictionary_hasentry(d, gensym("x")), 0);
}

// Few and many keys against a vector; the table, which others may read, stays in step.
TEST_F(Dictionary, AgreesWithAnOrderedMap) {
    // In the second round the table is asked for its size before keys go in, in the first only
    // when the results are compared. Both ways must end with the same contents.
    for (const bool table_used : {false, true}) {
        dictionary_clear(d);
        if (table_used)
            hashtab_getsize(d->table);
        std::vector<std::pair<symbol*, long>> expected;
        std::mt19937 random(815);
        for (int i = 0; i < 5000; ++i) {
            // The fixed seed makes each run the same. The first 500 steps draw from 12 keys, the
            // rest from 300, so the dictionary is tried small and then large. Two steps in three
            // set a key, the third deletes one, often one that isn't there.
            symbol* const key = gensym(std::to_string(random() % (i < 500 ? 12 : 300)).c_str());
            const auto place = std::find_if(expected.begin(), expected.end(),
                                            [&](const auto& e) { return e.first == key; });
            if (random() % 3) {
                dictionary_appendlong(d, key, i);
                if (place == expected.end())
                    expected.emplace_back(key, i);
                else
                    place->second = i;
            } else {
                EXPECT_EQ(dictionary_deleteentry(d, key),
                          place == expected.end() ? KERR_GENERIC : KERR_NONE);
                if (place != expected.end())
                    expected.erase(place);
            }
        }
        ASSERT_EQ(dictionary_getentrycount(d), (long)expected.size());
        long count;
        symbol** keys;
        ASSERT_EQ(dictionary_getkeys_ordered(d, &count, &keys), KERR_NONE);
        for (long i = 0; i < count; ++i) {
            long value;
            ASSERT_EQ(keys[i], expected[i].first);
            ASSERT_EQ(dictionary_getlong(d, keys[i], &value), KERR_NONE);
            ASSERT_EQ(value, expected[i].second);
            void* entry;
            // The table holds the entry itself, so a stale entry would show here by its old value
            // even when the dictionary answers correctly.
            ASSERT_EQ(hashtab_lookup(d->table, keys[i], &entry), KERR_NONE);
            ASSERT_EQ(((_dictionary_entry*)entry)->value.value.as_long, value);
        }
        dictionary_freekeys(d, count, keys);
        ASSERT_EQ(hashtab_getsize(d->table), count);

        // The other order is that of the table.
        symbol** in_table = nullptr;
        long in_table_count = 0;
        hashtab_getkeys(d->table, &in_table_count, &in_table);
        dictionary_getkeys(d, &count, &keys);
        EXPECT_TRUE(std::equal(keys, keys + count, in_table, in_table + in_table_count));
        dictionary_freekeys(d, count, keys);
        sysmem_freeptr(in_table);
    }
}

TEST_F(Dictionary, FreesWhatItOwnsOnce) {
    const struct {
        long flags;
        bool freed;
    } cases[] = {{KFLAG_OBJ, true}, {KFLAG_REF, false}, {KFLAG_DATA, false}};
    // The four ways to lose a value are overwriting, deleting, clearing and freeing the whole
    // dictionary. In the last, the new dictionary is already in d when the old one is freed.
    // Afterwards alive must be 0 for an owned object and 1 for the others, which the test then
    // frees itself.
    for (const auto& c : cases)
        for (int way = 0; way < 4; ++way) {
            SCOPED_TRACE(std::to_string(c.flags) + " " + std::to_string(way));
            void* const x = counted::make();
            dictionary_appendobject_flags(d, a, x, c.flags);
            if (way == 0)
                set("a", 1);
            else if (way == 1)
                dictionary_deleteentry(d, a);
            else if (way == 2)
                dictionary_clear(d);
            else
                object_free(std::exchange(d, dictionary_new()));
            EXPECT_EQ(counted::alive, !c.freed);
            if (!c.freed)
                object_free(x);
            dictionary_clear(d);
        }
    void* const x = counted::make();
    dictionary_appendobject(d, a, x);
    // Setting the object an entry already owns must not free it as the old value, or the entry
    // would point to freed memory.
    dictionary_appendobject(d, a, x); // what it holds already
    EXPECT_EQ(counted::alive, 1);
    // The entry goes but the object stays, so x belongs to the test again.
    EXPECT_EQ(dictionary_chuckentry(d, a), KERR_NONE);
    EXPECT_EQ(counted::alive, 1);
    atom value;
    atom_setobj(&value, x);
    dictionary_appendatom_flags(d, a, &value, KFLAG_CLONE); // can't be cloned: a reference
    dictionary_appendatoms_flags(d, gensym("list"), 1, &value, KFLAG_CLONE);
    dictionary_clear(d);
    EXPECT_EQ(counted::alive, 1);
    dictionary_appendatoms(d, a, 1, &value); // the list owns it
    dictionary_clear(d);
    EXPECT_EQ(counted::alive, 0);
}

// What each getter answers for each kind of value.
TEST_F(Dictionary, ReadsEveryKindOfValue) {
    atom dollar = {};
    atom_setlong(&dollar, 3);
    dollar.type = ATYPE_DOLLAR;
    atom dollsym = {};
    atom_setsym(&dollsym, gensym("1x"));
    dollsym.type = ATYPE_DOLLSYM;
    set("long", 7);
    dictionary_appendfloat(d, gensym("float"), -2.7);
    dictionary_appendsym(d, gensym("sym"), gensym("42"));
    dictionary_appendstring(d, gensym("string"), "text");
    dictionary_appendatom(d, gensym("dollar"), &dollar);
    dictionary_appendatom(d, gensym("dollsym"), &dollsym);
    dictionary_appenddictionary(d, gensym("dictionary"), dictionary_new());
    dictionary_appendatoms(d, gensym("list"), 1, &dollar);

    // A getter can succeed without a fitting value: getstring gives an empty text for a number,
    // and getlong gives 0 for a list. Floats are cut towards zero, so -2.7 reads as -2, and the
    // symbol 42 is parsed as a number. getsym is stricter and reports an error, but still writes
    // the empty symbol, which is why name can be read below.
    const struct {
        const char* key;
        const char* text;
        const char* name; // null: no symbol
        long number;
    } cases[] = {
        {"long", "", nullptr, 7},       {"float", "", nullptr, -2},     {"sym", "42", "42", 42},
        {"dollar", "$3", nullptr, 0},   {"dollsym", "$1x", nullptr, 0}, {"list", "", nullptr, 0},
        {"dictionary", "", nullptr, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.key);
        symbol* const key = gensym(c.key);
        const char* text = nullptr;
        symbol* name = nullptr;
        long number = -99;
        EXPECT_EQ(dictionary_getstring(d, key, &text), KERR_NONE);
        EXPECT_STREQ(text, c.text);
        EXPECT_EQ(dictionary_getsym(d, key, &name), c.name ? KERR_NONE : KERR_GENERIC);
        EXPECT_STREQ(name->name, c.name ? c.name : "");
        EXPECT_EQ(dictionary_getlong(d, key, &number), KERR_NONE);
        EXPECT_EQ(number, c.number);
    }

    const char* nothing = nullptr;
    dictionary_appendsym(d, gensym("nosym"), nullptr);
    EXPECT_EQ(dictionary_getstring(d, gensym("nosym"), &nothing), KERR_NONE);
    EXPECT_STREQ(nothing, "");

    // Reading a string as a symbol makes it one.
    symbol* const string = gensym("string");
    symbol* name = nullptr;
    EXPECT_EQ(dictionary_entryisstring(d, string), 1);
    EXPECT_EQ(dictionary_getsym(d, string, &name), KERR_NONE);
    EXPECT_EQ(name, gensym("text"));
    EXPECT_EQ(dictionary_entryisstring(d, string), 0);

    // Set to something other than null, so that it shows whether the getters write to it even when
    // they fail.
    void* object = d;
    EXPECT_EQ(dictionary_getdictionary(d, gensym("dictionary"), &object), KERR_NONE);
    EXPECT_EQ(dictionary_getdictionary(d, gensym("list"), &object), KERR_GENERIC);
    EXPECT_EQ(object_classname(object), gensym("atomarray")); // written all the same
    EXPECT_EQ(dictionary_getatomarray(d, gensym("dictionary"), &object), KERR_GENERIC);
    EXPECT_EQ(dictionary_getobject(d, gensym("long"), &object), KERR_GENERIC);
    EXPECT_EQ(object, nullptr);
    // object is null by now. The refusal also keeps a out of the dictionary, and the checks below
    // need it missing.
    EXPECT_EQ(dictionary_appenddictionary(d, a, object), KERR_GENERIC);

    // A missing key leaves everything alone but for the defaults.
    name = a;
    EXPECT_EQ(dictionary_getsym(d, a, &name), KERR_GENERIC);
    EXPECT_EQ(name, a);
    long number = 0;
    // The error tells that the key is missing, though the default has been stored. getdefatoms
    // hands out the address of the default itself and leaves the count at 9, while getdefatom
    // copies the default into one.
    EXPECT_EQ(dictionary_getdeflong(d, a, &number, 5), KERR_GENERIC);
    EXPECT_EQ(number, 5);
    long ac = 9;
    atom* av = nullptr;
    EXPECT_EQ(dictionary_getdefatoms(d, a, &ac, &av, &dollar), KERR_GENERIC);
    EXPECT_EQ(ac, 9);
    EXPECT_EQ(av, &dollar);
    atom one = {};
    EXPECT_EQ(dictionary_getdefatom(d, a, &one, &dollsym), KERR_GENERIC);
    EXPECT_EQ(one.value.as_sym, gensym("1x"));
    EXPECT_EQ(dictionary_getdefatom(d, gensym("long"), &one, &dollsym), KERR_NONE);
    EXPECT_EQ(one.value.as_long, 7);
}

// Strings that belong to others are converted without being freed.
TEST_F(Dictionary, ConvertsBorrowedStrings) {
    _string* const string = string_new("text");
    // Both atoms point to the same string, and so does the entry a. Were it freed on conversion,
    // the second item would already be read from freed memory.
    atom list[2];
    atom_setobj(&list[0], string);
    atom_setobj(&list[1], string);
    dictionary_appendobject_flags(d, a, string, KFLAG_REF);
    dictionary_appendatoms_flags(d, gensym("list"), 2, list, KFLAG_REF);
    symbol* name;
    EXPECT_EQ(dictionary_getsym(d, a, &name), KERR_NONE);
    long ac;
    atom* av;
    // With 0 as its flags this getter leaves strings as they are, while getatoms below turns the
    // items of the list into symbols.
    EXPECT_EQ(dictionary_getatoms_ext(d, gensym("list"), 0, &ac, &av), KERR_NONE);
    EXPECT_TRUE(atomisstring(&av[1]));
    EXPECT_EQ(dictionary_getatoms(d, gensym("list"), &ac, &av), KERR_NONE);
    EXPECT_EQ(av[1].value.as_sym, gensym("text"));
    EXPECT_STREQ(string_getptr(string), "text");
    object_free(string);
}

TEST_F(Dictionary, FollowsPaths) {
    // { "a": { "b": [ 5, { "c": 7 }, <string> ] }, "x": [ 1, 2, 3 ] }
    _dictionary* const inner = dictionary_new();
    _dictionary* const middle = dictionary_new();
    dictionary_appendlong(inner, gensym("c"), 7);
    atom atoms[3];
    atom_setlong(&atoms[0], 5);
    atom_setobj(&atoms[1], inner);
    atom_setobj(&atoms[2], string_new("s"));
    dictionary_appendatoms(middle, gensym("b"), 3, atoms);
    dictionary_appenddictionary(d, a, middle);
    // The array can be used again because the list has its own copy of the atoms. The objects in
    // them now belong to the list, so inner, middle and the string aren't freed here.
    for (int i = 0; i < 3; ++i)
        atom_setlong(&atoms[i], i + 1);
    dictionary_appendatoms(d, gensym("x"), 3, atoms);

    // The error buffer holds 2048 bytes, so 2047 characters and the null byte. The fixed words
    // before and after the name take 20 and 18, which leaves 2009 for the name: it is cut, and the
    // end of the message stays.
    const std::string lengthy(2040, 'n');
    // Two colons step into a dictionary and brackets pick a list item, counted from 0: a::b[1]::c
    // goes through item 1 of b to the 7. An index past the end is no error in the last step, as
    // x[5] shows, but it is when the path goes on from there, as in b[7].
    const struct {
        std::string path;
        long result;
        long count;
        long first; // of the atoms; or the error text
        std::string error;
    } cases[] = {
        {"a::b[1]::c", 0, 1, 7, ""},
        {"x", 0, 3, 1, ""},
        {"x[2]", 0, 1, 3, ""},
        {"x[5]", 0, 0, 0, ""},
        {"nothing", 0, 0, 0, ""},
        {"no::c", -1, 0, 0, "no dictionary named no, cannot get value"},
        {"a::b[7]::c", -1, 0, 0, "index 7 out of range for dictionary named b"},
        {"a::b[0]::c", -1, 0, 0, "index 0 for dictionary named b is not itself a dictionary"},
        {"a::b[2]::c", -1, 0, 0, "index 2 for dictionary named b is not itself a dictionary"},
        {lengthy + "::c", -1, 0, 0,
         "no dictionary named " + std::string(2047 - 20 - 18, 'n') + ", cannot get value"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path.substr(0, 20));
        long ac = 0;
        atom* av = nullptr;
        char error[2048] = "";
        EXPECT_EQ(dictionary_get_ex(d, gensym(c.path.c_str()), &ac, &av, error), c.result);
        EXPECT_EQ(ac, c.count);
        if (ac) {
            EXPECT_EQ(av[0].value.as_long, c.first);
        } else {
            EXPECT_EQ(av, nullptr);
        }
        EXPECT_EQ(error, c.error);
    }
}

TEST_F(Dictionary, SurvivesChangesDuringAWalk) {
    for (int i = 0; i < 20; ++i)
        set(std::to_string(i).c_str(), i);
    struct context {
        _dictionary* d;
        std::string seen;
    } c{d, ""};
    // At 0 it deletes the key that would come next, so the walk must go on with 2. At 3 it empties
    // the dictionary and adds a key, and the walk must end there, visiting neither 4 nor the new
    // key.
    const auto visit = [](_dictionary_entry* entry, context* c) -> long {
        c->seen += std::string(dictionary_entry_getkey(entry)->name) + " ";
        if (c->seen == "0 ")
            dictionary_deleteentry(c->d, gensym("1"));
        if (c->seen == "0 2 3 ") {
            dictionary_clear(c->d);
            dictionary_appendlong(c->d, gensym("new"), 1);
        }
        return 0;
    };
    dictionary_funall(d, (method)(long (*)(_dictionary_entry*, context*))visit, &c);
    EXPECT_EQ(c.seen, "0 2 3 ");
    EXPECT_EQ(text_of(d), "new:1 ");

    // Also when it is the table that somebody walks over.
    const auto clear = [](_hashtab_entry*, _dictionary* d) -> long { return dictionary_clear(d); };
    // The callback empties the dictionary under the table's own walk. The table has to be usable
    // afterwards, which the next key checks.
    hashtab_funall(d->table, (method)(long (*)(_hashtab_entry*, _dictionary*))clear, d);
    EXPECT_EQ(dictionary_getentrycount(d), 0);
    set("a", 1);
    EXPECT_EQ(hashtab_getsize(d->table), 1);
}

TEST_F(Dictionary, ChangesNothingWhenMemoryRunsOut) {
    static long s_left;
    set("a", 1);
    for (long works = 0;; ++works) {
        s_left = works;
        // Lets the first s_left requests through and refuses those after them. With works at 2,
        // two succeed and the third fails. Each round allows one more until the call succeeds, so
        // the failure hits each allocation in turn, and the dictionary must still read a:1 each
        // time.
        g_sysmem_refuse = [](uint64_t) { return s_left-- <= 0; };
        const long result = dictionary_appendstring(d, gensym("b"), "text");
        g_sysmem_refuse = nullptr;
        if (!result)
            break;
        ASSERT_LT(works, 100);
        EXPECT_EQ(text_of(d), "a:1 ");
    }
    EXPECT_EQ(text_of(d), "a:1 b:string ");
}

TEST_F(Dictionary, ReplacesListsOfOtherThreads) {
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([this] {
            for (int i = 0; i < 3000; ++i) {
                // The list takes over its three strings. Each new list replaces one that perhaps
                // came from another thread, whose strings must be freed just once, and not while
                // getkeys is reading. Keys are never deleted here, so at least one is found.
                atom list[3];
                for (atom& a : list)
                    atom_setobj(&a, string_new("verse"));
                ASSERT_EQ(dictionary_appendatoms(d, gensym(i % 2 ? "a" : "b"), 3, list), 0);
                long count = 0;
                symbol** keys = nullptr;
                ASSERT_EQ(dictionary_getkeys(d, &count, &keys), 0);
                ASSERT_GE(count, 1);
                dictionary_freekeys(d, count, keys);
            }
        });
    for (std::thread& t : threads)
        t.join();
}

TEST_F(Dictionary, IsSharedByThreads) {
    std::vector<std::thread> threads;
    for (int t = 0; t < 3; ++t)
        threads.emplace_back([this, t] {
            for (int i = 0; i < 2000; ++i) {
                symbol* const key = gensym(std::to_string(i % 40).c_str());
                // Reading and writing back must be one step. Without the lock two threads could
                // both read 5 and both write 6, and one count would be lost. A missing key leaves
                // value at 0, so the first round writes 1.
                dictionary_transaction_lock(d);
                long value = 0;
                dictionary_getlong(d, key, &value);
                dictionary_appendlong(d, key, value + 1);
                dictionary_transaction_unlock(d);
                // Now and then each thread also walks the dictionary without the transaction lock,
                // while the others change it.
                if (i % 100 == t)
                    text_of(d);
            }
        });
    for (std::thread& t : threads)
        t.join();
    long sum = 0;
    for (int i = 0; i < 40; ++i) {
        long value = 0;
        dictionary_getlong(d, gensym(std::to_string(i).c_str()), &value);
        sum += value;
    }
    EXPECT_EQ(sum, 3 * 2000);
}

// Clients of the table hear about the keys.
TEST_F(Dictionary, TellsTheClientsOfItsTable) {
    std::string heard;
    Listener listener([&](symbol* message, void*, void* key) {
        heard += std::string(message->name) + " " + ((symbol*)key)->name + "\n";
    });
    set("a", 1);
    // Attached when a already has a value; a must still be announced, and a free message comes
    // only with the deletion. The listener is gone before TearDown() frees the dictionary, so it
    // hears nothing of that.
    listener.attach(d->table);
    set("a", 2);
    set("b", 2);
    dictionary_deleteentry(d, a);
    EXPECT_EQ(heard, "hashtab_entry_new a\nhashtab_entry_new b\n"
                     "hashtab_entry_free a\n");
}

TEST_F(Dictionary, CarriesAttributes) {
    thing* const x = thing_new();
    thing* const y = thing_new();
    x->count = 7;
    for (int i = 0; i < 4; ++i)
        x->numbers[i] = i;
    x->label = gensym("name");
    for (const char* name : {"count", "numbers", "label"})
        EXPECT_EQ(dictionary_appendattribute(d, gensym(name), gensym(name), x), KERR_NONE);
    // An unknown attribute must leave no entry behind, as the text below shows: a isn't in it.
    EXPECT_EQ(dictionary_appendattribute(d, a, gensym("nothing"), x), KERR_GENERIC);
    EXPECT_EQ(text_of(d), "count:7 numbers:atomarray label:name ");
    for (const char* name : {"count", "numbers", "label"})
        EXPECT_EQ(dictionary_getattribute(d, gensym(name), gensym(name), y), KERR_NONE);
    EXPECT_EQ(y->count, 7);
    EXPECT_EQ(y->numbers[3], 3);
    EXPECT_EQ(y->label, x->label);

    // What the dictionary lacks comes from the class's prototype.
    EXPECT_EQ(dictionary_getattribute(d, gensym("level"), gensym("level"), y), KERR_GENERIC);
    // There is one prototype for the class, and a second call gives the same one. It isn't owned
    // by the test, so it is cleared at the end and not freed; otherwise its level would stay for
    // later users of the class.
    _dictionary* const prototype = dictionary_prototypefromclass(thing_class());
    EXPECT_EQ(dictionary_prototypefromclass(thing_class()), prototype);
    dictionary_appendfloat(prototype, gensym("level"), 0.5);
    EXPECT_EQ(dictionary_getattribute(d, gensym("level"), gensym("level"), y), KERR_NONE);
    EXPECT_EQ(y->level, 0.5);
    dictionary_appendfloat(prototype, gensym("level"), 0.25);
    // Without any dictionary the prototype is asked at once. The changed 0.25 shows that its value
    // is read anew on each call.
    EXPECT_EQ(dictionary_getattribute(nullptr, gensym("level"), gensym("level"), y), KERR_NONE);
    EXPECT_EQ(y->level, 0.25);
    dictionary_clear(prototype);
    object_free(x);
    object_free(y);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
