/*
 * Shows what floats near the mouse over a table: a small info button beside a cell's text, its
 * bubble, and captions above column headers. The button's timer first puts it on the desktop and
 * then watches the mouse, asking the owning view to remove it; entering the button fetches the
 * cell's clue for the bubble. The header tracker remembers the column under the mouse and, when
 * that changes, clears the old caption and clue before asking the model for new ones.
 */
#include "ui/tables/DataViewHover.h"

#include "kernel/object/symbol_literal.h"
#include "ui/bubbles/MyBubbleMessageComponent.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/windows/jclue.h"

constexpr int floating =
    juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresKeyPresses;

InfoButtonComponent::InfoButtonComponent(DataViewComponent& view, const DataViewCell& explainedCell,
                                         juce::Rectangle<int> screenBounds, juce::Colour fill,
                                         juce::Colour glyph)
    : owner(view), cell(explainedCell), fillColour(fill), glyphColour(glyph) {
    setBounds(screenBounds);
    // One timer gives both the delay before the button appears and the later checks, five a
    // second.
    startTimer(200);
}

InfoButtonComponent::~InfoButtonComponent() = default;

// Appears after a moment, and goes when the mouse is neither over it nor over its cell.
void InfoButtonComponent::timerCallback() {
    if (!isOnDesktop()) {
        addToDesktop(floating);
        setVisible(true);
        return;
    }
    const auto mouse = juce::Desktop::getInstance().getMainMouseSource().getScreenPosition();
    if (!getScreenBounds().toFloat().contains(mouse) &&
        !owner.getScreenBoundsOf(cell).toFloat().contains(mouse))
        owner.removeInfoButton();
}

void InfoButtonComponent::showBubble() {
    const juce::String hint = owner.getCellClue(cell);
    if (hint.isEmpty())
        return;
    auto shown = std::make_unique<MyBubbleMessageComponent>();
    const juce::Colour back = interface_color("assistance_background"_sym);
    shown->setColours(back, back, back.darker(0.15f).withAlpha(1.0f));
    shown->setRound(4);
    shown->setShowArrow(true);
    shown->setAlwaysOnTop(true);
    // Clicks are ignored as well, so the bubble does not take them from what lies beneath it.
    shown->addToDesktop(floating | juce::ComponentPeer::windowIgnoresMouseClicks);
    const juce::Rectangle<int> button = getScreenBounds();
    shown->showAt(button.getCentreX(), button.getBottom(), button, hint);
    bubble = std::move(shown);
}

void InfoButtonComponent::mouseEnter(const juce::MouseEvent&) {
    showBubble();
    repaint();
}

void InfoButtonComponent::mouseExit(const juce::MouseEvent&) {
    bubble.reset();
    repaint();
}

void InfoButtonComponent::paint(juce::Graphics& g) {
    g.setColour(isMouseOver() ? fillColour.darker(0.3f) : fillColour);
    g.fillEllipse(getLocalBounds().toFloat());
    g.setColour(glyphColour);
    g.setFont(interface_font(11.5f));
    // The box starts one pixel down and is one pixel shorter, which lowers the letter by half a
    // pixel.
    g.drawText("i", 0, 1, getWidth(), getHeight() - 1, juce::Justification::centred, false);
}

// --- Captions of column headers

namespace {

class TableHeaderCaptionComponent : public juce::Component {
public:
    explicit TableHeaderCaptionComponent(const juce::String& shownText) : text(shownText) {}

    void paint(juce::Graphics& g) override {
        g.fillAll(interface_color("toolbar_background_active"_sym));
        g.setColour(interface_color("toolbar_enabled_off"_sym));
        g.setFont(interface_font(12, "Bold"));
        g.drawText(text, 7, 0, getWidth() - 7, getHeight(), juce::Justification::centredLeft,
                   false);
    }

private:
    const juce::String text;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(TableHeaderCaptionComponent)
};

} // namespace

TableHeaderCaptionTracker::TableHeaderCaptionTracker(DataViewComponent& view)
    : owner(view), header(view.getListBox()->getHeader()) {
    // Listens to the header's children too. The header must outlive this tracker, whose destructor
    // unregisters from it.
    header.addMouseListener(this, true);
}

TableHeaderCaptionTracker::~TableHeaderCaptionTracker() {
    header.removeMouseListener(this);
}

void TableHeaderCaptionTracker::mouseMove(const juce::MouseEvent& e) {
    // The event may come from a child of the header, so its position is converted first.
    const int over = header.getColumnIdAtX(e.getEventRelativeTo(&header).x);
    if (over == column)
        return;
    caption.reset();
    jclue_clear();
    // Set before showCaption, which reads it. Off the columns the id is 0, and nothing new is
    // shown.
    column = over;
    showCaption();
}

void TableHeaderCaptionTracker::mouseExit(const juce::MouseEvent&) {
    // Forgetting the column lets the same one show its caption again on the next entry.
    column = 0;
    caption.reset();
    jclue_clear();
}

void TableHeaderCaptionTracker::showCaption() {
    _jdataview* const model = owner.getModel();
    _jcolumn* const shown = column && model ? jdataview_id2column(model, column) : nullptr;
    char *title = nullptr, *text = nullptr;
    const juce::Component::SafePointer<DataViewComponent> there(&owner);
    // A nonzero result means no clue. The owner and its model are tested again because the call
    // may have ended either.
    if (!shown || jdataview_getcolumnheaderclue(model, shown, &title, &text) || !there ||
        !there->getModel())
        return;
    jclue_writetext(0, title, text);
    const juce::String name = juce::String::fromUTF8(title);
    // The clue is already written by now; the caption is added only where the title differs from
    // the name in the header.
    if (!jdataview_getshowcolumnheadercaptions(model) || name == header.getColumnName(column))
        return;
    caption = std::make_unique<TableHeaderCaptionComponent>(name);
    caption->setBounds(determineCaptionPosition(name));
    caption->addToDesktop(floating | juce::ComponentPeer::windowIgnoresMouseClicks);
    caption->setVisible(true);
}

juce::Rectangle<int>
TableHeaderCaptionTracker::determineCaptionPosition(const juce::String& text) const {
    const juce::Rectangle<int> place =
        header.localAreaToGlobal(header.getColumnPosition(header.getIndexOfColumnId(column, true)));
    // Must be the font the caption paints with, or the width would not fit the text.
    const int width = interface_font(12, "Bold").getStringWidth(text);
    // Centred on the column and resting on its top edge: a column at x 200, 80 wide, with text 60
    // wide gives x 203 and width 74. The 14 extra pixels are 7 on each side.
    return {place.getX() + place.getWidth() / 2 - width / 2 - 7, place.getY() - 26, width + 14, 26};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
