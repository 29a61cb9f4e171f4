// What a panel keeps in C++.
#pragma once

#include "ui/widgets/EmptyMessage.h"
#include "zub/atom.h"
#include "zub/attr.h"

typedef struct _jbox _jbox;

// A canvas takes a message that lies on it for its own.
struct EmptyResults : juce::Component {
    EmptyResults() {
        setInterceptsMouseClicks(false, true);
        addAndMakeVisible(message);
    }
    void resized() override { message.setBounds(getLocalBounds()); }

    EmptyMessage message;
};

struct panel_parts {
    std::unique_ptr<EmptyResults> empty;        // over the results; or null
    std::unique_ptr<juce::MouseListener> drags; // hears when one ends
    std::vector<atom> selection;                // while the view of the results is made anew
    bool shown = false;
    bool tabheard = false; // the list of tabs has said what is chosen

    void restoreSelection(_jbox* results);
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
