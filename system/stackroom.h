// Patchers lie in each other as deep as the stack can hold.
#pragma once

#include "zub/systhread.h"

// Whether another patcher can be made inside those that are being made on this thread.
inline bool stack_has_room() {
    constexpr long needed = 512 << 10; // to read a file, and to make what it holds
    return (char*)__builtin_frame_address(0) - (char*)systhread_getstackbase() > needed;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
