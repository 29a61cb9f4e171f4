/*
 * Prints place, function and broken promise to stderr, then aborts, so a failed check never
 * returns.
 */
#include "kernel/checks.h"

#include <cstdio>
#include <cstdlib>

void check_failed(const char* promise, const std::source_location& where) {
    std::fprintf(stderr, "%s:%u: %s: %s\n", where.file_name(), (unsigned)where.line(),
                 where.function_name(), promise);
    std::abort();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
