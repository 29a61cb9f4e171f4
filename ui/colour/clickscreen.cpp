// "clickscreen": an area of a patcher that draws nothing and hands each press and release to one
// object, with itself as first argument.
#include "ui/colour/clickscreen.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

// Passes mouse presses and releases on a patcher area to a single listener object. The listener
// arrives as an attribute, and the box attaches to it so as to hear when it is freed. Each click
// then looks up the listener's method by name and calls it directly, so the way from click to
// listener rests on that one pointer being current or null.
static zubclass* s_class;

struct clickscreen {
    _jbox box;
    object* listener;
};

template <symbol_text message>
static void tell(clickscreen* x, void* view, _pt point, long modifiers) {
    typedef void (*mousemethod)(void*, void*, void*, _pt, long);
    // The method is looked up anew for each event, so a listener that answers only one of the two
    // messages gets only that one. The other event is dropped without an error.
    const auto hear =
        x->listener ? (mousemethod)zgetfn(x->listener, operator""_sym<message>()) : nullptr;
    if (hear)
        hear(x->listener, x, view, point, modifiers);
}

static long set_listener(clickscreen* x, void*, long count, atom* atoms) {
    // The old listener is detached before the pointer is replaced, since afterwards nothing here
    // would know it. An empty value ends the link and leaves null.
    if (x->listener)
        object_detach_byptr(x, x->listener);
    x->listener = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    if (x->listener)
        object_attach_byptr_register(x, x->listener, "nobox"_sym); // it may go first
    return KERR_NONE;
}

static void* clickscreen_notify(clickscreen* x, symbol* name, symbol* message, void* sender,
                                void* data) {
    // Clearing the pointer keeps the next click, and the detach in clickscreen_free, from using a
    // freed object.
    if (message == "free"_sym && sender == x->listener)
        x->listener = nullptr;
    return jbox_notify(&x->box, name, message, sender, data);
}

static void clickscreen_free(clickscreen* x) {
    jbox_free(&x->box);
    if (x->listener)
        object_detach_byptr(x, x->listener);
}

static void* clickscreen_new(symbol*, long count, atom* atoms) {
    _dictionary* const d = object_dictionaryarg(count, atoms);
    auto* const x = d ? (clickscreen*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    if (jbox_new(&x->box, boxflag_noborder | boxflag_growboth, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    // A listener given in the dictionary reaches set_listener here, once jbox_new has set up the
    // box part.
    attr_dictionary_process(x, d);
    jbox_ready(&x->box);
    return x;
}

void clickscreen_initclass() {
    if (s_class)
        return;
    zubclass* const c = boxclass_new<clickscreen>("clickscreen", clickscreen_new, clickscreen_free);
    class_addrow(c, {.name = "listener",
                     .type = "object",
                     .flags = ATTR_FLAG_USER_NOSET,
                     .offset = offsetof(clickscreen, listener),
                     .set = set_listener});
    class_addmethod(c, (method)tell<"clickscreen_mousedown">, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)tell<"clickscreen_mouseup">, "mouseup", ATYPE_CANT, 0);
    class_addmethod(c, (method)clickscreen_notify, "notify", ATYPE_CANT, 0);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
