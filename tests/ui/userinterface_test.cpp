/*
 * Runs the interface against a real display, and leaves each test at once where runs_on_display()
 * says there is none. What is checked is how the framework ends while a window fades, how crowded
 * clip regions are painted, which event a callback is told about, and when new colours and
 * tooltips appear. Windows live in an inner block, so they are gone before patcherview_uninitjuce
 * takes down the framework they depend on.
 */
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/tooltips.h"
#include "ui/userinterface.h"
#include "zub/eventcontext.h"
#include "zub/jcolor.h"

using InterfaceOnDisplay = ViewTest;

// The picture of a window that fades is a window, too: it has to go before the display does.
TEST_F(InterfaceOnDisplay, EndsWhileAWindowFades) {
    if (!runs_on_display())
        return;
    // Both are static because the members of a local struct can't use the automatic variables
    // around it. The SafePointer turns null when the picture is deleted.
    static juce::Component::SafePointer<juce::Component> picture;
    static bool ended = false;
    // Shutdown deletes these objects latest first, so the one made last looks at the picture
    // before the others are deleted.
    struct FirstToGo : juce::DeletedAtShutdown {
        ~FirstToGo() override {
            EXPECT_FALSE(picture);
            ended = true;
        }
    };
    {
        juce::Component window;
        window.setBounds(100, 100, 200, 100);
        window.addToDesktop(0);
        window.setVisible(true);
        // fadeOut makes a picture only of a window that is showing.
        ASSERT_TRUE(wait_until([&] { return is_on_screen(window.getWindowHandle()); }));
        juce::Desktop& desktop = juce::Desktop::getInstance();
        // A minute is far longer than the test takes, so the fade still runs at shutdown.
        desktop.getAnimator().fadeOut(&window, 60000);
        // The picture was put on the desktop last, so it has the highest index.
        picture = desktop.getComponent(desktop.getNumComponents() - 1);
        ASSERT_TRUE(picture && picture != &window);
    }
    new FirstToGo;
    patcherview_uninitjuce();
    EXPECT_TRUE(ended);
}

TEST_F(InterfaceOnDisplay, PaintsDensePlacesAsOne) {
    if (!runs_on_display())
        return;
    patcherview_initjuce();
    juce::Image image(juce::Image::ARGB, 400, 400, true, juce::SoftwareImageType());
    // The 51 squares at step 4 span 203 pixels and cover 153 of them, about three quarters, and
    // count as one place. At step 7 they span 353 and cover less than half, so the gaps stay. With
    // 50 squares the gaps stay at either density.
    const struct {
        int count, step; // squares of 3 pixels, so far from each other
        bool whole;
    } cases[] = {{5, 4, false}, {50, 4, false}, {51, 4, true}, {51, 7, false}};
    for (const auto& each : cases) {
        juce::RectangleList<int> places;
        for (int i = 0; i < each.count; ++i)
            places.addWithoutMerging({i * each.step, 0, 3, 3});
        auto context =
            juce::LookAndFeel::getDefaultLookAndFeel().createGraphicsContext(image, {}, places);
        image.clear(image.getBounds());
        context->setFill(juce::FillType(juce::Colours::red));
        context->fillRect(image.getBounds(), false);
        EXPECT_EQ(image.getPixelAt(1, 1), juce::Colours::red);
        // Squares cover pixels 0 to 2 and the next begins at 4 or 7, so pixel 3 is red only if the
        // gaps were painted too.
        EXPECT_EQ(image.getPixelAt(3, 1) == juce::Colours::red, each.whole)
            << each.count << " " << each.step;
    }
    patcherview_uninitjuce();
}

// Code that is called asks the kernel what the user did.
TEST_F(InterfaceOnDisplay, SaysWhatStartedTheWork) {
    if (!runs_on_display())
        return;
    patcherview_initjuce();
    struct Asking : juce::Component, juce::SettableTooltipClient {
        void ask(const char* what) {
            const eventcontext* const work = eventcontext_get();
            const std::string now =
                std::string(what) + " " +
                (work ? std::to_string(work->eventclass) + " " + std::to_string(work->variant)
                      : "nothing");
            // Each answer is kept once, so the number of repaints doesn't matter.
            if (said.find(now) == said.npos)
                said += now + "; ";
        }
        void mouseDown(const juce::MouseEvent&) override { ask("mouse"); }
        bool keyPressed(const juce::KeyPress&) override { return ask("key"), true; }
        void paint(juce::Graphics&) override { ask("paint"); }
        void lookAndFeelChanged() override { ++looks; }
        std::string said;
        int looks = 0;
    };
    {
        Asking window;
        window.setBounds(100, 100, 200, 100);
        window.setWantsKeyboardFocus(true);
        window.addToDesktop(0);
        window.setVisible(true);
        window.setTooltip("what it is");
        offer_tooltips(window);
        // The first paint has to come before the mouse and the key, as the text compared below has
        // them in this order.
        EXPECT_TRUE(wait_until([&] { return window.said.find("paint") != std::string::npos; }));
        window.getPeer()->handleMouseEvent(juce::MouseInputSource::mouse, {20, 20},
                                           juce::ModifierKeys::leftButtonModifier, 0, 0, 1000);
        window.getPeer()->handleMouseEvent(juce::MouseInputSource::mouse, {20, 20}, {}, 0, 0, 1050);
        window.grabKeyboardFocus();
        window.getPeer()->handleKeyPress('a', 'a');
        EXPECT_EQ(window.said, "paint 2 770; mouse 2 512; key 2 768; ");
        EXPECT_EQ(eventcontext_get(), nullptr);

        // Colours that change arrive together.
        load_theme("default.zubtheme");
        // Takes what loading the theme left waiting, so that the count below starts from a settled
        // state.
        interface_takecolors();
        const int before = window.looks;
        const _jrgba red{1, 0, 0, 1};
        // Two changes leave the count alone until the colours are taken, and then raise it by one,
        // not two. Taking them again without a change does nothing.
        for (const char* const name : {"menu_headertext", "favicolor"})
            jcolor_setcolor(gensym(name), &red, nullptr);
        EXPECT_EQ(window.looks, before);
        interface_takecolors();
        EXPECT_EQ(window.looks, before + 1);
        interface_takecolors();
        EXPECT_EQ(window.looks, before + 1);
        EXPECT_EQ(juce::LookAndFeel::getDefaultLookAndFeel().findColour(
                      juce::PopupMenu::headerTextColourId),
                  juce::Colours::red);

        // The text appears where the mouse rests.
        const auto shown = [] {
            const juce::Desktop& desktop = juce::Desktop::getInstance();
            for (int i = 0; i < desktop.getNumComponents(); ++i)
                if (dynamic_cast<juce::TooltipWindow*>(desktop.getComponent(i)))
                    return desktop.getComponent(i)->isVisible();
            return false;
        };
        EXPECT_FALSE(shown());
        // The point lies inside the window, which reaches from 100, 100 to 300, 200.
        juce::Desktop::setMousePosition({180, 150});
        EXPECT_TRUE(wait_until(shown));
    }
    patcherview_uninitjuce();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
