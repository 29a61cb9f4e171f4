// What the menus of MIDI objects need of them.
#pragma once

#include "objects/midi/midicommon.h"

#include <vector>

const std::vector<zubclass*>& midicommon_classes();         // that talk to ports
void midicommon_choose(midicommon* x, _midiportinfo* port); // null: none
void midicommon_chooseall(midicommon* x);                   // by channel

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
