/*
 * Keeps one colour, both as a juce::Colour and as hue, saturation and brightness, and holds all
 * the parts that show or edit it in step. Sliders, pickers and swatches call the setters; these
 * store the new colour and end in update, which refreshes the parts and then tells the listeners
 * unless the change was quiet. The sections given at construction decide which parts exist, so the
 * others stay null and are tested for before use. The derived class supplies swatches from a table
 * shared by all its instances, and keeps a list of these to repaint them together.
 */
#include "ui/colour/JColourSelector.h"

#include "files/types/filetype.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/colour/draggedpicture.h"
#include "ui/colour/swatches.h"
#include "zub/filedialog.h"
#include "zub/jdrag.h"
#include "zub/translation.h"

#include <algorithm>
#include <cstdio>

static int s_displayMode = JColourSelector::fractions; // of the selectors to come

static juce::String translated(const char* text) {
    return juce::String::fromUTF8(str_tr(text));
}

// How much of a transparent colour there is shows on a checkerboard.
static void fill_checkered(juce::Graphics& g, juce::Rectangle<float> area, juce::Colour colour,
                           float cell) {
    // The colour is mixed into both kinds of squares beforehand, so an opaque one hides the
    // pattern entirely.
    g.fillCheckerBoard(area, cell, cell, juce::Colour(221, 221, 221).overlaidWith(colour),
                       juce::Colours::white.overlaidWith(colour));
}

// --- Its parts

class JColourSelector::JColourComponentSlider : public juce::Slider {
public:
    JColourComponentSlider(const JColourSelector& colourSelector, const char* channel)
        : Slider(translated(channel)), selector(colourSelector) {
        // The value is a byte in all display modes; the modes differ just in the text.
        setRange(0, 255, 1);
        setTextBoxStyle(TextBoxRight, false, 48, 18);
        // The selector is light in every theme.
        setColour(textBoxTextColourId, juce::Colours::black);
        setColour(textBoxBackgroundColourId, juce::Colours::white);
        setColour(textBoxOutlineColourId, juce::Colour::greyLevel(0.6f));
        setColour(textBoxHighlightColourId, juce::Colour::greyLevel(0.8f));
        setColour(backgroundColourId, juce::Colour::greyLevel(0.7f));
        setColour(trackColourId, juce::Colour::greyLevel(0.3f));
        setColour(thumbColourId, juce::Colour::greyLevel(0.3f));
    }

    // A value of 128 reads "128", "80" or "0.50", depending on the selector's mode.
    juce::String getTextFromValue(double value) override {
        char text[32];
        if (selector.displayMode == bytes)
            snprintf(text, sizeof text, "%d", (int)value);
        else if (selector.displayMode == hexadecimal)
            snprintf(text, sizeof text, "%X", (unsigned)value);
        else
            return juce::String(value / 255, 2);
        return text;
    }

    // The way back from getTextFromValue, with a comma accepted as decimal point. In fractions
    // "0,5" gives 127.5, which the slider's step of 1 rounds to 128; "300" in bytes is clamped to
    // 255.
    double getValueFromText(const juce::String& text) override {
        const double value = selector.displayMode == bytes ? text.getIntValue()
                             : selector.displayMode == hexadecimal
                                 ? text.getHexValue32()
                                 : text.replaceCharacter(',', '.').getDoubleValue() * 255;
        return std::clamp(value, 0.0, 255.0);
    }

private:
    const JColourSelector& selector;
};

class JColourSelector::ColourTextButton : public juce::TextButton {
public:
    // The number is a Command. Those up to storeCommand, the three modes and "store", stay down
    // when clicked; "load" and "save" don't.
    ColourTextButton(const juce::String& text, int number) : TextButton(text), command(number) {
        setLookAndFeel(&look);
        setClickingTogglesState(number <= storeCommand);
    }
    // The look is a member and is destroyed before the base class, which must not point to it any
    // longer by then.
    ~ColourTextButton() override { setLookAndFeel(nullptr); }

    const int command;

private:
    struct ColourTextButtonLookAndFeel : ZubLookAndFeel {
        juce::Font getTextButtonFont(juce::TextButton&, int) override {
            return interface_font(13, "Bold");
        }
    };
    ColourTextButtonLookAndFeel look;
};

