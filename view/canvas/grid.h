// The grid of a canvas: whether it is seen, and how it looks.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class PatcherComponent;

// `content` is the component of the canvas that is being painted.
void paint_grid(juce::Graphics& g, PatcherComponent& canvas, const juce::Component& content);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
