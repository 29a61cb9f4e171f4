// Patchers in devices: what drives their clocks, and who they belong to.
#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "patcher/plugdevice.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/receiver.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/hashtab.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"

#include <cstddef>
#include <tuple>
#include <utility>

namespace {

// Goes with KFLAG_REF on what a prototype table hands to a new patcher, for entries that its
// subpatchers are to have too.
constexpr long to_those_inside = 0x200;

// Serves for the devices as well as for the interface. The header has to come first, as a pointer
// to any object is read as one to its header. Only the interface class makes an attribute of
// plugcontext.
struct plain {
    object header;
    void* obex;
    long plugcontext;
};

int s_interfaces; // that are there

zubclass* plain_class(const char* name) {
    // Registered classes outlast a test, and "otherdevice" is asked for several times, so a known
    // class is used again.
    if (zubclass* const known = class_getifloaded("nobox"_sym, gensym(name)))
        return known;
    zubclass* const c = class_new(name, nullptr, nullptr, sizeof(plain), nullptr, ATYPE_CANT, 0);
    // Tells the object system where the pointer to an object's stored entries lies.
    class_obexoffset_set(c, offsetof(plain, obex));
    class_register("nobox"_sym, c);
    return c;
}

// Counts up here, while the free function of the class counts down, so the difference between two
// readings is the number of interfaces left alive.
void* interface_new() {
    ++s_interfaces;
    return object_alloc(class_findbyname("nobox"_sym, "pluginterface"_sym));
}

// Called by the name "setupnextobexprototype" to fill the table for the next patcher. The
// interface enters itself, which is how a subpatcher comes to share the one of its parent. It is
// only referred to: the table doesn't own it.
void hand_down(plain* x, _hashtab* prototype) {
    hashtab_storeflags(prototype, "##pluginterface##"_sym, x, KFLAG_REF | to_those_inside);
}

void make_interfaceclass() {
    if (class_getifloaded("nobox"_sym, "pluginterface"_sym))
        return;
    zubclass* const c = class_new(
        "pluginterface", (method)interface_new, (method) + [](void*) { --s_interfaces; },
        sizeof(plain), nullptr, 0);
    class_obexoffset_set(c, offsetof(plain, obex));
    class_addattr(c, attr_offset_new("plugcontext", "long"_sym, 0, nullptr, nullptr,
                                     offsetof(plain, plugcontext)));
    class_addmethod(c, (method)hand_down, "setupnextobexprototype", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
}

// Makes patchers under different conditions: with a device or interface handed in through a
// prototype table, and with or without an engine. The engine is created for each test but counts
// only once a test ties it to the symbol "##mixerengineinstance##".
class Devices : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        make_interfaceclass();
        engine = new_receiver();
    }
    // The symbol outlives the test, so it has to let go of the engine before that is freed.
    void TearDown() override {
        "##mixerengineinstance##"_sym->thing = nullptr;
        object_free(engine);
        PatcherTest::TearDown();
    }
    // A patcher that is made with this object under the name.
    _jpatcher* make_with(symbol* name, void* x) {
        _hashtab* const prototype = hashtab_new(0);
        hashtab_storeflags(prototype, name, x, KFLAG_REF | to_those_inside);
        // The table applies to patchers made from here on. It is withdrawn right after this one,
        // before it is freed, or the next patcher would read freed memory.
        jpatcher_setnextobexprototype(prototype);
        _jpatcher* const p = new_patcher();
        jpatcher_setnextobexprototype(nullptr);
        object_free(prototype);
        return p;
    }
    static void* stored(void* x, symbol* name) {
        // Stays null when nothing is stored under the name, so tests can compare with nullptr.
        void* found = nullptr;
        object_obex_lookup(x, name, &found);
        return found;
    }
    // Whether time that passes here is the patcher's.
    bool runs_here(_jpatcher* p) {
        static int s_fired;
        s_fired = 0;
        // The clock is tied to the patcher's own scheduler and set once. It fires if that
        // scheduler follows the time passed here; if something else drives it, the count stays 0.
        struct clock* const c = clock_new_withscheduler(
            p, (method) + [](void*) -> void* { return (void*)(long)++s_fired; },
            scheduler_fromobject(p));
        clock_fdelay(c, 5);
        pass_time(60000);
        freeobject(c);
        return s_fired == 1;
    }