class JColourSelector::ColourDisplayComp : public juce::Component {
public:
    explicit ColourDisplayComp(const JColourSelector& colourSelector) : selector(colourSelector) {}

    void paint(juce::Graphics& g) override {
        fill_checkered(g, getLocalBounds().toFloat(), selector.colour, 10);
    }

    void mouseDrag(const juce::MouseEvent& event) override {
        const _jrgba c = jrgba_from_juce_color(selector.colour);
        // Starts out transparent, so a translucent colour stays translucent in the dragged
        // picture.
        juce::Image picture(juce::Image::ARGB, 16, 16, true);
        juce::Graphics g(picture);
        g.fillAll(selector.colour);
        g.setColour(juce::Colours::black);
        g.drawRect(picture.getBounds());
        drag_picture(*this, event,
                     jdrag_color_tostring("color"_sym, c.red, c.green, c.blue, c.alpha), picture);
    }

private:
    const JColourSelector& selector;
};

class JColourSelector::SwatchComponent : public juce::Component {
public:
    SwatchComponent(JColourSelector& colourSelector, int number)
        : selector(colourSelector), index(number) {}

    void paint(juce::Graphics& g) override {
        // Asked for at each paint and not kept, so after a change of the swatches a repaint is
        // enough.
        const juce::Colour colour = selector.getSwatchColour(index);
        juce::Rectangle<int> area = getLocalBounds();
        // While storing, the swatch under the mouse shrinks within a black frame, to show where
        // the colour would go.
        if (selector.isStoring() && hovered) {
            g.setColour(juce::Colours::black);
            g.drawRect(area);
            area.reduce(2, 2);
        }
        fill_checkered(g, area.toFloat(), colour, 6);
        if (!hovered)
            return;
        // Contrast is measured against the colour as seen over white, since a translucent one
        // looks lighter than its own parts say.
        g.setColour(juce::Colours::white.overlaidWith(colour).contrasting(1));
        g.setFont(interface_font(12, "Bold"));
        g.drawSingleLineText(juce::String(index + 1), 3, 12);
    }

    void mouseEnter(const juce::MouseEvent&) override { setHovered(true); }
    void mouseExit(const juce::MouseEvent&) override { setHovered(false); }
    void mouseDown(const juce::MouseEvent&) override {
        repaint();
        selector.useSwatch(index); // whose listeners may close the panel
    }

private:
    void setHovered(bool isOver) {
        hovered = isOver;
        repaint();
    }

    JColourSelector& selector;
    const int index;
    bool hovered = false;
};

// --- Life

JColourSelector::JColourSelector(int shownSections, int gapAtEdge, int gapAroundColourspace)
    : sections(shownSections), edgeGap(gapAtEdge), displayMode(s_displayMode) {
    if (shows(showSliders)) {
        const char* const names[] = {"red", "green", "blue", "alpha"};
        for (size_t i = 0; i < sliders.size(); ++i) {
            sliders[i] = std::make_unique<JColourComponentSlider>(*this, names[i]);
            addChildComponent(*sliders[i]);
            // All four sliders exist even without alpha, because update and sliderValueChanged use
            // all four; the last is just hidden.
            sliders[i]->setVisible(i < 3 || shows(showAlpha));
            sliders[i]->addListener(this);
        }
    }
    if (shows(showColourspace)) {
        // Both pickers keep a reference to tone, which is declared before them and so outlives
        // them.
        space = std::make_unique<JColourSpaceView>(*this, tone, gapAroundColourspace);
        hues = std::make_unique<JHueSelectorComp>(*this, tone, gapAroundColourspace);
        addAndMakeVisible(*space);
        addAndMakeVisible(*hues);
    }
    if (shows(showButtons)) {
        // In the order of Command: the button at index i has the number i + 1, and the first three
        // numbers are also the values of DisplayMode.
        const juce::String names[] = {
            "0-255", "0-1", "hex", translated("store"), translated("load"), translated("save")};
        for (int i = 0; i < numCommands; ++i) {
            buttons[i] = std::make_unique<ColourTextButton>(names[i], i + 1);
            addAndMakeVisible(*buttons[i]);
            buttons[i]->addListener(this);
        }
        // Notifies buttonClicked, which switches off the other mode buttons, so all of them have
        // to exist by now.
        buttons[displayMode - 1]->setToggleState(true, juce::sendNotificationSync);
    }
    if (shows(showColourAtTop)) {
        preview = std::make_unique<ColourDisplayComp>(*this);
        addAndMakeVisible(*preview);
    }
    // The first update brings the parts in line with the initial colour without telling anyone.
    quiet = true;
    update();
}

