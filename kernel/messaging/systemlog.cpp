#include "kernel/messaging/systemlog.h"

#include <cstdio>
#include <cstring>

// A single call, so that lines of several threads don't mix.
static void write_to_stderr(const char* text) {
    const size_t length = strlen(text);
    fprintf(stderr, length && text[length - 1] == '\n' ? "%s" : "%s\n", text);
}

void (*g_system_log)(const char* text) = write_to_stderr;

void cocoa_utils_outputdebugstring(const char* text) {
    g_system_log(text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
