// Texts that appear at the mouse.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Components in this window may have texts at the mouse.
void offer_tooltips(juce::Component& window);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