// Defined here because the classes of the parts are complete only in this file, and the
// unique_ptrs need that to delete them.
JColourSelector::~JColourSelector() = default;

// --- The colour

void JColourSelector::setCurrentColour(juce::Colour newColour, bool quietly) {
    // Done before the comparison, so that a translucent form of the current colour counts as no
    // change.
    if (!shows(showAlpha))
        newColour = newColour.withAlpha(1.0f);
    if (newColour == colour)
        return;
    colour = newColour;
    // Saved because getHSB overwrites it. If the sliders go to black from hue 0.6, the hue picker
    // stays at 0.6 and doesn't jump to 0.
    const float hue = tone.hue;
    colour.getHSB(tone.hue, tone.saturation, tone.brightness);
    if (tone.saturation == 0 || tone.brightness == 0)
        tone.hue = hue; // a grey has none of its own
    quiet = quietly;
    update();
}

void JColourSelector::setHue(float hue) {
    hue = std::clamp(hue, 0.0f, 1.0f);
    // Compared with the tone, not with the colour: at saturation 0 the colour stays the same grey,
    // yet the marker has to move.
    if (hue == tone.hue)
        return;
    tone.hue = hue;
    colour = juce::Colour(hue, tone.saturation, tone.brightness, colour.getFloatAlpha());
    update();
}

void JColourSelector::setSV(float saturation, float brightness) {
    saturation = std::clamp(saturation, 0.0f, 1.0f);
    brightness = std::clamp(brightness, 0.0f, 1.0f);
    if (saturation == tone.saturation && brightness == tone.brightness)
        return;
    // Stored as given. Read back from the colour, the values would be rounded to bytes and the
    // marker would drift under the mouse.
    tone.saturation = saturation;
    tone.brightness = brightness;
    colour = juce::Colour(tone.hue, saturation, brightness, colour.getFloatAlpha());
    update();
}

void JColourSelector::update() {
    if (shows(showSliders)) {
        const juce::uint8 parts[] = {colour.getRed(), colour.getGreen(), colour.getBlue(),
                                     colour.getAlpha()};
        // Without notice, since sliderValueChanged would otherwise run after the first slider and
        // mix the new red with the old green and blue.
        for (size_t i = 0; i < sliders.size(); ++i)
            sliders[i]->setValue(parts[i], juce::dontSendNotification);
    }
    if (shows(showColourspace)) {
        space->updateIfNeeded();
        hues->updateMarker();
    }
    if (preview)
        repaint(0, edgeGap, getWidth(), topSpace - edgeGap);
    // The flag counts for one update and is reset before listeners run, so a colour set by a
    // listener is announced again.
    if (!std::exchange(quiet, false))
        sendSynchronousChangeMessage();
}

// Builds the colour from all four sliders, whichever moved. A hidden alpha slider doesn't matter,
// as setCurrentColour makes the colour opaque.
void JColourSelector::sliderValueChanged(juce::Slider*) {
    const auto part = [this](int i) { return (juce::uint8)sliders[i]->getValue(); };
    setCurrentColour(juce::Colour(part(0), part(1), part(2), part(3)));
}

void JColourSelector::setDisplayMode(int mode) {
    // Clamped because the constructor uses the mode, less one, as an index into the buttons.
    s_displayMode = displayMode = std::clamp(mode, (int)bytes, (int)hexadecimal);
    for (const auto& slider : sliders)
        if (slider)
            slider->updateText();
}

// --- Swatches and buttons

