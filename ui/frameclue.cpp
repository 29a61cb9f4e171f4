/*
 * Gives parts of a window a clue that shows while the mouse is over them. The setters store an
 * item name in a component's properties and register one shared listener, which later reads the
 * name back from there.
 */
#include "ui/frameclue.h"

#include "ui/windows/jclue.h"

static const juce::Identifier& clue_key() {
    static const juce::Identifier key("frameclue");
    return key;
}

namespace {
class FrameClues : public juce::MouseListener {
    void mouseEnter(const juce::MouseEvent& event) override {
        const juce::Component* at = event.eventComponent;
        // With `within`, the event may come from a child that has no key.
        while (at && !at->getProperties().contains(clue_key()))
            at = at->getParentComponent();
        if (at)
            jclue_writemessage("frame", at->getProperties()[clue_key()].toString().toRawUTF8());
    }
    void mouseExit(const juce::MouseEvent&) override { jclue_clear(); }
};
} // namespace

static void set_clue(juce::Component& component, const char* item, bool within) {
    static auto& clues = *new FrameClues; // components may go after everything else
    component.getProperties().set(clue_key(), item);
    // Removed first, so that a repeated call takes the new `within`.
    component.removeMouseListener(&clues);
    component.addMouseListener(&clues, within);
}

void set_frameclue(juce::Component& component, const char* item) {
    set_clue(component, item, false);
}

void set_frameclue_within(juce::Component& component, const char* item) {
    set_clue(component, item, true);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
