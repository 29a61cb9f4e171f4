/*
 * Keeps the one magnifier object, which owns the lens component and listens to views for it. The
 * lens hands its two views to the object's attributes, whose setters attach the object to them;
 * what the views report arrives in magnifier_notify() and goes back to the lens. The first toggle
 * makes the object, and a quit task frees it.
 */
#include "view/magnifier/magnifier.h"

#include "kernel/attributes/attributes.h"
#include "kernel/object/symbol_literal.h"
#include "view/magnifier/PatcherMagnifierComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/quit.h"
#include "zub/registry.h"

#include <cstddef>

struct magnifier {
    object header;
    PatcherMagnifierComponent* component;
    object* patcherview;         // that is magnified, or null
    object* floatingpatcherview; // its own
};

static zubclass* s_class;
static magnifier* s_magnifier; // the only one, from the first use on

// One setter for both fields. The old view is detached before the new one is attached, and setting
// the same view again does nothing, so attaching and detaching stay in pairs. No atom, or a null
// object, just detaches.
template <object* magnifier::*field>
static long set_view(magnifier* x, void*, long count, atom* atoms) {
    auto* const view = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    if (x->*field == view)
        return 0;
    if (x->*field)
        object_detach_byptr(x, x->*field);
    x->*field = view;
    if (view)
        object_attach_byptr_register(x, view, "nobox"_sym);
    return 0;
}

void magnifier_setviews(magnifier* x, void* source, void* floating) {
    object_attr_setobj(x, "patcherview"_sym, source);
    object_attr_setobj(x, "floatingpatcherview"_sym, floating);
}

static void magnifier_notify(magnifier* x, symbol*, symbol* message, void* sender, void* data) {
    if (x->component)
        x->component->viewNotified(sender, message, data);
}

static void* magnifier_new() {
    auto* const x = (magnifier*)object_alloc(s_class);
    if (x)
        x->component = new PatcherMagnifierComponent(x);
    return x;
}

static void magnifier_free(magnifier* x) {
    delete x->component;
}

static void quit() {
    // The pointer is cleared before the object goes, and nothing happens if the lens was not used.
    if (magnifier* const x = std::exchange(s_magnifier, nullptr))
        object_free(x);
}

void magnifier_initclass() {
    // Each toggle comes through here, but class and quit task are set up once.
    if (s_class)
        return;
    zubclass* const c = class_new("magnifier", (method)magnifier_new, (method)magnifier_free,
                                  sizeof(magnifier), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)magnifier_notify, "notify", ATYPE_CANT, 0);
    class_addattr(c, attr_offset_new("patcherview", "object"_sym, 0, nullptr,
                                     (method)set_view<&magnifier::patcherview>,
                                     offsetof(magnifier, patcherview)));
    class_addattr(c, attr_offset_new("floatingpatcherview", "object"_sym, 0, nullptr,
                                     (method)set_view<&magnifier::floatingpatcherview>,
                                     offsetof(magnifier, floatingpatcherview)));
    s_class = c;
    class_register("nobox"_sym, c);
    quittask_install((method)quit, nullptr);
}

void magnifier_toggle() {
    magnifier_initclass();
    if (!s_magnifier)
        s_magnifier = (magnifier*)magnifier_new();
    if (!s_magnifier)
        return;
    s_magnifier->component->toggle();
    // The menu's state is read back from the window, as toggle() goes either way.
    jmenu_command_setstate("magnifier"_sym, s_magnifier->component->isOnDesktop());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
