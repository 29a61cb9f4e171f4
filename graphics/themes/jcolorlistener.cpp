// Attributes that follow a colour of the interface. An object has one listener for all of them.

#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"

#include <utility>
#include <vector>

namespace {

// Sits in the served object's obex and is registered with the colour table. jcolor_linkcolor makes
// it on the first link and edits its links; when a colour changes, listener_notify sets the
// attributes linked to that name.
struct jcolorlistener {
    object ob;
    void* served;                                    // owns this one
    std::vector<std::pair<symbol*, symbol*>>* links; // colour, attribute
};

zubclass* s_class;

void* table() {
    return "jcolor_id2color"_sym->thing;
}

void follow(const jcolorlistener* x, symbol* name, symbol* attribute) {
    _jrgba color;
    // If no theme has the colour, the attribute keeps its value.
    if (!jcolor_getcolor(name, &color, nullptr))
        object_attr_setjrgba(x->served, attribute, &color);
}

void* listener_new(void* served) {
    // Has to run before table() is used, since it also sets up the colour table.
    jcolorlistener_initclass();
    auto* x = (jcolorlistener*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->served = served;
    // Made by hand because object_alloc runs no C++ constructors; listener_free deletes it.
    x->links = new std::vector<std::pair<symbol*, symbol*>>;
    object_attach_byptr_register(x, table(), "nobox"_sym);
    return x;
}

void listener_free(jcolorlistener* x) {
    // Detached first, so that no notification finds the links deleted.
    object_detach_byptr(x, table());
    delete x->links;
}

void listener_notify(jcolorlistener* x, symbol*, symbol* message, void*, void* data) {
    if (message != "color_modified"_sym)
        return;
    const auto links = *x->links; // a setter may link more
    for (const auto& [name, attribute] : links)
        if (name == data)
            follow(x, name, attribute);
}

} // namespace

void jcolorlistener_initclass() {
    if (s_class)
        return;
    jcolor_initclass();
    s_class = class_new("jcolorlistener", (method)listener_new, (method)listener_free,
                        sizeof(jcolorlistener), nullptr, ATYPE_CANT, 0);
    class_addmethod(s_class, (method)listener_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
}

void jcolor_linkcolor(void* x, symbol* name, symbol* attribute) {
    symbol* const key = "jcolorlistener"_sym;
    void* known = nullptr;
    if (!x || !attribute)
        return;
    object_obex_lookup(x, key, &known);
    // Removing a link from an object that has none should not create a listener.
    if (!known) {
        if (!name)
            return;
        known = listener_new(x);
        if (!known)
            return;
        // If the object cannot hold the listener, nobody would own it, so it is freed here.
        if (object_obex_store(x, key, known)) {
            object_free(known);
            return;
        }
    }
    auto* listener = (jcolorlistener*)known;
    // An attribute follows one colour at most, so a new link replaces the old one, and a null name
    // just removes it. Several attributes may follow the same colour.
    std::erase_if(*listener->links, [=](const auto& link) { return link.second == attribute; });
    if (!name)
        return;
    listener->links->emplace_back(name, attribute);
    // Notifications come only with later changes, so the present colour is set at once.
    follow(listener, name, attribute);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
