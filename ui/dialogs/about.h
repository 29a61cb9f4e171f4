// The About window.
#pragma once

extern "C" {
void* sysabout_show(long on);         // the object behind it
void sysabout_getversion(char* text); // 512 bytes
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
