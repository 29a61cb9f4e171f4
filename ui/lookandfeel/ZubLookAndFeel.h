// How the framework's own widgets look: menus, lists, tabs, buttons, fields, scroll bars, dialogs.
// Components only lay out.
//
// Colours are asked for by name at each paint. What the framework keeps of them is set anew by
// updateColours.
#pragma once

#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

// The theme's colour of that name, or black.
juce::Colour interface_color(symbol* name);
// What lies under the mouse, or is pressed: some of the text's colour over its own.
juce::Colour touched_color(juce::Colour fill, bool over, bool down);
// The interface's own face. Heights are those of lines.
juce::Font interface_font(float height, const char* style = "Regular");

class ZubLookAndFeel : public juce::LookAndFeel_V4 {
public:
    ZubLookAndFeel();

    void updateColours();
    // Text editors keep the colour in which a text was typed: after a new theme they need this.
    static void updateTexts(juce::Component& component);

    // Toolbars and tab bars.
    void paintBarBackground(juce::Graphics& g, int width, int height, bool raised, bool active);
    // A row of a list, over the colour that is set: the name in bold, then the detail, behind a
    // dash if wanted. Images may be null or invalid.
    void paintRowItem(juce::Graphics& g, int width, int height, bool selected, bool oddRow,
                      const juce::Font& font, const juce::Image& icon,
                      const juce::Image* secondIcon, const juce::String& text,
                      const juce::String& detail, bool dash);
    // The toggle text, such as "Show More", stands on the right while the section is open.
    void paintSectionHeader(juce::Graphics& g, int width, int height, bool selected,
                            const juce::String& title, bool showTriangle, bool open,
                            const juce::Font& font, const juce::String& toggleText,
                            bool showToggle);

    // Menus.
    juce::Font getPopupMenuFont() override;
    int getPopupMenuBorderSizeWithOptions(const juce::PopupMenu::Options&) override { return 5; }
    void getIdealPopupMenuItemSizeWithOptions(const juce::String& text, bool isSeparator,
                                              int standardItemHeight, int& width, int& height,
                                              const juce::PopupMenu::Options&) override;
    void drawPopupMenuBackgroundWithOptions(juce::Graphics& g, int width, int height,
                                            const juce::PopupMenu::Options&) override;
    void drawPopupMenuItemWithOptions(juce::Graphics& g, const juce::Rectangle<int>& area,
                                      bool isHighlighted, const juce::PopupMenu::Item& item,
                                      const juce::PopupMenu::Options&) override;
    void drawPopupMenuSectionHeaderWithOptions(juce::Graphics& g, const juce::Rectangle<int>& area,
                                               const juce::String& name,
                                               const juce::PopupMenu::Options&) override;
    void preparePopupMenuWindow(juce::Component& menu) override;
    int getDefaultMenuBarHeight() override { return 26; }
    juce::Font getMenuBarFont(juce::MenuBarComponent&, int, const juce::String&) override;
    int getMenuBarItemWidth(juce::MenuBarComponent&, int index, const juce::String& text) override;
    void drawMenuBarBackground(juce::Graphics& g, int width, int height, bool isMouseOver,
                               juce::MenuBarComponent& bar) override;
    void drawMenuBarItem(juce::Graphics& g, int width, int height, int index,
                         const juce::String& text, bool isMouseOverItem, bool isMenuOpen,
                         bool isMouseOverBar, juce::MenuBarComponent& bar) override;

