// Asks objects for their states, for a slot of a preset box.
#pragma once

#include "patcher/presets/presetslots.h"

struct jpreset;

// Asks the boxes around the preset box: those at its first outlet when there are any, else all that
// answer "preset" and aren't at its third. The box may be gone afterwards.
void collect_states(jpreset* x, presetcontent& content);

// Whether controls that belong to the scene won't come back with it tomorrow: those that cords
// reach in other patchers, or that are seen beside the preset box in a bpatcher without one of its
// own.
bool leaves_controls_out(jpreset* x, const presetcontent& content);

extern "C" void collecting_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
