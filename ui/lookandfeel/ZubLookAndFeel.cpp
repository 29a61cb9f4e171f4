// Colours, fonts, and what lists and bars are made of.

#include "ui/lookandfeel/ZubLookAndFeel.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/DrawableRemapper.h"

// Turns the theme's named colours into what the widgets are painted with. updateColours copies
// them into the framework's colour ids, and the paint methods either read those back with
// findColour or ask interface_color at the moment of painting. The copies stay as they are until
// updateColours runs again, and texts already typed into editors until updateTexts does. After a
// change of theme updateColours therefore has to run first, as updateTexts reads the new colour
// through findColour. Nothing is kept between paints, and a name whose lookup leaves the colour
// untouched gives black.
juce::Colour interface_color(symbol* name) {
    juce::Colour color = juce::Colours::black;
    jcolor_getjucecolor(name, &color);
    return color;
}

// Pressing wins over hovering. As the overlay is the text's colour, a dark theme gets lighter
// under the mouse and a light one darker: an opaque fill of 40 below a text of 240 becomes 54 when
// hovered and 68 when pressed. Without either the fill comes back unchanged.
juce::Colour touched_color(juce::Colour fill, bool over, bool down) {
    const float share = down ? 0.14f : over ? 0.07f : 0;
    const juce::Colour text = interface_color("zubwindow_posttext"_sym);
    return share > 0 ? fill.overlaidWith(text.withAlpha(share)) : fill;
}

juce::Font interface_font(float height, const char* style) {
    return juce::Font("Lato", style, height);
}

ZubLookAndFeel::ZubLookAndFeel() {
    // Fonts that name no face, as much of the framework's own drawing makes them, come out in the
    // same face as interface_font.
    setDefaultSansSerifTypefaceName("Lato");
    // Holds for the fonts of the whole program, not just for those of this object.
    juce::Font::setFallbackFontName("DejaVu Sans"); // for arrows, signs and other scripts
    updateColours();
}

