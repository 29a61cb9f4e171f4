// Menus and the menu bar.

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/lookandfeel/floating.h"
#include "ui/menus/keytext.h"
#include "ui/menus/menushadow.h"

using Options = juce::PopupMenu::Options;

// The item and its measure both build on these two numbers: a title starts at 5 + 24 = 29 from the
// left of the row.
static constexpr int text_left = 24; // room for the tick or the icon
static constexpr int side = 5;       // between the edge of the menu and its items

juce::Font ZubLookAndFeel::getPopupMenuFont() {
    return interface_font(15);
}

void ZubLookAndFeel::getIdealPopupMenuItemSizeWithOptions(const juce::String& text,
                                                          bool isSeparator, int standardItemHeight,
                                                          int& width, int& height, const Options&) {
    if (isSeparator) {
        width = 50;
        height = 11;
        return;
    }
    const juce::Font font = getPopupMenuFont();
    // Half of 15 in whole numbers is 7, so a header ends up 22 high. For other items a height of 0
    // means that the menu sets none. It then follows the font: one 20 high gives 32, one of 15 or
    // less the minimum of 24.
    if (standardItemHeight < 0) // a header, to which the framework adds half of this
        height = 15;
    else
        height = standardItemHeight > 0 ? standardItemHeight
                                        : std::max(24, juce::roundToInt(font.getHeight() * 1.6f));
    // Adds 29 on each side. On the left that is where drawPopupMenuItemWithOptions starts the
    // title. On the right it covers the side, the margin of 8 and the 12 for a submenu's arrow, 25
    // in all.
    width = font.getStringWidth(text) + 2 * (side + text_left);
}

void ZubLookAndFeel::drawPopupMenuBackgroundWithOptions(juce::Graphics& g, int width, int height,
                                                        const Options&) {
    paint_floating(g, {width, height}, findColour(juce::PopupMenu::backgroundColourId));
}

void ZubLookAndFeel::preparePopupMenuWindow(juce::Component& menu) {
    give_shadow(menu, getShadow());
}

static void stroke(juce::Graphics& g, const juce::Path& path) {
    g.strokePath(path, juce::PathStrokeType(1.5f, juce::PathStrokeType::curved,
                                            juce::PathStrokeType::rounded));
}

// The colours are settled first, as the rest is drawn with them. Then the row is filled from both
// ends: the mark goes into the fixed strip on the left, the arrow and the shortcut cut their
// widths off the right of the room, and the title gets what is left. A new part on the right has
// to take its piece before the title is drawn.
void ZubLookAndFeel::drawPopupMenuItemWithOptions(juce::Graphics& g,
                                                  const juce::Rectangle<int>& row,
                                                  bool isHighlighted,
                                                  const juce::PopupMenu::Item& item,
                                                  const Options&) {
    const juce::Rectangle<int> area = row.reduced(side, 0);
    if (item.isSeparator) {
        g.setColour(interface_color("inspector_headerline"_sym));
        g.fillRect(area.reduced(8, 0).withSizeKeepingCentre(area.getWidth() - 16, 1));
        return;
    }
    const bool highlighted = isHighlighted && item.isEnabled;
    // A transparent colour means that the item brings none of its own. One it does bring gives way
    // when the item is highlighted or disabled.
    juce::Colour text =
        item.colour.isTransparent() ? findColour(juce::PopupMenu::textColourId) : item.colour;
    juce::Colour quiet = interface_color("menu_headertext"_sym);
    if (highlighted) {
        g.setColour(findColour(juce::PopupMenu::highlightedBackgroundColourId));
        g.fillRoundedRectangle(area.toFloat(), 4);
        text = quiet = findColour(juce::PopupMenu::highlightedTextColourId);
    } else if (!item.isEnabled) {
        text = quiet = interface_color("toolbar_disabled_active"_sym);
    }
    g.setColour(text);

    const auto mark = area.withWidth(text_left).toFloat().withSizeKeepingCentre(12, 12);
    const float x = mark.getX(), y = mark.getY();
    // The image and the tick share one place and the image wins: a ticked item with an image shows
    // no tick.
    if (item.image) {
        item.image->drawWithin(g, mark, juce::RectanglePlacement::centred,
                               item.isEnabled ? 1 : 0.5f);
        g.setColour(text);
    } else if (item.isTicked) {
        juce::Path tick;
        tick.startNewSubPath(x + 1.75f, y + 6.5f);
        tick.lineTo(x + 4.75f, y + 9.5f);
        tick.lineTo(x + 10.25f, y + 2.75f);
        stroke(g, tick);
    }

    juce::Rectangle<int> room = area.withTrimmedLeft(text_left).withTrimmedRight(8);
    // Without an id, an item with a submenu is there to open it, so it gets the arrow even when
    // that is empty. With an id, the submenu must have something in it.
    const bool opens = item.subMenu && (item.itemID == 0 || item.subMenu->getNumItems() > 0);
    if (opens) {
        const auto place = room.removeFromRight(12).toFloat().withSizeKeepingCentre(4, 8);
        juce::Path arrow;
        arrow.startNewSubPath(place.getTopLeft());
        arrow.lineTo(place.getRight(), place.getCentreY());
        arrow.lineTo(place.getBottomLeft());
        stroke(g, arrow);
    }
    const juce::Font font = getPopupMenuFont();
    g.setFont(font);
    if (item.shortcutKeyDescription.isNotEmpty()) {
        // Measured in the form in which it is drawn. With 150 of room and a shortcut of 30, the
        // title keeps 112, as 8 stay free between them, and is shortened with dots if it needs
        // more.
        const juce::String shortcut = shortcut_text(item.shortcutKeyDescription);
        const int width = font.getStringWidth(shortcut);
        g.setColour(quiet);
        g.drawText(shortcut, room.removeFromRight(width), juce::Justification::centredRight, false);
        room.removeFromRight(8);
        g.setColour(text);
    }
    g.drawText(item.text, room, juce::Justification::centredLeft, true);
}

