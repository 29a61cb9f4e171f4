// The components that show the page of a box, one for each view. The views own them.
//
// Main thread.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

template <class Component> Component* component_in(void* box, void* view) {
    juce::Component* component = nullptr;
    object_method(view, "getcontainedcomponent"_sym, box, &component);
    return dynamic_cast<Component*>(component);
}

// What isn't cut off by the components around it, in the window's units.
inline juce::Rectangle<int> visible_part(const juce::Component& component) {
    const juce::Component* const top = component.getTopLevelComponent();
    juce::Rectangle<int> visible = top->getLocalArea(&component, component.getLocalBounds());
    for (const juce::Component* each = component.getParentComponent(); each;
         each = each->getParentComponent())
        visible = visible.getIntersection(top->getLocalArea(each, each->getLocalBounds()));
    return visible;
}

// Of the views that show the box.
template <class Function> void for_each_view(void* box, const Function& act) {
    void* const patcher = jbox_get_patcher(box);
    for (void* view = patcher ? jpatcher_get_firstview(patcher) : nullptr; view;
         view = patcherview_get_nextview(view))
        if (component_in<juce::Component>(box, view))
            act(view);
}

template <class Component> class PageComponents {
public:
    bool empty() const { return all.empty(); }
    Component* first() const { return empty() ? nullptr : all.front().getComponent(); }
    void add(Component* component) { all.emplace_back(component); }
    void remove(const Component* component) {
        std::erase_if(all, [=](const auto& each) { return !each || each == component; });
    }

    // Any of them may go meanwhile.
    template <class Function> void forEach(const Function& act) const {
        for (const auto& each : std::vector(all))
            if (each)
                act(*each);
    }

private:
    std::vector<juce::Component::SafePointer<Component>> all;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
