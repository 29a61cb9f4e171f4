// What plug-ins answer that keep named presets of their own, besides the framework's operations. No
// format on this system does; others have none.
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
