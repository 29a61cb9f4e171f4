/*
 * Paints the model's rows in a list box and hands mouse, key and file events back to the model.
 * The list box tells how wide a row is, the model breaks its texts to that width, and the list box
 * then asks for the number of lines again. Painting and clicking both take their positions from
 * getColumns, so what is hit is what was drawn. Painting also keeps a timer going while ages are
 * shown.
 */
#include "ui/console/EventViewerComponent.h"

#include "graphics/fonts.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/rondoversion.h"
#include "ui/widgets/EmptyMessage.h"
#include "zub/translation.h"

constexpr int left_edge = 10;
// ZubWindowEventViewerModel sets the same 12 aside in around_time. Change both together, or the
// texts are broken for another width than they have here.
constexpr int time_room = 12; // around the age

EventViewerComponent::EventViewerComponent(EventViewerModel& rows)
    : model(rows), listbox("eventviewer", this) {
    listbox.setMultipleSelectionEnabled(true);
    addAndMakeVisible(listbox);
    // Comes before updateData, so that the rows chosen there have a width to be broken at.
    model.setDestinationWidth(500); // until it has a size
    model.updateData();
    // Gives the list its line height and, through refresh, its first content.
    fontChanged();
}

EventViewerComponent::~EventViewerComponent() = default;

int EventViewerComponent::getLineHeightForFontHeight() const {
    // Rounded down: a font height of 13 gives 19, not 19.5.
    return (int)(model.getFont().getHeight() * 1.5f);
}

void EventViewerComponent::fontChanged() {
    listbox.setLineHeight(getLineHeightForFontHeight());
    refresh();
    repaint();
}

void EventViewerComponent::resized() {
    listbox.setBounds(getLocalBounds());
    updateWidth();
}

// A scroll bar that comes or goes changes it, too.
void EventViewerComponent::updateWidth() {
    const int width = listbox.getVisibleRowWidth();
    // A width of 0 is passed over, so the model keeps the last useful one. When the width is the
    // same as before, the list isn't updated again.
    if (width > 0 && model.setDestinationWidth(width))
        listbox.updateContent();
}

void EventViewerComponent::refresh(int unchangedRows) {
    // The row numbers may mean other rows now, so the old hover must not light up one of them.
    hoveredrow = -1;
    model.recalculateLastRow();
    listbox.updateContent(unchangedRows);
    // Must follow updateContent, since new content can bring or remove the scroll bar.
    updateWidth();
    if (unchangedRows == 0) // nor what stands in an empty list
        listbox.repaint();
    else
        listbox.repaintRow(model.getCachedNumRows() - 1);
}

void EventViewerComponent::scrollToEnd(bool cached) {
    if (const int rows = cached ? model.getCachedNumRows() : model.getNumRows())
        listbox.scrollToEnsureRowIsOnscreen(rows);
}

void EventViewerComponent::timerCallback() {
    // A JUCE timer repeats until it is stopped. Since painting a row with an age restarts it, it
    // rests when ages are off or no row gets painted.
    stopTimer(); // painting starts it again
    repaint();
}

// --- Painting

static juce::String labelled(const juce::String& name) {
    // The model measures names with the same three characters behind them, so a change here
    // belongs in behind_name, too.
    return name + juce::String::fromUTF8(" \u2022 ");
}

static bool shows_devices() {
    long version = 0;
    // The call answers 0 when it succeeds; if it fails, no device names are shown.
    return !rondo_major_version(&version) && version >= 11;
}

static float pill_width(const juce::Font& font, juce::int64 badge, int line) {
    // At least as wide as the pill is high, so a short number gets a circle: with a line of 18
    // both are 12.6.
    return juce::jmax(font.getStringWidthFloat(juce::String(badge)) + 4, 0.7f * (float)line);
}

EventViewerComponent::Columns EventViewerComponent::getColumns(int row) const {
    const juce::Font font = model.getFont(), bold = font.boldened();
    const EventViewerModel::RowData data = model.getDataForRow(row);
    const juce::int64 badge = model.getBadgeForRow(row);
    const auto title = [&](const juce::String& name) {
        return name.isEmpty() ? 0 : bold.getStringWidthFloat(labelled(name));
    };
    // Each part begins where the one before it ends, and a missing part adds 0. Without a badge,
    // with ages 40 wide and no devices, age is 10, device and name are both 62, and text begins
    // after the name.
    Columns c;
    c.badge = left_edge;
    c.age = c.badge + (badge ? pill_width(font, badge, getLineHeightForFontHeight()) + 5 : 0);
    c.device = c.age + (model.getShowTimes() ? model.getTimeStampWidth() + time_room : 0);
    c.name = c.device + (shows_devices() ? title(data.devicename) : 0);
    c.text = c.name + title(data.refname);
    return c;
}

// Bright while the mouse is over it: a click leads to the object.
void EventViewerComponent::drawTitleColumn(int row, juce::Graphics& g, const juce::String& name,
                                           float baseline, float from, float to) const {
    if (to <= from)
        return;
    const bool highlighted =
        row == hoveredrow && juce::Range<float>(from, to).contains((float)mouse.x);
    g.setColour(model.getObjectTextColor(row, highlighted));
    g.setFont(model.getFont().boldened());
    g.drawSingleLineText(labelled(name), juce::roundToInt(from), (int)baseline);
}

