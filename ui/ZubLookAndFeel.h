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

    // Toolbars and tab bars.
    void paintBarBackground(juce::Graphics& g, int width, int height, bool raised, bool active);
    // A row of a list, over the colour that is set: the name in bold, then the detail, behind a
    // dash if wanted. Images may be null or invalid.
    void paintRowItem(juce::Graphics& g, int width, int height, bool selected, bool oddRow,
                      const juce::Font& font, const juce::Image& icon, const juce::Image* secondIcon,
                      const juce::String& text, const juce::String& detail, bool dash);
    // The toggle text, such as "Show More", stands on the right while the section is open.
    void paintSectionHeader(juce::Graphics& g, int width, int height, bool selected,
                            const juce::String& title, bool showTriangle, bool open,
                            const juce::Font& font, const juce::String& toggleText,
                            bool showToggle);
};