// Runs in the constructor and again for a new theme. It stores colours but repaints nothing, and a
// component that was given a colour of its own keeps that one.
void ZubLookAndFeel::updateColours() {
    const juce::Colour text = interface_color("zubwindow_posttext"_sym),
                       quiet = interface_color("toolbar_enabled_off"_sym),
                       hand = interface_color("menu_highlighted_background"_sym),
                       handText = interface_color("toolbar_active_unique"_sym),
                       onHand = interface_color("menu_highlighted_text"_sym),
                       well = interface_color("toolbar_searchbar_background"_sym),
                       raised = interface_color("menu_background"_sym),
                       line = interface_color("inspector_headerline"_sym),
                       panel = interface_color("inspector_background"_sym),
                       bar = interface_color("toolbar_background_active"_sym);
    // The order is the scheme's own: window, widget and menu backgrounds, outline, text, fill,
    // highlighted text, highlighted fill, menu text. This call also sets the framework's colour
    // ids anew from the scheme, so it must come before the single ids below, or it would overwrite
    // them.
    setColourScheme({panel, well, raised, line, text, bar, onHand, hand, text});

    // The typed colour also serves for highlighted text, so selecting changes what lies behind the
    // letters but not the letters.
    const juce::Colour typed = interface_color("toolbar_searchbar_text"_sym),
                       selected = interface_color("toolbar_searchbar_hilite"_sym);
    const std::pair<int, juce::Colour> others[] = {
        // Opaque menus would have square corners.
        {juce::PopupMenu::backgroundColourId, raised.withAlpha(0.99f)},
        {juce::PopupMenu::headerTextColourId, interface_color("menu_headertext"_sym)},
        {juce::TooltipWindow::backgroundColourId, interface_color("assistance_background"_sym)},
        {juce::TooltipWindow::textColourId, interface_color("assistance_text"_sym)},
        {juce::BubbleComponent::backgroundColourId, interface_color("assistance_background"_sym)},
        {juce::BubbleComponent::outlineColourId,
         interface_color("assistance_text"_sym).withAlpha(0.4f)},
        {juce::TextEditor::textColourId, typed},
        {juce::TextEditor::highlightColourId, selected},
        {juce::TextEditor::highlightedTextColourId, typed},
        {juce::TextEditor::focusedOutlineColourId, handText},
        {juce::CaretComponent::caretColourId, handText},
        {juce::ComboBox::focusedOutlineColourId, handText},
        {juce::ScrollBar::thumbColourId, interface_color("scrollbar_nonfading_nonmouseover"_sym)},
        {juce::TextButton::buttonColourId, line},
        {juce::HyperlinkButton::textColourId, interface_color("favicolor"_sym)},
        {juce::ListBox::backgroundColourId, panel},
        {juce::TableHeaderComponent::textColourId, quiet},
        {juce::TableHeaderComponent::backgroundColourId,
         interface_color("inspector_header_background"_sym)},
        {juce::TableHeaderComponent::outlineColourId, line},
        {juce::TabbedButtonBar::tabTextColourId, quiet},
        {juce::TabbedButtonBar::frontTextColourId, interface_color("inspector_tab"_sym)},
        {juce::AlertWindow::backgroundColourId, raised},
        {juce::AlertWindow::outlineColourId, line},
        {juce::TreeView::selectedItemBackgroundColourId,
         interface_color("inspector_selectedrow"_sym)},
        {juce::DirectoryContentsDisplayComponent::highlightColourId,
         interface_color("inspector_selectedrow"_sym)},
        {juce::DirectoryContentsDisplayComponent::textColourId, text},
        {juce::DirectoryContentsDisplayComponent::highlightedTextColourId, text},
        {juce::FileBrowserComponent::currentPathBoxBackgroundColourId, well},
        {juce::FileBrowserComponent::filenameBoxBackgroundColourId, well},
        {juce::FileBrowserComponent::filenameBoxTextColourId, typed},
        {juce::ProgressBar::backgroundColourId, line},
        {juce::ProgressBar::foregroundColourId, interface_color("audiocolor"_sym)},
        {juce::Slider::backgroundColourId, line},
        {juce::Slider::trackColourId, quiet},
        {juce::Slider::thumbColourId, text},
        {juce::Slider::textBoxOutlineColourId, juce::Colours::transparentBlack},
    };
    // These replace what the scheme has just put under the same ids. If an id stood twice in the
    // table, the later entry would win.
    for (const auto& [id, color] : others)
        setColour(id, color);
}

void ZubLookAndFeel::updateTexts(juce::Component& component) {
    // The false leaves the editor's own colour setting alone. With true the colour would be fixed
    // on the editor itself, and later themes would no longer reach it through findColour. An
    // editor that already has a text colour of its own gets that one here.
    if (auto* const editor = dynamic_cast<juce::TextEditor*>(&component))
        editor->applyColourToAllText(editor->findColour(juce::TextEditor::textColourId), false);
    // Goes down the whole tree, so one call for a window's top component is enough for what it
    // holds. Windows of their own are nobody's children and need their own call.
    for (juce::Component* child : component.getChildren())
        updateTexts(*child);
}

// --- Bars and rows

void ZubLookAndFeel::paintBarBackground(juce::Graphics& g, int width, int height, bool,
                                        bool active) {
    g.setColour(active ? interface_color("toolbar_background_active"_sym)
                       : interface_color("toolbar_background_inactive"_sym));
    g.fillRect(0, 0, width, height);
}

