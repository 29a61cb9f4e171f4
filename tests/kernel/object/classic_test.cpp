/*
 * Exercises the older way to define classes, in which setup, addmess, alias and the like work on
 * an install record that is open while a class is being defined. For a bundle, load_bundle opens
 * the record with c_setup, runs the entry function and closes it with c_install. For kernel
 * classes, obj_new runs a defining function when the class is first needed, then allocates the
 * instance. The tests then inspect the table, the registered class and its aliases, and cover
 * refused classes, competing threads and failing allocations.
 */
#include "kernel/object/class.h"
#include "kernel/object/classic.h"
#include "tests/support/failing.h"
#include "tests/support/kernel.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

namespace {

using Classic = KernelTest;

// The object header comes first, since the kernel handles an instance through a pointer to its
// start.
struct instance {
    object ob;
    long value;
};

void* method_a(void*, ...) {
    return nullptr;
}

// What the loader does around a bundle's entry point.
template <class Entry>
void load_bundle(const char* name, const char* filename, messlist* constructor, Entry entry) {
    *constructor = {gensym(name), nullptr, {}};
    // The record has to be open before entry runs, because setup, addmess and alias name no class.
    // check_alias must come before c_install closes the record; it makes the file name an alias
    // where it differs from the class name.
    c_setup(constructor, gensym(name), 7, gensym(filename));
    entry();
    check_alias(filename, name);
    c_install(nullptr);
    EXPECT_EQ(s_util_zub_install, nullptr);
}

// Starts at entry 1, because the selector field of entry 0 holds the class pointer, and stops at
// the null selector. Each name is followed by a space, the last one too.
std::string selectors(const messlist* table) {
    std::string names;
    for (const messlist* entry = table + 1; entry->selector; ++entry)
        names += std::string(entry->selector->name) + " ";
    return names;
}

} // namespace

TEST_F(Classic, SetupBuildsTheTableThatTheClassIsFoundBy) {
    // Static, so that the lambda can use it without a capture.
    static messlist* table;
    messlist constructor;
    load_bundle("oldtimer", "oldtimer-file", &constructor, [] {
        setup(&table, method_a, nullptr, sizeof(instance), nullptr, ATYPE_DEFLONG, ATYPE_DEFSYM, 0);
        addint(method_a);
        addmess(method_a, "list", ATYPE_GIMME, 0);
        alias("ot");
    });
    zubclass* c = class_getifloaded(gensym("box"), gensym("oldtimer"));
    ASSERT_NE(c, nullptr);
    EXPECT_EQ((zubclass*)table[0].selector, c);
    EXPECT_EQ(c->messages, table);
    EXPECT_EQ(selectors(table), "int list sendbox ");
    // addint takes no types; it records a single ATYPE_LONG by itself.
    EXPECT_EQ(table[1].types[0], ATYPE_LONG);
    EXPECT_EQ(table[2].types[0], ATYPE_GIMME);
    // Header, int, list, the sendbox that installing adds, and the closing entry make 5.
    EXPECT_EQ(c->entry_count, 5);
    EXPECT_EQ(c->flags, CLASS_FLAG_BOX | CLASS_FLAG_NOATTRIBUTES);
    EXPECT_EQ(class_getpath(c), 7);
    EXPECT_EQ(c->constructor->types[0], ATYPE_DEFLONG);
    EXPECT_EQ(c->constructor->types[1], ATYPE_DEFSYM);
    EXPECT_EQ(c->constructor->types[2], 0);
    // The class keeps its own copy of the constructor entry, so it does not depend on this local
    // variable.
    EXPECT_NE(c->constructor, &constructor);

    // Both the explicit alias and the file name become alias classes that share the one table.
    for (const char* name : {"ot", "oldtimer-file"}) {
        zubclass* other = class_getifloaded(gensym("box"), gensym(name));
        ASSERT_NE(other, nullptr) << name;
        EXPECT_EQ(other->messages, table);
        EXPECT_TRUE(other->flags & CLASS_FLAG_ALIAS);
    }
}

