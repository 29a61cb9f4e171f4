// Scrolling, zooming and turning by the wheel, from the system's event on.
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/keys.h"
#include "zub/obex.h"
#include "zub/preferences.h"

#include <cmath>
#include <string>
#include <thread>

namespace {

constexpr int ctrl = juce::ModifierKeys::ctrlModifier, shift = juce::ModifierKeys::shiftModifier;

std::string s_turned; // what boxes heard of the wheel

// Adds the box's id, the place within the box, the modifiers and both distances to s_turned, and "
// for nobody" if the event context doesn't name this box while it is called. It is added as
// ATYPE_CANT, so the arguments come as plain C values and this signature has to match what the
// caller passes.
void turn(_jbox* x, void*, _pt point, long modifiers, double dx, double dy) {
    const eventcontext* const work = eventcontext_get();
    char text[100];
    snprintf(text, sizeof text, "%s %g %g %ld %g %g%s", x->id->name, point.x, point.y, modifiers,
             dx, dy, work && work->object == x ? "" : " for nobody");
    s_turned += text;
}

// Boxes a and b stand in one column and report the wheel through turn(). Pixels equal canvas
// places while the view is neither scrolled nor zoomed: a takes y 30 to 70, b takes 100 to 140,
// and both end at x 100.
class Wheel : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        p = new_patcher();
        for (const char* const knob : {R"({"id": "a", "patching_rect": [40, 30, 60, 40]})",
                                       R"({"id": "b", "patching_rect": [40, 100, 60, 40]})"})
            object_addmethod(new_box(p, "viewbox", knob), (method)turn, "mousewheel", ATYPE_CANT,
                             0);
        // Lies far outside the window of 400 by 300, so there is more canvas than the window
        // shows.
        new_box(p, "viewbox", R"({"id": "far", "patching_rect": [1500, 1600, 50, 20]})");
        view = show(p, 400, 300);
        // The string is shared by the whole file, so what an earlier test left has to go.
        s_turned.clear();
    }

    juce::Point<double> corner() const {
        const _rect seen = view->canvas->getVisibleCanvasRect();
        return {seen.x, seen.y};
    }
    // The canvas place below a pixel of the window.
    juce::Point<double> place_at(juce::Point<float> pixel) const {
        // Pixels shrink to canvas units by the zoom: with the corner at x 500 and a zoom of 2,
        // pixel 290 is over 500 + 145 = 645.
        return corner() + pixel.toDouble() / view->zoomfactor;
    }
    // Steps belong together unless there is a rest between them.
    static void rest() { std::this_thread::sleep_for(std::chrono::milliseconds(260)); }

    _jpatcher* p = nullptr;
    _patcherview* view = nullptr;
};

} // namespace

TEST_F(Wheel, ScrollsTheCanvas) {
    OffscreenWindow window(view);
    const juce::Point<float> beside{300, 250};
    // "way" is the expected move in whole steps. A turn of -1 goes down, and shift makes it go
    // right. The order leaves room to go back: the corner passes 0,1 then 1,1 then 1,0.5 then
    // 1.5,0.5 and ends at 0.5,0.5, so no step runs into the top or left edge.
    const struct {
        float x, y;
        int keys;
        juce::Point<double> way;
    } steps[] = {
        {0, -1, 0, {0, 1}},     {0, -1, shift, {1, 0}}, {0, 0.5, 0, {0, -0.5}},
        {-0.5, 0, 0, {0.5, 0}}, {0, 1, shift, {-1, 0}},
    };
    double unit = 0; // as far as a whole step goes
    for (const auto& step : steps) {
        const juce::Point<double> before = corner();
        window.wheel(beside, step.x, step.y, step.keys);
        const juce::Point<double> gone = corner() - before;
        // The first step is a whole one straight down, and its length measures all the others.
        if (!unit)
            unit = gone.y;
        // With at least 50 to a step, the half ones move 25 or more, far beyond the tolerance of 1
        // below.
        EXPECT_GT(unit, 50);
        EXPECT_NEAR(gone.x, step.way.x * unit, 1) << step.x << " " << step.y << " " << step.keys;
        EXPECT_NEAR(gone.y, step.way.y * unit, 1) << step.x << " " << step.y << " " << step.keys;
    }
    EXPECT_EQ(s_turned, "");
}

