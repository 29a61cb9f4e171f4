// The drivers of sound cards that "jaudiowrapper" objects use, in the order of their names.
#pragma once

#include <juce_audio_devices/juce_audio_devices.h>

#include <memory>

// One more, for tests, unless there is one of that name. Main thread, after start-up.
void jaudiowrapper_addtype(std::unique_ptr<juce::AudioIODeviceType> type);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