void ZubLookAndFeel::drawPopupMenuSectionHeaderWithOptions(juce::Graphics& g,
                                                           const juce::Rectangle<int>& area,
                                                           const juce::String& name,
                                                           const Options&) {
    g.setColour(findColour(juce::PopupMenu::headerTextColourId));
    g.setFont(interface_font(13, "Bold"));
    // The name starts 10 from the edge, the titles of the items 29, so they stand indented below
    // it.
    g.drawText(name, area.withTrimmedLeft(10), juce::Justification::centredLeft, true);
}

// --- The menu bar

juce::Font ZubLookAndFeel::getMenuBarFont(juce::MenuBarComponent&, int, const juce::String&) {
    return interface_font(15);
}

// Leaves 9 on either side of the centred text. WindowMenuBar adds up these widths to find how many
// menus fit, so they must be measured in the font that drawMenuBarItem uses.
int ZubLookAndFeel::getMenuBarItemWidth(juce::MenuBarComponent& bar, int index,
                                        const juce::String& text) {
    return getMenuBarFont(bar, index, text).getStringWidth(text) + 18;
}

void ZubLookAndFeel::drawMenuBarBackground(juce::Graphics& g, int width, int height, bool,
                                           juce::MenuBarComponent& bar) {
    // A bar that isn't in a TopLevelWindow counts as active.
    const auto* const window = dynamic_cast<juce::TopLevelWindow*>(bar.getTopLevelComponent());
    paintBarBackground(g, width, height, false, !window || window->isActiveWindow());
}

void ZubLookAndFeel::drawMenuBarItem(juce::Graphics& g, int width, int height, int index,
                                     const juce::String& text, bool isMouseOverItem,
                                     bool isMenuOpen, bool, juce::MenuBarComponent& bar) {
    const auto area = juce::Rectangle<int>(width, height).toFloat().reduced(0, 2);
    // An open menu outranks the mouse: its title gets the full line colour, one merely pointed at
    // a tint of 7 percent.
    if (isMenuOpen || isMouseOverItem) {
        const juce::Colour line = interface_color("inspector_headerline"_sym);
        g.setColour(isMenuOpen ? line : interface_color("zubwindow_posttext"_sym).withAlpha(0.07f));
        g.fillRoundedRectangle(area, 4);
    }
    // Only the active window's bar is enabled; in the others a click opens the menu all the same.
    g.setColour(bar.isEnabled() ? interface_color("menu_text"_sym)
                                : interface_color("toolbar_enabled_off"_sym));
    g.setFont(getMenuBarFont(bar, index, text));
    g.drawText(text, 0, 0, width, height, juce::Justification::centred, false);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
