/*
 * Draws the lessons of a lessonlist as rows of a JUCE list box and passes clicks back to it. No
 * lesson is kept here: each row is asked for when it is painted or named. Mouse events, also those
 * of the list's own children, go through handleMouse, which keeps the hovered row and whether the
 * mouse is over its play button, and repaints the rows whose look changes. Painting only reads
 * that state. After a change of the lessons, updateList has to run, because row numbers may then
 * mean other lessons.
 */
#include "browser/windows/lessonbrowser/LessonListComponent.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/DrawableRemapper.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <utility>

namespace {
constexpr int rowHeight = 100;
constexpr int coverWidth = 130;

juce::Colour color_of_state(long state) {
    _jrgba color;
    lesson_colorforstate(state, &color);
    return juce_color_from_jrgba(color);
}

// In coordinates of a row, for both painting and hit testing, so the two agree. In a row 400 wide
// it reaches from 313 to 358, in the middle of the cover, which starts at 270.
juce::Rectangle<int> play_button(int width) {
    return {width - 87, 25, 45, 45};
}

// With lines of much the same length, unless that takes more lines.
void draw(juce::Graphics& g, const juce::AttributedString& text, juce::Rectangle<int> area) {
    juce::TextLayout full, balanced;
    full.createLayout(text, (float)area.getWidth());
    balanced.createLayoutWithBalancedLineLengths(text, (float)area.getWidth());
    (balanced.getNumLines() > full.getNumLines() ? full : balanced).draw(g, area.toFloat());
}
} // namespace

LessonListComponent::LessonListComponent(lessonlist* ownBox) : box(ownBox), list({}, this) {
    list.setRowHeight(rowHeight);
    list.setColour(juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    list.setWantsKeyboardFocus(false);
    list.setMouseClickGrabsKeyboardFocus(false);
    addAndMakeVisible(list);
    // With true it hears the rows inside the list too; they would otherwise keep their mouse
    // events from this component.
    list.addMouseListener(this, true);
    empty.setText(
        juce::String::fromUTF8(str_tr("Lessons come with packages, and none is installed.")),
        juce::String::fromUTF8(str_tr("Guided Tour")),
        [] { object_method_typed("zub"_sym->thing, "forcestartuptour"_sym, 0, nullptr, nullptr); });
    // Hidden at first; updateList shows it when there are no rows.
    addChildComponent(empty);
}

LessonListComponent::~LessonListComponent() {
    // The list is a member and outlasts this body, so it must not go on calling a component that
    // is being destroyed.
    list.removeMouseListener(this);
}

void LessonListComponent::resized() {
    list.setBounds(getLocalBounds());
    empty.setBounds(getLocalBounds());
}

void LessonListComponent::updateList() {
    // The hovered number may now stand for another lesson, so it is dropped until the mouse moves
    // again.
    hoveredRow = -1;
    isOverButton = false;
    list.deselectAllRows();
    list.updateContent();
    // Needed even when the number of rows is the same, as their contents may differ.
    list.repaint();
    empty.setVisible(getNumRows() == 0);
}

juce::String LessonListComponent::getNameForRow(int row) {
    lessonrow shown;
    return lessonlist_row(box, row, &shown) ? juce::String::fromUTF8(shown.title) : juce::String();
}

void LessonListComponent::paintListBoxItem(int row, juce::Graphics& g, int width, int height,
                                           bool) {
    lessonrow shown;
    // The row may be beyond the lessons there are now; then nothing is painted.
    if (!lessonlist_row(box, row, &shown))
        return;
    const juce::Colour below = interface_color(row % 2 ? "lessonbrowser_row1_background"_sym
                                                       : "lessonbrowser_row2_background"_sym);
    const juce::Colour color = interface_color("patcherbrowser_results_textcolor"_sym);
    const juce::Font plain = interface_font(13), bold = interface_font(13, "Bold");
    g.fillAll(below);

    // Titles end at the same place with or without a star: in a row of 400, 17 + 243 and 37 + 223
    // both make 260, 10 before the cover.
    int left = 17;
    if (shown.isnew) {
        juce::Drawable* star = nullptr;
        jsvg_load_drawable("novel.svg", &star);
        draw_icon(g, star, {9, 5, 25, 25}, interface_color("lesson_play"_sym), below);
        left = 37;
    }
    juce::AttributedString title, description, status;
    title.append(juce::String::fromUTF8(shown.title), bold, color);
    draw(g, title, {left, 10, width - 140 - left, 20});
    description.append(juce::String::fromUTF8(shown.description), plain, color);
    draw(g, description, {17, 30, width - 157, 40});

    status.append(juce::String::fromUTF8(shown.status), shown.state ? bold : plain,
                  color_of_state(shown.state));
    if (*shown.date)
        status.append("  " + juce::String::fromUTF8(shown.date), plain, color);
    draw(g, status, {17, 70, width - 157, 20});

    if (shown.cover)
        g.drawImage(jgraphics_image_from_surface(shown.cover),
                    juce::Rectangle<int>(width - coverWidth, 0, coverWidth, height).toFloat());
    // The button is drawn last, over the cover, and in the hovered row only.
    if (row != hoveredRow)
        return;
    const auto button = play_button(width).toFloat();
    g.setColour(juce::Colours::white.withAlpha(isOverButton ? 0.9f : 0.64f));
    g.fillEllipse(button);
    g.setColour(juce::Colours::darkgrey);
    g.drawEllipse(button, 5);
    juce::Path triangle;
    const auto right = (float)width;
    triangle.addTriangle(right - 70, 38, right - 53, 48, right - 70, 58);
    g.fillPath(triangle);
}

void LessonListComponent::handleMouse(const juce::MouseEvent& event) {
    // The event may come from a row, with coordinates of its own, so the point is first converted
    // to those of the list.
    const juce::Point<int> point = event.getEventRelativeTo(&list).getPosition();
    const int row = list.getLocalBounds().contains(point)
                        ? list.getRowContainingPosition(point.x, point.y)
                        : -1;
    const int hovered = juce::isPositiveAndBelow(row, getNumRows()) ? row : -1;
    const juce::Rectangle<int> place = list.getRowPosition(hovered, true);
    // The row's position is subtracted, as play_button counts from the row's corner: a point at
    // 240 in a row that starts at 200 is at 40, within 25 to 70. Without a row, the first test
    // settles it.
    const bool over =
        hovered >= 0 && play_button(place.getWidth()).contains(point - place.getPosition());
    // Most moves change nothing, and then nothing is repainted.
    if (hovered == hoveredRow && over == isOverButton)
        return;
    // Repaints the row left behind while storing the new one, which is repainted below once both
    // fields are set.
    list.repaintRow(std::exchange(hoveredRow, hovered));
    isOverButton = over;
    list.repaintRow(hovered);
}

void LessonListComponent::mouseUp(const juce::MouseEvent& event) {
    // Brings the hover up to date first, so the click goes to the row where the button was
    // released. Drags and clicks for a popup menu open nothing.
    handleMouse(event);
    if (hoveredRow >= 0 && !event.mouseWasDraggedSinceMouseDown() && !event.mods.isPopupMenu())
        lessonlist_itemclicked(box, hoveredRow); // comes last: it refreshes the list
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