TEST_F(Classic, TakesManyMethodsWithAllKindsOfArguments) {
    static messlist* table;
    messlist constructor;
    load_bundle("manymethods", "manymethods", &constructor, [] {
        setup(&table, method_a, nullptr, sizeof(instance), nullptr, 0);
        addbang(method_a);
        addfloat(method_a);
        addinx(method_a, 3);
        addftx(method_a, 9);
        // Inlets 0 and 10 are out of range. Each posts a message and is entered as in1, and the
        // two in1 entries stay side by side, whereas class_addmethod would replace the first.
        addinx(method_a, 0);
        addinx(method_a, 10);
        addmess(method_a, "seven", 1, 1, 1, 1, 1, 1, 1, 0);
        for (int i = 0; i < 20; ++i)
            addmess(method_a, ("m" + std::to_string(i)).c_str(), 0);
    });
    // The first 39 characters end just after "m1 ", which covers the seven special entries and the
    // first two of the loop.
    EXPECT_EQ(selectors(table).substr(0, 39), "bang float in3 ft9 in1 in1 seven m0 m1 ");
    // "seven" is entry 7, counted from 1 after the header. Its seven types fill indexes 0 to 6,
    // and index 7 still holds the ending 0.
    EXPECT_EQ(table[7].types[6], 1);
    EXPECT_EQ(table[7].types[7], 0);
    EXPECT_EQ(((zubclass*)table[0].selector)->entry_count, 2 + 7 + 20 + 1);
    EXPECT_EQ(posted(), "inlet method out of range\ninlet method out of range");
}

TEST_F(Classic, RefusedClassesLeaveNothingBehind) {
    static messlist* table;
    messlist constructor;
    load_bundle("oldui", "oldui", &constructor, [] {
        // The fifth argument, null elsewhere, makes setup refuse the class. The addbang that
        // follows must then do nothing, and the table pointer stays null.
        setup(&table, method_a, nullptr, sizeof(instance), method_a, 0);
        addbang(method_a);
    });
    EXPECT_EQ(table, nullptr);
    EXPECT_EQ(class_getifloaded(gensym("box"), gensym("oldui")), nullptr);
    EXPECT_EQ(posted(), "oldui: old user interface objects not supported");

    // Without a constructor entry there is nothing to install, so c_install only posts its
    // message.
    c_setup(nullptr, gensym("nobody"), 0, gensym("nobody"));
    setup(&table, method_a, nullptr, sizeof(instance), nullptr, 0);
    c_install(nullptr);
    EXPECT_EQ(posted(), "extern class install: no newmess defined");
}

TEST_F(Classic, KernelClassesAreInstalledWithTheirFirstInstance) {
    static messlist* table;
    static int defined;
    auto define = [] {
        ++defined;
        c_new(gensym("lazyclass"), nullptr, sizeof(instance), 0, 0);
        c_addmess(method_a, gensym("poke"), ATYPE_LONG, ATYPE_FLOAT, 0);
    };
    auto first = (instance*)obj_new(&table, define);
    // The table is filled by now, so define is not run again and only an instance is allocated.
    auto second = (instance*)obj_new(&table, define);
    ASSERT_NE(first, nullptr);
    ASSERT_NE(second, nullptr);
    EXPECT_EQ(defined, 1);
    EXPECT_EQ(object_classname(first), gensym("lazyclass"));
    EXPECT_EQ(getfn(first, gensym("poke")), method_a);
    EXPECT_EQ(class_getifloaded(gensym("nobox"), gensym("lazyclass")), object_class(second));
    EXPECT_EQ(s_util_zub_install, nullptr);

    // Methods of one object come on top of the class's.
    ASSERT_EQ(object_addmethod(first, method_a, "own", ATYPE_LONG, 0), KERR_NONE);
    for (instance* x : {first, second}) {
        EXPECT_EQ(getfn(x, gensym("poke")), method_a);
        EXPECT_NE(object_mess(x, gensym("poke")), nullptr);
        // Only first has "own". For second, zgetfn returns null without posting, as the empty
        // posted() below confirms.
        EXPECT_EQ(zgetfn(x, gensym("own")), x == first ? method_a : nullptr);
        atom one{ATYPE_LONG, {.as_long = 1}};
        atom both[] = {one, one};
        // Two longs are sent although "poke" declares a long and a float; the second is accepted
        // without a message.
        typedmess(x, gensym("poke"), 2, both);
    }
    EXPECT_EQ(posted(), "");
    freeobject(first);
    freeobject(second);
}

