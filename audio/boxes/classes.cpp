/*
 * Helpers for the box classes: typed arguments with a fallback, and assistance text cut to fit 512
 * bytes.
 */
#include "classes.h"

#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/stringutil.h"

double argument(long argc, atom* argv, long index, double standard) {
    return index < attr_args_offset((short)argc, argv) ? atom_getfloat(argv + index) : standard;
}

void give_assistance(char* text, const char* what) {
    strncpy_zero(text, what, 512);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
