// Cameras write photos as their sensor lies, and how they were held beside them.
#pragma once

#include <juce_graphics/juce_graphics.h>

// What a JPEG file says: 1 for upright, to 8. Others are upright.
int photo_orientation(const void* bytes, size_t size);
juce::Image photo_upright(const juce::Image& photo, int orientation); // the photo itself for 1

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
