// The way of MIDI input to the objects and mappings that listen to it. Scheduler.
#pragma once

#include "zub/timerthread.h"

extern "C" {
void stdin_sendinput(scheduler* s, midiparse* parse, _midiportinfo* port, const uint8_t* data);
void stdin_handlemapping(midiparse* parse, _midiportinfo* port, const uint8_t* data);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