void JColourSelector::useSwatch(int index) {
    if (!storing) {
        setCurrentColour(getSwatchColour(index));
        return;
    }
    // Goes through buttonClicked, which clears storing as the button comes up. The button exists,
    // since storing can only be switched on by clicking it.
    buttons[storeCommand - 1]->setToggleState(false, juce::sendNotificationSync);
    storing = false;
    // The selector's own colour stays the same here, so its listeners aren't told.
    setSwatchColour(index, colour);
}

void JColourSelector::saveSwatches() {
    char name[FILE_NAME_SIZE] = "untitled.zubswatches";
    const uint32_t types[] = {filetype("JSON")};
    uint32_t type = types[0];
    t_pathid path = 0;
    // Zero means that a file was chosen; name holds the suggestion before the call and the choice
    // after it.
    if (!saveasdialog_extended(name, &path, &type, types, 1))
        swatches_write(name, path);
}

void JColourSelector::loadSwatches() {
    char name[FILE_NAME_SIZE] = "";
    const uint32_t types[] = {filetype("JSON")};
    uint32_t type = 0;
    t_pathid path = 0;
    // The file is read only if the dialog gave one, and the selectors are repainted only if
    // reading went well.
    if (!open_dialog(name, &path, &type, types, 1) && !swatches_read(name, path))
        ColourSelectorWithSwatches::repaintAll(); // this one may be closed meanwhile
}

void JColourSelector::buttonClicked(juce::Button* button) {
    // The cast holds because this listener is added to no buttons but the selector's own.
    const int command = ((ColourTextButton*)button)->command;
    if (command == saveCommand) {
        saveSwatches();
    } else if (command == loadCommand) {
        loadSwatches();
    } else if (command == storeCommand) {
        // Follows the button, so a second click on "store" calls the storing off.
        storing = button->getToggleState();
        repaint();
    } else if (!button->getToggleState()) { // one of them is always on
        // The click on the active mode has just switched it off. It is put back without notice,
        // which would lead here again.
        button->setToggleState(true, juce::dontSendNotification);
    } else {
        for (int i = modeCommands; i < storeCommand; ++i)
            if (i != command)
                buttons[i - 1]->setToggleState(false, juce::dontSendNotification);
        setDisplayMode(command);
    }
}

// --- Layout

void JColourSelector::resized() {
    const int w = getWidth(), h = getHeight(), gap = edgeGap, count = getNumSwatches();
    const int channels = shows(showAlpha) ? 4 : 3;
    constexpr int row = 22, perRow = 8;
    // Rows are rounded up: 20 swatches make (20 + 7) / 8 = 3 rows, so 66 pixels and two gaps.
    const int swatchSpace = count > 0 ? row * ((count + perRow - 1) / perRow) + 2 * gap : 0;
    const int sliderSpace =
        shows(showSliders) ? std::min(row * channels + gap, (int)((float)h * 0.3f)) : 0;
    const int buttonSpace = shows(showButtons) ? gap + 20 : 0;
    topSpace = shows(showColourAtTop) ? std::min(2 * gap + 30, (int)((float)h * 0.2f)) : gap;

    int y = topSpace;
    if (shows(showColourspace)) {
        const int hueWidth = std::min(50, (int)((float)w * 0.15f));
        // The pickers get the height that all other parts leave. For a width of 300 and a gap of
        // 4, the tones span 4 to 251 and the hues 255 to 296.
        const int height = h - topSpace - sliderSpace - buttonSpace - swatchSpace - gap;
        space->setBounds(gap, topSpace, w - hueWidth - gap - 4, height);
        hues->setBounds(space->getRight() + 4, topSpace, w - gap - (space->getRight() + 4), height);
        // Counted from the bottom, so that the sliders and what follows end at the lower edge.
        // Without pickers they start right below topSpace.
        y = h - sliderSpace - buttonSpace - swatchSpace - gap;
    }
    if (shows(showSliders)) {
        const int height = std::max(4, sliderSpace / channels);
        for (int i = 0; i < channels; ++i, y += height)
            sliders[i]->setBounds((int)((float)w * 0.2f), y, (int)((float)w * 0.72f), height - 2);
    }
    if (shows(showButtons)) {
        // Three buttons are placed from the left and three from the right. With a gap of 4 and a
        // width of 300, they start at 8, 58, 98, 142, 192 and 242.
        const int left[] = {2 * gap,           2 * gap + 50,      2 * gap + 90,
                            w - 2 * gap - 150, w - 2 * gap - 100, w - 2 * gap - 50};
        const int width[] = {47, 37, 37, 47, 47, 47};
        for (int i = 0; i < numCommands; ++i)
            buttons[i]->setBounds(left[i], y + gap, width[i], 20);
        y += 2 * gap + 20;
    }
    if (preview)
        preview->setBounds(2 * gap, 2 * gap, w - 4 * gap, topSpace - 4 * gap);
    layOutSwatches(y + gap);
}

