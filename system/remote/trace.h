// Lines for the system log that show what goes over connections: the message "debugipc" to "zub"
// switches them on. Any thread.
#pragma once

extern "C" {
extern int g_zubremote_cpost_enable;
}

void remote_trace(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
