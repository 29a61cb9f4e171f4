// The functions of zub/format.h that take a format, for callers that hold their values in a
// va_list.
#pragma once

#include "zub/format.h"

#include <stdarg.h>

extern "C" {
long atom_setformat_va(long* ac, atom** av, const char* format, va_list values);
long atom_getformat_va(long ac, const atom* av, const char* format, va_list destinations);
void* attribute_new_format_valist(const char* name, symbol* type, long flags, const char* format,
                                  va_list values);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
