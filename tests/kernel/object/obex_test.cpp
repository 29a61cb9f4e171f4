/*
 * Exercises what an object can carry beyond its class: stored values, methods and attributes of
 * its own, a lock and flags. Most tests allocate from plain_class, whose two variants keep the
 * extension inside the object or outside it, and then check lookups, ownership and what freeing
 * the object takes along. Notifications reach hear, which collects them in s_heard, and posted
 * text is compared as a whole. Further tests let allocations fail or let threads race for the same
 * object, and the last two pin down the behaviour and the stored description of the example
 * classes.
 */
#include "kernel/attributes/registry.h"
#include "kernel/object/class.h"
#include "kernel/object/obex.h"
#include "kernel/object/watch.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/kernel.h"
#include "tests/support/stored.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/hashtab.h"
#include "zub/inlet.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace {

std::string s_heard;

void* hear(void*, symbol*, symbol* message, void*, void*) {
    s_heard += std::string(message->name) + " ";
    return nullptr;
}

void* answer(void*, ...) {
    return (void*)42;
}
void* own_answer(void*, ...) {
    return (void*)43;
}

// One class without and one with a place for the extension.
zubclass* plain_class(bool inside) {
    // Each variant is made and registered once and then shared by the tests. The 8 bytes after the
    // header are there in both, but only the inside variant declares them as the extension's
    // place.
    static zubclass* made[2];
    if (!made[inside]) {
        zubclass* c = class_new(inside ? "obextest inside" : "obextest outside", nullptr, nullptr,
                                sizeof(object) + 8, nullptr, 0);
        if (inside)
            class_obexoffset_set(c, sizeof(object));
        class_addmethod(c, answer, "ask", ATYPE_CANT, 0);
        class_addmethod(c, (method)hear, "notify", ATYPE_CANT, 0);
        class_register(nullptr, c);
        made[inside] = c;
    }
    return made[inside];
}

// s_heard outlives a test, so it is emptied before each one; otherwise comparisons of the whole
// string would depend on the order of the tests.
struct Extensions : KernelTest {
    void SetUp() override {
        KernelTest::SetUp();
        s_heard.clear();
    }
};

TEST_F(Extensions, KeepValuesWhereverTheyLive) {
    symbol* key = gensym("a key");
    for (bool inside : {false, true}) {
        SCOPED_TRACE(inside);
        void* x = object_alloc(plain_class(inside));
        void* held = object_alloc(plain_class(false));
        // Starts out non-null, so the check for nullptr below proves that the lookup writes its
        // result even when it fails.
        void* found = x;
        // Before anything is stored, the patcher key is already there in an object with an inside
        // place, while the other variant reports -1. After the first store the same lookup
        // succeeds for both.
        EXPECT_EQ(object_obex_lookup(x, common_sym(hash_P), &found), inside ? KERR_NONE : -1);
        EXPECT_EQ(found, nullptr);
        EXPECT_EQ(object_obex_store(x, key, held), KERR_NONE);
        EXPECT_EQ(object_obex_lookup(x, key, &found), KERR_NONE);
        EXPECT_EQ(found, held);
        EXPECT_EQ(object_obex_lookup(x, common_sym(hash_P), &found), KERR_NONE);
        EXPECT_EQ(object_obex_lookup(x, gensym("absent"), &found), KERR_GENERIC);
        // The key exists, so the error comes from the missing place for the result.
        EXPECT_EQ(object_obex_lookup(x, key, nullptr), KERR_GENERIC);

        object_obex_store(x, common_sym(hash_B), held);
        EXPECT_EQ(object_obex_chuck(x, common_sym(hash_B)), KERR_GENERIC); // not in the table
        // held was stored without flags, which hands it to x: freeing x frees it too, and the test
        // must not free it again.
        freeobject(x);
        EXPECT_TRUE(object_isnogood(held)); // owned
    }
}

// An object without a declared place for its extension has to keep its values while inlets are
// added and removed. The value is therefore read once with the new inlet in place and once after
// it is deleted. The count is already 1 before inlet_new is called.
TEST_F(Extensions, SurviveTheFirstInlet) {
    void* x = object_alloc(plain_class(false));
    symbol* key = gensym("a key");
    object_obex_storelong(x, key, 5);
    EXPECT_EQ(inlet_count(x), 1);
    inlet* made = inlet_new(x, nullptr);
    long value = 0;
    EXPECT_EQ(object_obex_lookuplong(x, key, &value), KERR_NONE);
    EXPECT_EQ(value, 5);
    inlet_delete(made);
    EXPECT_EQ(object_obex_lookuplong(x, key, &value), KERR_NONE);
    EXPECT_EQ(value, 5);
    freeobject(x);
}

