// "browserdragger": stands for one result of a panel while it is dragged or inserted.
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/patcherbrowser.h"
#include "zub/attr.h"
#include "zub/dictionary.h"

#include <cstddef>
#include <utility>

namespace {
struct browserdragger {
    object header;
    void* obex;
    symbol* dragrole; // what it is
    symbol* name;
};
} // namespace

static zubclass* s_class;

// The drag only borrows them. All that are made during one press of the mouse belong to one drag.
static std::vector<object*> s_dragged;
static int s_press = -1;

static void forget_last_drag() {
    const int press = juce::Desktop::getInstance().getMouseButtonClickCounter();
    if (std::exchange(s_press, press) == press)
        return;
    for (object* const each : std::exchange(s_dragged, {}))
        object_free(each);
}

// Takes the name now: the panel may have closed when somebody asks for it.
object* browserdragger_new(_patcherbrowser* x, long index) {
    _dictionary* const result = panel_result(x, index);
    symbol* const kind = gensym(get_text(result, "kind"_sym));
    auto* const made = kind == ps_ ? nullptr : (browserdragger*)object_alloc(s_class);
    if (!made)
        return nullptr;
    made->dragrole = kind;
    made->name = gensym(get_text(result, "filename"_sym));
    ask_owner(x, "getname"_sym, x, index, made->name, &made->name);
    forget_last_drag();
    s_dragged.push_back(&made->header);
    return &made->header;
}

static void* browserdragger_getname(browserdragger* x) {
    return x->name;
}

void browserdragger_initclass() {
    zubclass* const c =
        class_new("browserdragger", nullptr, nullptr, sizeof(browserdragger), nullptr, 0);
    class_obexoffset_set(c, offsetof(browserdragger, obex));
    class_addmethod(c, (method)browserdragger_getname, "getname", ATYPE_CANT, 0);
    class_addattr(c, attr_offset_new("dragrole", "symbol"_sym, 0, nullptr, nullptr,
                                     offsetof(browserdragger, dragrole)));
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