void ZubLookAndFeel::paintRowItem(juce::Graphics& g, int width, int height, bool, bool,
                                  const juce::Font& font, const juce::Image& icon,
                                  const juce::Image* secondIcon, const juce::String& text,
                                  const juce::String& detail, bool dash) {
    // Has to come first: the colour is the one the caller set on the context, and the next line
    // replaces it.
    g.fillRect(0, 0, width, height);
    g.setColour(interface_color("zubwindow_posttext"_sym));
    if (icon.isValid())
        g.drawImageAt(icon, 18, 4);
    // The text starts at 36 even without a first icon, so that the names of a list line up. A
    // valid second icon takes that place and moves the text to 54.
    int x = 36;
    if (secondIcon && secondIcon->isValid()) {
        g.drawImageAt(*secondIcon, x, 4);
        x += 18;
    }
    // In a very narrow row no room is left, and the width passed on for the text would be zero or
    // negative.
    if (x >= width)
        return;
    const juce::Font bold = font.boldened();
    g.setFont(bold);
    g.drawText(text, x, 0, width - x, height, juce::Justification::centredLeft, true);
    // Moves on by the full width of the name, even if it was drawn shortened. In a row of 200 a
    // name of 180 brings x from 36 to 216, which is past the edge, so the detail is left out
    // rather than drawn over the name.
    x += bold.getStringWidth(text);
    if (detail.isEmpty() || x >= width)
        return;
    g.setFont(font);
    // The space or dash is part of the detail's text, so it needs no extra room in the reckoning
    // of x.
    g.drawText((dash ? " - " : " ") + detail, x, 0, width - x, height,
               juce::Justification::centredLeft, true);
}

void ZubLookAndFeel::paintSectionHeader(juce::Graphics& g, int width, int height, bool selected,
                                        const juce::String& title, bool showTriangle, bool open,
                                        const juce::Font& font, const juce::String& toggleText,
                                        bool showToggle) {
    g.setColour(interface_color("inspector_header_background"_sym));
    g.fillRect(0, 0, width, height);
    // Set once for the triangle, the title and the toggle text, which therefore change together
    // with the selection.
    g.setColour(selected ? interface_color("toolbar_enabled_off"_sym)
                         : interface_color("toolbar_disabled_active"_sym));
    if (showTriangle) {
        // Open points down, closed points right. At a height of 24 the middle is 12: the open one
        // reaches from 9 to 16 downwards, the closed one from 7 to 17.
        const float middle = (float)height / 2;
        juce::Path triangle;
        if (open)
            triangle.addTriangle(7, middle - 3, 17, middle - 3, 12, middle + 4);
        else
            triangle.addTriangle(9, middle - 5, 16, middle, 9, middle + 5);
        g.fillPath(triangle);
    }
    // Leaves 6 between the right end of the open triangle, at 17, and the title.
    const int left = showTriangle ? 23 : 4;
    g.setFont(font);
    g.drawText(title, left, 0, width - left, height, juce::Justification::centredLeft, true);
    // Where the toggle text begins so that it ends 5 before the edge. In a width of 300 a text of
    // 60 begins at 235. It is drawn if the title ends before that: after a triangle, a title of
    // 200 ends at 223 and leaves room, while one of 215 ends at 238 and the toggle text is
    // dropped.
    const int toggle = width - 5 - font.getStringWidth(toggleText);
    if (open && showToggle && toggleText.isNotEmpty() && toggle > left + font.getStringWidth(title))
        g.drawText(toggleText, toggle, 0, width - 5 - toggle, height,
                   juce::Justification::centredRight, false);
}

// Only the thumb, over whatever lies below.
void ZubLookAndFeel::drawScrollbar(juce::Graphics& g, juce::ScrollBar& bar, int x, int y, int width,
                                   int height, bool isVertical, int thumbStart, int thumbSize,
                                   bool isMouseOver, bool isMouseDown) {
    // Without a thumb there is nothing to draw, and the lengths below, which take 2 off its size,
    // would become negative.
    if (thumbSize <= 0)
        return;
    const bool touched = isMouseOver || isMouseDown;
    const float thickness = touched ? 8 : 6;
    // The thumb is centred across the bar and ends 1 short on either side along it. In a bar 10
    // wide it leaves 2 free on both sides, or 1 while it is touched.
    const auto thumb = isVertical ? juce::Rectangle<int>(x, thumbStart, width, thumbSize)
                                        .toFloat()
                                        .withSizeKeepingCentre(thickness, (float)thumbSize - 2)
                                  : juce::Rectangle<int>(thumbStart, y, thumbSize, height)
                                        .toFloat()
                                        .withSizeKeepingCentre((float)thumbSize - 2, thickness);
    // At rest the colour goes through the bar, and the true lets a colour set on one of its
    // parents count. The touched colour comes straight from the theme.
    g.setColour(touched ? interface_color("scrollbar_nonfading_mouseover"_sym)
                        : bar.findColour(juce::ScrollBar::thumbColourId, true));
    // A radius of half the thickness makes the ends half circles.
    g.fillRoundedRectangle(thumb, thickness / 2);
}

