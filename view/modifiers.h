// The program's modifier bits, and its numbers for keys. Ctrl is the Command key, Alt the Option
// key, and only the right button asks for a context menu; nothing ever sets "control".
#pragma once

#include "zub/base.h"

#include <juce_gui_basics/juce_gui_basics.h>

enum {
    MODIFIER_COMMAND = 1,
    MODIFIER_SHIFT = 2,
    MODIFIER_CONTROL = 4,
    MODIFIER_OPTION = 8,
    MODIFIER_LEFTBUTTON = 16,
    MODIFIER_RIGHTBUTTON = 32,
    MODIFIER_MIDDLEBUTTON = 64,
    MODIFIER_CONTEXTCLICK = 128,
    MODIFIER_CAPSLOCK = 256,
};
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
