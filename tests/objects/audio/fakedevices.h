// A driver whose devices are threads of the test: they can be pulled out.
#pragma once

#include <juce_audio_devices/juce_audio_devices.h>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

struct FakeDevices {
    std::vector<std::string> names{"Speakers", "Headphones"};
    std::vector<double> rates{48000, 96000};
    std::vector<int> sizes{64, 256};
    std::atomic<const char*> playing{""}; // the one that calls for blocks
    std::atomic<bool> pulled{false};      // calls no more, and says nothing
    std::atomic<bool> gone{false};        // but still in the list
    std::atomic<float> peak{0};           // of what was played
    std::atomic<int> opened{0};
    int inputs = 0;                                  // channels of a microphone "Mic", if any
    int preferred = 0;                               // the output that is taken by default
    juce::AudioIODeviceCallback* callback = nullptr; // of the last one that was started
    bool hangs = false;                              // none closes any more
    std::string log;                                 // what devices were told
    std::function<void(const std::function<void()>&)> last; // one more block, of the next to stop
    std::function<void()> changed;                          // tells that the list is another one
};

FakeDevices& fake_devices(); // of the driver "Fake", which it adds

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
