/*
 * Takes one desktop window through its life by the jdesktopui calls and looks at the JUCE
 * component behind it. A class registered on the spot supplies the owner, whose paint method draws
 * a red square and counts its calls. The test waits on that count to see that a redraw has come,
 * and reads pixels from snapshots to see how far the window has faded in. The steps build on each
 * other, up to the window's end within its own paint.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/support/kernel.h"
#include "tests/ui/support/display.h"
#include "zub/class.h"
#include "zub/desktopui.h"
#include "zub/object.h"

#include <juce_gui_basics/juce_gui_basics.h>

namespace {

struct drawer {
    object header;
    long paints;
    bool closes; // while it draws
};

void drawer_paint(drawer* x, void* window) {
    ++x->paints;
    t_jgraphics* const g = jdesktopui_get_jgraphics(window);
    jgraphics_set_source_rgb(g, 1, 0, 0);
    jgraphics_rectangle_fill_fast(g, 0, 0, 10, 10);
    // Last, as g must not be used once the window is gone.
    if (x->closes)
        jdesktopui_destroy(window);
}

using DesktopUi = KernelTest;

} // namespace

TEST_F(DesktopUi, IsDrawnByItsOwner) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI juce;
    const Compositing desktop;
    zubclass* const c = class_new("drawer", nullptr, nullptr, sizeof(drawer), nullptr, 0);
    class_addmethod(c, (method)drawer_paint, "paint", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    auto* const owner = (drawer*)object_alloc(c);
    void* const window = jdesktopui_new(owner, {100, 50, 40, 30});
    // Component 0 is this window, since nothing else is on the desktop; the wait for 0 components
    // at the end rests on that too.
    juce::Component& component = *juce::Desktop::getInstance().getComponent(0);
    EXPECT_FALSE(component.isVisible());
    EXPECT_EQ(jdesktopui_get_jgraphics(window), nullptr);

    using Peer = juce::ComponentPeer;
    const int flags = component.getPeer()->getStyleFlags();
    EXPECT_EQ(flags & 0xffff, Peer::windowIsTemporary | Peer::windowIgnoresMouseClicks |
                                  Peer::windowIgnoresKeyPresses);
    bool clicks = true, inside = true;
    component.getInterceptsMouseClicks(clicks, inside);
    EXPECT_FALSE(clicks || inside);
    jdesktopui_setalwaysontop(window, 1);
    EXPECT_TRUE(component.isAlwaysOnTop());
    // Places are rounded, not cut off: 100.4 becomes 100 and 49.6 becomes 50.
    jdesktopui_setrect(window, {100.4, 49.6, 40, 30});
    EXPECT_EQ(component.getBounds(), juce::Rectangle<int>(100, 50, 40, 30));
    jdesktopui_setposition(window, {120, 60});
    _rect place;
    jdesktopui_getrect(window, &place);
    EXPECT_EQ(place.x, 120);
    EXPECT_EQ(place.width, 40);

    jdesktopui_setvisible(window, 1);
    EXPECT_TRUE(wait_until([&] { return owner->paints > 0; }));
    const juce::Image seen = component.createComponentSnapshot(component.getLocalBounds());
    EXPECT_EQ(seen.getPixelAt(5, 5), juce::Colours::red);
    EXPECT_TRUE(seen.getPixelAt(20, 5).isTransparent());
    // Read before the redraw is asked for, so that an earlier paint cannot end the wait.
    const long before = owner->paints;
    jdesktopui_redrawrect(window, {0, 0, 5, 5});
    EXPECT_TRUE(wait_until([&] { return owner->paints > before; }));

    // Slowly at first: all that was drawn is faint then.
    jdesktopui_setvisible(window, 0);
    EXPECT_FALSE(component.isVisible());
    jdesktopui_setfadetimes(window, 600000, 0);
    jdesktopui_setvisible(window, 1);
    EXPECT_TRUE(component.isVisible());
    EXPECT_LT(
        component.createComponentSnapshot(component.getLocalBounds()).getPixelAt(5, 5).getAlpha(),
        200);
    jdesktopui_setvisible(window, 0);
    EXPECT_FALSE(component.isVisible());
    jdesktopui_setfadetimes(window, 0, 0);
    jdesktopui_setvisible(window, 1);
    EXPECT_EQ(component.createComponentSnapshot(component.getLocalBounds()).getPixelAt(5, 5),
              juce::Colours::red);
    const long drawn = owner->paints;
    jdesktopui_redraw(window);
    EXPECT_TRUE(wait_until([&] { return owner->paints > drawn; }));

    // The first time is for appearing and the second for going, so the window stays visible for a
    // while after it is hidden.
    jdesktopui_setfadetimes(window, 0, 50);
    jdesktopui_setvisible(window, 0);
    EXPECT_TRUE(component.isVisible()); // it fades
    EXPECT_TRUE(wait_until([&] { return !component.isVisible(); }));

    jdesktopui_setvisible(window, 1);
    // The next paint destroys the window while it draws. After that the component is gone and must
    // not be touched.
    owner->closes = true;
    EXPECT_TRUE(wait_until([] { return juce::Desktop::getInstance().getNumComponents() == 0; }));
    object_free(owner);

    // Without a window the rectangle is cleared: the sum of 10 has to become 0.
    place = {1, 2, 3, 4};
    jdesktopui_getrect(nullptr, &place);
    EXPECT_EQ(place.x + place.y + place.width + place.height, 0);
    jdesktopui_getrect(nullptr, nullptr);
    EXPECT_EQ(jdesktopui_get_jgraphics(nullptr), nullptr);
    jdesktopui_destroy(nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
