// The window objects that the user works in, or null. Floating ones may be in front of the second.
#pragma once

extern "C" {
void* interface_gettopwindow();
void* interface_gettopnonfloatingwindow();
}

// Windows that come back while somebody works elsewhere, perhaps in another program: while this
// lives, those that appear stay behind the one in front, and take no keyboard.
class AppearBehind {
public:
    AppearBehind() { ++count; }
    ~AppearBehind() { --count; }
    AppearBehind(const AppearBehind&) = delete;

    static bool isOn() { return count > 0; }

private:
    static inline int count = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
