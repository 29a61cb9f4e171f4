/*
 * The common base of controls in a toolbar: it holds their value, picks their colours and passes
 * hovering on to the item around them. The colours depend on whether the item's window is active,
 * and for some also on whether the control is enabled.
 */
#include "view/toolbars/ToolbarControlComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>

ToolbarControlComponent::ToolbarControlComponent(PatcherToolbarItemComponent* hostingItem,
                                                 void* ownerObject, _jcontrol* definition)
    : item(hostingItem), owner(ownerObject), control(definition) {
    setMouseClickGrabsKeyboardFocus(false);
}

// Compared after clamping, so 200 sent to a control at 127 repaints nothing.
void ToolbarControlComponent::setValue(int newValue) {
    const int possible = std::clamp(newValue, 0, 127);
    if (possible == value)
        return;
    value = possible;
    repaint();
}

bool ToolbarControlComponent::isToolbarActive() const {
    return item->isWindowActive();
}

// Unless the window is active and the control enabled, both colours are the same, and on can't be
// told from off.
void ToolbarControlComponent::getEnabledColors(juce::Colour& on, juce::Colour& off) const {
    const bool lit = isToolbarActive() && isEnabled();
    on = interface_color(lit ? "toolbar_enabled_on"_sym : "toolbar_disabled_inactive"_sym);
    off = interface_color(lit ? "toolbar_enabled_off"_sym : "toolbar_disabled_inactive"_sym);
}

void ToolbarControlComponent::getDisabledColor(juce::Colour& color) const {
    color = interface_color(isToolbarActive() ? "toolbar_disabled_active"_sym
                                              : "toolbar_disabled_inactive"_sym);
}

void ToolbarControlComponent::getBackgroundColor(juce::Colour& color) const {
    color = interface_color(isToolbarActive() ? "toolbar_background_active"_sym
                                              : "toolbar_background_inactive"_sym);
}

// True for a click that asks for a context menu, on which BasicMenu opens no list.
bool ToolbarControlComponent::checkEditClick(const juce::MouseEvent& event) {
    return event.mods.isPopupMenu();
}

void ToolbarControlComponent::mouseEnter(const juce::MouseEvent& event) {
    item->mouseEnter(event);
}

void ToolbarControlComponent::mouseExit(const juce::MouseEvent& event) {
    item->mouseExit(event);
}

// --- Their objects

bool toolbarcontrol_ischange(symbol* message, void* data, symbol* attribute) {
    // The name is asked for last, once the message shows that data is an attribute; null data
    // counts as no change.
    return message == "attr_modified"_sym && data &&
           object_method(data, "getname"_sym) == attribute;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