void JColourSelector::layOutSwatches(int top) {
    constexpr int perRow = 8, margin = 8;
    const int count = getNumSwatches(), width = (getWidth() - 2 * margin) / perRow;
    // Made here and not in the constructor, where a call to the virtual getNumSwatches wouldn't
    // reach the derived class. Later layouts reuse the components while the count is the same.
    if ((int)swatches.size() != count) {
        swatches.clear();
        for (int i = 0; i < count; ++i) {
            swatches.push_back(std::make_unique<SwatchComponent>(*this, i));
            addAndMakeVisible(*swatches.back());
        }
    }
    // With a width of 300 a column is 35 wide, so index 10, in column 2 of row 1, goes to x = 80
    // and top + 24. Eight per row and 22 per row's height must match what resized sets aside.
    for (int i = 0; i < count; ++i)
        swatches[i]->setBounds(margin + i % perRow * width + 2, top + i / perRow * 22 + 2,
                               width - 4, 18);
}

void JColourSelector::paint(juce::Graphics& g) {
    g.fillAll(juce::Colour::greyLevel(0.9f));
    g.setColour(juce::Colours::black);
    g.setFont(interface_font(13));
    // A label takes its text and its place from its slider, so a hidden alpha slider has none.
    for (const auto& slider : sliders)
        if (slider && slider->isVisible())
            g.drawText(slider->getName() + ":", 0, slider->getY(), slider->getX() - 8,
                       slider->getHeight(), juce::Justification::centredRight, false);
    if (!embedded)
        g.drawRect(getLocalBounds());
}

void JColourSelector::mouseDown(const juce::MouseEvent&) {
    dragStart = getPosition();
}

void JColourSelector::mouseDrag(const juce::MouseEvent& event) {
    // The offset counts from the press, so it is added to the position at that time; added to the
    // current one, earlier movement would count twice.
    if (!embedded)
        setTopLeftPosition(dragStart + event.getOffsetFromDragStart());
}

// --- With swatches

static std::vector<ColourSelectorWithSwatches*> s_all;

ColourSelectorWithSwatches::ColourSelectorWithSwatches(int shownSections, int gapAtEdge,
                                                       int gapAroundColourspace)
    : JColourSelector(shownSections, gapAtEdge, gapAroundColourspace) {
    setOpaque(true);
    setWantsKeyboardFocus(true);
    setBroughtToFrontOnMouseClick(true);
    setName("Colour");
    // Lays out at once. In this constructor the overrides below are already in effect, so the
    // swatches are made now.
    setSize(300, 420);
    s_all.push_back(this);
}

ColourSelectorWithSwatches::~ColourSelectorWithSwatches() {
    // Keeps repaintAll from reaching a selector that is gone.
    std::erase(s_all, this);
}

void ColourSelectorWithSwatches::repaintAll() {
    for (ColourSelectorWithSwatches* const each : s_all)
        each->repaint();
}

int ColourSelectorWithSwatches::getNumSwatches() const {
    // Layout asks for the count before it makes any swatch, so the table is set up before a colour
    // is read from it.
    swatches_init();
    return SWATCH_COUNT;
}

juce::Colour ColourSelectorWithSwatches::getSwatchColour(int index) const {
    // The result is dereferenced unchecked, so the index has to be from 0 to SWATCH_COUNT - 1.
    return juce_color_from_jrgba(*swatches_get(index));
}

void ColourSelectorWithSwatches::setSwatchColour(int index, const juce::Colour& newColour) {
    const _jrgba color = jrgba_from_juce_color(newColour);
    swatches_set(index, &color);
    // The table is shared, so the other open selectors show the new colour too.
    repaintAll();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
