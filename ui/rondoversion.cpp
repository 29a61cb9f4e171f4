/*
 * Reads at most two leading digits of the text that a symbol holds: "12.1" gives 12.
 */
#include "ui/rondoversion.h"

#include "kernel/object/symbol_literal.h"

#include <cstdio>

long rondo_major_version(long* major) {
    const auto* const text = (const symbol*)"##RondoVersionString##"_sym->thing;
    return text && sscanf(text->name, "%2ld", major) == 1 ? 0 : -1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
