// What the preferences hold of all inspectors: where their window was, the last tab, and the
// columns.
#include "graphics/windowrect.h"
#include "ui/inspector/inspectorcontroller_record.h"
#include "zub/atom.h"
#include "zub/preferences.h"

#include <type_traits>

// The setters that inspector_definepreferences registers write these, except the rectangle's
// second way in, inspector_keeprect. make_table reads the column header flag when it builds a
// table.
int8_t g_inspector_showcolumnheader, g_inspector_showattrs, g_inspector_showpatcher;
_rect g_inspector_rect;
long g_inspector_lasttab = -1;

// Keeps two copies in step: the global for this run and four atoms in the preferences, in the
// order x, y, width, height.
void inspector_keeprect(const _rect& rect) {
    g_inspector_rect = rect;
    atom atoms[4];
    const double values[] = {rect.x, rect.y, rect.width, rect.height};
    for (int i = 0; i < 4; ++i)
        atom_setfloat(atoms + i, values[i]);
    preferences_setatoms("inspectorwindow_rect", 4, atoms);
}

static long get_rect(void*, void*, long* count, atom** atoms) {
    return give_rect(g_inspector_rect, count, atoms);
}

static long set_rect_preference(void*, void*, long count, atom* atoms) {
    return take_rect(count, atoms, &g_inspector_rect) ? KERR_NONE : KERR_GENERIC;
}

// The global is the template argument, so one accessor serves an int8_t as well as a long.
// atom_alloc must succeed before *atoms may be written.
template <auto* value> static long get_number(void*, void*, long* count, atom** atoms) {
    char allocated;
    return atom_alloc(count, atoms, &allocated) ? (long)KERR_OUT_OF_MEMORY
                                                : atom_setlong(*atoms, *value);
}

// An empty list is refused and leaves the old value. Otherwise the first atom counts, cast to the
// type of the global that `value` points to.
template <auto* value> static long set_number(void*, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    *value = (std::remove_pointer_t<decltype(value)>)atom_getlong(atoms);
    return KERR_NONE;
}

void inspector_definepreferences() {
    // Without a preferences class nothing can be registered, and this is no error.
    if (!preferences_class())
        return;
    preferences_define("inspectorwindow_rect", "atom", "Inspector Location", "rect", "Inspector", 0,
                       (method)get_rect, (method)set_rect_preference, PREFERENCE_INVISIBLE);
    // Every row needs its own instantiations, because the accessors get no other hint which global
    // they serve.
    const struct {
        const char *name, *label;
        method get, set;
    } numbers[] = {
        {"inspector_tab", "Inspector Tab", (method)get_number<&g_inspector_lasttab>,
         (method)set_number<&g_inspector_lasttab>},
        {"inspector_showattrs", "Inspector Show Attribute Names",
         (method)get_number<&g_inspector_showattrs>, (method)set_number<&g_inspector_showattrs>},
        {"inspector_showcolumnheader", "Inspector Show Column Header",
         (method)get_number<&g_inspector_showcolumnheader>,
         (method)set_number<&g_inspector_showcolumnheader>},
    };
    for (const auto& each : numbers)
        preferences_define(each.name, "long", each.label, nullptr, "Inspector", 0, each.get,
                           each.set, PREFERENCE_INVISIBLE);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
