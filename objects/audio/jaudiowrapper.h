// The class "jaudiowrapper" plays through a sound card's driver, for the audio engine
// (`zub/audiodevice.h` tells how the two talk).
#pragma once

#include <juce_audio_devices/juce_audio_devices.h>

#include <memory>

// One more driver, for tests, unless there is one of that name. Main thread, after start-up.
void jaudiowrapper_addtype(std::unique_ptr<juce::AudioIODeviceType> type);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
