// What is cut to a shape: it gets the mouse there, its cursor is shown, and all that becomes new in
// it is painted.
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "view/magnifier/ClippedToPathComponent.h"

#include <string>
#include <utility>

namespace {

// Shared by all parts, so that the order of events between them shows too.
std::string s_heard;

// Writes down what reaches it. Half of it can be looked through.
class Part : public juce::Component {
public:
    explicit Part(const char* name) { setName(name); }

    void paint(juce::Graphics& g) override { g.fillAll(colour); }
    void mouseEnter(const juce::MouseEvent& e) override { hear("enter", e); }
    void mouseExit(const juce::MouseEvent& e) override { hear("exit", e); }
    void mouseMove(const juce::MouseEvent& e) override { hear("move", e); }
    void mouseDown(const juce::MouseEvent& e) override { hear("down", e); }
    void mouseDrag(const juce::MouseEvent& e) override { hear("drag", e); }
    void mouseUp(const juce::MouseEvent& e) override { hear("up", e); }
    // Tenths of the wheel's delta are written, so 0.5 reads as 5. The base class hands the event
    // on to the parent.
    void mouseWheelMove(const juce::MouseEvent& e, const juce::MouseWheelDetails& w) override {
        hear("wheel " + std::to_string((int)(10 * w.deltaY)), e);
        if (!takesWheel)
            Component::mouseWheelMove(e, w);
    }

    // Over white, one coat leaves about half of the green and blue and a second about a quarter,
    // so painting twice would show.
    juce::Colour colour = juce::Colours::red.withAlpha(0.5f);
    bool takesWheel = true;

private:
    void hear(const std::string& what, const juce::MouseEvent& e) {
        s_heard += getName().toStdString() + " " + what + " " +
                   e.getEventRelativeTo(this).getPosition().toString().toStdString() +
                   (e.mods.isLeftButtonDown() ? " pressed" : "") + "\n";
    }
};

class ClippedToPath : public ViewTest {
protected:
    // Around (80, 70) in a window, with a radius of 40.
    void open() {
        load_theme("default.zubtheme");
        window.setBounds(100, 120, 300, 200);
        window.addAndMakeVisible(clipped);
        clipped.setBounds(30, 20, 100, 100);
        juce::Path circle;
        circle.addEllipse(10, 10, 80, 80);
        clipped.setClippingPath(circle);
        clipped.setContentComponent(&content);
        // In the window this is (70, 60) to (100, 80): 30 + 40 across and 20 + 40 down.
        inner.setBounds(40, 40, 30, 20);
        inner.setMouseCursor(juce::MouseCursor::CrosshairCursor);
        inner.setWantsKeyboardFocus(true);
        content.addAndMakeVisible(inner);
        window.setVisible(true);
        // The window has a peer only from here on, and the wait below and send() both need it.
        window.addToDesktop(0);
        window.toFront(true);
        EXPECT_TRUE(wait_until([this] { return window.getPeer()->isFocused(); }));
        // Drops what the real mouse may have caused while the window came up.
        s_heard.clear();
    }
    std::string send(juce::Point<float> place, int keys) {
        // The place is in the window's coordinates. Each event comes a second after the last, so
        // time moves on between them.
        window.getPeer()->handleMouseEvent(juce::MouseInputSource::mouse, place,
                                           juce::ModifierKeys(keys), 0, 0, now += 1000);
        return std::exchange(s_heard, {});
    }
    juce::Colour pixel(int x, int y) {
        return window.createComponentSnapshot(window.getLocalBounds()).getPixelAt(x, y);
    }

    // The parts are declared before clipped, so it is destroyed first, while its content still
    // exists.
    Part window{"window"}, content{"content"}, inner{"inner"};
    ClippedToPathComponent clipped;
    // An hour ahead of the clock, so that made-up events come later than real ones.
    juce::int64 now = juce::Time::currentTimeMillis() + 3'600'000;
};

constexpr int left = juce::ModifierKeys::leftButtonModifier;

} // namespace

