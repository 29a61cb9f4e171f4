// What cells open: menus, in which keys choose, and the popup of a colour.
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/ui/support/display.h"
#include "tests/ui/tables/support/table.h"
#include "zub/class.h"
#include "zub/fill.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"

#include <functional>

namespace {

class CellPopups : public TableTest {
protected:
    // Once a menu is open.
    static void then(const std::function<void()>& act) { juce::MessageManager::callAsync(act); }
    static void press(std::initializer_list<int> keys) {
        then([keys = std::vector<int>(keys)] {
            for (const int key : keys)
                if (auto* menu = juce::Component::getCurrentlyModalComponent())
                    menu->keyPressed(juce::KeyPress(key));
        });
    }
    const int down = juce::KeyPress::downKey, enter = juce::KeyPress::returnKey;
};

TEST_F(CellPopups, StoreTheChosenItem) {
    if (!runs_on_display())
        return;
    const std::vector<atom> items = {symbol_atom("left"), symbol_atom("-"), symbol_atom("right")};
    const struct {
        long kind, options;
        long ticked;
        std::vector<atom> menu;
        std::string heard;
    } cases[] = {
        {5, 0, -1, items, "begin a 1\nvalue a 1: sright\nend a 1"},
        {5, JCELL_MENU_INDEX, 0, items, "begin a 1\nvalue a 1: l2\nend a 1"},
        {5, 0, -1, {symbol_atom("alone")}, ""},
        {5, JCELL_DISABLED, -1, items, ""},
        {2, JCELL_TEXT_UNIT, -1, {}, "begin a 1\nvalue a 1: l1 shz\nend a 1"},
        {2, JCELL_TEXT_MENU, -1, items, "begin a 1\nvalue a 1: l1 sright\nend a 1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options);
        Table table({"a"}, 1);
        table.components["a"] = c.kind;
        table.options["a"] = c.options;
        table.menu = c.menu;
        table.ticked = c.ticked;
        table.units = {symbol_atom("ms"), symbol_atom("hz")};
        table.values["a"][1] = {long_atom(1), symbol_atom("ms")};
        DataViewComponent& shown = table.show(view);
        jdataview_selectcell(table.data, "a"_sym, table.row(1));
        table.heard();
        handle_messages(60); // a click right after an editor has gone opens nothing
        press({down, down, enter});
        click(shown, 95, 31);
        handle_messages();
        std::string heard = table.heard();
        if (c.kind == 2) // which selects its row first
            heard = heard.substr(std::min(heard.size(), sizeof("selected a 1")));
        EXPECT_EQ(heard, c.heard);
    }
}

TEST_F(CellPopups, BearThatTheirTableGoesMeanwhile) {
    if (!runs_on_display())
        return;
    for (const long kind : {2, 5}) {
        Table table({"a"}, 1);
        table.components["a"] = kind;
        table.options["a"] = kind == 2 ? (long)JCELL_TEXT_MENU : 0;
        table.menu = {symbol_atom("one"), symbol_atom("two")};
        DataViewComponent& shown = table.show(view);
        handle_messages(60);
        then([&] { table.close_windows(); });
        click(shown, 95, 31);
        handle_messages();
        EXPECT_EQ(juce::Component::getCurrentlyModalComponent(), nullptr);
        object_free(std::exchange(table.data, nullptr));
    }
}

// Where the program has none yet, a well and a popup that do nothing by themselves.
void make_color_classes() {
    if (class_findbyname("box"_sym, "colorwell"_sym))
        return;
    static zubclass* well;
    const auto make = +[](symbol*, long count, atom* atoms) -> void* {
        auto* const x = (_jbox*)object_alloc(well);
        if (jbox_new(x, boxflag_drawfirstin, count, atoms)) {
            object_free(x);
            return nullptr;
        }
        x->firstin = &x->header;
        jbox_ready(x);
        return x;
    };
    well = class_new("colorwell", (method)make, (method)jbox_free, sizeof(_jbox), nullptr,
                     ATYPE_GIMME, 0);
    well->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(well, boxflag_colorattr);
    class_register("box"_sym, well);
    static zubclass* popup;
    const auto open = +[](void*) { return object_alloc(popup); };
    popup = class_new("colorpopup", (method)open, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, popup);
}

TEST_F(CellPopups, MakeOneChangeOfADraggedColour) {
    if (!runs_on_display())
        return;
    make_color_classes();
    _jpatcher* const patcher = view->patcher;
    const auto well = [&] { return jpatcher_get_firstobject(patcher); };
    Table table({"a"}, 1);
    table.components["a"] = JCOLUMN_COMPONENT_COLOR;
    table.values["a"][1] = {float_atom(1), float_atom(0), float_atom(0), float_atom(1)};
    DataViewComponent& shown = table.show(view);
    click(shown, 50, 31);
    ASSERT_TRUE(well()) << posted();
    EXPECT_EQ(table.heard(), "selectedrow 1\nselected a 1");

    _fillspec fill{};
    fill.color = {0, 1, 0, 1};
    object_notify(well(), "colorwell_begintransaction"_sym, nullptr);
    object_notify(well(), "colorchange"_sym, &fill);
    fill.color.blue = 1;
    object_notify(well(), "colorchange"_sym, &fill);
    object_notify(well(), "colorwell_endtransaction"_sym, nullptr);
    EXPECT_EQ(table.heard(), "begin a 1\nvalue a 1: f0 f1 f0 f1\nvalue a 1: f0 f1 f1 f1\nend a 1");
    object_notify(well(), "colorchange"_sym, &fill); // a single one
    EXPECT_EQ(table.heard(), "begin a 1\nvalue a 1: f0 f1 f1 f1\nend a 1");

    click(shown, 50, 150); // beside it, which closes it
    handle_messages();
    sched_dequeue();
    EXPECT_EQ(well(), nullptr); // nothing is left in the patcher
    click(shown, 50, 31);       // too soon: that may be the click that closed it
    EXPECT_EQ(well(), nullptr);

    juce::Thread::sleep(600);
    click(shown, 50, 31);
    ASSERT_TRUE(well());
    object_notify(well(), "colorwell_begintransaction"_sym, nullptr);
    table.heard();
    jdataview_deleterow(table.data, table.row(1));
    sched_dequeue();
    EXPECT_EQ(well(), nullptr);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
