/*
 * Builds patchers that nobody edits, and the views and boxes that go with them. A dictionary
 * describes the patcher at creation, and attributes set afterwards lock it and switch off its
 * scrollbars. A view is then made with that patcher as its first atom. The functions for popovers
 * and boxes add their own entries to the caller's dictionary and free it before they return.
 */
#include "ui/windows/toolwindow.h"

#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/newpatcher.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <cstdio>

object* toolwindow_newpatcher(const _rect& place, const std::string& title, const char* toolbar) {
    _dictionary* const d = dictionary_new();
    dictionary_appendtrect(d, "defrect"_sym, &place);
    dictionary_appendlong(d, "presentation"_sym, 0);
    dictionary_appendlong(d, "noedit"_sym, 1);
    dictionary_appendsym(d, "toolbarid"_sym, gensym(toolbar));
    auto* const patcher = (object*)newpatcher_fromdictionary(d);
    if (!patcher)
        return nullptr;
    object_attr_setsym(patcher, "title"_sym, gensym(title.c_str()));
    object_attr_setchar(patcher, "locked"_sym, 1);
    object_attr_setchar(patcher, "enablehscroll"_sym, 0);
    object_attr_setchar(patcher, "enablevscroll"_sym, 0);
    return patcher;
}

// Turns each space of the name into a no-break space before the name goes into the format, so "My
// Synth" counts as one word at the end of the title. The format must take exactly one string.
std::string toolwindow_titlewithname(const char* format, std::string name) {
    // The search resumes where the last replacement was made; a no-break space holds no plain
    // space, so the loop ends.
    for (size_t at = 0; (at = name.find(' ', at)) != name.npos;)
        name.replace(at, 1, "\u00a0");
    char title[512];
    // A result longer than 511 bytes is cut, and the terminator is still written.
    snprintf(title, sizeof title, format, name.c_str());
    return title;
}

_jpatcher* toolwindow_newpanel(const _rect& place, symbol* color) {
    auto* const patcher = (_jpatcher*)toolwindow_newpatcher(place, "", "");
    if (!patcher)
        return nullptr;
    object_attr_setchar(patcher, "toolbarvisible"_sym, 0);
    const _jrgba background = theme_color(color);
    // Both states get the same colour, so the panel looks alike locked or unlocked.
    for (symbol* const name : {"locked_bgcolor"_sym, "editing_bgcolor"_sym})
        object_attr_setjrgba(patcher, name, &background);
    return patcher;
}

object* toolwindow_newview(void* patcher, void* owner, bool forpage) {
    atom atoms[2];
    atom_setobj(atoms, patcher);
    atom_setsym(atoms + 1, ps_); // whoever asked shows it
    // The second atom counts only for a page; otherwise the constructor is told of the patcher
    // alone.
    auto* const view =
        (object*)object_new_typed("nobox"_sym, "patcherview"_sym, forpage ? 2 : 1, atoms);
    if (view)
        object_attr_setobj(view, "owner"_sym, owner);
    return view;
}

object* toolwindow_newpopover(void* patcher, void* ownerview, _dictionary* settings) {
    // Entered as a reference, because the settings are freed below while the owner's view lives
    // on.
    dictionary_appendobject_flags(settings, "ownerview"_sym, ownerview, KFLAG_REF);
    atom atoms[3];
    atom_setobj(atoms, patcher);
    atom_setsym(atoms + 1, "jpopupholder"_sym);
    atom_setobj(atoms + 2, settings);
    auto* const view = (object*)object_new_typed("nobox"_sym, "patcherview"_sym, 3, atoms);
    // Freed whether or not the view was made, so a caller that gets null has nothing to clean up.
    object_free(settings);
    return view;
}

_jbox* toolwindow_newbox(void* patcher, const char* classname, const _rect& place,
                         _dictionary* attributes) {
    dictionary_appendsym(attributes, "zubclass"_sym, gensym(classname));
    dictionary_appendtrect(attributes, "patching_rect"_sym, &place);
    _jbox* const box = newobject_fromdictionary(patcher, attributes);
    object_free(attributes);
    return box;
}

void toolwindow_nothing(void*) {
}

long toolwindow_always(void*, symbol*) {
    return 1;
}

// A null patcher, or one without a view, is passed over.
void toolwindow_refreshcommands(void* patcher) {
    if (void* const view = patcher ? jpatcher_get_firstview(patcher) : nullptr)
        object_method(view, "invalidatetoolbar"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
