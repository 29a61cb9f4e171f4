// The window objects that the user works in, or null. Floating ones may be in front of the second.
#pragma once

extern "C" {
void* interface_gettopwindow();
void* interface_gettopnonfloatingwindow();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
