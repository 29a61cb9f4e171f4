// The menu of a box that is played: what its parameter offers, then what its class does. While a
// patcher is edited, boxes have the menus in view/canvas/PatcherComponent_menus.cpp.
//
// A class answers "locked_contextmenu" with a pointer to a number and its part of the table of
// names. The number is 0 at first: the class fills the table and puts the number of names there.
// Later it is that of the chosen item, counted from 1 in the whole menu.

#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "patcher/boxes/box.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/object_attr.h"
#include "zub/popupmenu.h"
#include "zub/typedmess.h"

#include <algorithm>

constexpr long most_items = 256; // the tables that objects fill

static _jrgba color_from_host(symbol* name, _jrgba color) {
    _jrgba known{};
    return object_parameter_color_get(nullptr, name, &known) ? color : known;
}

static void set_looks(t_jpopupmenu* menu) {
    const _jrgba text = color_from_host("control_fg"_sym, {0, 0.019608, 0.078431, 1});
    const _jrgba background =
        color_from_host("control_text_bg"_sym, {0.909804, 0.909804, 0.909804, 1});
    const _jrgba selection = color_from_host("selection"_sym, {0.976471, 0.823529, 0.054902, 1});
    t_jfont* const font = jfont_create(systemfontsym()->name, 0, 0, 10.5);
    jpopupmenu_setfont(menu, font);
    jpopupmenu_setcolors(menu, &text, &background, &text, &selection);
    jfont_destroy(font);
}

long jbox_boxcontextmenu(_jbox* x, void* view) {
    symbol* items[most_items]{};
    symbol* shortcuts[most_items]{};
    char checked[most_items]{};
    long parameters = 0, own = 0;
    if (object_attr_getlong(x, "parameter_enable"_sym))
        object_parameter_getcontextmenuitems(x, &parameters, items, shortcuts, checked);
    parameters = std::clamp(parameters, 0L, most_items);
    if (const method ask = zgetfn(x, "locked_contextmenu"_sym))
        ask(x, &own, items + parameters);
    const long count = std::min(parameters + std::max(own, 0L), most_items);
    if (!count)
        return 0;

    t_jpopupmenu* const menu = jpopupmenu_create();
    set_looks(menu);
    for (long i = 0; i < count; ++i) {
        if (items[i] == "---"_sym) {
            jpopupmenu_addseparator(menu);
            continue;
        }
        const bool mine = i < parameters;
        jpopupmenu_additemwithshortcut(menu, (int)i + 1, items[i] ? items[i]->name : "", nullptr,
                                       mine && checked[i], 0, nullptr,
                                       mine && shortcuts[i] ? shortcuts[i]->name : nullptr);
    }
    eventcontext_watch(x);
    const long chosen = jpopupmenu_popup_nearbox(menu, x, view, 0);
    const bool there = eventcontext_unwatch() != 0;
    jpopupmenu_destroy(menu);
    if (!chosen || !there)
        return count;
    own = chosen;
    if (chosen <= parameters)
        object_parameter_contextaction(x, chosen - 1);
    else if (const method choose = zgetfn(x, "locked_contextmenu"_sym))
        choose(x, &own, items + parameters);
    return count;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
