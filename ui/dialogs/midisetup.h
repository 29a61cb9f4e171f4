// The MIDI Setup window: all ports, with their switches, letters and offsets. There is one at most.
#pragma once

extern "C" {
void midisetup_show();       // builds it when there is none
void midisetup_invalidate(); // draws it again
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
