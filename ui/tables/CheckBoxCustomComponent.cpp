// A table's cell with a box to tick.
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/tables/DataTableComponent.h"

namespace {

// The button toggles itself at the press, and buttonClicked() writes its new state to the owner;
// setState() goes the other way.
class CheckBoxCustomComponent : public DataTableComponent, private juce::Button::Listener {
public:
    CheckBoxCustomComponent(DataViewComponent* view, long cellOptions, symbol* cellArgument)
        : DataTableComponent(view, cellOptions, cellArgument) {
        button.setTriggeredOnMouseDown(true);
        button.setWantsKeyboardFocus(false);
        button.setMouseClickGrabsKeyboardFocus(false);
        button.addListener(this);
        addAndMakeVisible(button);
    }

    void resized() override { button.setBounds(getLocalBounds().reduced(0, 2)); }

    bool returnKeyPressed() override {
        // The click is posted, so the value changes after this returns, on the same way as with
        // the mouse.
        button.triggerClick();
        return true;
    }

private:
    void setState() override {
        // Silent, or filling the cell would come back as a click and write the value again.
        // Without an owner the box is off.
        button.setToggleState(owner && owner->getSectionCellIntegerValue(cell),
                              juce::dontSendNotification);
    }

    void buttonClicked(juce::Button*) override {
        // Writing the value may run code that removes this cell, hence the test before going on.
        const SafePointer<CheckBoxCustomComponent> there(this);
        const bool on = button.getToggleState();
        change([on](DataViewComponent& view, const DataViewCell& place) {
            view.setSectionCellIntegerValue(place, on);
        });
        if (there)
            notifyClicked();
    }

    juce::ToggleButton button;
};

} // namespace

DataTableComponent* new_checkbox_cell(DataViewComponent* owner, long options, symbol* argument) {
    return new CheckBoxCustomComponent(owner, options, argument);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
