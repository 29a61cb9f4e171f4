/*
 * Lays out a search field, its buttons and two result labels in one row and turns what the user
 * does with them into messages to the master. Typing, Return, Escape and the buttons go through
 * tell, which sends a name without arguments, while a click on a label also passes a place on the
 * screen. Answers come back through the setters; those for the result texts lay the row out again,
 * because the labels are as wide as their text. Without a master the bar still shows and edits
 * text, but its messages go nowhere.
 */
#include "ui/widgets/FindComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/frameclue.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/symbol.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <utility>

static juce::String translated(const char* text) {
    return juce::String::fromUTF8(str_tr(text));
}

// The name is only the component's name: the label shows nothing until a result text is set.
FindComponentLabel::FindComponentLabel(FindComponent& findComponent, const juce::String& name)
    : juce::Label(name), owner(findComponent) {
    setFont(interface_font(14));
}

// The height is set first because the width is worked out from it: text 70 wide in a height of 20
// gives 70 + 20 + 6 = 96.
void FindComponentLabel::changeWidthToFitText(int height) {
    if (height >= 0)
        setSize(juce::jmax(1, getWidth()), height);
    setSize(getFont().getStringWidth(getText()) + getHeight() + 6, getHeight());
}

void FindComponentLabel::mouseDown(const juce::MouseEvent&) {
    owner.findComponentLabelClicked(this);
}

FindComponent::FindComponent(bool selectAllVisible)
    : selectAll(translated("Select All")), previous(translated("Prev")), next(translated("Next")),
      done(translated("Done")), result1(*this, translated("TopResults")),
      result2(*this, translated("SubpatcherResults")), hasSelectAll(selectAllVisible) {
    juce::Font underlined = result2.getFont();
    underlined.setUnderline(true);
    result2.setFont(underlined);
    field.setHasClearButton(true);
    field.setMargins(5, 1);
    field.getEditor().addListener(this);
    field.addClearableTextEditorListener(this);
    addAndMakeVisible(result1);
    addAndMakeVisible(result2);
    addAndMakeVisible(field);
    // selectAll gets its listener, focus rules and clue below even when it is hidden, so that
    // setSelectAllVisible only has to add it.
    if (hasSelectAll)
        addAndMakeVisible(selectAll);
    for (juce::Button* const button : {(juce::Button*)&selectAll, (juce::Button*)&previous,
                                       (juce::Button*)&next, (juce::Button*)&done}) {
        button->addListener(this);
        // Clicking a button leaves the keyboard focus where it is, so the user can step through
        // results and go on typing.
        button->setWantsKeyboardFocus(false);
        button->setMouseClickGrabsKeyboardFocus(false);
    }
    addAndMakeVisible(previous);
    addAndMakeVisible(next);
    addAndMakeVisible(done);
    const std::pair<juce::Component*, const char*> clues[] = {{&field.getEditor(), "find_text"},
                                                              {&selectAll, "find_all"},
                                                              {&next, "find_next"},
                                                              {&previous, "find_previous"},
                                                              {&result1, "find_here"},
                                                              {&result2, "find_inside"},
                                                              {&done, "find_done"}};
    for (const auto& [component, item] : clues)
        set_frameclue(*component, item);
    // Sets the first colours; later calls come from the framework when the look changes.
    lookAndFeelChanged();
    setBounds(0, 0, 0, 26);
}

// The editor lives in field, which is destroyed after this body, so it is detached while the bar
// is still whole.
FindComponent::~FindComponent() {
    field.getEditor().removeListener(this);
}

void FindComponent::lookAndFeelChanged() {
    const juce::Colour background = interface_color("toolbar_searchbar_background"_sym);
    const juce::Colour text = interface_color("toolbar_searchbar_text"_sym);
    field.setBackgroundColour(background);
    field.setTextColour(text);
    field.setMagnifyingGlassColour(text);
    field.setHighlightBackgroundColour(interface_color("toolbar_searchbar_hilite"_sym));
    field.setEmptyTextColour(interface_color("toolbar_searchbar_emptytext"_sym));
    for (UnderlinedButton* const button : {&selectAll, &previous, &next})
        button->setColour(juce::HyperlinkButton::textColourId, text);
    for (FindComponentLabel* const label : {&result1, &result2})
        label->setColour(juce::Label::textColourId, interface_color("zubwindow_posttext"_sym));
    done.setColours(background, background.darker(0.2f), background.brighter(0.2f));
}

