/*
 * Shows the drawing of an owner object on the desktop, in a window that takes neither mouse nor
 * keys. The functions at the end receive a DesktopDrawing as a plain pointer and put up with null.
 * Each paint calls the owner's paint method, and only during that call does
 * jdesktopui_get_jgraphics give a context. Showing and hiding set a goal, towards which a timer
 * moves the opacity.
 */
#include "zub/desktopui.h"

#include "graphics/context.h"
#include "graphics/windowrect.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/desktop.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <utility>

namespace {

class DesktopDrawing : public juce::Component, private juce::Timer {
public:
    explicit DesktopDrawing(void* drawer) : owner(drawer) {
        setInterceptsMouseClicks(false, false);
        // Without a display there is no desktop window, but the component still keeps its bounds
        // and state.
        if (jmonitor_getnumdisplays())
            addToDesktop(juce::ComponentPeer::windowIsTemporary |
                         juce::ComponentPeer::windowIgnoresMouseClicks |
                         juce::ComponentPeer::windowIgnoresKeyPresses);
    }

    void show(bool on) {
        if (on == shown)
            return;
        shown = on;
        if (on)
            setVisible(true);
        // The first step counts from now. With a fade time of 0 it reaches the goal at once and no
        // timer starts; a change of mind halfway goes on from the opacity reached.
        before = juce::Time::getMillisecondCounterHiRes();
        timerCallback();
        if (opacity != (shown ? 1 : 0))
            startTimerHz(60);
    }

    // May be called while the owner draws.
    void close() {
        owner = nullptr;
        stopTimer();
        setVisible(false);
        // A context means that paint is still running and will use this object when the owner
        // returns, so the deletion waits for the message loop.
        if (context)
            juce::MessageManager::callAsync([this] { delete this; });
        else
            delete this;
    }

    void parentHierarchyChanged() override { // a new window, as for another place on top
        if (juce::ComponentPeer* const native = getPeer())
            native->setWindowIsTransparentToHitTest(true);
    }

    void paint(juce::Graphics& g) override {
        const method draw = owner ? zgetfn(owner, "paint"_sym) : nullptr;
        if (!draw)
            return;
        // The layer fades the finished picture as a whole, so that overlapping shapes don't show
        // through each other.
        const bool fading = opacity < 1;
        if (fading)
            g.beginTransparencyLayer((float)opacity);
        context = jgraphics_create_internal(g, {}, getWidth(), getHeight());
        draw(owner, this);
        jgraphics_destroy(std::exchange(context, nullptr));
        if (fading)
            g.endTransparencyLayer();
    }

    t_jgraphics* context = nullptr; // while it is painted
    double fadein = 0, fadeout = 0; // milliseconds

private:
    void timerCallback() override {
        const double now = juce::Time::getMillisecondCounterHiRes();
        const double time = shown ? fadein : fadeout, end = shown ? 1 : 0;
        // The share of the whole fade that has passed: 16 ms of 200 make 0.08. A time of 0 or less
        // makes the full step.
        const double step = time > 0 ? (now - before) / time : 1;
        before = now;
        // The clamp lands exactly on 0 or 1, without which the comparison with the end might never
        // hold.
        opacity = std::clamp(opacity + (shown ? step : -step), 0.0, 1.0);
        if (opacity == end) {
            stopTimer();
            // A window that fades out is hidden only here, after its last step.
            setVisible(shown);
        }
        repaint();
    }

    void* owner; // null once it is closed
    bool shown = false;
    double opacity = 0;
    double before = 0;

    JUCE_DECLARE_NON_COPYABLE(DesktopDrawing)
};

} // namespace

void* jdesktopui_new(void* owner, _rect screen) {
    main_thread_only();
    auto* const window = new DesktopDrawing(owner);
    window->setBounds(bounds_of(screen));
    return window;
}

void jdesktopui_destroy(void* window) {
    main_thread_only();
    if (window)
        ((DesktopDrawing*)window)->close();
}

void jdesktopui_setvisible(void* window, long visible) {
    if (window)
        ((DesktopDrawing*)window)->show(visible != 0);
}

void jdesktopui_setalwaysontop(void* window, long on) {
    if (window)
        ((DesktopDrawing*)window)->setAlwaysOnTop(on != 0);
}

void jdesktopui_setrect(void* window, _rect screen) {
    if (window)
        ((DesktopDrawing*)window)->setBounds(bounds_of(screen));
}

void jdesktopui_getrect(void* window, _rect* screen) {
    if (!screen)
        return;
    *screen = window ? rect_of(((DesktopDrawing*)window)->getBounds()) : _rect{};
}

void jdesktopui_setposition(void* window, _pt screen) {
    if (window)
        ((DesktopDrawing*)window)
            ->setTopLeftPosition(juce::Point<double>(screen.x, screen.y).roundToInt());
}

// Each step reads the times anew, so they also change a fade that is under way.
void jdesktopui_setfadetimes(void* window, long in, long out) {
    if (!window)
        return;
    ((DesktopDrawing*)window)->fadein = (double)in;
    ((DesktopDrawing*)window)->fadeout = (double)out;
}

t_jgraphics* jdesktopui_get_jgraphics(void* window) {
    return window ? ((DesktopDrawing*)window)->context : nullptr;
}

void jdesktopui_redraw(void* window) {
    if (window)
        ((DesktopDrawing*)window)->repaint();
}

// Rounded outwards: from 10.5 with a width of 4, the pixels from 10 to 15 are drawn again.
void jdesktopui_redrawrect(void* window, _rect rect) {
    if (window)
        ((DesktopDrawing*)window)
            ->repaint(juce::Rectangle<double>(rect.x, rect.y, rect.width, rect.height)
                          .getSmallestIntegerContainer());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
