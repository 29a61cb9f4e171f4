/*
 * Lets the user choose a font by family, typeface and size, and passes the choice on as attributes
 * of the object bound to the symbol "zub". Lists, slider and size field report to the component,
 * whose handlers all end in handleFontChange(). That method compares the new values with the
 * current ones, updates the controls without notifications and sends only what changed.
 * setSelection() takes the same path but sends nothing. A thread collects the names of the
 * installed families and hands them over on the message thread.
 */
#include "ui/dialogs/FontPanelComponent.h"

#include "app/settings/translation.h"
#include "graphics/fonts.h"
#include "kernel/object/symbol_literal.h"
#include "platform/installedfonts.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/attr.h"

#include <algorithm>
#include <map>
#include <utility>

constexpr int heading_height = 26, row_height = 22;

// The colors are looked up on each call, so what is painted with them follows the theme. Colors
// stored in components have to be set again by initColors().
static juce::Colour background_color() {
    return interface_color("toolbar_background_active"_sym);
}
static juce::Colour heading_color() {
    return interface_color("refbar_stripe2"_sym);
}
static juce::Colour text_color() {
    return interface_color("zubwindow_posttext"_sym);
}
static juce::Colour selection_color() {
    return interface_color("inspector_selectedrow"_sym);
}

// --- Lists of strings

StringArrayListBoxModel::StringArrayListBoxModel(juce::ListBox& listBox) : list(listBox) {
    list.setModel(this);
}

StringArrayListBoxModel::~StringArrayListBoxModel() {
    // The list may have been given another model since, which must stay.
    if (list.getModel() == this)
        list.setModel(nullptr);
}

void StringArrayListBoxModel::paintListBoxItem(int row, juce::Graphics& g, int width, int height,
                                               bool selected) {
    // The list may ask for rows beyond the last string; they stay blank.
    if (!juce::isPositiveAndBelow(row, strings.size()))
        return;
    if (selected)
        g.fillAll(selection_color());
    g.setColour(text_color());
    g.setFont(face ? face(strings[row]) : interface_font(14));
    // Only the painted text is translated. Searches and listeners work with the original strings.
    g.drawText(translator(strings[row]), 4, 0, width - 4, height, juce::Justification::centredLeft,
               true);
}

void StringArrayListBoxModel::selectedRowsChanged(int lastRow) {
    // With no row selected, `lastRow` is -1 and the array yields an empty string, which
    // onIemSelected() ignores. While the code itself changes the list, `suppressed` keeps
    // listeners from taking that for a user's choice.
    if (!suppressed)
        listeners.call(&Listener::onIemSelected, *this, strings[lastRow]);
}

void StringArrayListBoxModel::setStrings(const juce::StringArray& newStrings,
                                         Translator newTranslator) {
    // updateContent() can drop a selected row that no longer exists and report it. The old value
    // is put back at the end rather than false, so that a call within another suppressed one
    // doesn't lift the suppression early.
    const bool before = std::exchange(suppressed, true);
    strings = newStrings;
    translator = std::move(newTranslator);
    list.updateContent();
    list.repaint();
    suppressed = before;
}

void StringArrayListBoxModel::selectRowWithString(const juce::String& text) {
    const bool before = std::exchange(suppressed, true);
    const int row = strings.indexOf(text);
    // Deselecting first means that a text missing from the list leaves no row selected, instead of
    // the old one.
    list.deselectAllRows();
    if (row >= 0)
        list.selectRow(row);
    suppressed = before;
}

int StringArrayListBoxModel::findNextRowClosestToString(juce::String prefix) const {
    if (strings.isEmpty())
        return -1;
    // Without a selection the search starts from the first row.
    const int start = std::max(list.getLastRowSelected(), 0);
    // A single letter, or one repeated as in "mmm", is cut to "m" and moves on to the next match
    // after the current row. A longer prefix such as "me" stays on the current row while that
    // still fits.
    if (prefix.containsOnly(prefix.substring(0, 1))) // walks through those that begin with it
        prefix = prefix.substring(0, 1);
    else if (strings[start].startsWithIgnoreCase(prefix))
        return start;
    // Starts behind the current row and wraps around: with 5 rows and start 3, it looks at 4, 0, 1
    // and 2. If none fits, the selection stays.
    for (int i = 1; i < strings.size(); ++i)
        if (const int row = (start + i) % strings.size(); strings[row].startsWithIgnoreCase(prefix))
            return row;
    return start;
}

FontPanelListBox::FontPanelListBox() {
    setOutlineThickness(2);
    setRowHeight(row_height);
}