    void* engine = nullptr;
};

} // namespace

TEST_F(Devices, AreKnownToAllPatchersInside) {
    // The class name of the device alone decides: the first counts as rondo, the second as
    // zubtilde, the third as neither. The subpatcher has to give the same answers as the patcher
    // that was handed the device.
    for (const auto& [name, rondo, zubtilde] :
         {std::tuple("rondoowner", 1, 0), {"zubtilde_plugdevice", 0, 1}, {"otherdevice", 0, 0}}) {
        void* const device = object_alloc(plain_class(name));
        _jpatcher* const p = make_with("##plugdevice##"_sym, device);
        for (_jpatcher* const each : {p, new_subpatcher(p)}) {
            void* found = nullptr;
            EXPECT_EQ(jpatcher_get_plugdevice(each, &found), device) << name;
            EXPECT_EQ(found, device);
            EXPECT_EQ(jpatcher_is_in_rondo(each), rondo) << name;
            EXPECT_EQ(jpatcher_is_in_zubtilde(each), zubtilde) << name;
        }
        // The patchers only refer to the device, so they go first.
        object_free(p);
        object_free(device);
    }
    // In a patcher that belongs to none, or to another one.
    void *const one = object_alloc(plain_class("otherdevice")), *const two = object_alloc(
                                                                    plain_class("otherdevice"));
    _jpatcher *const outer = new_patcher(), *const held = new_subpatcher(outer),
                     *const deep = new_subpatcher(held);
    const auto put = [](_jpatcher* x, void* device) {
        object_obex_storeflags(x, "##plugdevice##"_sym, device, KFLAG_REF);
    };
    // The holder is the outermost patcher with the same device. With one in held, deep belongs to
    // held; giving deep the same device changes nothing. Only another device, two, makes deep its
    // own holder. The patcher outer has none and answers with itself.
    put(held, one);
    EXPECT_EQ(jpatcher_get_hubholder(outer), outer);
    EXPECT_EQ(jpatcher_get_hubholder(held), held);
    EXPECT_EQ(jpatcher_get_hubholder(deep), held);
    put(deep, one);
    EXPECT_EQ(jpatcher_get_hubholder(deep), held);
    put(deep, two);
    EXPECT_EQ(jpatcher_get_hubholder(deep), deep);
    object_free(outer);
    object_free(one);
    object_free(two);
    _jpatcher* const alone = new_patcher();
    // The second argument may be null when only the result is wanted.
    EXPECT_EQ(jpatcher_get_plugdevice(alone, nullptr), nullptr);
    EXPECT_EQ(jpatcher_is_in_rondo(alone), 0);
}

TEST_F(Devices, GiveEachPatcherAnInterfaceWhereTheEngineRuns) {
    // Everything is compared with this number, so interfaces from elsewhere don't matter.
    const int before = s_interfaces;
    EXPECT_EQ(stored(new_patcher(), "##pluginterface##"_sym), nullptr);
    EXPECT_EQ(s_interfaces, before);
    "##mixerengineinstance##"_sym->thing = engine;
    _jpatcher* const p = new_patcher();
    // The interface is stored under two names. "##pluginterface##" is how every patcher inside
    // finds it; this one is only in the patcher that made it and marks that it must free it. So
    // inner has the first but not the second, and freeing p brings the count back.
    void* const own = stored(p, "pluginterface_to_delete"_sym);
    ASSERT_TRUE(own);
    EXPECT_EQ(object_attr_getlong(own, "plugcontext"_sym), 2);
    // The interface is given the scheduler of its patcher, under "#S".
    EXPECT_EQ(stored(own, "#S"_sym), scheduler_fromobject(p));
    _jpatcher* const inner = new_subpatcher(p);
    for (_jpatcher* const each : {p, inner})
        EXPECT_EQ(stored(each, "##pluginterface##"_sym), own);
    EXPECT_EQ(stored(inner, "pluginterface_to_delete"_sym), nullptr);
    EXPECT_EQ(s_interfaces, before + 1);
    EXPECT_TRUE(runs_here(p));
    object_free(p);
    EXPECT_EQ(s_interfaces, before);
}

