// Lines for the console, and the objects that listen to errors.
//
// Any thread. A line is formatted once and cut at 2048 bytes. Text from outside is an argument of a
// format, never the format. Objects may be null: then the line belongs to nobody.
#pragma once

#include "zub/base.h"

#define ZUB_PRINTF(at, first) __attribute__((format(printf, at, first)))

#ifdef __cplusplus
extern "C" {
#endif

void post(const char* format, ...) ZUB_PRINTF(1, 2);
// The C library has functions of these names too, so these have link names of their own.
void error(const char* format, ...) __asm__("zub_error") ZUB_PRINTF(1, 2);
void warn(const char* format, ...) __asm__("zub_warn") ZUB_PRINTF(1, 2);
void bug(const char* format, ...)
    ZUB_PRINTF(1, 2); // something inside the system contradicts itself

void object_post(void* x, const char* format, ...) ZUB_PRINTF(2, 3);
void object_error(void* x, const char* format, ...) ZUB_PRINTF(2, 3);
void object_warn(void* x, const char* format, ...) ZUB_PRINTF(2, 3);
void object_bug(void* x, const char* format, ...) ZUB_PRINTF(2, 3);

// Writes to the system log only, without adding a line end. The environment variable ZUB_LOGGING
// silences it when it is "disabled".
void cpost(const char* format, ...) ZUB_PRINTF(1, 2);

void poststring(const char* text);
void postatom(const atom* value);
void xsetpost(); // posts an empty line

// Subscribers receive each error line as an "error" message, on the thread that posted it.
long error_subscribe(void* x);
long error_unsubscribe(void* x);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