bool FontPanelListBox::keyPressed(const juce::KeyPress& key) {
    const juce::uint32 now = juce::Time::getMillisecondCounter();
    // A pause of more than a second begins a new prefix. The subtraction is unsigned, so it stays
    // right when the counter wraps to zero.
    if (now - std::exchange(lastKey, now) > 1000)
        typed.clear();
    const juce::juce_wchar character = key.getTextCharacter();
    // Arrows, Return, space, Delete and command shortcuts keep their usual meaning in the list and
    // don't join the prefix.
    if (character <= ' ' || character == 127 || key.getModifiers().isCommandDown())
        return ListBox::keyPressed(key);
    if (const auto* const model = dynamic_cast<StringArrayListBoxModel*>(getModel())) {
        typed += character;
        selectRow(model->findNextRowClosestToString(typed));
    }
    return true;
}

void FontPanelListBox::focusGained(FocusChangeType) {
    setColour(outlineColourId, selection_color());
}

void FontPanelListBox::focusLost(FocusChangeType) {
    setColour(outlineColourId, background_color());
}

FontPanelSlider::FontPanelSlider() : Slider(LinearVertical, NoTextBox) {
    setRange(1, 100, 1);
    setWantsKeyboardFocus(true);
}

bool FontPanelSlider::keyPressed(const juce::KeyPress& key) {
    const bool down = key == juce::KeyPress::downKey;
    // Other keys are left unhandled, so that parent components can have them.
    if (!down && key != juce::KeyPress::upKey)
        return false;
    if (down ? getValue() >= 2 : getValue() <= 243)
        setValue(getValue() + (down ? -1 : 1), juce::sendNotificationAsync);
    return true;
}

void FontPanelSlider::paint(juce::Graphics& g) {
    Slider::paint(g);
    // The outline is drawn in either case; without the focus it has the color of the background
    // and can't be seen.
    g.setColour(hasKeyboardFocus(false) ? selection_color() : background_color());
    g.drawRect(getLocalBounds(), 2);
}

// --- All families

FontNames::FontNames(std::function<void()> whenKnown)
    : Thread("font names"), known(std::move(whenKnown)) {
    // Started in the body, when `known` is already set.
    startThread(Priority::low);
}

FontNames::~FontNames() {
    // Waits without limit for the thread. Only after that can no new update be triggered, so the
    // pending one is cancelled second.
    stopThread(-1);
    cancelPendingUpdate();
}

void FontNames::find(juce::StringArray& all, juce::StringArray& fixedWidth) {
    for (const installedfamily& family : installed_families()) {
        const juce::String name = juce::String::fromUTF8(family.name.c_str());
        all.add(name);
        if (family.fixedwidth)
            fixedWidth.add(name);
    }
}

void FontNames::run() {
    find(foundAll, foundFixed);
    // The thread fills just the `found` lists. The message thread reads them in
    // handleAsyncUpdate(), which runs after they are complete, so the lists in use need no lock.
    if (!threadShouldExit())
        triggerAsyncUpdate();
}

void FontNames::handleAsyncUpdate() {
    all = foundAll;
    fixedWidth = foundFixed;
    known();
}

// --- The window's content

FontPanelComponent::FontPanelComponent() {
    const struct {
        juce::Label& heading;
        const char* text;
        juce::Component& list;
    } parts[] = {{familyHeading, "Family", familyList},
                 {typefaceHeading, "Typeface", typefaceList},
                 {sizeHeading, "Size", sizeList}};
    for (const auto& part : parts) {
        part.heading.setText(String_tr(part.text), juce::dontSendNotification);
        part.heading.setFont(interface_font(14, "Bold"));
        addAndMakeVisible(part.heading);
        addAndMakeVisible(part.list);
    }
    families.setFace(
        [faces = std::map<juce::String, juce::Font>()](const juce::String& family) mutable {
            // The map lives in the lambda and keeps one font per family, so the costly test of the
            // glyphs below is made once for each, when its row is first painted.
            const auto [place, isnew] = faces.try_emplace(family, family, 15.0f, juce::Font::plain);
            std::lock_guard hold(text_mutex());
            if (isnew) {
                juce::GlyphArrangement letters;
                // Spaces are removed because their empty shapes would make a usable font look like
                // one without letters.
                letters.addLineOfText(place->second, family.removeCharacters(" "), 0, 0);
                for (int i = 0; i < letters.getNumGlyphs(); ++i) {
                    juce::Path shape;
                    letters.getGlyph(i).createPath(shape);
                    if (shape.isEmpty()) { // fonts of symbols can't write their names
                        place->second = interface_font(14);
                        break;
                    }
                }
            }
            return place->second;
        });
    // These must be written as text_of_size() writes sizes, or the row of the current size won't
    // be found.
    sizes.setStrings(
        {"9", "10", "11", "12", "13", "14", "18", "24", "36", "48", "64", "72", "96", "144", "288"},
        StringArrayListBoxModel::NullTranslator);
    sizeField.setFont(interface_font(14));
    sizeField.setJustificationType(juce::Justification::centred);
    // A single click opens the editor, and losing the focus keeps what was typed instead of
    // discarding it.
    sizeField.setEditable(true, false, false);
    addAndMakeVisible(sizeField);
    addAndMakeVisible(sizeSlider);
    for (StringArrayListBoxModel* const model : {&families, &typefaces, &sizes})
        model->addListener(this);
    sizeField.addListener(this);
    sizeSlider.addListener(this);
    // A negative size is a share of the whole width: the families prefer half of it, within 100
    // and 2000 pixels. The other two columns are given in pixels.
    columns.setItemLayout(0, 100, 2000, -0.5);
    columns.setItemLayout(1, 50, 150, 150);
    columns.setItemLayout(2, 40, 100, 100);
    initColors();
    // Comes last, as it calls resized(), which needs the layout of the columns.
    setSize(400, 300);
}

