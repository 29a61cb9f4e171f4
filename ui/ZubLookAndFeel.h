// How the framework's own widgets look: menus, scroll bars, tooltips, dialogs.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class ZubLookAndFeel : public juce::LookAndFeel_V4 {
public:
    ZubLookAndFeel();

    int getDefaultScrollbarWidth() override { return 12; }
    void drawScrollbar(juce::Graphics& g, juce::ScrollBar& bar, int x, int y, int width, int height,
                       bool isVertical, int thumbStart, int thumbSize, bool isMouseOver,
                       bool isMouseDown) override;
    juce::Font getPopupMenuFont() override;
    juce::Font getMenuBarFont(juce::MenuBarComponent&, int, const juce::String&) override;
    juce::Font getAlertWindowTitleFont() override;
    juce::Font getAlertWindowMessageFont() override;
    juce::Font getAlertWindowFont() override;
    int getAlertWindowButtonHeight() override { return 28; } // for which alerts leave room
};