// A method added to one object hides the class's method of the same name for that object alone: x
// answers 43 while other still answers 42. Deleting it uncovers the class's method again.
TEST_F(Extensions, GiveOneObjectMethodsOfItsOwn) {
    void* x = object_alloc(plain_class(true));
    void* other = object_alloc(plain_class(true));
    object_addmethod(x, own_answer, "ask", ATYPE_CANT, 0);
    EXPECT_EQ((long)object_method(x, gensym("ask")), 43);
    EXPECT_EQ((long)object_method(other, gensym("ask")), 42);
    EXPECT_EQ(object_deletemethod(x, gensym("ask")), KERR_NONE);
    EXPECT_EQ((long)object_method(x, gensym("ask")), 42);
    // other never got a method of its own, and the one from its class can't be deleted through the
    // object.
    EXPECT_EQ(object_deletemethod(other, gensym("ask")), KERR_GENERIC);
    freeobject(x);
    freeobject(other);
}

TEST_F(Extensions, SayWhetherAnObjectGotItsMethod) {
    zubclass* const c = plain_class(true);
    for_each_failing_allocation([c] {
        void* x = object_alloc(c);
        // The allocation that fails may be the object's own, and then there is nothing left to
        // check.
        if (!x)
            return;
        const long result = object_addmethod(x, own_answer, "ask", ATYPE_CANT, 0);
        // The result has to match what happened: nonzero means nothing was added and the class's
        // 42 answers, zero means the object's own 43 does.
        EXPECT_EQ((long)object_method(x, gensym("ask")), result ? 42 : 43);
        freeobject(x);
    });
}

TEST_F(Extensions, TellAboutAttributesThatComeAndGo) {
    void* x =
        object_register(common_sym(nobox), gensym("obextest"), object_alloc(plain_class(true)));
    // x is attached to its own registered name, so it is both server and client and its
    // notifications end up in hear.
    object_attach(common_sym(nobox), gensym("obextest"), x);
    symbol* name = gensym("mark");
    object_addattr(x, attribute_new("mark", common_sym(long), 0, nullptr, nullptr));
    object_attr_setlong(x, name, 3);
    object_deleteattr(x, name);
    // Deleting an attribute that is already gone still reports success, but sends nothing:
    // attr_deleted appears once in the text below.
    EXPECT_EQ(object_deleteattr(x, name), KERR_NONE);
    EXPECT_EQ(s_heard, "attr_added attr_modified attr_deleted ");
    // Without a name the whole set is cleared. The second call finds no set any more and reports
    // an error, unlike object_deleteattr above.
    EXPECT_EQ(object_sticky_clear(x, common_sym(attributes), nullptr), KERR_NONE);
    EXPECT_EQ(object_sticky_clear(x, common_sym(attributes), nullptr), KERR_GENERIC);
    EXPECT_EQ(object_attributes(x), nullptr);
    freeobject(x);
}

TEST_F(Extensions, FreeWhatIsTakenFromThemByName) {
    void* const x = object_alloc(plain_class(true));
    symbol *const notes = gensym("notes"), *const first = gensym("first");
    void* const note = attribute_new("first", common_sym(long), 0, nullptr, nullptr);
    // The watch is true while note lives and turns false when it is freed, so the test needn't
    // touch the freed object itself.
    const ObjectWatch there(note);
    object_sticky(x, notes, first, note);
    EXPECT_TRUE(there);
    EXPECT_EQ(object_sticky_clear(x, notes, first), 0);
    EXPECT_FALSE(there);
    freeobject(x);
}

TEST_F(Extensions, ForgetTheAttributesThatMemoryRanOutFor) {
    zubclass* c = plain_class(true);
    for_each_failing_allocation([c] {
        void* x = object_alloc(c);
        if (!x)
            return;
        // A nonzero result must leave no half-made attribute behind, neither when making it failed
        // nor when parsing its value did. On success nothing is checked, since the other tests do
        // that.
        if (object_addattr_parse(x, "mark", common_sym(long), 0, "3")) {
            EXPECT_EQ(object_attr_get(x, gensym("mark")), nullptr);
        }
        freeobject(x);
    });
}

TEST_F(Extensions, RefuseToDumpMoreThanAMessageHolds) {
    void* x = object_alloc(plain_class(false));
    std::vector<atom> atoms(40000);
    EXPECT_EQ(object_obex_dumpout(x, gensym("level"), 40000, atoms.data()), KERR_GENERIC);
    EXPECT_EQ(posted(), ""); // there is no outlet
    // The length is refused with and without an outlet, but the message is posted only once there
    // is one to send to.
    object_obex_storeflags(x, common_sym(dumpout), outlet_new(x, nullptr), KFLAG_REF);
    EXPECT_EQ(object_obex_dumpout(x, gensym("level"), 40000, atoms.data()), KERR_GENERIC);
    EXPECT_EQ(posted(), "message too long: 40000 atoms");
    freeobject(x);
}

