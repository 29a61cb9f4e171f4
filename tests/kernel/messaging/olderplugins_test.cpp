#include "kernel/messaging/olderplugins.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

namespace {

struct thing {
    object ob;
    void* found[4];
};

// A classic answer: the subpatcher itself.
void* thing_subpatcher(thing* x, long index, void*) {
    return index < 4 ? x->found[index] : nullptr;
}

// Gives the same answer as the classic form but through the result atom; the index arrives as a
// long in the first argument.
void typed_subpatcher(thing* x, symbol*, long, atom* argv, atom* result) {
    atom_setobj(result, thing_subpatcher(x, argv[0].value.as_long, nullptr));
}

void thing_understands(thing*, symbol*, long, atom* argv, atom* result) {
    atom_setlong(result, argv[0].value.as_sym == gensym("bang"));
}

zubclass* make_class(const char* name) {
    return class_new(name, nullptr, nullptr, sizeof(thing), nullptr, 0);
}

} // namespace

using Legacy = KernelTest;

TEST_F(Legacy, WalksSubpatchersOneByOne) {
    static zubclass* const classic = [] {
        zubclass* c = make_class("test_classicpatchers");
        class_addmethod(c, reinterpret_cast<method>(thing_subpatcher), "subpatcher", ATYPE_CANT, 0);
        class_register(nullptr, c);
        return c;
    }();
    static zubclass* const typed = [] {
        zubclass* c = make_class("test_typedpatchers");
        class_addmethod(c, reinterpret_cast<method>(typed_subpatcher), "subpatcher",
                        ATYPE_GIMMEBACK, 0);
        class_register(nullptr, c);
        return c;
    }();
    static zubclass* const none = [] {
        zubclass* c = make_class("test_nopatchers");
        class_register(nullptr, c);
        return c;
    }();
    auto* found = static_cast<thing*>(object_alloc(none));
    for (zubclass* c : {classic, typed}) {
        auto* x = static_cast<thing*>(object_alloc(c));
        x->found[0] = found;
        // This null ends the walk, so the last two entries can stay unset.
        x->found[1] = nullptr;
        long index = 0;
        EXPECT_EQ(object_subpatcher(x, &index, nullptr), found);
        EXPECT_EQ(object_subpatcher(x, &index, nullptr), nullptr);
        EXPECT_EQ(index, 2);
        object_free(x);
    }
    long index = 0;
    EXPECT_EQ(object_subpatcher(found, &index, nullptr), nullptr);
    EXPECT_EQ(index, 0);
    object_free(found);
}

TEST_F(Legacy, AsksObjectBoxesOnly) {
    for (const char* name : {"newobj", "test_othername"}) {
        zubclass* c = make_class(name);
        class_addmethod(c, reinterpret_cast<method>(thing_understands), "understands",
                        ATYPE_GIMMEBACK, 0);
        // A namespace of its own keeps this newobj apart from a class of that name registered
        // elsewhere.
        class_register(gensym("test_space"), c);
        void* x = object_alloc(c);
        const bool box = !strcmp(name, "newobj");
        EXPECT_EQ(isnewex(x), box);
        EXPECT_EQ(newex_knows(x, gensym("bang")), box ? -1 : 0);
        EXPECT_EQ(newex_knows(x, gensym("int")), 0);
        object_free(x);
    }
    EXPECT_EQ(ispatcher(nullptr), 0);
}

namespace {

struct window {
    object ob;
    void* patcher; // its own
    void* shown[3];
};

struct patcher {
    object ob;
    void* box; // around a subpatcher
    void* parent;
};

// Shared because windows_iterate and patcher_subpatcher get no argument that leads to the window.
window* s_window;

// Uses neither its receiver nor the result of fn; it makes one call, for the single window.
void windows_iterate(void*, method fn, void* context) {
    fn(s_window, context);
}

void* window_subpatcher(window* x, long index, void*) {
    return index ? nullptr : x->shown[0];
}

// Each patcher reports the same three, itself included, so going down through these answers
// without noting what was seen would run in circles.
void* patcher_subpatcher(patcher*, long index, void*) {
    return index < 3 ? s_window->shown[index] : nullptr;
}

void patcher_getvnewobj(patcher* x, void** box) {
    *box = x->box;
}

void patcher_getparent(patcher* x, void** parent) {
    *parent = x->parent;
}

// Visits x alone and hands the result of fn on as the stop flag: null becomes 0 and lets the walk
// go on, while a pointer becomes nonzero and ends it.
void patcher_traverseunique(patcher* x, method fn, void* argument, void*, long* stop) {
    *stop = long(fn(x, argument));
}

// Returning x at the second visit asks for a stop. In the first walk shown[2] would come next, so
// its absence from visited shows that the stop was obeyed.
void* note_patcher(void* x, std::vector<void*>* visited) {
    visited->push_back(x);
    return visited->size() == 2 ? x : nullptr; // enough
}

} // namespace

