/*
 * Puts functions into the global table g_windows that write what they are asked into the notes of
 * PatcherTest, or give simple answers. The constructor copies the table before it changes anything
 * and the destructor copies it back, so nested objects have to go in reverse order of their
 * making. Outlines and watchpoints are small objects that these functions create and note until
 * they are freed. frame works on a single view instead: it adds the methods that note messages,
 * and an attribute for the selection. That attribute and the table's question whether a box is
 * selected share s_selected, which is keyed by view.
 */
#include "tests/patcher/support/notedwindows.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace {

// Each name brings its own leading space, so a caller appends the result right after a word:
// "outline of" and boxes a, b give "outline of a b". No boxes give an empty text. The atoms have
// to hold boxes that have an id.
std::string names(long count, const atom* boxes) {
    std::string all;
    for (long i = 0; i < count; ++i)
        all += " " + std::string(((const _jbox*)atom_getobj(boxes + i))->id->name);
    return all;
}

// --- Outlines of groups

// Which one, where a patcher has several.
std::string name_of(void* view) {
    // The first view, or one without a patcher or list, gets no suffix; index 1 reads " in view
    // 2".
    const auto* const x = (const _jpatcher*)patcherview_get_patcher(view);
    const long place = x && x->views ? linklist_objptr2index(x->views, view) : 0;
    return place > 0 ? " in view " + std::to_string(place + 1) : "";
}

struct Outline {
    void* view;
    _jboxgroup* group;
    // Kept as text, so later notes don't need the boxes. The view's suffix is the one from
    // creation, even if other views come or go.
    std::string boxes, in;

    void say(const std::string& what) const {
        PatcherTest::note("outline of" + boxes + " " + what + in);
    }
};

void note_outlines() {
    g_windows.boxgroupcomponent_new = [](void* view, _jboxgroup* group, long count,
                                         const atom* boxes) {
        auto* const x = new Outline{view, group, names(count, boxes), name_of(view)};
        x->say("made");
        return (void*)x;
    };
    g_windows.boxgroupcomponent_free = [](void* x) {
        ((Outline*)x)->say("freed");
        // The group hears of the end while the outline still exists, so it can compare the pointer
        // before the memory goes.
        object_method(((Outline*)x)->group, "componentnotify"_sym, "free"_sym, x);
        delete (Outline*)x;
    };
    g_windows.boxgroupcomponent_setboxes = [](void* x, long count, const atom* boxes) {
        ((Outline*)x)->boxes = names(count, boxes);
        ((Outline*)x)->say("drawn");
    };
    g_windows.boxgroupcomponent_setselected = [](void* x, long selected) {
        ((Outline*)x)->say(selected ? "selected" : "not selected");
    };
    g_windows.boxgroupcomponent_show = [](void* x) { ((Outline*)x)->say("shown"); };
    g_windows.boxgroupcomponent_fade = [](void* x) { ((Outline*)x)->say("faded"); };
    g_windows.boxgroupcomponent_getpatcherview = [](void* x) { return ((Outline*)x)->view; };
}

// --- Watchpoints

struct Watchpoint {
    // Has to be first, as object_alloc and the class treat the memory as an object.
    object header;
    int64_t id, flags;

    void say(const std::string& what) const {
        PatcherTest::note("watchpoint " + std::to_string(id) + " " + what);
    }
};

// Without an outlet neither source nor destination is looked at, so both may be null then.
std::string between(const void* outlet, void* source, void* destination) {
    return outlet ? std::string("from ") + object_classname(source)->name + " to " +
                        object_classname(destination)->name
                  : "without a connection";
}

void note_watchpoints() {
    // Runs once in a process, however many NotedWindows there are; the table entries below are set
    // again each time, because the destructor takes them out.
    static zubclass* const c = [] {
        // There is no constructor: wiretap_new allocates the object and fills its fields itself.
        // The plus turns the lambda into a function pointer, which can be cast to a method.
        zubclass* const c = class_new(
            "notedwatchpoint", nullptr, (method) + [](Watchpoint* x) { x->say("freed"); },
            sizeof(Watchpoint), nullptr, 0);
        class_addattr(
            c, attr_offset_new("id", "long"_sym, 0, nullptr, nullptr, offsetof(Watchpoint, id)));
        class_addattr(c, attr_offset_new("flags", "long"_sym, 0, nullptr, nullptr,
                                         offsetof(Watchpoint, flags)));
        class_register("nobox"_sym, c);
        return c;
    }();
    g_windows.wiretap_new = [](outlet* from, void* source, void* destination, void*, void*,
                               _jpatchline*, long id, long flags) -> void* {
        auto* const x = (Watchpoint*)object_alloc(c);
        x->id = id;
        x->flags = flags;
        x->say("made " + between(from, source, destination));
        return x;
    };
    g_windows.wiretap_connect = [](void* x, outlet* from, void* source, void* destination, void*) {
        ((Watchpoint*)x)->say("moved " + between(from, source, destination));
    };
}

