// How a box hands the component that it shows in a view to that view.
#pragma once

#include "view/patcherview.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>

// The component, which belongs to the view from now on, or null when the view has no use for it.
template <class Component>
Component* give_to_view(void* view, void* box, std::unique_ptr<Component> component) {
    component->setVisible(true);
    const juce::Component::SafePointer<Component> given(component.get());
    patcherview_setcontainedcomponent(view, box, component.get());
    if (!given || given->getParentComponent())
        component.release();
    return component ? nullptr : given.getComponent();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
