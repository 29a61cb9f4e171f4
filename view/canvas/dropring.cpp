/*
 * Lays a frame two pixels wide over a canvas or takes it away, and shows a hint at the mouse when
 * a locked patcher refuses a drop. No pointer to the frame is stored: it is a child of the canvas,
 * so whether it is on is read from the canvas's children each time.
 */
#include "view/canvas/dropring.h"

#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/bubbles/PointerHints.h"
#include "zub/translation.h"

namespace {
// Goes with its canvas.
struct DropRing : juce::Component, juce::ComponentListener {
    explicit DropRing(juce::Component& canvas) {
        setInterceptsMouseClicks(false, false);
        setBounds(canvas.getLocalBounds());
        canvas.addAndMakeVisible(this);
        canvas.addComponentListener(this);
    }
    ~DropRing() override {
        // JUCE unhooks a component from its parent after this body has run, so the canvas can
        // still be reached here.
        if (juce::Component* const canvas = getParentComponent())
            canvas->removeComponentListener(this);
    }

    void paint(juce::Graphics& g) override {
        g.setColour(interface_color("patcher_box_selection"_sym));
        g.drawRect(getLocalBounds(), 2);
    }
    // A JUCE parent doesn't delete its children, so the ring, made with new, frees itself.
    void componentBeingDeleted(juce::Component&) override { delete this; }
};
} // namespace

static DropRing* ring_on(const juce::Component& canvas) { // or null
    for (juce::Component* const child : canvas.getChildren())
        if (auto* const found = dynamic_cast<DropRing*>(child))
            return found;
    return nullptr;
}

bool has_dropring(const juce::Component& canvas) {
    return ring_on(canvas);
}

void show_dropring(juce::Component& canvas, bool on) {
    DropRing* const ring = ring_on(canvas);
    if (!on)
        delete ring;
    else if (!ring)
        new DropRing(canvas);
}

void patcherview_droprefused(void*, const _jdrag* drag) {
    PointerHints::getInstance().explain(
        {drag->globalx, drag->globaly},
        readable_text(str_tr("This patcher is locked. Unlock it, or hold Alt while you drag.")));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
