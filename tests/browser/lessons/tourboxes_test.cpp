// What authors put into the stops of tours: how it looks to them, what it tells its tour, and what
// the inspector says of it.
#include "browser/lessons/tour.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/ui/support/shown.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

using TourBoxes = ShownTest;

// Puts two masks and two buttons into one patcher, clicks them and compares a written log and
// pictures of the view with what is stored. A listener attached to the boxes adds what they tell
// to one string, and the steps that follow empty it into the log. The clicks are done first with
// the view unlocked and then locked; after that the masks are clicked as if from a toolbar. At the
// end the attributes of both classes are described. Later steps find boxes by their place in the
// table, so its order matters.
TEST_F(TourBoxes, AreAsStored) {
    // One colour for both, so that nothing fades.
    _jpatcher* const p = new_patcher(R"({"locked_bgcolor": [0.2, 0.2, 0.2, 1],
        "editing_bgcolor": [0.2, 0.2, 0.2, 1], "gridonopen": 0})");
    const struct {
        const char *classname, *json;
    } boxes[] = {
        {"tourmask", R"({"patching_rect": [10, 10, 60, 30], "command": "lock"})"},
        {"tourmask", R"({"patching_rect": [80, 10, 50, 40], "clickenabled": 1})"},
        {"tourbutton", R"({"patching_rect": [10, 60, 60, 30], "identifier": "next"})"},
        {"tourbutton",
         R"({"patching_rect": [80, 60, 50, 40], "identifier": "prev", "unlockedclick": 1})"},
    };
    // The listener adds to this during a press or release. Taking the text with std::exchange also
    // empties it, so a note holds just what its own step caused.
    std::string told;
    Listener listener([&](symbol* message, void* sender, void* data) {
        if (!std::string(message->name).starts_with("tour"))
            return;
        told += std::string("  ") + object_classname(sender)->name + " tells " + message->name +
                " '" + ((symbol*)data)->name + "'\n";
    });
    std::vector<_jbox*> made;
    for (const auto& [classname, json] : boxes) {
        _jbox* const box = made.emplace_back(new_box(p, classname, json));
        ASSERT_NE(box, nullptr) << classname;
        listener.attach(box);
        note(std::string(classname) + " grows " + (box->growboth ? "both ways" : "") +
             (box->growy ? "down" : "") + (box->drawborder ? ", with a border" : "") +
             (box->firstin == &box->header ? "" : ", with another's ports"));
    }
    // With no rectangle given, the width must be the class's own, 50. The box is freed before the
    // view is shown, so it is in none of the pictures.
    _jbox* const usual = new_box(p, "tourmask", "{}");
    EXPECT_EQ(usual->patching_rect.width, 50);
    object_free(usual);
    _patcherview* const view = ViewTest::show(p, 160, 120);
    for (const long locked : {0L, 1L}) {
        object_attr_setlong(view, "locked"_sym, locked);
        show(locked ? "locked" : "edited", *view->canvas);
        // One point for each box, in the table's order. For example, 100, 30 is inside the second
        // mask, which spans 80 to 130 across and 10 to 50 down.
        for (const auto& [x, y] : {std::pair(30, 25), {100, 30}, {30, 75}, {100, 80}}) {
            press(view, x, y);
            // Taken before the release, so that the log tells apart what a press causes and what a
            // release causes.
            const std::string pressed = std::exchange(told, {});
            release(view, x, y);
            note("press at " + std::to_string(x) + " " + std::to_string(y) + "\n" + pressed +
                 "release\n" + std::exchange(told, {}));
        }
        show("then", *view->canvas);
    }
    // What a mask lights in a toolbar is clicked there, whatever it says.
    for (int i = 0; i < 2; ++i)
        ((void (*)(void*, void*, _pt, long))zgetfn(made[i], "toolbarmousedown"_sym))(made[i], view,
                                                                                     {1, 1}, 0);
    note("in the toolbar\n" + std::exchange(told, {}));
    // Steps by two because neighbours share a class: made[0] is a mask and made[2] a button.
    for (int i = 0; i < 4; i += 2)
        for (const char* const name : {"command", "clickenabled", "identifier", "unlockedclick"})
            if (object_attr_get(made[i], gensym(name))) {
                std::string line = std::string(object_classname(made[i])->name) + " " + name + ":";
                for (const char* const about :
                     {"label", "category", "style", "save", "paint", "default"}) {
                    long count = 0;
                    atom* atoms = nullptr;
                    object_attr_attr_getvalueof(made[i], gensym(name), gensym(about), &count,
                                                &atoms);
                    if (count)
                        line += std::string(" ") + about + " " + describe(count, atoms);
                    sysmem_freeptr(atoms);
                }
                note(line);
            }
    expect_stored("tests/browser/lessons/tourboxes.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
