/*
 * Holds the replaceable answers about files and classes; until replaced, queries fail, the state
 * is -1 and classinfo gives null.
 */
#include "browser/search/sources.h"

static void* know_nothing(symbol*, symbol*) {
    return nullptr;
}

browser_sources g_browsersources = {
    [](void**, const char*) { return -1L; },
    [] { return -1L; },
    know_nothing,
};

// Compares the function itself, so any replacement counts, even one that returns null.
bool browser_knowsclasses() {
    return g_browsersources.classinfo != know_nothing;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
