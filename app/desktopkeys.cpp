// The keys held now, as the X server knows them: JUCE only tracks those typed into its own windows.
#include "app/displayanswers.h"
#include "kernel/checks.h"
#include "platform/desktop.h"

#include <X11/Xlib.h>
#include <X11/keysym.h>

#include <iterator>
#include <mutex>

static std::mutex s_lock; // guards the connection
static bool s_lost;

// Null without a display, and once the server has gone: that must not end the program here.
static Display* connection() {
    needs_lock(s_lock);
    static Display* const display = [] {
        Display* opened = XOpenDisplay(nullptr);
        if (opened)
            XSetIOErrorExitHandler(
                opened, [](Display*, void*) { s_lost = true; }, nullptr);
        return opened;
    }();
    return s_lost ? nullptr : display;
}

static long held_modifiers() {
    std::lock_guard hold(s_lock);
    Display* const display = connection();
    if (!display)
        return 0;
    Window root, child;
    int x, y, xinside, yinside;
    unsigned int mask = 0;
    XQueryPointer(display, DefaultRootWindow(display), &root, &child, &x, &y, &xinside, &yinside,
                  &mask);
    if (s_lost)
        return 0;
    return (mask & ShiftMask ? HELD_SHIFT : 0) | (mask & LockMask ? HELD_CAPSLOCK : 0) |
           (mask & ControlMask ? HELD_CTRL : 0) | (mask & Mod1Mask ? HELD_ALT : 0) |
           (mask & Button1Mask ? HELD_LEFTBUTTON : 0);
}

// By virtual key code. 0: there is no such key.
static const KeySym s_keys[] = {
    XK_a,
    XK_s,
    XK_d,
    XK_f,
    XK_h,
    XK_g,
    XK_z,
    XK_x,
    XK_c,
    XK_v,
    0,
    XK_b,
    XK_q,
    XK_w,
    XK_e,
    XK_r,
    XK_y,
    XK_t,
    XK_1,
    XK_2,
    XK_3,
    XK_4,
    XK_6,
    XK_5,
    XK_equal,
    XK_9,
    XK_7,
    XK_minus,
    XK_8,
    XK_0,
    XK_bracketright,
    XK_o,
    XK_u,
    XK_bracketleft,
    XK_i,
    XK_p,
    XK_Return,
    XK_l,
    XK_j,
    XK_apostrophe,
    XK_k,
    XK_semicolon,
    XK_backslash,
    XK_comma,
    XK_slash,
    XK_n,
    XK_m,
    XK_period,
    XK_Tab,
    XK_space,
    XK_grave,
    XK_BackSpace,
    0,
    XK_Escape,
    0,
    XK_Control_L,
    XK_Shift_L,
    XK_Caps_Lock,
    XK_Alt_L,
    0,
    XK_Shift_R,
    XK_Alt_R,
    0,
    0,
    0,
    XK_KP_Decimal,
    0,
    XK_KP_Multiply,
    0,
    XK_KP_Add,
    0,
    XK_Num_Lock,
    0,
    0,
    0,
    XK_KP_Divide,
    XK_KP_Enter,
    0,
    XK_KP_Subtract,
    0,
    0,
    XK_KP_Equal,
    XK_KP_0,
    XK_KP_1,
    XK_KP_2,
    XK_KP_3,
    XK_KP_4,
    XK_KP_5,
    XK_KP_6,
    XK_KP_7,
    0,
    XK_KP_8,
    XK_KP_9,
    0,
    0,
    0,
    XK_F5,
    XK_F6,
    XK_F7,
    XK_F3,
    XK_F8,
    XK_F9,
    0,
    XK_F11,
    0,
    XK_F13,
    0,
    XK_F14,
    0,
    XK_F10,
    0,
    XK_F12,
    0,
    XK_F15,
    XK_Help,
    XK_Home,
    XK_Page_Up,
    XK_Delete,
    XK_F4,
    XK_End,
    XK_F2,
    XK_Page_Down,
    XK_F1,
    XK_Left,
    XK_Right,
    XK_Down,
    XK_Up,
};
static_assert(sizeof s_keys / sizeof *s_keys == 127);

static long key_down(long code) {
    std::lock_guard hold(s_lock);
    Display* const display = connection();
    if (!display || code < 0 || code > 126 || !s_keys[code])
        return 0;
    char keys[32] = {};
    const KeyCode key = XKeysymToKeycode(display, s_keys[code]);
    XQueryKeymap(display, keys);
    return key && !s_lost && keys[key / 8] >> key % 8 & 1;
}

// The key that types a character has the code, whatever else is held.
static long key_code(long pressed) {
    constexpr long special = 0x10000000; // the rest is the end of the server's name for the key
    std::lock_guard hold(s_lock);
    Display* const display = connection();
    const KeySym name = pressed & special || pressed < ' ' ? 0xff00 | (pressed & 0xff)
                        : pressed < 256                    ? pressed
                                                           : 0x1000000 | pressed;
    const KeyCode key = display ? XKeysymToKeycode(display, name) : 0;
    for (long code = 0; key && code < std::ssize(s_keys); ++code)
        if (s_keys[code] && XKeysymToKeycode(display, s_keys[code]) == key)
            return code;
    return -1;
}

void desktopkeys_init() {
    g_desktop.keycode = key_code;
    g_desktop.heldmodifiers = held_modifiers;
    g_desktop.keydown = key_down;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
