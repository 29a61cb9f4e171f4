/*
 * Checks which subpatchers appear as tabs of a patcher's window and in what order. The fixture
 * makes a host, add() puts a subpatcher into it at a given place, show_on_tab() sets its mode, and
 * tabs() reads the names back from the host's record, one a line. The tests then move boxes,
 * change modes, free boxes or patchers and read files again, and compare that text along the way.
 * The order is by x and then by y, behind the entry of the host itself, which can be hidden.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/views/patchertabs.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/records.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <string>
#include <utility>

namespace {

class PatcherTabs : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        host = new_patcher(R"({"title": "Night clock"})");
    }

    // A subpatcher whose box stands there.
    _jpatcher* add(const char* name, double x, double y) {
        // The name goes into the JSON as it is, so it must not hold quotes or backslashes.
        const std::string title = std::string(R"({"title": ")") + name + "\"}";
        const std::string box =
            R"({"patching_rect": [)" + std::to_string(x) + ", " + std::to_string(y) + ", 50, 22]}";
        return new_subpatcher(host, title.c_str(), box.c_str());
    }
    std::string tabs() const { return tabs_of(host); }
    // A patcher without a list gives the same empty text as one with an empty list, so a test that
    // has to tell them apart looks at the record.
    static std::string tabs_of(const _jpatcher* x) {
        std::string names;
        for (const linklistelem* e = peek_record<patchertabs>(x).list
                                         ? peek_record<patchertabs>(x).list->head
                                         : nullptr;
             e; e = e->next)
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
    // Switched on in another order than the one expected: high (40, 20) and low (40, 90) share
    // their x, so y decides, and right comes last with 200.
    for (_jpatcher* const each : {right, low, high})
        show_on_tab(each, SHOWONTAB_PARENT);
    EXPECT_EQ(tabs(), "Night clock (root)\nhigh\nlow\nright\n");

    void* const view = show(host);
    notified();
    move_to(jpatcher_get_box(right), 150, 10); // nothing passes another
    EXPECT_EQ(notified().find("tabschanged"), std::string::npos);
    move_to(jpatcher_get_box(right), 10, 10);
    EXPECT_NE(notified().find("tabschanged"), std::string::npos);
    EXPECT_EQ(tabs(), "Night clock (root)\nright\nhigh\nlow\n");
    move_to(jpatcher_get_box(right), 45, 10); // the last two were in order
    EXPECT_EQ(tabs(), "Night clock (root)\nhigh\nlow\nright\n");
    move_to(jpatcher_get_box(high), 42, 20);
    EXPECT_EQ(tabs(), "Night clock (root)\nlow\nhigh\nright\n");
    move_to(jpatcher_get_box(high), 40, 20);
    move_to(jpatcher_get_box(right), 10, 10);
    object_attr_setsym(low, "title"_sym, "Bells"_sym);
    EXPECT_NE(notified().find("tabschanged"), std::string::npos);
    EXPECT_EQ(jpatcher_gettabpatcherbyname(host, "Bells"_sym), low);
    // Counted with the host as 0: right at 10 is 1, and high at 40, 20 is 2, before low.
    EXPECT_EQ(jpatcher_gettabpatcherbyindex(host, 2), high);
    EXPECT_EQ(jpatcher_gettabpatcherbyindex(host, 7), nullptr);
    object_free(view);
}

TEST_F(PatcherTabs, AreThereWhileSubpatchersAreShownOnThem) {
    _jpatcher* const one = add("one", 40, 20);
    _jpatcher* const two = add("two", 140, 20);
    show_on_tab(one, SHOWONTAB_PARENT);
    // The host is the outermost patcher as well as the parent, so both modes lead to the same
    // tabs.
    show_on_tab(two, SHOWONTAB_TOP);
    object_attr_setlong(host, "showrootpatcherontab"_sym, 0);
    EXPECT_EQ(tabs(), "one\ntwo\n");
    show_on_tab(one, SHOWONTAB_NOT);
    EXPECT_EQ(tabs(), "two\n");
    object_attr_setlong(host, "showrootpatcherontab"_sym, 1);
    EXPECT_EQ(tabs(), "Night clock (root)\ntwo\n");
    // `one` was taken off before, so this was the last tab, and the record gives up the list and
    // the host's entry although the root is to be shown.
    object_free(jpatcher_get_box(two)); // with its patcher
    EXPECT_EQ(peek_record<patchertabs>(host).list, nullptr);
    EXPECT_EQ(peek_record<patchertabs>(host).entry, nullptr);
    show_on_tab(one, SHOWONTAB_PARENT);
    EXPECT_EQ(tabs(), "Night clock (root)\none\n");
    show_on_tab(one, SHOWONTAB_TOP); // the same window, once
    EXPECT_EQ(tabs(), "Night clock (root)\none\n");
}

// A patcher is read before it gets its box, so that it is the outermost one for a while.
TEST_F(PatcherTabs, AreTheSameWhenTheirFileIsOpenedAgain) {
    // P stands at 10, S at 50 inside it and Q at 200. With inner mode 1, S goes to P; P then has
    // tabs of its own and isn't among G's, even with middle mode 1. With 2, S goes to G whether P
    // is there or not, and stands before Q.
    const struct {
        long middle, inner; // their modes
        const char *outermost, *inmiddle, *withoutinner;
    } cases[] = {
        {0, 1, "G (root)\nQ\n", "P (root)\nS\n", "G (root)\nQ\n"},
        {1, 1, "G (root)\nQ\n", "P (root)\nS\n", "G (root)\nQ\n"},
        {0, 2, "G (root)\nS\nQ\n", "", "G (root)\nQ\n"},
        {1, 2, "G (root)\nP\nS\nQ\n", "", "G (root)\nQ\nP\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.middle) + " " + std::to_string(c.inner));
        std::string file = R"({"title": "G", "boxes": [
            {"box": {"zubclass": "newobj", "id": "p", "text": "p", "patching_rect": [10, 10, 50, 22],
                "patcher": {"title": "P", "showontab": )" +
                           std::to_string(c.middle) + R"(, "boxes": [
                    {"box": {"zubclass": "newobj", "id": "s", "text": "p",
                        "patching_rect": [50, 10, 50, 22],
                        "patcher": {"title": "S", "showontab": )" +
                           std::to_string(c.inner) + R"(}}}]}}},
            {"box": {"zubclass": "newobj", "id": "q", "text": "p", "patching_rect": [200, 10, 50, 22],
                "patcher": {"title": "Q", "showontab": 1}}}]})";
        const auto inside = [](_jpatcher* x, const char* id) {
            return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(x, gensym(id)));
        };
        // The second round reads what the first one saved, so the modes have to survive the file.
        for (int time = 0; time < 2; ++time) {
            host = new_patcher(file.c_str());
            EXPECT_EQ(tabs(), c.outermost);
            EXPECT_EQ(tabs_of(inside(host, "p")), c.inmiddle);
            _dictionary* const d = dictionary_new();
            jpatcher_appendtodictionary(host, d);
            void* saved = nullptr;
            ASSERT_EQ(dictionary_getdictionary(d, "patcher"_sym, &saved), KERR_NONE);
            // `saved` belongs to d, so it is turned into text before d is freed. Only the inner
            // dictionary is kept, since new_patcher() takes the text without "patcher" around it.
            file = json((_dictionary*)saved);
            object_free(d);
        }
        show_on_tab(inside(inside(host, "p"), "s"), SHOWONTAB_NOT);
        move_to(jpatcher_get_box(inside(host, "q")), 5, 10);
        EXPECT_EQ(tabs(), c.withoutinner);
        EXPECT_EQ(tabs_of(inside(host, "p")), "");
    }
}

TEST_F(PatcherTabs, MakeRoomForTheTabsOfOneOfThem) {
    _jpatcher* const one = add("one", 40, 20);
    _jpatcher* const two = add("two", 140, 20);
    _jpatcher* const inner =
        new_subpatcher(one, R"({"title": "inner"})", R"({"patching_rect": [0, 0, 50, 22]})");
    show_on_tab(one, SHOWONTAB_PARENT);
    show_on_tab(two, SHOWONTAB_PARENT);
    // With a tab of its own, `one` becomes the root of a second row and leaves the host's tabs.
    show_on_tab(inner, SHOWONTAB_PARENT);
    EXPECT_EQ(tabs(), "Night clock (root)\ntwo\n");
    EXPECT_EQ(tabs_of(one), "one (root)\ninner\n"); // though its box is further right
    show_on_tab(one, SHOWONTAB_PARENT);             // not while it has tabs
    EXPECT_EQ(tabs(), "Night clock (root)\ntwo\n");
    show_on_tab(inner, SHOWONTAB_NOT);
    EXPECT_EQ(tabs(), "Night clock (root)\none\ntwo\n");
    EXPECT_EQ(tabs_of(one), "");
}

// An object that plays several patchers lends them its box.
TEST_F(PatcherTabs, OfPatchersWithoutABoxStandWhereTheirOwnersDoes) {
    // Static, because the two methods below are plain functions and can't capture a local.
    static _jbox* s_box;
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("tabowner", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](void*) { return s_box->patcher; }, "parentpatcher", ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](void*) { return s_box; }, "parentbox", ATYPE_CANT, 0);
        return made;
    }();
    _jpatcher *const left = add("left", 10, 10), *const right = add("right", 200, 10);
    s_box = new_box(host, R"({"patching_rect": [100, 10, 50, 22]})");
    _jpatcher* const voice = new_patcher(R"({"title": "voice"})");
    // voice has no box; its owner answers with s_box at 100, which puts it between left at 10 and
    // right at 200.
    voice->owner = (object*)object_alloc(c);
    for (_jpatcher* const each : {right, voice, left})
        show_on_tab(each, SHOWONTAB_PARENT);
    EXPECT_EQ(tabs(), "Night clock (root)\nleft\nvoice\nright\n");
    move_to(s_box, 300, 10);
    EXPECT_EQ(tabs(), "Night clock (root)\nleft\nright\nvoice\n");
    // The owner is taken off first, so voice goes without one and the test frees the object
    // itself.
    object* const owner = std::exchange(voice->owner, nullptr);
    object_free(voice);
    object_free(owner);
    EXPECT_EQ(tabs(), "Night clock (root)\nleft\nright\n");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
