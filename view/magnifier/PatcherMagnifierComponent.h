// The lens: a round window above all others, which shows the canvas under the mouse, or under
// itself, at twice its size. What it shows is a second view of the patcher, in which one can work.
#pragma once

#include "view/magnifier/ClippedToPathComponent.h"
#include "zub/base.h"

struct magnifier;
class PatcherComponent;

struct SettingsButtonComponentListener {
    virtual ~SettingsButtonComponentListener() = default;
    virtual void settingsButtonClicked() = 0;
};

class SettingsButtonComponent : public juce::Component {
public:
    explicit SettingsButtonComponent(SettingsButtonComponentListener& toTell) : listener(toTell) {}

    void mouseDown(const juce::MouseEvent&) override { listener.settingsButtonClicked(); }
    void paint(juce::Graphics& g) override;

private:
    SettingsButtonComponentListener& listener;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(SettingsButtonComponent)
};

class PatcherMagnifierComponent : public juce::Component, private SettingsButtonComponentListener {
public:
    enum Mode { UNDER_CURSOR = 1, UNDER_CURSOR_WITH_OPTION, UNDER_MAGNIFIER };

    explicit PatcherMagnifierComponent(magnifier* magnifierObject);
    ~PatcherMagnifierComponent() override;

    void toggle();
    void setMode(int newMode);
    void updateWithScreenPosition(juce::Point<int> position);
    void updateWithCurrentPosition();

    void viewNotified(void* sender, symbol* message, void* data); // from either view

    void mouseMove(const juce::MouseEvent& event) override;
    void mouseDown(const juce::MouseEvent& event) override;
    void mouseDrag(const juce::MouseEvent& event) override;
    bool hitTest(int, int) override { return true; }
    void paint(juce::Graphics& g) override;
    void resized() override;

private:
    void settingsButtonClicked() override;
    juce::Component* findComponentAt(juce::Point<int> position) const;
    bool isMagnifiable(void* view) const;
    void magnify(PatcherComponent& canvas);
    void stopMagnifying();
    void centerMagnifierOnPosition(juce::Point<int> position);
    void copyAttribute(symbol* name, void* from, void* to);
    bool followsMouse(const juce::MouseEvent& event) const;

    magnifier* const owner;
    int mode = UNDER_CURSOR;
    SettingsButtonComponent settingsButton{*this};
    ClippedToPathComponent clipped;
    juce::Path handlePath, lensPath;
    juce::Point<int> dragStart;
    juce::Point<int> magnified;   // on the screen
    void* sourceView = nullptr;   // whose canvas is magnified, or null
    void* floatingView = nullptr; // this one's own
    bool menuOpen = false, dragging = false;
    bool copying = false; // from one view to the other, which reports it

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PatcherMagnifierComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