TEST_F(ClippedToPath, GetsTheMouseInItsShape) {
    if (!runs_on_display())
        return;
    open();
    EXPECT_EQ(send({35, 25}, 0), "window enter 35, 25\nwindow move 35, 25\n"); // beside the circle
    // The content fills the clipped component at (30, 20), hence 60 - 30 and 70 - 20.
    EXPECT_EQ(send({60, 70}, 0), "window exit 60, 70\ncontent enter 30, 50\ncontent move 30, 50\n");
    EXPECT_EQ(send({80, 70}, 0), "content exit 50, 50\ninner enter 10, 10\ninner move 10, 10\n");
    EXPECT_EQ(send({80, 70}, left), "inner down 10, 10 pressed\n");
    // Still in the circle but below inner, which is only 20 high: the part that was pressed keeps
    // the drag.
    EXPECT_EQ(send({90, 90}, left), "inner drag 20, 30 pressed\n");
    // Only this line is looked for, as the release may bring others with it.
    EXPECT_NE(send({90, 90}, 0).find("inner up 20, 30"), std::string::npos);
    send({60, 70}, 0);
    EXPECT_NE(send({200, 150}, 0).find("content exit"), std::string::npos);
    // Back over the content, where the wheel is turned next.
    send({60, 70}, 0);

    const auto turn = [this] {
        window.getPeer()->handleMouseWheel(juce::MouseInputSource::mouse, {60, 70}, now += 1000,
                                           {0, 0.5f, false, false, false});
        return std::exchange(s_heard, {});
    };
    EXPECT_EQ(turn(), "content wheel 5 30, 50\n");
    content.takesWheel = false; // then whoever lies around it gets it, as it sees the place
    EXPECT_EQ(turn(), "content wheel 5 30, 50\nwindow wheel 5 60, 70\n");
}

TEST_F(ClippedToPath, ShowsTheCursorAndTakesTheKeysOfWhatIsInIt) {
    if (!runs_on_display())
        return;
    open();
    const auto cursor_at = [this](juce::Point<int> place) {
        // getMouseCursor() is given no place, so the pointer itself is moved there first, in
        // screen coordinates.
        juce::Desktop::setMousePosition(window.localPointToGlobal(place));
        return clipped.getMouseCursor();
    };
    EXPECT_TRUE(cursor_at({80, 70}) == juce::MouseCursor::CrosshairCursor);
    EXPECT_TRUE(cursor_at({60, 70}) == juce::MouseCursor::NormalCursor);
    clipped.setContentComponent(nullptr);
    EXPECT_TRUE(cursor_at({80, 70}) == juce::MouseCursor::NormalCursor);
    EXPECT_EQ(content.getParentComponent(), nullptr);
    clipped.setContentComponent(&content);
    // Content put in again fills the component without being given bounds here.
    EXPECT_EQ(content.getScreenBounds(), clipped.getScreenBounds());
}

TEST_F(ClippedToPath, IsPaintedAnewAsItBecomesNew) {
    if (!runs_on_display())
        return;
    open();
    window.colour = juce::Colours::white;
    const juce::Colour once = pixel(60, 70);
    EXPECT_NE(once, juce::Colours::white);
    EXPECT_EQ(pixel(60, 70), once); // not over its last picture
    EXPECT_EQ(pixel(35, 25), juce::Colours::white);
    // No repaint is asked for, yet the next picture must have the new colour.
    content.colour = juce::Colours::blue;
    EXPECT_EQ(pixel(60, 70), juce::Colours::blue);
    // Each step changes one side only, shrinking or growing it, so a picture kept at an old size
    // would show.
    for (const juce::Point<int> size :
         {juce::Point(100, 60), {60, 60}, {60, 100}, {100, 100}, {100, 40}, {100, 100}}) {
        clipped.setSize(size.x, size.y);
        EXPECT_EQ(content.getLocalBounds(), juce::Rectangle<int>(size.x, size.y));
        // This is (40, 30) in the component: inside even the smallest width of 60 and height of
        // 40, in the circle and above inner.
        EXPECT_EQ(pixel(70, 50), juce::Colours::blue);
        // The place below is 80 down in the component, so it exists only at full height.
        if (size.y == 100) {
            EXPECT_EQ(pixel(70, 100), juce::Colours::blue);
        }
    }

    // Hears what of the window is to be painted.
    struct Repaints : juce::CachedComponentImage {
        explicit Repaints(juce::Rectangle<int>& all) : area(all) {}
        void paint(juce::Graphics&) override {}
        bool invalidateAll() override { return true; }
        // The union with an empty rectangle is the other one, so the first area counts alone.
        // Returning true lets the repaint go on as usual.
        bool invalidate(const juce::Rectangle<int>& each) override {
            area = area.getUnion(each);
            return true;
        }
        void releaseResources() override {}
        juce::Rectangle<int>& area;
    };
    juce::Rectangle<int> area;
    // The window owns the image from here on, while the image only refers to area.
    window.setCachedComponentImage(new Repaints(area));
    inner.repaint();
    // The part's own bounds, moved by the offset of the clipped component, and nothing more around
    // them.
    EXPECT_EQ(area, juce::Rectangle<int>(70, 60, 30, 20));
    area = {};
    clipped.setClippingPath({});
    // A new path can change any place, so the whole component has to be painted again.
    EXPECT_EQ(area, clipped.getBounds());
    // The window outlives area, so the image that refers to it must go before the test returns.
    window.setCachedComponentImage(nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