TEST_F(Devices, MayDriveTheClocksThemselves) {
    void* const given = interface_new();
    // Context 1 together with an engine is the only case in which the patcher's clocks don't
    // follow the time here. With context 1 and no engine, or with context 2, they do.
    for (const auto& [context, withengine, here] :
         {std::tuple(1L, false, true), {1L, true, false}, {2L, true, true}}) {
        object_attr_setlong(given, "plugcontext"_sym, context);
        "##mixerengineinstance##"_sym->thing = withengine ? engine : nullptr;
        _jpatcher* const p = make_with("##pluginterface##"_sym, given);
        EXPECT_EQ(stored(p, "##pluginterface##"_sym), given);
        EXPECT_EQ(stored(p, "pluginterface_to_delete"_sym), nullptr) << "it has one";
        EXPECT_EQ(runs_here(p), here) << context << withengine;
        object_free(p);
    }
    // The patchers didn't make this interface and don't free it, so one object serves all three
    // rounds and is freed here.
    object_free(given);
}

// What holds a patcher may give it attributes that others don't have.
TEST_F(Devices, DefineAttributesOfTheirPatchers) {
    // Built on the first run and kept, as the class isn't registered and couldn't be looked up by
    // name.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("definer", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        class_addmethod(
            made,
            (method) + [](void*, void* patcher,
                          void*) { object_addattr_parse(patcher, "wetness", "long"_sym, 0, "5"); },
            "defineattributes", ATYPE_CANT, 0);
        return made;
    }();
    void* const definer = object_alloc(c);
    _jpatcher* const p = make_with("##attributedefiner##"_sym, definer);
    EXPECT_EQ(object_attr_getlong(p, "wetness"_sym), 5);
    // The attribute is added to the one patcher and not to its class, so a patcher made without
    // the definer doesn't have it.
    EXPECT_FALSE(object_attr_get(new_patcher(), "wetness"_sym));
    object_free(p);
    object_free(definer);
}

TEST_F(Devices, LendTheirSignalChainToThePatchersInside) {
    static int s_users;
    s_users = 0;
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("borrowedchain", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        // These two messages tell a chain that a patcher begins or stops using it; s_users is the
        // balance for both chains together.
        class_addmethod(
            made, (method) + [](void*, void*) { ++s_users; }, "refpatcher", ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](void*, void*) { --s_users; }, "derefpatcher", ATYPE_CANT, 0);
        return made;
    }();
    void *const one = object_alloc(c), *const two = object_alloc(c);
    _jpatcher *const p = new_patcher(), *const inner = new_subpatcher(p);
    EXPECT_EQ(jpatcher_getdspchain(inner, nullptr), nullptr);
    // Setting the same chain again must not count the patcher twice: the balance is 1 after either
    // round.
    for (int i = 0; i < 2; ++i) {
        jpatcher_setdspchain(p, one);
        EXPECT_EQ(s_users, 1);
    }
    void* found = nullptr;
    EXPECT_EQ(jpatcher_getdspchain(inner, &found), one);
    EXPECT_EQ(found, one);
    // A chain of its own goes before the borrowed one and doesn't affect the parent. Once it is
    // taken away with null, inner finds the parent's again.
    jpatcher_setdspchain(inner, two);
    EXPECT_EQ(jpatcher_getdspchain(inner, nullptr), two);
    EXPECT_EQ(jpatcher_getdspchain(p, nullptr), one);
    jpatcher_setdspchain(inner, nullptr);
    EXPECT_EQ(jpatcher_getdspchain(inner, nullptr), one);
    jpatcher_setdspchain(p, nullptr);
    EXPECT_EQ(jpatcher_getdspchain(inner, nullptr), nullptr);
    // Every use has been given back by now, before the patchers are freed, so the chains can be
    // freed after them.
    EXPECT_EQ(s_users, 0);
    object_free(p);
    object_free(one);
    object_free(two);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
