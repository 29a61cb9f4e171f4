// Asks objects for their states, for a slot of a preset box.
#pragma once

#include "patcher/presets/presetslots.h"

struct jpreset;

// Asks the boxes around the preset box: those at its first outlet when there are any, else all that
// answer "preset" and aren't at its third. The box may be gone afterwards.
void collect_states(jpreset* x, presetcontent& content);

extern "C" void collecting_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
