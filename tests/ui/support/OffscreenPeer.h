// Puts components on a desktop that doesn't exist: events go in through the peer as from a real
// window, and repaints come out as an area. No display is needed.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Acts as a native window by keeping its state in plain members, so that a test can read it back.
// A component made through Offscreen gets this peer when it is put on the desktop; moves, focus
// and full screen then change these members and reach the component by the framework's own
// callbacks. Areas to repaint gather in dirty until performAnyPendingRepaintsNow() draws the whole
// component into painted. No timer here does that, so somebody has to call it.
class OffscreenPeer : public juce::ComponentPeer {
public:
    OffscreenPeer(juce::Component& owner, int flags) : ComponentPeer(owner, flags) {}

    void* getNativeHandle() const override { return const_cast<OffscreenPeer*>(this); }
    void setVisible(bool) override {}
    void setTitle(const juce::String&) override {}
    void setBounds(const juce::Rectangle<int>& to, bool full) override {
        bounds = to;
        fullScreen = full;
        handleMovedOrResized();
    }
    juce::Rectangle<int> getBounds() const override { return bounds; }
    // Counts from the corner of bounds, without the frame: with bounds at (100, 50), local (10, 5)
    // is global (110, 55).
    juce::Point<float> localToGlobal(juce::Point<float> p) override {
        return p + bounds.getPosition().toFloat();
    }
    juce::Point<float> globalToLocal(juce::Point<float> p) override {
        return p - bounds.getPosition().toFloat();
    }
    void setMinimised(bool on) override { minimised = on; }
    bool isMinimised() const override { return minimised; }
    void setFullScreen(bool on) override {
        fullScreen = on;
        component.fullScreenChanged(on);
    }
    bool isFullScreen() const override { return fullScreen; }
    void setIcon(const juce::Image&) override {}
    bool contains(juce::Point<int> p, bool) const override {
        return bounds.withZeroOrigin().contains(p);
    }
    OptionalBorderSize getFrameSizeIfPresent() const override {
        return OptionalBorderSize(getFrameSize());
    }
    juce::BorderSize<int> getFrameSize() const override { return frame; }
    bool setAlwaysOnTop(bool) override { return true; }
    void toFront(bool makeActive) override {
        // Before the callback below, so that whatever it leads to already finds the window
        // focused.
        if (makeActive)
            grabFocus();
        handleBroughtToFront();
    }
    void toBehind(ComponentPeer*) override {}
    bool isFocused() const override { return focused; }
    void grabFocus() override { focused = true; }
    void textInputRequired(juce::Point<int>, juce::TextInputTarget&) override {}
    void repaint(const juce::Rectangle<int>& area) override { dirty.add(area); }
    void performAnyPendingRepaintsNow() override {
        // Without a size there is no image to draw into; the areas then stay in dirty for a later
        // call.
        if (dirty.isEmpty() || bounds.isEmpty())
            return;
        // Emptied before the paint, so that areas which the component asks for while it paints are
        // kept for the next call.
        dirty.clear();
        juce::Image image(juce::Image::ARGB, bounds.getWidth(), bounds.getHeight(), true);
        juce::LowLevelGraphicsSoftwareRenderer renderer(image);
        handlePaint(renderer);
        painted = image;
    }
    void setAlpha(float) override {}
    juce::StringArray getAvailableRenderingEngines() override { return {}; }
    bool setDocumentEditedStatus(bool on) override { return edited = on, true; }

    juce::Image painted; // by the last paint
    juce::RectangleList<int> dirty;
    juce::Rectangle<int> bounds;
    juce::BorderSize<int> frame;
    bool focused = false, minimised = false, fullScreen = false, edited = false;
};

// A component that the peer above shows.
template <class Base> class Offscreen : public Base {
public:
    using Base::Base;

    juce::ComponentPeer* createNewPeer(int flags, void*) override {
        return new OffscreenPeer(*this, flags);
    }
    // The component must be on the desktop, as getPeer() gives null before; a peer of another
    // class makes the cast throw.
    OffscreenPeer& peer() { return dynamic_cast<OffscreenPeer&>(*this->getPeer()); }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