TEST_F(Classic, ThreadsInstallAClassOnce) {
    static messlist* tables[50];
    static std::atomic<int> defined, round;
    for (round = 0; round < 50; ++round) {
        defined = 0;
        // The barrier lets the four threads reach obj_new together, and each round uses an empty
        // table and a new name, so the race for the first install happens 50 times.
        std::barrier begin(4);
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&begin] {
                begin.arrive_and_wait();
                void* const x = obj_new(&tables[round], [] {
                    ++defined;
                    c_new(gensym(("shared" + std::to_string(round)).c_str()), nullptr,
                          sizeof(instance), 0, 0);
                    c_addmess(method_a, gensym("poke"), ATYPE_LONG, 0);
                });
                // Threads that did not run the definition must also see the finished class, with
                // "poke" in it.
                EXPECT_EQ(getfn(x, gensym("poke")), method_a);
                freeobject(x);
            });
        for (std::thread& thread : threads)
            thread.join();
        EXPECT_EQ(defined, 1);
    }
}

TEST_F(Classic, ABundleKeepsItsAliasesWhileAnotherThreadInstallsAClass) {
    static messlist* table;
    static std::binary_semaphore installing(0), goon(0);
    messlist constructor;
    load_bundle("patient", "patient", &constructor, [] {
        std::thread other([] {
            freeobject(obj_new(&table, [] {
                installing.release();
                goon.acquire();
                c_new(gensym("hasty"), nullptr, sizeof(instance), 0, 0);
            }));
        });
        // From here the other thread is in the middle of its definition and waits for goon. alias
        // must neither wait for that thread, which would hang both, nor add "calm" to its record:
        // the name belongs in box with "patient", not in nobox with "hasty".
        installing.acquire();
        class_register(gensym("box"),
                       class_new("patient", method_a, nullptr, sizeof(instance), nullptr, 0));
        alias("calm");
        goon.release();
        other.join();
    });
    EXPECT_NE(class_getifloaded(gensym("box"), gensym("calm")), nullptr);
    EXPECT_EQ(class_getifloaded(gensym("nobox"), gensym("calm")), nullptr);
}

TEST_F(Classic, BundlesThatRegisterTheirClassThemselvesGetTheirAliases) {
    static zubclass* c;
    messlist constructor;
    load_bundle("newstyle", "newstyle", &constructor, [] {
        c = class_new("newstyle", method_a, nullptr, sizeof(instance), nullptr, 0);
        // No setup is called, so the entry function registers the class itself. Closing the record
        // must still give it path 7 and its alias.
        class_register(gensym("box"), c);
        alias("ns");
    });
    EXPECT_EQ(class_getpath(c), 7);
    zubclass* other = class_getifloaded(gensym("box"), gensym("ns"));
    ASSERT_NE(other, nullptr);
    EXPECT_EQ(other->messages, c->messages);
}

TEST_F(Classic, WithoutMemoryNoInstallRecordStaysOpen) {
    static messlist* tables[100]; // installed classes stay
    static int round;
    for_each_failing_allocation([] {
        // Each run needs a new table and name, as an installed class would not be defined again.
        // The limit returns from the lambda before round can index past the array.
        ASSERT_LT(++round, 100);
        void* x = obj_new(&tables[round], [] {
            c_new(gensym(("hungry" + std::to_string(round)).c_str()), nullptr, sizeof(instance), 0,
                  0);
            for (int i = 0; i < 15; ++i)
                c_addmess(method_a, gensym(("m" + std::to_string(i)).c_str()), ATYPE_LONG, 0);
        });
        // The record must be closed whether or not obj_new got its memory; x is null when it did
        // not.
        EXPECT_EQ(s_util_zub_install, nullptr);
        if (x)
            freeobject(x);
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