void FontPanelComponent::initColors() {
    for (juce::Label* const label : {&familyHeading, &typefaceHeading, &sizeHeading, &sizeField}) {
        label->setColour(juce::Label::textColourId, text_color());
        label->setColour(juce::Label::backgroundColourId, heading_color());
    }
    sizeField.setColour(juce::Label::textWhenEditingColourId, text_color());
    for (FontPanelListBox* const list : {&familyList, &typefaceList, &sizeList}) {
        list->setColour(juce::ListBox::backgroundColourId, background_color());
        // A change of theme must not take the outline from the list that has the focus.
        list->setColour(juce::ListBox::outlineColourId,
                        list->hasKeyboardFocus(true) ? selection_color() : background_color());
    }
}

void FontPanelComponent::notifyColorThemeChanged() {
    initColors();
    repaint();
}

void FontPanelComponent::paint(juce::Graphics& g) {
    g.fillAll(background_color());
    g.setColour(heading_color());
    g.fillRect(0, 0, getWidth(), heading_height);
}

void FontPanelComponent::resized() {
    juce::Component* lists[] = {&familyList, &typefaceList, &sizeList};
    columns.layOutComponents(lists, 3, 0, heading_height, getWidth(), getHeight() - heading_height,
                             false, true);
    juce::Label* const headings[] = {&familyHeading, &typefaceHeading, &sizeHeading};
    // Done before the list of sizes is narrowed, so its heading also spans the slider.
    for (int i = 0; i < 3; ++i)
        headings[i]->setBounds(lists[i]->getX(), 0, lists[i]->getWidth(), heading_height);
    // At a height of 300 the column begins at 26 and is 274 high. The field takes 26, leaving 248
    // for the list, and the slider gets 228 after its margins. The limits keep sizes from going
    // negative in a tiny window.
    auto size = sizeList.getBounds();
    sizeField.setBounds(size.removeFromTop(std::min(size.getHeight(), heading_height)));
    const auto strip = size.removeFromRight(std::min(size.getWidth(), 40));
    sizeSlider.setBounds(strip.getX() + 10, strip.getY() + 10, std::max(strip.getWidth() - 20, 0),
                         std::max(strip.getHeight() - 20, 0));
    sizeList.setBounds(size);
}

void FontPanelComponent::enablementChanged() {
    for (juce::Component* const each : getChildren())
        each->setAlpha(isEnabled() ? 1.0f : 0.5f);
}

void FontPanelComponent::fillFamilies() {
    families.setStrings(fixedWidthOnly ? names.fixedWidth : names.all,
                        StringArrayListBoxModel::NullTranslator);
    // New strings can upset the selection, so the current family is selected again, under the name
    // that substitute() gives for it.
    families.selectRowWithString(substitute(currentFamily));
}

void FontPanelComponent::setFixedWidthOnly(bool on) {
    if (std::exchange(fixedWidthOnly, on) != on)
        fillFamilies();
}

void FontPanelComponent::setSelection(const juce::String& family, const juce::String& style,
                                      float size, bool fixedOnly) {
    setFixedWidthOnly(fixedOnly);
    // Without notification, or showing a font would at once send it out as a choice.
    handleFontChange(family, style, size, false);
}

static juce::String text_of_size(float size) {
    // Written this way round, the test also catches a value that isn't a number.
    if (!(size > 0))
        return {};
    // One decimal is kept unless it is zero: 12 gives "12" and 10.5 gives "10.5".
    const juce::String text(size, 1);
    return text.endsWith(".0") ? text.dropLastCharacters(2) : text;
}

