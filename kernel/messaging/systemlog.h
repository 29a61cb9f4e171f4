// The log of the operating system: standard error.
//
// Any thread.
#pragma once

extern "C" {
// Writes one line, and ends it when the text doesn't.
void cocoa_utils_outputdebugstring(const char* text);

// Where the lines go. Tests put in a function of their own and give the old one back.
extern void (*g_system_log)(const char* text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
