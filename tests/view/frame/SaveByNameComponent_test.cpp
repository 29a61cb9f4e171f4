// The field in which one types a name: how it looks, what its owner hears, and when it goes.
#include "kernel/object/symbol_literal.h"
#include "tests/support/stored.h"
#include "tests/ui/support/clicks.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/shown.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/SaveByNameComponent.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"

#include <string>

static std::string s_heard; // by the owner
static long s_count;        // of what is saved under the name

using NamesToSave = ShownTest;

// Makes an object that answers what the field asks of its owner and notes what it is told. The
// class is made at the first call and serves all later owners.
static object* new_owner() {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("asker", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        const auto add = [made](const char* name, auto function) {
            class_addmethod(made, (method) + function, name, ATYPE_CANT, 0);
        };
        add("getcount", [](void*, long* count) { *count = s_count; });
        add("gettext", [](void*, const char** text) { *text = "two words"; });
        add("getcmd", [](void*, symbol** command) { *command = "lock"_sym; });
        add("savebynamedescriptionstring", [](void*) { return "Save as"; });
        add("savebynamesuccessstring", [](void*) { return "Saved as it was named"; });
        // Each note begins with a space, so that the notes can be joined into one line in the
        // order of the calls.
        add("savebynamereturnkey", [](void*, const char* t) { s_heard += std::string(" ") + t; });
        // Answered but not noted: the moment depends on the display, and the stored text has to be
        // the same on each run.
        add("savebynamefocuslost", [](void*, const char*) {}); // whenever the display tells
        add("disappeartime", [](void*, long) { s_heard += " ends"; });
        add("editclicked", [](void*) { s_heard += " edit"; });
        add("cleanup", [](void*) { s_heard += " cleanup"; });
        class_register("nobox"_sym, made);
        return made;
    }();
    return (object*)object_alloc(c);
}

// Looks at direct children only and returns the first that fits, or null if there is none.
template <class Kind> static Kind* part_of(const juce::Component& c) {
    for (juce::Component* const child : c.getChildren())
        if (auto* const found = dynamic_cast<Kind*>(child))
            return found;
    return nullptr;
}

TEST_F(NamesToSave, AreAskedForAndToldOf) {
    if (!runs_on_display())
        return;
    const struct {
        const char* name;
        int key;
        long count;
        bool rests; // the mouse, when its time is over
        bool looks; // in the browser
    } cases[] = {
        {"one is saved", juce::KeyPress::returnKey, 1, false, false},
        {"two are saved, and the mouse rests on it", juce::KeyPress::returnKey, 2, true, false},
        {"two are saved and looked at", juce::KeyPress::returnKey, 2, false, true},
        {"cancelled", juce::KeyPress::escapeKey, 2, false, false},
    };
    for (const auto& each : cases) {
        note(each.name);
        // Set before the field is shown, since the owner reports this number when it is asked for
        // the count.
        s_count = each.count;
        s_heard.clear();
        _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 500, 300]})");
        object_method(p, "vis"_sym);
        PatcherFrameComponent& frame = *((_patcherview*)jpatcher_get_firstview(p))->frame;
        frame.getTopLevelComponent()->toFront(true);
        // The window needs the focus first, or the text field might not get the keys.
        ASSERT_TRUE(wait_until([&] { return frame.getPeer()->isFocused(); }));
        object* const owner = new_owner();
        frame.showSaveByName(owner);
        auto* const overlay = part_of<SaveByNameComponent>(frame);
        ASSERT_NE(overlay, nullptr);
        show("asks", *overlay);
        juce::TextEditor& editor = part_of<ClearableTextEditor>(*overlay)->getEditor();
        // The text suggested by the owner is selected, so typing replaces it.
        EXPECT_EQ(editor.getHighlightedText(), "two words");
        editor.keyPressed(juce::KeyPress(each.key));
        // A cast in C style reaches the timer base whatever its access is. This allows the test to
        // read the interval and, further down, to end the time without waiting.
        const auto& timer = (const juce::Timer&)*overlay;
        EXPECT_TRUE(wait_until([&] { return timer.isTimerRunning(); }));
        // The interval goes into the stored text, so a change in how long the message stays is
        // noticed.
        note("after" + s_heard + ", for " + std::to_string(timer.getTimerInterval()));
        show("tells", *overlay);

        const auto move = [&](juce::Point<float> to) {
            return juce::MouseEvent(juce::Desktop::getInstance().getMainMouseSource(), to, {}, 1, 0,
                                    0, 0, 0, overlay, overlay, {}, {}, {}, 1, false);
        };
        // The point 5, -5 lies above the upper edge and so outside. This gives each case the same
        // start.
        overlay->mouseExit(move({5, -5})); // wherever the display's pointer is
        if (each.rests)
            overlay->mouseEnter(move({5, 5}));
        if (each.looks)
            click_on(*part_of<juce::HyperlinkButton>(*overlay));
        else
            ((juce::Timer&)*overlay).timerCallback();
        // A resting mouse keeps the message visible although its time is over.
        EXPECT_EQ(overlay->isVisible(), each.rests);
        if (each.rests) {
            // An exit at 5, 5 is still within the bounds, as when the pointer moves onto a child,
            // and must not hide it. Only the exit to 5, -5 does.
            overlay->mouseExit(move({5, 5})); // into a part of it
            EXPECT_TRUE(overlay->isVisible());
            overlay->mouseExit(move({5, -5}));
            EXPECT_FALSE(overlay->isVisible());
        }
        // The timer has to be stopped in all cases but the one where the link was clicked, which
        // leaves it open.
        EXPECT_FALSE(timer.isTimerRunning() && !each.looks);
        note("in the end" + s_heard);
        // The patcher goes first, and with it the frame and the field, so that the owner outlives
        // whatever might still call it.
        object_free(p);
        object_free(owner);
    }
    expect_stored("tests/view/frame/savebyname.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
