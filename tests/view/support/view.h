// For tests of views: patchers, boxes that write down what reaches them, views without a window
// (painted into images) and the events of a mouse that nobody moves.
//
//     _jbox* box = new_box(p, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 10, 50, 20]})");
//     _patcherview* view = show(p, 300, 200);
//     press(view, 20, 15);
//     EXPECT_EQ(heard(), "obj-1 mousedown 10 5 16");
#pragma once

#include "patcher/cords/jpatchline.h"
#include "tests/support/scheduler.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"

#include <string>
#include <vector>

class ViewTest : public SchedulerTest {
protected:
    void SetUp() override;
    void TearDown() override; // frees the patchers that are left

public:
    _jpatcher* new_patcher(const char* json = "{}");
    static struct _dictionary* parse(const char* json); // the caller's
    // "viewbox" has one inlet and two outlets, and frees itself when it gets a "mousedown" while
    // its hint is "die". With the hint "focuslost close" it closes its patcher's windows when it
    // hears that, and with "focuslost free" it frees the patcher.
    static _jbox* new_box(_jpatcher* patcher, const char* classname, const char* json);
    static _jpatchline* connect(_jbox* from, long outlet, _jbox* to, long inlet);

    static _patcherview* show(_jpatcher* patcher, int width = 400, int height = 300);
    static juce::Image paint(_patcherview* view, float scale = 1);
    static void save(const juce::Image& image, const char* name); // in the folder ZUB_PICTURES

    // In canvas units.
    static void press(_patcherview* view, double x, double y,
                      int flags = juce::ModifierKeys::leftButtonModifier);
    static void drag(_patcherview* view, double x, double y);
    static void release(_patcherview* view, double x, double y);
    static void move(_patcherview* view, double x, double y);

    // The messages to viewboxes since the last call, one a line.
    static std::string heard();

private:
    std::vector<symbol*> ids;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