// --- Tables

void ZubLookAndFeel::drawTableHeaderBackground(juce::Graphics& g,
                                               juce::TableHeaderComponent& header) {
    const juce::Rectangle<int> area = header.getLocalBounds();
    g.fillAll(header.findColour(juce::TableHeaderComponent::backgroundColourId));
    g.setColour(header.findColour(juce::TableHeaderComponent::outlineColourId));
    g.fillRect(area.withTop(area.getBottom() - 1));
    // Counts visible columns and skips the last, which has no neighbour on its right: with four of
    // them i runs 2, 1, 0. With one or none the loop does not start.
    for (int i = header.getNumColumns(true) - 1; --i >= 0;) // between columns
        g.fillRect(header.getColumnPosition(i).removeFromRight(1).reduced(0, 5));
}

void ZubLookAndFeel::drawTableHeaderColumn(juce::Graphics& g, juce::TableHeaderComponent& header,
                                           const juce::String& name, int, int width, int height,
                                           bool isMouseOver, bool isMouseDown, int flags) {
    if (isMouseOver || isMouseDown) {
        const juce::Colour back = header.findColour(juce::TableHeaderComponent::backgroundColourId);
        // Drawn over the background, so it starts from the same colour. The height less 1 spares
        // the line at the bottom that drawTableHeaderBackground has drawn.
        g.setColour(touched_color(back, isMouseOver, isMouseDown));
        g.fillRect(0, 0, width, height - 1);
    }
    g.setColour(header.findColour(juce::TableHeaderComponent::textColourId));
    juce::Rectangle<int> area(4, 0, width - 8, height - 1);
    constexpr int sorted =
        juce::TableHeaderComponent::sortedForwards | juce::TableHeaderComponent::sortedBackwards;
    // The arrow takes its 12 off the right before the name is drawn, so a long name is shortened
    // instead of running into it.
    if (flags & sorted) {
        const auto arrow = area.removeFromRight(12).toFloat().withSizeKeepingCentre(8, 4);
        const bool up = flags & juce::TableHeaderComponent::sortedForwards;
        // Sorted forwards points up, with the base at the bottom. In a column 100 wide and 25 high
        // the arrow spans 86 to 94 across and 10 to 14 down: forwards the base lies at 14 and the
        // tip at 10, backwards the other way round.
        const float base = up ? arrow.getBottom() : arrow.getY();
        juce::Path triangle;
        triangle.addTriangle(arrow.getX(), base, arrow.getRight(), base, arrow.getCentreX(),
                             up ? arrow.getY() : arrow.getBottom());
        g.fillPath(triangle);
    }
    g.setFont(interface_font(14, "Bold"));
    g.drawText(name, area, juce::Justification::centredLeft, true);
}

// --- Files: their names, and on wide lists their sizes and dates

