#include "ui/userinterface.h"

#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"

using InterfaceOnDisplay = ViewTest;

// The picture of a window that fades is a window, too: it has to go before the display does.
TEST_F(InterfaceOnDisplay, EndsWhileAWindowFades) {
    if (!runs_on_display())
        return;
    static juce::Component::SafePointer<juce::Component> picture;
    static bool ended = false;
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
        ASSERT_TRUE(wait_until([&] { return is_on_screen(window.getWindowHandle()); }));
        juce::Desktop& desktop = juce::Desktop::getInstance();
        desktop.getAnimator().fadeOut(&window, 60000);
        picture = desktop.getComponent(desktop.getNumComponents() - 1);
        ASSERT_TRUE(picture && picture != &window);
    }
    new FirstToGo;
    patcherview_uninitjuce();
    EXPECT_TRUE(ended);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
