// Tests may put answers of their own into g_desktop while this lives.
#pragma once

#include "platform/desktop.h"

class KeptDesktop {
public:
    KeptDesktop() = default;
    ~KeptDesktop() { g_desktop = before; }
    KeptDesktop(const KeptDesktop&) = delete;

private:
    const desktop_calls before = g_desktop;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
