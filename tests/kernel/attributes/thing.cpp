/*
 * Provides the two classes of things that the tests work with, and short ways to register and find
 * them by plain text. Both classes come from the same recipe and differ only in name, so a test
 * can set a clash of classes against a clash of names. Freeing counts down g_things_alive, by
 * which tests notice leaks.
 */
#include "tests/kernel/attributes/thing.h"

#include "zub/attr.h"
#include "zub/registry.h"

static void thing_free(thing* x) {
    --g_things_alive;
}

// Gives the registry a copy when an object in use is to have a second name. Only count is carried
// over, which is enough to tell a copy from a fresh thing.
static void* thing_newcopy(thing* x) {
    thing* copy = thing_new();
    copy->count = x->count;
    return copy;
}

static zubclass* make(const char* name) {
    zubclass* c = class_new(name, (method)object_alloc, (method)thing_free, sizeof(thing), nullptr,
                            ATYPE_CANT, 0);
    class_addmethod(c, (method)thing_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)thing_newcopy, "newcopy", ATYPE_CANT, 0);
    class_addattr(
        c, attr_offset_new("count", common_sym(long), 0, nullptr, nullptr, offsetof(thing, count)));
    class_addattr(c, attr_offset_new("level", common_sym(float64), 0, nullptr, nullptr,
                                     offsetof(thing, level)));
    class_addattr(c, attr_offset_new("label", common_sym(symbol), 0, nullptr, nullptr,
                                     offsetof(thing, label)));
    class_addattr(
        c, attr_offset_new("small", common_sym(char), 0, nullptr, nullptr, offsetof(thing, small)));
    class_addattr(c, attr_offset_array_new("numbers", common_sym(long), 4, 0, nullptr, nullptr, 0,
                                           offsetof(thing, numbers)));
    // Has no offset into thing, so its value is kept by the attribute and shared by the objects of
    // the class.
    class_addattr(c, attribute_new("list", common_sym(atom), 0, nullptr, nullptr));
    // Lies on the same field as count: a change of count shows here, though users cannot set this
    // one.
    class_addattr(c, attr_offset_new("secret", common_sym(long), ATTR_FLAG_USER_NOSET, nullptr,
                                     nullptr, offsetof(thing, count)));
    class_register(common_sym(nobox), c);
    return c;
}

zubclass* thing_class() {
    // The static makes and registers the class just once, even when threads call together.
    static zubclass* c = make("test_thing");
    return c;
}

zubclass* other_thing_class() {
    static zubclass* c = make("test_other_thing");
    return c;
}

void* enter(const char* name, void* x, const char* name_space) {
    return object_register(gensym(name_space), gensym(name), x);
}

void* find(const char* name, const char* name_space) {
    return object_findregistered(gensym(name_space), gensym(name));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
