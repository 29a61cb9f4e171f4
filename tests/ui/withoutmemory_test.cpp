// When there is no memory for an object, whoever wanted it gets none, and goes on.
#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/colour/colorpanel.h"
#include "ui/console/poststore.h"
#include "ui/console/searchrow.h"
#include "ui/editors/jed.h"
#include "ui/inspector/fifo.h"
#include "ui/inspector/tools.h"
#include "ui/menus/enumeration.h"
#include "ui/menus/jmenubar.h"
#include "ui/menus/nativemenu.h"
#include "ui/menus/windowitem.h"
#include "ui/tables/jdatatree.h"
#include "ui/toolbars/jtoolbar.h"
#include "ui/viewers/wiretap.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jdataview.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <functional>
#include <set>

namespace {

// Fixture for the two tests below. Both hand wrong() a class and a function that makes one object
// of it. The function runs while memory of that class's size is refused, and the text that comes
// back tells how it went. SetUp reads the interface first and calls posted() without using its
// text.
class WithoutRoom : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        posted();
    }
    // What came about though there was no room.
    static std::string wrong(zubclass* c, const std::function<void*()>& make) {
        // Both results are declared outside the block, so that they outlive the refusal and can be
        // judged after it has ended.
        void* made;
        bool refused;
        {
            // The refusal goes by size and not by class, so c has to be the class whose object
            // make() allocates. With another class, the size may never be asked for and the answer
            // is "isn't wanted".
            const NoRoomFor none(c->size);
            made = make();
            // Has to be asked while the guard still exists, that is before the closing brace.
            refused = none.happened();
        }
        // An empty text is the good outcome: memory was refused and the maker returned null.
        // Whether anything was refused is looked at first, because a null without a refusal proves
        // nothing.
        return !refused ? "isn't wanted" : made ? "is there" : "";
    }
};

} // namespace

TEST_F(WithoutRoom, NoBoxIsMade) {
    long count = 0;
    symbol** names = nullptr;
    ASSERT_EQ(class_namespace_getclassnames("box"_sym, &count, &names), 0);
    // Holds copies of the names, so the array can be freed before the loop. The set also gives the
    // loop a fixed, sorted order.
    std::set<std::string> known;
    for (long i = 0; i < count; ++i)
        known.insert(names[i]->name);
    sysmem_freeptr(names);
    known.erase("viewbox"); // of these tests
    int tried = 0;
    for (const std::string& name : known) {
        SCOPED_TRACE(name);
        zubclass* const c = class_getifloaded("box"_sym, gensym(name.c_str()));
        // A listed name needn't have a loaded class. Such a name is passed over and doesn't count
        // as tried.
        if (!c)
            continue;
        // Parsed before wrong() starts to refuse memory, so the dictionary itself can't be what is
        // refused. It is freed after the attempt, whatever came of it.
        _dictionary* const d = parse("{}");
        atom record;
        atom_setobj(&record, d);
        const std::string answer = wrong(c, [&] {
            // Classes of the interface get the dictionary as their one argument. The others get a
            // count of 0, so the pointer passed with it holds nothing for them to read.
            return object_new_typed("box"_sym, gensym(name.c_str()), class_is_ui(c) ? 1 : 0,
                                    &record);
        });
        object_free(d);
        // Only an object that exists despite the refusal is an error here. "isn't wanted" is let
        // through, for constructors that give up before they allocate.
        EXPECT_NE(answer, "is there");
        tried += answer.empty(); // some want arguments first
    }
    // Without this lower bound the test would also pass if no constructor ever got as far as the
    // refusal.
    EXPECT_GT(tried, 40);
}

TEST_F(WithoutRoom, NothingOfMenusTablesAndEditorsIsMade) {
    symbol* const name = "noroom"_sym;
    // Made while there is still room, because the "jcolumn" maker needs a table to add its column
    // to. The lambdas copy the pointer, so the table is freed only after the loop.
    _jdataview* const table = jdataview_new();
    object_free(windowitem_new(nullptr, nullptr)); // makes the class
    // The first of each pair has to be the exact class name in "nobox", since the loop looks up
    // the class, and from it the size to refuse, by this text.
    const std::pair<const char*, std::function<void*()>> makers[] = {
        {"toolbar", [=] { return jtoolbar_new(name, 0, nullptr); }},
        {"toolbaritem", [=] { return jtoolbaritem_new(name); }},
        {"toolbargroup", [=] { return jtoolbargroup_new(name, name, name, name, name); }},
        {"jcontrol",
         [=] {
             return jcontrol_new(name, name, name, name, name, name, 1, 1, name, name, 0, 0, 0, 1);
         }},
        {"jcommandgroup",
         [=] {
             atom command;
             atom_setsym(&command, name);
             jcommandgroup_new(name, 1, &command);
             // This maker doesn't use what jcommandgroup_new returns. It asks whether the group
             // now contains the command, and the cast turns a yes into a pointer that isn't null,
             // which wrong() reads as "is there".
             return (void*)jcommandgroup_contains(name, name);
         }},
        {"command",
         [=] {
             return jcommand_new(name, name, name, nullptr, nullptr, nullptr, nullptr, nullptr, 0,
                                 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0,
                                 nullptr);
         }},
        {"menu",
         [=] {
             return jmenu_new(name, name, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0,
                              0, 0, nullptr);
         }},
        {"jmenuitem", [] { return jmenuitem_new(0, nullptr, nullptr); }},
        {"jmenubar", [=] { return jmenubar_new(name, 0, 0, nullptr); }},
        {"jenum", [] { return jenum_new(0, "noroom", 0, 0); }},
        {"_jm", [] { return jm_new(0, "noroom"); }},
        {"windowitem", [] { return windowitem_new(nullptr, nullptr); }},
        {"jdataview", [] { return jdataview_new(); }},
        {"jcolumn", [=] { return jdataview_addcolumn(table, name, nullptr); }},
        {"jdatatree", [] { return jdatatree_new(); }},
        {"jdatatreeitem", [=] { return jdatatreeitem_new(name, nullptr); }},
        {"colorproxy", [] { return colorproxy_new(nullptr, nullptr); }},
        {"fifo", [] { return fifo_new(3); }},
        {"jed", [] { return jed_new(nullptr, 1); }},
        {"caption", [] { return object_new("nobox"_sym, "caption"_sym); }},
        {"snapshotwindow",
         [] { return object_new("nobox"_sym, "snapshotwindow"_sym, nullptr, nullptr); }},
        {"zubwindow", [] { return zubwindow_new(false); }},
        {"searchrow", [] { return searchrow_new(nullptr); }},
        {"wiretap",
         [] { return wiretap_new(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0); }},
    };
    for (const auto& [kind, make] : makers) {
        SCOPED_TRACE(kind);
        zubclass* const c = class_getifloaded("nobox"_sym, gensym(kind));
        ASSERT_NE(c, nullptr);
        // Stricter than the test above: each maker here must really run into the refusal, so
        // "isn't wanted" fails as well.
        EXPECT_EQ(wrong(c, make), "");
    }
    object_free(table);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