void ZubLookAndFeel::drawFileBrowserRow(juce::Graphics& g, int width, int height, const juce::File&,
                                        const juce::String& name, juce::Image*,
                                        const juce::String& size, const juce::String& time,
                                        bool isFolder, bool isSelected, int,
                                        juce::DirectoryContentsDisplayComponent&) {
    if (isSelected)
        g.fillAll(interface_color("inspector_selectedrow"_sym));
    const juce::Colour quiet = interface_color("toolbar_enabled_off"_sym);
    juce::Drawable* drawing = nullptr;
    jsvg_load_drawable(isFolder ? "folder.svg" : "page.svg", &drawing);
    DrawableRemapper icon(drawing);
    icon.setEveryColor(quiet);
    juce::Rectangle<int> area(4, 0, width - 12, height);
    const auto place = area.removeFromLeft(22).toFloat().withSizeKeepingCentre(16, 16);
    // Without a copy the row just has no icon. Its 22 are already taken off the area, so the name
    // stays in line with the others.
    if (const auto colored = icon.createRemappedCopy())
        colored->drawWithin(g, place, juce::RectanglePlacement::centred, 1);
    g.setFont(interface_font(14));
    // Each piece is cut off the right of what remains, so the order matters. At a width of 500 the
    // time gets 362 to 492, the size 282 to 362 and the name 26 to 282. Narrower lists and folders
    // leave all of it to the name.
    if (width > 450 && !isFolder) {
        g.setColour(quiet);
        g.drawText(time, area.removeFromRight(130), juce::Justification::centredRight, true);
        g.drawText(size, area.removeFromRight(80), juce::Justification::centredRight, true);
    }
    g.setColour(interface_color("zubwindow_posttext"_sym));
    g.drawText(name, area, juce::Justification::centredLeft, true);
}

// --- Tabs: no fill; a line under the chosen one

static juce::Font tab_font() {
    // Shared by the measuring and the drawing of tabs, so that the widths agree with what is
    // painted.
    return interface_font(14, "Bold");
}

int ZubLookAndFeel::getTabButtonBestWidth(juce::TabBarButton& button, int) {
    // Measures the trimmed text, as drawTabButton draws it, and adds 12 on either side.
    return tab_font().getStringWidth(button.getButtonText().trim()) + 24;
}

void ZubLookAndFeel::drawTabbedButtonBarBackground(juce::TabbedButtonBar& bar, juce::Graphics& g) {
    g.setColour(bar.findColour(juce::TabbedButtonBar::tabOutlineColourId));
    const juce::Rectangle<int> area = bar.getLocalBounds();
    // A vertical bar has its line along the right edge, any other along the bottom.
    g.fillRect(bar.isVertical() ? area.withLeft(area.getRight() - 1)
                                : area.withTop(area.getBottom() - 1));
}

void ZubLookAndFeel::drawTabButton(juce::TabBarButton& button, juce::Graphics& g, bool isMouseOver,
                                   bool isMouseDown) {
    const juce::Rectangle<int> area = button.getActiveArea();
    const juce::TabbedButtonBar& bar = button.getTabbedButtonBar();
    const juce::Colour front = bar.findColour(juce::TabbedButtonBar::frontTextColourId);
    // Later choices override earlier ones: the front tab's colour, then that of the others, then
    // the one under the mouse, and last the disabled one, which wins over them all.
    juce::Colour color = front;
    if (!button.isFrontTab()) {
        color = bar.findColour(juce::TabbedButtonBar::tabTextColourId);
        if (isMouseOver || isMouseDown)
            color = interface_color("zubwindow_posttext"_sym);
    }
    if (!button.isEnabled())
        color = interface_color("toolbar_disabled_active"_sym);
    g.setColour(color);
    g.setFont(tab_font());
    g.drawText(button.getButtonText().trim(), area, juce::Justification::centred, true);
    if (!button.isFrontTab())
        return;
    // The line reaches 6 beyond the text on both sides, but not beyond the tab: a text of 60 in a
    // tab of 84 gets a line of 72. It takes the text's colour, which is still set, so it dims with
    // a disabled tab.
    const int width =
        std::min(area.getWidth(), tab_font().getStringWidth(button.getButtonText().trim()) + 12);
    g.fillRect(area.withTop(area.getBottom() - 2).withSizeKeepingCentre(width, 2));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