// --- What is selected

std::map<void*, std::vector<atom>> s_selected; // boxes, by view

// Hands out a copy of the atoms, so later changes of the selection don't reach the caller. A view
// that hasn't selected anything gets an empty entry here; if allocating fails, nothing is copied.
long get_selected(void* view, void*, long* count, atom** atoms) {
    const std::vector<atom>& boxes = s_selected[view];
    char allocated = 0;
    const long result = atom_alloc_array((long)boxes.size(), count, atoms, &allocated);
    if (!result)
        std::copy(boxes.begin(), boxes.end(), *atoms);
    return result;
}

// Replaces the whole selection, so a count of zero clears it and notes just "view selects".
long set_selected(void* view, void*, long count, atom* atoms) {
    PatcherTest::note("view selects" + names(count, atoms));
    s_selected[view].assign(atoms, atoms + count);
    return 0;
}

long is_selected(_jbox* box, void* view) {
    for (const atom& each : s_selected[view])
        if (atom_getobj(&each) == box)
            return 1;
    return 0;
}

// --- Messages

struct Message {
    const char* name;
    bool has_box;
    // No row has both a box and two numbers: hear gets only two arguments after the view.
    int numbers = 0; // that follow
};
constexpr Message heard[] = {
    {"begineditbox", true},     {"closesidebar", false},
    {"dragactive", false, 1},   {"droprefused", false},
    {"fadetinge", false},       {"moveifoffdisplay", false},
    {"savewindow", false},      {"scrollviewtoshow", false},
    {"select", false},          {"seteditboxhighlightedregion", false, 2},
    {"startprogress", true, 1}, {"stopprogress", true},
    {"topmost", false},         {"vis", false},
    {"wclose", false},
};

template <size_t I> void hear(void* view, void* first, void* second) {
    constexpr Message message = heard[I];
    std::string text = "view " + std::string(message.name);
    if (message.has_box && first)
        text += " " + std::string(((const _jbox*)first)->id->name);
    void* const numbers[] = {message.has_box ? second : first, second};
    for (int i = 0; i < message.numbers; ++i)
        text += " " + std::to_string((long)numbers[i]);
    PatcherTest::note(text + name_of(view));
}

} // namespace

NotedWindows::NotedWindows() : before(g_windows) {
    note_outlines();
    note_watchpoints();
    g_windows.jbox_is_selected_in_view = is_selected;
    // Only noted; s_selected stays as it was.
    g_windows.patcherview_addboxestoselection = [](void*, long count, atom* boxes) {
        PatcherTest::note("view selects also" + names(count, boxes));
    };
    g_windows.patcherview_getsaverect = [](void* view, _rect* rect) {
        patcherview_get_rect(view, rect);
        rect->height += 7; // as if something below it weren't saved
    };
}

NotedWindows::~NotedWindows() {
    g_windows = before;
    // The keys are addresses, and a later view at the same address would otherwise begin with an
    // old selection.
    s_selected.clear();
}

void NotedWindows::frame(void* view) {
    // The view poses as its own frame, both in the result and through the pointer.
    object_addmethod(
        view, (method) + [](void* x, void** frame) -> void* { return *frame = x; },
        "getframecomponent_nosearch", ATYPE_CANT, 0);
    // Unfolds into one object_addmethod for each row of heard, so a new row needs no other change
    // here.
    [view]<size_t... I>(std::index_sequence<I...>) {
        (object_addmethod(view, (method)hear<I>, heard[I].name, ATYPE_CANT, 0), ...);
    }
    (std::make_index_sequence<std::size(heard)>());
    // Added to this one object, not to its class, so views that never came through frame lack it.
    object_addattr(view, attribute_new("selectedboxes", "atom"_sym, 0, (method)get_selected,
                                       (method)set_selected));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
