// Shows what runs through the patch cord under the mouse: its last message, while messages are
// probed, or the value of its signal, while signals are. There is one mouse, so there is one probe.
#pragma once

#include "ui/bubbles/MyBubbleMessageComponent.h"

class PatchlineComponent;
typedef struct _jpatchline _jpatchline;

class CordProbe : private juce::Timer, private juce::DeletedAtShutdown {
public:
    static CordProbe& getInstance();

    static bool isOn();                                 // messages or signals are probed
    void show(PatchlineComponent* cord);                // or null: the mouse is elsewhere
    static void forget(const PatchlineComponent* cord); // which is going away
    const MyBubbleMessageComponent* getBubble() const { return bubble; }

private:
    CordProbe() = default;
    ~CordProbe() override;

    void hide();
    void timerCallback() override;
    juce::String readMessage();
    juce::String readSignal();

    static inline CordProbe* instance = nullptr;
    PatchlineComponent* component = nullptr; // tells when it goes
    _jpatchline* line = nullptr;
    bool probesSignal = false;
    juce::Point<int> place; // on the screen
    juce::Component::SafePointer<MyBubbleMessageComponent> bubble;

    JUCE_DECLARE_NON_COPYABLE(CordProbe)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
