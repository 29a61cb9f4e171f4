// What the lens shows, against the same canvas painted as it is.
#include "bench/support/yardstick.h"
#include "bench/view/benchcanvas.h"
#include "view/canvas/PatcherComponent.h"
#include "view/magnifier/ClippedToPathComponent.h"

namespace {

constexpr int side = 200;

// Both sides draw this one canvas. It is built on the first call, which falls before the timed
// loop, and lives to the end of the program.
_patcherview* crowded() {
    static _patcherview* const view = new_canvas(1000, 1000);
    return view;
}

void paint(benchmark::State& state, juce::Component& shown) {
    const juce::Image target(juce::Image::ARGB, side, side, true);
    for (auto _ : state) {
        juce::Graphics g(target);
        shown.paintEntireComponent(g, false);
    }
}

void paint_lens(benchmark::State& state) {
    ClippedToPathComponent lens;
    juce::Path circle;
    // The ellipse keeps 5 pixels free on every side: 200 - 10 makes it 190 wide.
    circle.addEllipse(5, 5, side - 10, side - 10);
    lens.setClippingPath(circle);
    lens.setSize(side, side);
    lens.setContentComponent(crowded()->canvas);
    paint(state, lens);
}

void paint_canvas(benchmark::State& state) {
    juce::Component around;
    around.setSize(side, side);
    around.addAndMakeVisible(crowded()->canvas);
    // The canvas gets the same 200 by 200 that the lens has, so that both sides fill an equal area
    // of the picture.
    crowded()->canvas->setBounds(around.getLocalBounds());
    paint(state, around);
}

YARDSTICK("paint the lens", paint_lens, "the canvas alone", paint_canvas, 1.5);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