// A message sent to the reference is answered by x. The reference doesn't own its target, so
// freeing it leaves x usable and x has to be freed separately.
TEST_F(Extensions, OfAReferenceLeadToItsTarget) {
    void* x = object_alloc(plain_class(true));
    void* reference = object_reference_new(x);
    EXPECT_EQ((long)object_method(reference, gensym("ask")), 42);
    freeobject(reference);
    EXPECT_FALSE(object_isnogood(x));
    freeobject(x);
}

TEST_F(Extensions, HoldOneLockHoweverManyThreadsComeFirst) {
    // The race is about who locks first, so every round needs a new object; later locks on the
    // same object would no longer test it.
    for (int round = 0; round < 50; ++round) {
        void* x = object_alloc(plain_class(true));
        long count = 0;
        std::vector<std::thread> threads;
        for (int t = 0; t < 4; ++t)
            threads.emplace_back([&] {
                for (int i = 0; i < 100; ++i) {
                    object_attr_lock(x);
                    object_attr_lock(x); // recursive
                    // A plain long on purpose: if two threads held different locks, increments
                    // could get lost and the total fall short of 4 * 100 = 400.
                    ++count;
                    object_attr_unlock(x);
                    object_attr_unlock(x);
                }
            });
        for (std::thread& thread : threads)
            thread.join();
        EXPECT_EQ(count, 400);
        freeobject(x);
    }
}

TEST_F(Extensions, RememberWhatAllThreadsAskFor) {
    static zubclass* const type =
        class_new("testextended", nullptr, nullptr, sizeof(object), nullptr, 0);
    // Each thread sets one flag on all objects, so three threads meet at the same object with
    // different flags. If an update read and wrote the flags in separate steps, it could wipe out
    // another thread's flag.
    long (*const ask[])(void*, long) = {object_obex_needsschedpurge_set,
                                        object_obex_needsqueuepurge_set,
                                        object_obex_autostimulate_set};
    std::vector<void*> objects(3000);
    for (void*& x : objects)
        x = object_alloc(type);
    std::vector<std::thread> threads;
    for (const auto set : ask)
        threads.emplace_back([&objects, set] {
            for (void* x : objects)
                set(x, 1);
        });
    for (std::thread& each : threads)
        each.join();
    long lost = 0;
    for (void* x : objects) {
        const long all = MOBEX_PURGE_SCHEDULER | MOBEX_PURGE_QUEUE | MOBEX_AUTOSTIMULATE;
        // Counts an object as lost when any of the three flags is missing, not just when all are.
        lost += (object_obex_flags_get(x) & all) != all;
        freeobject(x);
    }
    EXPECT_EQ(lost, 0);
}

