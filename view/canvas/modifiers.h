// The program's modifier bits for JUCE's, and its numbers for keys.
#pragma once

#include "zub/keys.h"

#include <juce_gui_basics/juce_gui_basics.h>

constexpr long modifiers_of_keys =
    MODIFIER_COMMAND | MODIFIER_SHIFT | MODIFIER_CONTROL | MODIFIER_OPTION | MODIFIER_CAPSLOCK;

long zub_modifiers_from_juce_modifier_keys(const juce::ModifierKeys& keys, long flags);

struct typedkey {
    long character; // 0: none
    long code;      // of the keyboard; -1: a key without one
    long keycode;   // below 0 for special keys, else the code
    long modifiers;
};
typedkey typedkey_from_juce(const juce::KeyPress& key);

// As patchers hear it. A shortcut types no character, or those that play letters would sound at
// each Ctrl+S.
typedkey heardkey_from_juce(const juce::KeyPress& key);
juce::KeyPress juce_from_typedkey(const typedkey& key);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