TEST_F(Legacy, VisitsTheOpenPatchers) {
    // Has to run before jwind is registered below. With no windows the null function is not
    // called.
    EXPECT_EQ(patcher_eachdo(nullptr, nullptr), 0); // no windows at all

    static zubclass* const windows =
        class_new("jwind", nullptr, nullptr, sizeof(window), nullptr, 0);
    class_addmethod(windows, reinterpret_cast<method>(windows_iterate), "iterate", ATYPE_CANT, 0);
    class_addmethod(windows, reinterpret_cast<method>(window_subpatcher), "subpatcher", ATYPE_CANT,
                    0);
    // Makes the patcher field readable as an attribute, by its offset in the struct.
    class_addattr(windows, attr_offset_new("patcher", gensym("object"), 0, nullptr, nullptr,
                                           offsetof(window, patcher)));
    class_register(gensym("nobox"), windows);
    zubclass* patchers = class_new("test_patcher", nullptr, nullptr, sizeof(patcher), nullptr, 0);
    class_addmethod(patchers, reinterpret_cast<method>(patcher_subpatcher), "subpatcher",
                    ATYPE_CANT, 0);
    class_addmethod(patchers, reinterpret_cast<method>(patcher_getvnewobj), "getvnewobj",
                    ATYPE_CANT, 0);
    class_addmethod(patchers, reinterpret_cast<method>(patcher_getparent), "getparent", ATYPE_CANT,
                    0);
    class_addmethod(patchers, reinterpret_cast<method>(patcher_traverseunique), "traverseunique",
                    ATYPE_CANT, 0);
    class_register(gensym("nobox"), patchers);

    s_window = static_cast<window*>(object_alloc(windows));
    // A reference, so that the new patchers land in shown. Their box and parent start as null,
    // which makes them top-level patchers.
    for (void*& each : s_window->shown) {
        each = object_alloc(patchers);
        static_cast<patcher*>(each)->box = static_cast<patcher*>(each)->parent = nullptr;
    }
    // The window's own patcher is also the first one shown, so a walk that reported it under both
    // roles would list it twice.
    s_window->patcher = s_window->shown[0];

    std::vector<void*> visited;
    patcher_eachdo(reinterpret_cast<method>(note_patcher), &visited);
    EXPECT_EQ(visited, (std::vector<void*>{s_window->shown[0], s_window->shown[1]}));

    // The window's own patcher is somebody's subpatcher: it is visited there.
    auto* const own = static_cast<patcher*>(s_window->patcher);
    // Either link alone has to mark own as a subpatcher, so each is set and then reset before the
    // other is tried. The window serves here as a pointer that isn't null. own is then left out,
    // and the walk records shown[1] and shown[2].
    for (void** around : {&own->box, &own->parent}) {
        *around = s_window;
        visited.clear();
        patcher_eachdo(reinterpret_cast<method>(note_patcher), &visited);
        EXPECT_EQ(visited, (std::vector<void*>{s_window->shown[1], s_window->shown[2]}));
        *around = nullptr;
    }

    // This also frees the window's own patcher, which is shown[0]. The window goes last because
    // patcher_subpatcher reads it.
    for (void* each : s_window->shown)
        object_free(each);
    object_free(s_window);
    // Other tests have no windows, or their own.
    hashtab_chuckkey(class_namespace_fromsym(gensym("nobox")), gensym("jwind"));
}

TEST_F(Legacy, KeepsTheVersionInSixteenBits) {
    // 0x10812 needs 17 bits; the top one is lost and 0x0812 remains.
    zubversion_set(0x10812);
    EXPECT_EQ(zubversion(), 0x0812);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
