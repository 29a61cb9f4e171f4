/*
 * Keeps a coloured sheet as large as another component by listening to that component. The
 * constructor takes its size and registers, later resizes are followed, and the destructor
 * unregisters only if the watched component still exists.
 */
#include "view/canvas/PatcherComponentDisableScreen.h"

PatcherComponentDisableScreen::PatcherComponentDisableScreen(juce::Component& watchedComponent,
                                                             juce::Colour overlay)
    : watched(&watchedComponent), colour(overlay) {
    setAlwaysOnTop(true);
    setBounds(watched->getLocalBounds());
    watched->addComponentListener(this);
}

PatcherComponentDisableScreen::~PatcherComponentDisableScreen() {
    if (watched)
        watched->removeComponentListener(this);
}

void PatcherComponentDisableScreen::setColour(juce::Colour overlay) {
    colour = overlay;
    repaint();
}

void PatcherComponentDisableScreen::componentMovedOrResized(juce::Component&, bool,
                                                            bool wasResized) {
    // The bounds are local to the watched component, so a mere move leaves them right.
    if (wasResized)
        setBounds(watched->getLocalBounds());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
