// What the kernel alone uses on atom lists.
#pragma once

#include "zub/atomlist.h"

#include <stddef.h>

extern "C" {
const char* attostr(long type, const void* value); // until the thread's next call
// Both keep the text within `size` bytes and return its length.
long appendatom(const atom* a, char* text, long size);
long atoms_totext_bounded(char* text, long size, long ac, const atom* av);
// Reads at most `capacity` atoms. KERR_GENERIC when the text has more.
long text_toatoms(const char* text, int16_t* ac, atom* av, long capacity);

long atom_toint(const atom* a);
double atom_tofloat(const atom* a);

long copyatoms(long ac, const atom* av, long* outac, atom** outav);
long cloneatoms(long ac, const atom* av, long* outac, atom** outav); // with clones of the objects

// Puts an argument in place of a placeholder such as "#1" or "$2x". 1 when the atom held one.
long atom_replacearg(atom* a, long ac, const atom* av, char prefix, long keepunmatched,
                     long keepstring);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
