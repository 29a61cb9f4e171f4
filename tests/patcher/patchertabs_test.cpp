/*
 * Checks the list of tabs that a patcher keeps for its subpatchers. Each subpatcher sits in a box
 * at a given place, and its attribute decides whether it gets a tab; the tests move boxes, change
 * attributes and compare the names in the list. Views must hear of a change in the order or the
 * names, and not of a move that changes neither.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/patchertabs.h"
#include "tests/patcher/support/patcher.h"
#include "zub/attr.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <string>

namespace {

class PatcherTabs : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        host = new_patcher(R"({"title": "Night clock"})");
    }

    // A subpatcher whose box stands there.
    _jpatcher* add(const char* name, double x, double y) {
        const std::string title = std::string(R"({"title": ")") + name + "\"}";
        const std::string box =
            R"({"patching_rect": [)" + std::to_string(x) + ", " + std::to_string(y) + ", 50, 22]}";
        return new_subpatcher(host, title.c_str(), box.c_str());
    }
    // The list doesn't exist while there are no tabs, which gives "" here.
    std::string tabs() const {
        std::string names;
        for (const linklistelem* e = host->tabpatchers ? host->tabpatchers->head : nullptr; e;
             e = e->next)
            names += std::string(object_attr_getsym(e->thing, "tabname"_sym)->name) + "\n";
        return names;
    }
    static void show_on_tab(_jpatcher* x, long mode) {
        object_attr_setlong(x, "showontab"_sym, mode);
    }

    _jpatcher* host;
};

} // namespace

static void move_to(_jbox* box, double x, double y) {
    const _pt place{x, y};
    jbox_set_patching_position(box, &place);
}

TEST_F(PatcherTabs, StandInTheOrderOfTheirBoxes) {
    _jpatcher* const right = add("right", 200, 10);
    _jpatcher* const low = add("low", 40, 90);
    _jpatcher* const high = add("high", 40, 20);
    EXPECT_EQ(tabs(), "");
    for (_jpatcher* const each : {right, low, high})
        show_on_tab(each, SHOWONTAB_PARENT);
    // Left comes before right, and top before bottom at the same x: "high" and "low" both stand at
    // 40, and "right" is last at 200 although it is the topmost.
    EXPECT_EQ(tabs(), "Night clock (root)\nhigh\nlow\nright\n");

    void* const view = show(host);
    notified();
    move_to(right->box, 150, 10); // nothing passes another
    EXPECT_EQ(notified().find("tabschanged"), std::string::npos);
    move_to(right->box, 10, 10);
    EXPECT_NE(notified().find("tabschanged"), std::string::npos);
    EXPECT_EQ(tabs(), "Night clock (root)\nright\nhigh\nlow\n");
    object_attr_setsym(low, "title"_sym, "Bells"_sym);
    EXPECT_NE(notified().find("tabschanged"), std::string::npos);
    EXPECT_EQ(jpatcher_gettabpatcherbyname(host, "Bells"_sym), low);
    // The root has index 0, so "right" is 1 and "high" is 2. An index past the end gives null.
    EXPECT_EQ(jpatcher_gettabpatcherbyindex(host, 2), high);
    EXPECT_EQ(jpatcher_gettabpatcherbyindex(host, 7), nullptr);
    object_free(view);
}

TEST_F(PatcherTabs, AreThereWhileSubpatchersAreShownOnThem) {
    _jpatcher* const one = add("one", 40, 20);
    _jpatcher* const two = add("two", 140, 20);
    show_on_tab(one, SHOWONTAB_PARENT);
    show_on_tab(two, SHOWONTAB_TOP);
    object_attr_setlong(host, "showrootpatcherontab"_sym, 0);
    EXPECT_EQ(tabs(), "one\ntwo\n");
    show_on_tab(one, SHOWONTAB_NOT);
    EXPECT_EQ(tabs(), "two\n");
    object_attr_setlong(host, "showrootpatcherontab"_sym, 1);
    EXPECT_EQ(tabs(), "Night clock (root)\ntwo\n");
    // With the last subpatcher's tab the whole list goes, even though the root is still allowed to
    // show one.
    object_free(two->box); // with its patcher
    EXPECT_EQ(host->tabpatchers, nullptr);
    EXPECT_EQ(host->tabimpl, nullptr);
    show_on_tab(one, SHOWONTAB_PARENT);
    EXPECT_EQ(tabs(), "Night clock (root)\none\n");
    show_on_tab(one, SHOWONTAB_TOP); // the same window, once
    EXPECT_EQ(tabs(), "Night clock (root)\none\n");
}
