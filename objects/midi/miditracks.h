// Reads the tracks of Standard MIDI Files as they are found, also with chunks of others between
// them, with bytes before or after, and cut off.
#pragma once

#include <juce_audio_basics/juce_audio_basics.h>

#include <cstddef>
#include <cstdint>

// Times are in seconds. False when no track is there.
bool miditracks_read(const uint8_t* bytes, size_t size, juce::MidiFile& file);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
