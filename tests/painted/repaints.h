// Finds what looks different though nobody has asked for it to be painted: on the screen it stays
// as it was.
//
//     std::vector<ShownComponent> shown = shown_in(part);
//     mark_stale(part, shown); // since it was last seen, if it ever was
//     have_seen(part, shown);
#pragma once

#include "tests/painted/components.h"

void mark_stale(juce::Component& part, std::vector<ShownComponent>& shown);
void have_seen(juce::Component& part, const std::vector<ShownComponent>& shown);

// The same for pixels, whosever they are: where the part looks otherwise than at the last call,
// beside all that was to be painted since. Nowhere at the first call for this part.
juce::Rectangle<int> stale_pixels(juce::Component& part);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
