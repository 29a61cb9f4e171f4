// The components that a box shows, one in each of its views, which own them.
#pragma once

#include "view/boxcontents/givetoview.h"

#include <map>

template <class Component> class ShownInViews {
public:
    // As give_to_view.
    Component* add(void* view, void* box, std::unique_ptr<Component> component) {
        Component* const given = give_to_view(view, box, std::move(component));
        if (given)
            shown[view] = given;
        return given;
    }

    Component* remove(void* view) { // null when there is none
        const auto found = shown.find(view);
        if (found == shown.end())
            return nullptr;
        Component* const removed = found->second;
        shown.erase(found);
        return removed;
    }

    template <class Visit> void each(Visit visit) const {
        for (const auto& [view, component] : shown)
            if (component)
                visit(*component);
    }

private:
    std::map<void*, juce::Component::SafePointer<Component>> shown;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
