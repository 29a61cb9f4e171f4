/*
 * Checks the menu of styles: which items it offers and ticks for a box, a patcher, a view, nothing
 * at all and an inspector, and which style a chosen item gives.
 */
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/support/receiver.h"
#include "tests/view/support/view.h"
#include "ui/menus/popupmenu.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/style.h"

using StyleMenu = ViewTest;

TEST_F(StyleMenu, OffersTheStylesOfThePatcherAround) {
    _jpatcher* const p = new_patcher(R"({"styles": [{"name": "warm"}, {"name": "cold"}]})");
    _jbox* const x = new_box(p, "viewbox", "{}");
    long ticked = -1, headers = -1;
    // Turns the menu into text with a star behind a ticked item, then destroys it. The call also
    // sets ticked and headers, which the checks below read.
    const auto offered = [&](void* context, const char* current) {
        t_jpopupmenu* const menu = style_getmenu(context, gensym(current), 0, &ticked, &headers);
        std::string texts;
        for (juce::PopupMenu::MenuItemIterator i(jpopupmenu_getjucemenu(menu)); i.next();)
            texts += i.getItem().text.toStdString() + (i.getItem().isTicked ? "* " : " ");
        jpopupmenu_destroy(menu);
        return texts;
    };
    // The styles come sorted by name, not in the patcher's order.
    EXPECT_EQ(offered(x, "warm"), "Default cold warm* ");
    // Counted from 0, "warm" is at 2, while the choices handled below count from 1, where 2 is
    // "cold".
    EXPECT_EQ(ticked, 2);
    EXPECT_EQ(headers, 0);
    symbol* style = nullptr;
    EXPECT_EQ(style_handlemenu(x, 2, &style), "cold"_sym);
    EXPECT_EQ(style, "cold"_sym);
    EXPECT_EQ(style_handlemenu(x, 1, &style), ps_);
    EXPECT_EQ(style_handlemenu(x, 9, &style), nullptr);
    EXPECT_EQ(offered(show(p), ""), "Default* cold warm ");
    // A current style that the patcher lacks is added at the end.
    EXPECT_EQ(offered(p, "lost"), "Default cold warm lost* ");
    EXPECT_EQ(offered(nullptr, ""), "Default* ");
    receiver* const inspector = receiver_new("inspector");
    object_addattr_parse(inspector, "inspectees", "object"_sym, 0, "");
    object_attr_setobj(inspector, "inspectees"_sym, x);
    EXPECT_EQ(offered(inspector, "cold"), "Default cold* warm ");
    object_free(inspector);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
