// Hides the mouse's pointer while the user types, until the mouse moves. It also comes back when
// nobody has typed for a while: looking for the mouse all the time keeps the processor awake.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class MouseHider : private juce::MouseListener,
                   private juce::Timer,
                   private juce::DeletedAtShutdown {
public:
    static MouseHider& getInstance();

    // At a time in milliseconds.
    void hideUntilMouseMoves(juce::uint32 now = juce::Time::getMillisecondCounter());
    void showAfterPause(juce::uint32 now);
    void showIfMoved(); // a hand that rests on the mouse doesn't count
    void showCursor();
    bool isHidden() const { return hidden; }

private:
    MouseHider() = default;
    ~MouseHider() override;

    void mouseMove(const juce::MouseEvent&) override { showIfMoved(); }
    void mouseDown(const juce::MouseEvent&) override { showCursor(); }
    void mouseDrag(const juce::MouseEvent&) override { showCursor(); }
    void timerCallback() override;

    static inline MouseHider* instance = nullptr;
    bool hidden = false;
    juce::Point<float> place; // on the screen, when it was hidden
    juce::uint32 typedAt = 0; // milliseconds

    JUCE_DECLARE_NON_COPYABLE(MouseHider)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