TEST_F(Extensions, ServeTheExampleClass) {
    void* plain = object_new_typed(nullptr, gensym("obex_tester"), 0, nullptr);
    ASSERT_NE(plain, nullptr);
    freeobject(plain);
    void* x = object_new_typed(nullptr, gensym("obex_tester_subclass"), 0, nullptr);
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(object_classname(x), gensym("obex_tester_subclass"));
    // Reading the posted text also empties it, so this drops what construction posted and the next
    // comparison starts clean.
    posted();
    atom nine = {ATYPE_LONG, {.as_long = 9}};
    atom result = {};
    EXPECT_EQ(object_method_typed(x, gensym("gimmeback"), 1, &nine, &result), 0);
    EXPECT_EQ(result.value.as_long, 81);
    posted();
    object_method_typed(x, gensym("int"), 1, &nine, nullptr);
    // The subclass speaks first, then the int method of obex_tester runs, and the subclass's
    // fakebang comes last.
    EXPECT_EQ(posted(), "SUBCLASS int 9\nobex tester: int 9\nSUBCLASS fakebang");
    object_attr_setlong(x, gensym("attrint"), 12);
    EXPECT_EQ(object_attr_getlong(x, gensym("attrint")), 12);
    freeobject(x);

    void* const y = object_new_typed(nullptr, gensym("obex_tester"), 0, nullptr);
    posted();
    // The float and the symbol share one array: few passes the float first, few + 1 the symbol
    // alone, and a count of 2 both.
    atom few[] = {{ATYPE_FLOAT, {.as_float = 2.5}}, {ATYPE_SYM, {.as_sym = gensym("word")}}};
    object_method_typed(y, gensym("bang"), 0, nullptr, nullptr);
    object_method_typed(y, gensym("int"), 1, &nine, nullptr);
    object_method_typed(y, gensym("float"), 1, few, nullptr);
    object_method_typed(y, gensym("symbol"), 1, few + 1, nullptr);
    object_method_typed(y, gensym("gimme"), 2, few, nullptr);
    object_method_typed(y, gensym("whatever"), 1, few, nullptr);
    object_method_typed(y, gensym("myhiddenmess"), 0, nullptr, nullptr);
    // Without an atom to work on, the method returns -1, yet it still posts its line, which is
    // part of the text compared below.
    EXPECT_EQ(object_method_typed(y, gensym("gimmeback"), 0, nullptr, &result), -1);
    object_attr_setchar(y, gensym("attrchar"), 7);
    EXPECT_EQ(object_attr_getchar(y, gensym("attrchar")), 7);
    object_method(y, gensym("notify"), gensym("sender"), gensym("changed"), nullptr, nullptr);
    object_method_typed(y, gensym("complete"), 0, nullptr, nullptr); // and is gone
    EXPECT_EQ(posted(), "obex tester: bang\nobex tester: int 9\nobex tester: float 2.500000\n"
                        "obex tester: symbol word\nobex tester: gimme with 2 atoms\n"
                        "obex tester: whatever with 1 atoms\nobex tester: myhiddenmess\n"
                        "obex tester: gimmeback with 0 atoms\nobex tester: attrchar is set\n"
                        "obex tester: attrchar is read\nobex tester: notify changed from sender\n"
                        "obex tester: complete\nobex tester: free");
}

// All that it has, with what stands beside it: a class that others are written after.
TEST_F(Extensions, OfTheExampleClassAreAsStored) {
    std::string told;
    const auto add = [&](const char* what, _hashtab* table) {
        long count = 0;
        symbol** names = nullptr;
        hashtab_getkeys(table, &count, &names);
        // Sorted by name, so the stored text doesn't depend on the order in which the table hands
        // out its keys.
        std::sort(names, names + count,
                  [](symbol* a, symbol* b) { return std::string_view(a->name) < b->name; });
        for (long i = 0; i < count; ++i) {
            void* each = nullptr;
            hashtab_lookup(table, names[i], &each);
            told += std::string("  ") + what + " " + names[i]->name;
            // The first letter tells the two kinds of table apart: "message" entries list their
            // argument types up to the terminating zero, "attribute" entries name their type.
            if (what[0] == 'm')
                for (const int8_t* type = method_object_getmesslist(each)->types; *type; ++type)
                    told += " " + std::to_string(*type);
            else
                told += std::string(" ") + ((symbol*)object_method(each, gensym("gettype")))->name;
            for (const char* const mark : {"category", "anotherthing", "undocumented", "obsolete",
                                           "save", "default", "derived", "overridden"})
                if (object_attr_get(each, gensym(mark)))
                    told += std::string(", ") + mark + " " + describe(each, mark);
            told += "\n";
        }
        // The array of names belongs to the caller, the symbols in it do not.
        sysmem_freeptr(names);
    };
    for (const char* const name : {"obex_tester", "obex_tester_subclass"}) {
        zubclass* const c = class_findbyname(common_sym(nobox), gensym(name));
        ASSERT_NE(c, nullptr);
        // CLASS_FLAG_OBJECTMETHODS is masked out, so whether it is set makes no difference to the
        // stored text.
        told += std::string(name) + " of " + std::to_string(c->size) + " bytes, extended at " +
                std::to_string(c->obex_offset) + ", flags " +
                std::to_string(c->flags & ~CLASS_FLAG_OBJECTMETHODS) + "\n";
        add("attribute", c->attributes);
        add("message", c->method_objects);
    }
    void* const x = object_new_typed(nullptr, gensym("obex_tester"), 0, nullptr);
    for (const char* const each :
         {"attrchar", "attrint", "attrfloat", "attrsym", "attrintarray", "attratomarray"})
        told += std::string(each) + " " + describe(x, each) + "\n";
    // Drops what making x and reading its attributes posted, so that only the words of the cant
    // message enter the stored text.
    posted();
    EXPECT_EQ(object_method(x, gensym("cant"), nullptr), nullptr);
    told += posted() + "\n";
    freeobject(x);
    expect_stored("tests/kernel/object/example.txt", told);
    EXPECT_EQ(object_new(nullptr, gensym("obex_tester"), nullptr, 0L, nullptr), nullptr);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
