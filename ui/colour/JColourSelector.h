// Picks a colour: by hue and tone, by numbers, or from swatches. Listeners hear each change, at
// once.
#pragma once

#include "ui/colour/ColourSpace.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"

#include <array>
#include <memory>
#include <vector>

class JColourSelector : public juce::Component,
                        public juce::ChangeBroadcaster,
                        private juce::Slider::Listener,
                        private juce::Button::Listener {
public:
    enum Sections {    // what it shows
        showAlpha = 1, // else all colours are opaque
        showColourAtTop = 2,
        showSliders = 4,
        showColourspace = 8,
        showButtons = 16,
    };
    enum DisplayMode { bytes = 1, fractions = 2, hexadecimal = 3 };

    JColourSelector(int shownSections, int gapAtEdge, int gapAroundColourspace);
    ~JColourSelector() override;

    juce::Colour getCurrentColour() const { return colour; }
    void setCurrentColour(juce::Colour newColour, bool quietly = false); // quietly: without notice
    void setHue(float hue);
    void setSV(float saturation, float brightness);
    void setDisplayMode(int mode); // of the numbers; also for those that are made later
    int getDisplayMode() const { return displayMode; }
    void setEmbedded(bool isEmbedded) { embedded = isEmbedded; } // doesn't move, has no border

    bool isStoring() const { return storing; } // the next swatch takes the colour
    void useSwatch(int index);

    virtual int getNumSwatches() const { return 0; }
    virtual juce::Colour getSwatchColour(int) const { return juce::Colours::black; }
    virtual void setSwatchColour(int, const juce::Colour&) {}

    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    void paint(juce::Graphics& g) override;
    void resized() override;

private:
    class JColourComponentSlider;
    class ColourTextButton;
    class ColourDisplayComp;
    class SwatchComponent;
    enum Command { modeCommands = 1, storeCommand = 4, loadCommand, saveCommand, numCommands = 6 };

    bool shows(int section) const { return (sections & section) != 0; }
    void update();
    void layOutSwatches(int top);
    void buttonClicked(juce::Button* button) override;
    void sliderValueChanged(juce::Slider* slider) override;
    void saveSwatches();
    void loadSwatches();

    juce::Colour colour = juce::Colours::white;
    ColourTone tone;
    std::array<std::unique_ptr<JColourComponentSlider>, 4> sliders; // red, green, blue, alpha
    std::array<std::unique_ptr<ColourTextButton>, numCommands> buttons;
    std::unique_ptr<JColourSpaceView> space;
    std::unique_ptr<JHueSelectorComp> hues;
    std::unique_ptr<ColourDisplayComp> preview;
    std::vector<std::unique_ptr<SwatchComponent>> swatches;
    const int sections, edgeGap;
    int topSpace = 0; // above the colour space
    int displayMode;
    bool storing = false, embedded = false, quiet = false;
    juce::Point<int> dragStart;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(JColourSelector)
};

// With the swatches that all of them share.
class ColourSelectorWithSwatches : public JColourSelector {
public:
    ColourSelectorWithSwatches(int shownSections, int gapAtEdge, int gapAroundColourspace);
    ~ColourSelectorWithSwatches() override;

    static void repaintAll(); // other swatches

    int getNumSwatches() const override;
    juce::Colour getSwatchColour(int index) const override;
    void setSwatchColour(int index, const juce::Colour& newColour) override;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