TEST_F(Wheel, ZoomsAroundTheMouse) {
    m_obj_init(); // which makes the preferences
    OffscreenWindow window(view);
    // Away from the top left, so the corner can move either way to keep the place below the mouse.
    view->canvas->scrollTo(500, 400, false);
    const juce::Point<float> mouse{290, 110};
    const juce::Point<double> place = place_at(mouse);
    // The canvas place below the mouse may drift by one and a half pixels of the window, which is
    // 1 canvas unit at a zoom of 1.5 and 0.375 at 4.
    const auto expect_zoom = [&](double factor) {
        EXPECT_NEAR(view->zoomfactor, factor, 0.001);
        EXPECT_NEAR(place_at(mouse).x, place.x, 1.5 / factor);
        EXPECT_NEAR(place_at(mouse).y, place.y, 1.5 / factor);
    };
    const double speed = preferences_getfloat("wheelzoomfactor") / 100;
    EXPECT_GT(speed, 0);
    // Each step multiplies the zoom by e to the power of step times speed, so steps add up: 0.6
    // and then -1.2 leave -0.6, and another 0.6 returns to exactly 1. From there the pinch by 1.5
    // gives 1.5.
    window.wheel(mouse, 0, 0.6f, ctrl);
    expect_zoom(std::exp(0.6 * speed));
    window.wheel(mouse, 0, -1.2f, ctrl);
    expect_zoom(std::exp(-0.6 * speed));
    window.wheel(mouse, 0, 0.6f, ctrl);
    window.pinch(mouse, 1.5f);
    expect_zoom(1.5);
    // The gestures stop at 4 and at 0.25, where 1.5 * 20 would be 30 and 4 * 0.001 would be 0.004.
    window.pinch(mouse, 20);
    expect_zoom(4);
    window.pinch(mouse, 0.001f);
    EXPECT_NEAR(view->zoomfactor, 0.25, 0.001);
    object_attr_setfloat(view, "zoomfactor"_sym, 8); // by a menu: the wheel doesn't jump back
    window.pinch(mouse, 1.1f);
    EXPECT_NEAR(view->zoomfactor, 8, 0.001);
    EXPECT_EQ(s_turned, "");
}

// Only with its first step, or who scrolls past a knob would turn it.
TEST_F(Wheel, TurnsTheBoxBelowTheMouse) {
    OffscreenWindow window(view);
    patcherview_set_locked(view, 1);
    // Clears what it has compared, so each call sees only what came since the last one.
    const auto turned = [](const char* text) {
        EXPECT_EQ(s_turned, text);
        s_turned.clear();
    };
    // The box gets the place from its own corner: 50 - 40 = 10 and 45 - 30 = 15. Shift is handed
    // on as a modifier and doesn't swap the distances, and the canvas stays where it is.
    window.wheel({50, 45}, 0.25f, 0.5f, shift);
    turned(("a 10 15 " + std::to_string(MODIFIER_SHIFT) + " 0.25 0.5").c_str());
    EXPECT_EQ(corner(), juce::Point<double>());
    rest();
    window.wheel({50, 101}, 0, -1);
    turned("b 10 1 0 0 -1");

    // A run that began elsewhere. A busy machine may take too long for one.
    for (const juce::Point<float> start : {juce::Point<float>{50, 101}, {300, 200}}) {
        // The two steps only count as one run if they came within 250 ms. A slower try is thrown
        // away and made again, up to a hundred times, and the test fails if none was fast enough.
        bool together = false;
        for (int i = 0; i < 100 && !together; ++i) {
            view->canvas->scrollTo(0, 0, false);
            rest();
            s_turned.clear();
            const juce::uint32 now = juce::Time::getMillisecondCounter();
            // Over the empty canvas the first step is tiny, so that a still lies below 50, 45 for
            // the second. A whole step scrolls by more than 50 and would carry it away.
            window.wheel(start, 0, start.x > 200 ? -0.01f : -1);
            const std::string first = s_turned;
            window.wheel({50, 45}, 0, -1);
            together = juce::Time::getMillisecondCounter() - now < 250;
            if (!together)
                continue;
            // Nothing was added by the second step: neither a, now below the mouse, nor b, where
            // the run may have begun.
            EXPECT_EQ(s_turned, first) << "a turned";
            EXPECT_EQ(corner().y > 20, start.x > 200); // it goes on scrolling, or does nothing
        }
        EXPECT_TRUE(together);
    }
    // In an unlocked view the same turn over a scrolls the canvas, and the box hears nothing.
    patcherview_set_locked(view, 0);
    rest();
    s_turned.clear();
    view->canvas->scrollTo(0, 0, false);
    window.wheel({50, 45}, 0, -1);
    turned("");
    EXPECT_GT(corner().y, 20);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