void FontPanelComponent::handleFontChange(const juce::String& family, const juce::String& style,
                                          float size, bool notify) {
    // Compared before the current values are overwritten below, since the sending at the end
    // depends on it.
    const bool isOtherFont = family != currentFamily || style != currentStyle,
               isOtherSize = size != currentSize;
    if (family != currentFamily) {
        // The lock covers just the search for styles and is released before the lists are updated.
        const auto styles = [&] {
            std::lock_guard hold(text_mutex());
            return family.isEmpty() ? juce::StringArray()
                                    : juce::Font::findAllTypefaceStyles(substitute(family));
        }();
        typefaces.setStrings(styles, StringArrayListBoxModel::NullTranslator);
        families.selectRowWithString(substitute(family));
        // The list has been refilled, so the row is selected even if the style is the same as
        // before.
        typefaces.selectRowWithString(style);
        currentFamily = family;
    }
    if (style != currentStyle) {
        typefaces.selectRowWithString(style);
        currentStyle = style;
    }
    if (size != currentSize) {
        const juce::String text = text_of_size(size);
        sizeSlider.setValue(size, juce::dontSendNotification);
        sizeField.setText(text, juce::dontSendNotification);
        sizes.selectRowWithString(text);
        currentSize = size;
    }
    void* const zub = "zub"_sym->thing;
    if (!notify || !zub)
        return;
    // Only what was chosen: the objects may differ in the rest.
    if (isOtherFont && currentFamily.isNotEmpty()) {
        // The style becomes part of the name: "Mono" with "Bold" is sent as "Mono Bold", but with
        // "Regular" or no style as "Mono".
        const bool regular = currentStyle.isEmpty() || currentStyle.equalsIgnoreCase("Regular");
        const juce::String name = regular ? currentFamily : currentFamily + " " + currentStyle;
        object_attr_setsym(zub, "fontpanelfontname"_sym, gensym(name.toRawUTF8()));
    }
    if (isOtherSize && currentSize > 0)
        object_attr_setfloat(zub, "fontpanelfontsize"_sym, currentSize);
}

// --- What the user does

// The typeface that is chosen now, or that of plain text.
juce::String FontPanelComponent::styleWithin(const juce::String& family) const {
    const juce::StringArray styles = [&] {
        std::lock_guard hold(text_mutex());
        return juce::Font::findAllTypefaceStyles(family);
    }();
    // Case is ignored, and the family's own spelling is returned: "bold" finds "Bold". A family
    // without the current style falls back to "Regular".
    for (const juce::String& wanted : {currentStyle, juce::String("Regular")})
        if (const int place = styles.indexOf(wanted, true); place >= 0)
            return styles[place];
    return {}; // as the family has it
}

void FontPanelComponent::onIemSelected(StringArrayListBoxModel& model, const juce::String& text) {
    if (text.isEmpty()) // a click beside the rows chooses nothing
        return;
    if (&model == &families) {
        // The old style may not exist in the new family, so it is matched first.
        handleFontChange(text, styleWithin(text), currentSize, true);
        return;
    }
    // The list that was clicked supplies one value, and the other two stay as they are.
    handleFontChange(currentFamily, &model == &typefaces ? text : currentStyle,
                     &model == &sizes ? text.getFloatValue() : currentSize, true);
}

void FontPanelComponent::sliderValueChanged(juce::Slider*) {
    // A slider that already agrees with the current size causes no change.
    if (const auto size = (float)sizeSlider.getValue(); size != currentSize)
        handleFontChange(currentFamily, currentStyle, size, true);
}

void FontPanelComponent::labelTextChanged(juce::Label*) {
    constexpr float largest = 9999; // that fonts have
    // A decimal comma is accepted, so "10,5" is read as 10.5. Text without a number gives 0 and is
    // ignored.
    const juce::String typed = sizeField.getText().replaceCharacter(',', '.');
    const float size = std::min(typed.getFloatValue(), largest);
    if (size > 0)
        handleFontChange(currentFamily, currentStyle, size, true);
    // Shows the size in force, which replaces unusable text and tidies the rest: "12.0" becomes
    // "12", and 20000 becomes "9999".
    sizeField.setText(text_of_size(currentSize), juce::dontSendNotification);
}

void FontPanelComponent::editorShown(juce::Label*, juce::TextEditor& editor) {
    // The label makes a new editor for each edit, so these settings have to be applied every time.
    editor.setColour(juce::TextEditor::highlightColourId, selection_color());
    editor.setColour(juce::TextEditor::highlightedTextColourId, text_color());
    editor.setColour(juce::CaretComponent::caretColourId, text_color());
    editor.setColour(juce::TextEditor::focusedOutlineColourId, selection_color());
    editor.setJustification(juce::Justification::centred);
    editor.selectAll();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
