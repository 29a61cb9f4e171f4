// A table's cell with a slider.
#include "ui/tables/DataTableComponent.h"

namespace {

// The arrow keys go on to the table, also from the field with the number.
class TableSlider : public juce::Slider {
    bool keyPressed(const juce::KeyPress&) override { return false; }
};

class SliderCustomComponent : public DataTableComponent, private juce::Slider::Listener {
public:
    SliderCustomComponent(DataViewComponent* view, long cellOptions, symbol* cellArgument)
        : DataTableComponent(view, cellOptions, cellArgument) {
        slider.setSliderStyle(juce::Slider::LinearHorizontal);
        slider.setWantsKeyboardFocus(false);
        slider.setNumDecimalPlacesToDisplay(2);
        slider.setTextBoxStyle(juce::Slider::TextBoxLeft, false, 40, 18);
        if (options & JCELL_SLIDER_NOBOX)
            slider.setTextBoxStyle(juce::Slider::NoTextBox, true, 0, 0);
        if (options & JCELL_SLIDER_UNITY)
            slider.setRange(0, 1);
        slider.addListener(this);
        addAndMakeVisible(slider);
    }

    void resized() override { slider.setBounds(getLocalBounds().reduced(2)); }

private:
    // Silently: a value beyond the slider's range would come back cut.
    void setState() override {
        slider.setValue(owner ? owner->getSectionCellDoubleValue(cell) : 0,
                        juce::dontSendNotification);
    }

    void sliderValueChanged(juce::Slider*) override {
        if (owner)
            owner->setSectionCellDoubleValue(cell, slider.getValue());
    }

    TableSlider slider;
};

} // namespace

DataTableComponent* new_slider_cell(DataViewComponent* owner, long options, symbol* argument) {
    return new SliderCustomComponent(owner, options, argument);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