    // Lists, tables and tabs.
    int getDefaultScrollbarWidth() override { return 10; }
    int getMinimumScrollbarThumbSize(juce::ScrollBar&) override { return 28; }
    void drawScrollbar(juce::Graphics& g, juce::ScrollBar& bar, int x, int y, int width, int height,
                       bool isVertical, int thumbStart, int thumbSize, bool isMouseOver,
                       bool isMouseDown) override;
    void drawTableHeaderBackground(juce::Graphics& g, juce::TableHeaderComponent& header) override;
    void drawTableHeaderColumn(juce::Graphics& g, juce::TableHeaderComponent& header,
                               const juce::String& name, int id, int width, int height,
                               bool isMouseOver, bool isMouseDown, int flags) override;
    void drawFileBrowserRow(juce::Graphics& g, int width, int height, const juce::File& file,
                            const juce::String& name, juce::Image* icon, const juce::String& size,
                            const juce::String& time, bool isFolder, bool isSelected, int row,
                            juce::DirectoryContentsDisplayComponent& list) override;
    int getTabButtonBestWidth(juce::TabBarButton& button, int depth) override;
    int getTabButtonOverlap(int) override { return 0; }
    void drawTabButton(juce::TabBarButton& button, juce::Graphics& g, bool isMouseOver,
                       bool isMouseDown) override;
    void drawTabbedButtonBarBackground(juce::TabbedButtonBar& bar, juce::Graphics& g) override;
    void drawTabAreaBehindFrontButton(juce::TabbedButtonBar&, juce::Graphics&, int, int) override {}

    // Buttons and fields.
    juce::Font getTextButtonFont(juce::TextButton&, int) override;
    int getTextButtonWidthToFitText(juce::TextButton& button, int height) override;
    void drawButtonBackground(juce::Graphics& g, juce::Button& button, const juce::Colour& color,
                              bool isMouseOver, bool isMouseDown) override;
    void drawButtonText(juce::Graphics& g, juce::TextButton& button, bool isMouseOver,
                        bool isMouseDown) override;
    void drawToggleButton(juce::Graphics& g, juce::ToggleButton& button, bool isMouseOver,
                          bool isMouseDown) override;
    void drawTickBox(juce::Graphics& g, juce::Component& component, float x, float y, float width,
                     float height, bool ticked, bool isEnabled, bool isMouseOver,
                     bool isMouseDown) override;
    void drawComboBox(juce::Graphics& g, int width, int height, bool isMouseDown, int buttonX,
                      int buttonY, int buttonWidth, int buttonHeight, juce::ComboBox& box) override;
    juce::Font getComboBoxFont(juce::ComboBox&) override;
    void positionComboBoxText(juce::ComboBox& box, juce::Label& label) override;
    int getSliderThumbRadius(juce::Slider& slider) override;
    void drawLinearSlider(juce::Graphics& g, int x, int y, int width, int height, float position,
                          float minPosition, float maxPosition, juce::Slider::SliderStyle style,
                          juce::Slider& slider) override;
    void drawProgressBar(juce::Graphics& g, juce::ProgressBar& bar, int width, int height,
                         double progress, const juce::String& text) override;
    void fillTextEditorBackground(juce::Graphics& g, int width, int height,
                                  juce::TextEditor& editor) override;
    void drawTextEditorOutline(juce::Graphics& g, int width, int height,
                               juce::TextEditor& editor) override;
    std::unique_ptr<juce::FocusOutline> createFocusOutlineForComponent(juce::Component&) override;

    // What floats.
    static juce::DropShadow getShadow();
    std::unique_ptr<juce::DropShadower> createDropShadowerForComponent(juce::Component&) override;
    juce::Rectangle<int> getTooltipBounds(const juce::String& text, juce::Point<int> place,
                                          juce::Rectangle<int> area) override;
    void drawTooltip(juce::Graphics& g, const juce::String& text, int width, int height) override;
    juce::AlertWindow* createAlertWindow(const juce::String& title, const juce::String& message,
                                         const juce::String& button1, const juce::String& button2,
                                         const juce::String& button3, juce::MessageBoxIconType icon,
                                         int count, juce::Component* over) override {
        return LookAndFeel_V2::createAlertWindow(title, message, button1, button2, button3, icon,
                                                 count, over); // V4 moves what it holds
    }
    void drawAlertBox(juce::Graphics& g, juce::AlertWindow& window,
                      const juce::Rectangle<int>& area, juce::TextLayout& text) override;
    juce::AttributedString createFileChooserHeaderText(const juce::String& title,
                                                       const juce::String& instructions) override;
    juce::Font getAlertWindowTitleFont() override;
    juce::Font getAlertWindowMessageFont() override;
    juce::Font getAlertWindowFont() override;
    int getAlertWindowButtonHeight() override { return 28; } // for which alerts leave room
    juce::Array<int>
    getWidthsForTextButtons(juce::AlertWindow& window,
                            const juce::Array<juce::TextButton*>& buttons) override;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