void FindComponent::setSelectAllVisible(bool on) {
    if (on == hasSelectAll)
        return;
    hasSelectAll = on;
    // Either way the button stays a member, and resized keeps its place free while it is hidden,
    // so nothing else moves.
    if (on)
        addAndMakeVisible(selectAll);
    else
        removeChildComponent(&selectAll);
}

void FindComponent::activateFind(bool on) {
    if (!on)
        return;
    field.getEditor().selectAll();
    field.getEditor().grabKeyboardFocus();
}

juce::String FindComponent::getFindText() const {
    return field.getEditor().getText();
}

void FindComponent::setFindText(const juce::String& text) {
    field.setText(text);
}

void FindComponent::setFindResult1Text(const juce::String& text) {
    result1.setText(text, juce::dontSendNotification);
    resized();
}

void FindComponent::setFindResult2Text(const juce::String& text) {
    result2.setText(text, juce::dontSendNotification);
    // A wider or narrower result2 also moves result1, which ends where result2 begins.
    resized();
}

// Done and the field are left alone, so a bar with nothing to find can still be closed or given
// another text.
void FindComponent::setFindEnablement(bool on) {
    for (UnderlinedButton* const button : {&selectAll, &next, &previous})
        button->setEnabled(on);
}

void FindComponent::tell(const char* message) {
    if (master)
        object_method(master, gensym(message));
}

void FindComponent::handleDoneClicked() {
    tell("finddoneclicked");
}

void FindComponent::buttonClicked(juce::Button* button) {
    if (button == &done)
        handleDoneClicked();
    else
        tell(button == &selectAll ? "findselectallclicked"
             : button == &next    ? "findnextclicked"
                                  : "findprevclicked");
}

// The master may open a menu below the label.
void FindComponent::findComponentLabelClicked(FindComponentLabel* label) {
    symbol* const message = label == &result1   ? "findresults1clicked"_sym
                            : label == &result2 ? "findresults2clicked"_sym
                                                : nullptr;
    // The method is called through this type so that the two coordinates arrive as doubles. The
    // master's method must take exactly these arguments, since the cast checks nothing.
    typedef void (*clickmethod)(void*, double, double);
    const auto clicked = master && message ? (clickmethod)zgetfn(master, message) : nullptr;
    const juce::Rectangle<int> area = label->getScreenBounds();
    if (clicked)
        clicked(master, area.getX(), area.getBottom());
}

void FindComponent::resized() {
    const int width = getWidth(), height = getHeight() - 6;
    int buttons = 0;
    for (UnderlinedButton* const button : {&selectAll, &previous, &next}) {
        // Font and height come first: the width is then fitted to the text in that font.
        button->setFont(interface_font(14, "Bold"), false, juce::Justification::centredLeft);
        button->setSize(6, height);
        button->changeWidthToFitText();
        buttons += button->getWidth();
    }
    done.setSize(13, 13);
    const int room = width - buttons - done.getWidth() - 40;
    // The field takes a third of the room, but no less than 100 and no more than 250. A bar 800
    // wide with 160 of buttons leaves 800 - 160 - 13 - 40 = 587, so the field gets 195.
    const int fieldWidth = room > 752 ? 250 : room >= 300 ? room / 3 : 100;
    field.setBounds(5, 3, fieldWidth, height);
    selectAll.setTopLeftPosition(fieldWidth + 10, 3);
    previous.setTopLeftPosition(fieldWidth + selectAll.getWidth() + 15, 3);
    next.setTopLeftPosition(previous.getRight() + 5, 3);
    done.setTopLeftPosition(width - done.getWidth() - 5, (int)((float)getHeight() / 2 - 6.5f));
    for (FindComponentLabel* const label : {&result1, &result2})
        label->changeWidthToFitText(height);
    // Beside the button that closes the bar.
    result2.setTopLeftPosition(done.getX() - 5 - result2.getWidth(), 2);
    result1.setTopLeftPosition(result2.getX() - result1.getWidth(), 2);
}

void FindComponent::paint(juce::Graphics& g) {
    auto* const look = dynamic_cast<ZubLookAndFeel*>(&getLookAndFeel());
    if (!look)
        return;
    // A bar outside a window is painted as in an inactive one.
    const auto* const window = findParentComponentOfClass<juce::TopLevelWindow>();
    g.reduceClipRegion(getLocalBounds());
    look->paintBarBackground(g, getWidth(), getHeight(), false, window && window->isActiveWindow());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
