// The keys that are held now, as the display has them.
#include "platform/desktop.h"
#include "zub/keys.h"

static long held(long modifier) {
    return (g_desktop.heldmodifiers() & modifier) != 0;
}

long CmdPeriodDown() {
    return g_desktop.cmdperioddown();
}

long OptionKeyDown() {
    return held(HELD_ALT);
}

long ShiftKeyDown() {
    return held(HELD_SHIFT);
}

long CmdKeyDown() {
    return held(HELD_CTRL);
}

long CtrlKeyDown() {
    return 0; // the keyboard's Ctrl key counts as the Command key
}

long AnyKeyDown() {
    return 0;
}

long CurrentOptionKeysDown() {
    const long now = g_desktop.heldmodifiers();
    return (now & HELD_CTRL ? 256 : 0) | (now & HELD_SHIFT ? 512 : 0) |
           (now & HELD_CAPSLOCK ? 1024 : 0) | (now & HELD_ALT ? 2048 : 0);
}

long IsKeyDown(long code) {
    return g_desktop.keydown(code);
}

long IsLeftMouseButtonDown() {
    return held(HELD_LEFTBUTTON);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
