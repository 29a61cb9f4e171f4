// The keys of commands, as people write them: "Ctrl+Shift+Z".
#pragma once

#include <juce_core/juce_core.h>

juce::String shortcut_text(const juce::String& description);    // of juce::KeyPress
juce::String jcommand_keytext(const struct _jcommand* command); // or nothing

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
