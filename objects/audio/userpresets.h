// What plug-ins that keep named presets of their own answer, besides the framework's operations. No
// plug-in format on this system has such presets: the defaults here stand in.
#pragma once

#include <juce_core/juce_core.h>

class UserPresets {
public:
    virtual ~UserPresets() = default;
    virtual int getNumUserPresets() { return 0; }
    virtual juce::String getUserPresetName(int index) { return {}; }
    virtual void loadUserPreset(const juce::String& name) {}
    virtual void saveUserPreset(const juce::String& name, bool) {}
    virtual bool canSaveUserPresets() { return false; }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
