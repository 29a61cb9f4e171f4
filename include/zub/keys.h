// The keyboard: keys that are typed, and keys that are held.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// The modifier bits that boxes get with mouse and keys. Ctrl is the Command key, Alt the Option
// key, and only the right button asks for a context menu; nothing ever sets "control".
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

// What the clients of the object "##eventnotifier##" hear with "key" and "keyup".
typedef struct keyrecord {
    int64_t character;
    int64_t code; // -1: none
    int64_t modifiers;
    int64_t keycode; // the same on every platform; below 0 for special keys
} keyrecord;

// Main thread. 1 when somebody took the key.
long zub_unicodekeydown(long character, long code, long modifiers, long keycode);
long zub_unicodekeydown_flags(long character, long code, long modifiers, long keycode,
                              long flags); // 1: only for the notifier's clients
long zub_unicodekeyup(long character, long code, long modifiers, long keycode);

// Held at this moment; always 0 without a display. Any thread, but for CmdPeriodDown.
long CmdPeriodDown(void);
long OptionKeyDown(void);
long ShiftKeyDown(void);
long CmdKeyDown(void);
long CtrlKeyDown(void);
long AnyKeyDown(void);            // always 0
long CurrentOptionKeysDown(void); // 256 Command, 512 Shift, 1024 Caps Lock, 2048 Option
long IsKeyDown(long code);
long IsLeftMouseButtonDown(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
