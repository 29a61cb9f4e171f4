// What floats over the desktop, as the server has it.
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/menus/menushadow.h"

#include <cstring>
#include <optional>
#include <string>

// clang-format off
#include <X11/Xlib.h> // last: its macros have common names
#include <X11/Xutil.h>
#include <X11/extensions/shape.h>
// clang-format on

namespace {

// Compares what the X server holds for floating windows with what the menu and window code was
// asked to do. The fixture opens its own connection, apart from the toolkit's, and closes it
// before the base class is torn down. Through it, one test finds the window stacked under a menu
// and compares its pixels with a shadow drawn in memory, and another lists the rectangles a cut
// window is left with. Both return early without a display, because the connection is null then.
class Floating : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        if (getenv("ZUB_TEST_ON_DISPLAY"))
            server = XOpenDisplay(nullptr);
    }
    void TearDown() override {
        if (server)
            XCloseDisplay(server);
        ViewTest::TearDown();
    }
    static Window window_of(juce::Component& c) { return (Window)c.getWindowHandle(); }

    // XQueryTree lists the children of the root from bottom to top, so the entry before front is
    // the window directly beneath it. The answer is 0 if front is the lowest window or isn't a
    // direct child of the root.
    Window behind(Window front) const {
        Window root = 0, parent = 0, *all = nullptr, found = 0;
        unsigned count = 0;
        XQueryTree(server, DefaultRootWindow(server), &root, &parent, &all, &count);
        for (unsigned i = 1; i < count; ++i)
            if (all[i] == front)
                found = all[i - 1];
        if (all)
            XFree(all);
        return found;
    }
    // Where it takes clicks, or is seen at all.
    std::string parts(juce::Component& c, int kind) const {
        int count = 0, order = 0;
        // The kind is ShapeBounding for what is seen or ShapeInput for what takes clicks. The list
        // belongs to the caller, and an empty one gives an empty text.
        XRectangle* const all = XShapeGetRectangles(server, window_of(c), kind, &count, &order);
        std::string text;
        for (int i = 0; i < count; ++i)
            text += "  " + std::to_string(all[i].x) + " " + std::to_string(all[i].y) + " " +
                    std::to_string(all[i].width) + " " + std::to_string(all[i].height) + "\n";
        if (all)
            XFree(all);
        return text;
    }

    Display* server = nullptr;
};

} // namespace

TEST_F(Floating, MenusHaveTheShadowThatIsWanted) {
    if (!runs_on_display())
        return;
    const Compositing desktop;
    const juce::DropShadow look(juce::Colours::red.withAlpha(0.6f), 10, {0, 4});
    // The margin of 14 is the radius of 10 plus the downward offset of 4, used on every side: 120
    // + 2 * 14 = 148 wide and 80 + 2 * 14 = 108 high.
    const juce::Rectangle<int> inside(14, 14, 120, 80);
    juce::Image wanted(juce::Image::ARGB, 148, 108, true, juce::SoftwareImageType());
    {
        // The scope ends the drawing before the pixels are read below.
        juce::Graphics g(wanted);
        look.drawForRectangle(g, inside);
    }
    const juce::Image::BitmapData pixels(wanted, juce::Image::BitmapData::readOnly);
    juce::Component menu;
    menu.setBounds(300, 200, 120, 80);
    menu.addToDesktop(juce::ComponentPeer::windowIsTemporary);
    give_shadow(menu, look);
    menu.setVisible(true);
    // The second place checks that the shadow moves along with a menu that is already open.
    for (const juce::Point<int> place : {juce::Point<int>(300, 200), {340, 260}}) {
        menu.setTopLeftPosition(place);
        ASSERT_TRUE(wait_until([&] { return has_shadow(menu.getWindowHandle()); }));
        const Window shadow = behind(window_of(menu));
        XWindowAttributes at{};
        XGetWindowAttributes(server, shadow, &at);
        // For the first place this is 286, 186, and for the second 326, 246.
        EXPECT_EQ(juce::Rectangle<int>(at.x, at.y, at.width, at.height),
                  juce::Rectangle<int>(place.x - 14, place.y - 14, 148, 108));
        XImage* const image = XGetImage(server, shadow, 0, 0, 148, 108, AllPlanes, ZPixmap);
        ASSERT_TRUE(image);
        int others = 0, seen = 0;
        for (int y = 0; y < 108; ++y)
            for (int x = 0; x < 148; ++x) {
                juce::uint32 pixel;
                memcpy(&pixel, pixels.getPixelPointer(x, y), sizeof pixel);
                if (inside.contains(x, y)) // behind the menu
                    continue;
                // Whole 32-bit values are compared, so alpha counts as well as colour.
                others += (juce::uint32)XGetPixel(image, x, y) != pixel;
                seen += pixel != 0;
            }
        XDestroyImage(image);
        EXPECT_EQ(others, 0);
        // Two empty images would also agree everywhere. Of the 148 * 108 - 120 * 80 = 6384 pixels
        // around the menu, more than 500 must therefore have some shadow.
        EXPECT_GT(seen, 500);
    }
    menu.setVisible(false);
    EXPECT_FALSE(has_shadow(menu.getWindowHandle()));
}

TEST_F(Floating, WindowsAreCutWhereTheyCannotBeTransparent) {
    if (!runs_on_display())
        return;
    std::string all;
    juce::Path shape;
    shape.addRoundedRectangle(2, 3, 40, 20, 8);
    // The base at y 22 lies inside the rectangle, which ends at y 23, so both figures join into
    // one outline with a tip at y 30.
    shape.addTriangle(10, 22, 20, 30, 30, 22);
    for (const bool transparent : {false, true}) {
        // Declared before the window, so that the window is destroyed first in each round.
        std::optional<Compositing> desktop;
        if (transparent)
            desktop.emplace();
        juce::Component window;
        window.setBounds(100, 100, 60, 40);
        cut_window(window, shape); // it isn't there yet
        take_clicks_in(window, {5, 6, 20, 10});
        window.addToDesktop(juce::ComponentPeer::windowIsTemporary);
        window.setVisible(true);
        handle_messages();
        // Asked again now that the native window exists, since the earlier calls had none to act
        // on.
        cut_window(window, shape);
        take_clicks_in(window, {5, 6, 20, 10});
        all += std::string(transparent ? "transparent" : "opaque") + "\n seen\n" +
               parts(window, ShapeBounding) + " clicked\n" + parts(window, ShapeInput);
    }
    expect_stored("tests/ui/menus/cutwindows.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