void EventViewerComponent::paintListBoxItem(int row, juce::Graphics& g, int, int height,
                                            bool selected) {
    if (!juce::isPositiveAndBelow(row, model.getCachedNumRows()))
        return;
    g.fillAll(model.getBackgroundRowColor(row));
    if (selected)
        g.fillAll(model.getSelectedBackgroundRowColor(row));
    const juce::Font font = model.getFont();
    const auto line = (float)getLineHeightForFontHeight();
    const float baseline = std::round(font.getAscent() + line * 0.5f - font.getHeight() * 0.5f);
    const Columns columns = getColumns(row);
    // Measures with the font that is set in g, so setFont has to come before each call.
    const auto centred = [&](const juce::String& text, float x, float width) {
        const float left = x + (width - g.getCurrentFont().getStringWidthFloat(text)) * 0.5f;
        g.drawSingleLineText(text, juce::roundToInt(left), (int)baseline);
    };

    if (const juce::int64 badge = model.getBadgeForRow(row)) {
        const float pill = pill_width(font, badge, (int)line);
        g.setColour(juce::Colour(95, 173, 210));
        g.fillEllipse(columns.badge - 2, 0.15f * line, pill, 0.7f * line);
        g.setColour(juce::Colours::white);
        g.setFont(font.boldened());
        centred(juce::String(badge), columns.badge - 2, pill);
    }
    if (model.getShowTimes()) {
        // Not restarted while it runs: startTimer begins the wait anew, and frequent repaints
        // would put the next update off again and again.
        if (!isTimerRunning())
            startTimer(15000); // the ages grow
        // The box begins 4 before the age column and ends 6 before the next one: -4 + 12 - 2 = 6
        // of the 12 are used behind the age.
        const float width = model.getTimeStampWidth() + time_room - 2;
        g.setColour(model.getBackgroundRowColor(row).withMultipliedBrightness(0.9f));
        g.fillRoundedRectangle(columns.age - 4, 0.05f * line, width, 0.9f * line, 9);
        g.setColour(model.getObjectTextColor(row, row == hoveredrow));
        g.setFont(font);
        centred(model.getTimeStampForRow(row), columns.age - 4, width);
    }
    const EventViewerModel::RowData data = model.getDataForRow(row);
    // Where devices aren't shown both ends are equal, so nothing is drawn even if the row has a
    // device name.
    drawTitleColumn(row, g, data.devicename, baseline, columns.device, columns.name);
    drawTitleColumn(row, g, data.refname, baseline, columns.name, columns.text);

    broken_text text;
    // Broken at the model's own width, so that the lines drawn here agree with the row height it
    // reported.
    break_text(font, data.text.toRawUTF8(), model.getTextWidth(row), text);
    g.setColour(model.getTextRowColor(row));
    float y = baseline;
    for (const text_line& each : text.lines) {
        draw_glyphs(g, {}, font, text, each.start, each.visible_end, std::round(columns.text), y);
        // y is a baseline, so drawing goes on until it lies more than one line below the row. The
        // rest of a long text is left out.
        if ((y += line) > (float)height + line)
            break;
    }
}

// Stripes go on below the last row.
void EventViewerComponent::paintBackground(juce::Graphics& g, int, int, int width, int height) {
    const int line = getLineHeightForFontHeight();
    int row = model.getCachedNumRows();
    // If the rows reach past the bottom, this exceeds the height and no stripe is drawn. Otherwise
    // the row number counts on, which continues the model's row colours.
    const int end = row ? listbox.getRowPosition(row - 1, true).getBottom() : 0;
    for (int y = end; y <= height; y += line) {
        g.setColour(model.getBackgroundRowColor(row++));
        g.fillRect(0, y, width, line);
    }
    if (end == 0)
        EmptyMessage::draw(g, {width, height},
                           juce::String::fromUTF8(str_tr("What objects print shows up here.")));
}

// --- The mouse

void EventViewerComponent::listBoxItemMouseMoved(int row, const juce::MouseEvent& event) {
    const juce::Point<int> place = event.getPosition();
    // The same place in the same row changes nothing, so such an event costs no repaint.
    if (row == hoveredrow && place == mouse)
        return;
    const int before = std::exchange(hoveredrow, row);
    mouse = place;
    if (before >= 0)
        listbox.repaintRow(before);
    // If the mouse stayed in its row, that row was just repainted above; this is needed as the
    // title under the mouse may differ.
    if (row >= 0 && row != before)
        listbox.repaintRow(row);
    model.mouseIsOverRow(row);
}

void EventViewerComponent::listBoxItemClicked(int row, const juce::MouseEvent& event) {
    // Worked out before the model hears of the click, because what it does then may change the
    // rows.
    const Columns columns = getColumns(row);
    const bool onname = event.y < getLineHeightForFontHeight() &&
                        juce::Range<float>(columns.name, columns.text).contains((float)event.x);
    // Handling the click, for instance with a menu, may delete this component. The pointer turns
    // null then, and it is tested before the model is used again.
    const SafePointer<EventViewerComponent> there(this);
    model.rowClicked(row, event);
    // Plain single clicks on the first line lead to the object. The second press of a double click
    // counts 2 and is left to listBoxItemDoubleClicked.
    if (there && onname && event.mods.isLeftButtonDown() && event.getNumberOfClicks() == 1 &&
        !event.mods.isAnyModifierKeyDown())
        model.nameClicked(row);
}

void EventViewerComponent::listBoxItemDoubleClicked(int row, const juce::MouseEvent&) {
    model.rowDoubleClicked(row);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
