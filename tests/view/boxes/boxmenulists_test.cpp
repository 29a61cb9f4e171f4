// What the menu of an inlet offers: messages and attributes that the box takes there.
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/menus/jmenu.h"
#include "view/boxes/boxmenulists.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>

using BoxMenuLists = ViewTest;

// Asks for the lists of several boxes at two inlets and compares them as one text with a stored
// file. A change in what is offered therefore shows up as a changed line under its box and inlet.
TEST_F(BoxMenuLists, NameWhatAnInletTakes) {
    if (!runs_on_display())
        return;
    start_objects();
    for (const char* const name : {"tab", "slider", "metro"})
        load_external(name);
    _jpatcher* const p = new_patcher();
    _patcherview* const view = show(p);
    std::string text;
    for (const char* const shown : {"metro 200", "+ 2", "midiparse", "tab", "slider"}) {
        const std::string typed = R"({"text": ")" + std::string(shown) + "\"}";
        // These two are made by their class name, the others as object boxes from the text that a
        // user would type.
        const bool own = shown == std::string("tab") || shown == std::string("slider");
        _jbox* const box = own ? new_box(p, shown, "{}") : new_box(p, "newobj", typed.c_str());
        ASSERT_TRUE(box) << shown;
        for (const long inlet : {0, 1}) {
            text += std::string(shown) + ", inlet " + std::to_string(inlet) + "\n";
            // The list methods get no inlet as an argument; they use the one set here, so it has
            // to be set before each pair of calls. It is put back to 0 at the end, as it outlives
            // the test.
            boxmenulists_setinlet(inlet);
            for (const char* const list : {"listinletmessages", "listinletattributes"}) {
                // Starting from zero and null, a method that fills in nothing gives an empty line.
                long count = 0;
                symbol** names = nullptr;
                object_method(view, gensym(list), nullptr, box, &count, &names);
                text += std::string("  ") + list + ":";
                for (long i = 0; i < count; ++i)
                    text += std::string(" ") + names[i]->name;
                text += "\n";
                // The array belongs to the caller. The symbols in it are not freed.
                if (names)
                    sysmem_freeptr(names);
            }
        }
    }
    boxmenulists_setinlet(0);
    expect_stored("tests/view/boxes/boxmenulists.txt", text);
}

// Packages say which help goes with which kinds of objects.
TEST_F(BoxMenuLists, OfferGeneralHelp) {
    if (!runs_on_display())
        return;
    read_interface();
    const t_jmenu* const menu = jmenu_lookup("modifymenu"_sym);
    ASSERT_TRUE(menu);
    // First the real menu must hold an item that asks for this list. Items may have no command,
    // hence the check for null.
    EXPECT_TRUE(std::any_of(menu->items->begin(), menu->items->end(), [](const t_jmenuitem* item) {
        return item->command && item->command->enummessage == "listgeneralhelp"_sym;
    }));
    start_objects();
    _jpatcher* const p = new_patcher();
    _patcherview* const view = show(p);
    _jbox* const sum = new_box(p, "newobj", R"({"text": "+ 2"})");
    _jbox* const other = new_box(p, "newobj", R"({"text": "midiparse"})");
    nametab_definetexthelpcategory(nullptr, "+"_sym, "arithmetic"_sym);
    // Both entries lead to the same help, "no such sums", one of them with a text to show.
    for (const char* const item : {"Adding", ""})
        nametab_definehelpnameforcategory(nullptr, "arithmetic"_sym, "no such sums"_sym,
                                          gensym(item));
    const auto ask = [view](_jbox* box) {
        BoxMenuList list;
        object_method(view, "listgeneralhelp"_sym, "listgeneralhelp"_sym, box, &list.count,
                      &list.names, &list.images, &list.shortcuts, &list.headers, &list.keeps);
        return list;
    };
    // No category was defined for this object, so nothing is offered.
    EXPECT_EQ(ask(other).count, 0);
    const BoxMenuList list = ask(sum);
    ASSERT_EQ(list.count, 2);
    EXPECT_EQ(list.names[0], "Adding"_sym);
    EXPECT_EQ(list.names[1], "no such sums"_sym); // an entry without a text of its own
    posted();
    // Choosing "Adding" must look for the help it stands for, not for its label: the message names
    // "no such sums".
    object_method(view, "generalhelp"_sym, 0L, list.names[0], sum, list.headers);
    EXPECT_NE(posted().find("no help file found for no such sums"), std::string::npos);
    // The arrays are needed up to the choice above, which reads from both.
    sysmem_freeptr(list.names);
    sysmem_freeptr(list.headers);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
