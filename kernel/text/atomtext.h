// What only the loaders and the kernel use of message text.
#pragma once

#include "zub/atomtext.h"

extern "C" {
// Old patchers quote differently. While this is on, readatom reads as they were written, on the
// calling thread. Returns the value before.
long cmdlex_setoldreadatom(long on);

// Typographic single quotes become double quotes, in place. Returns the new length.
long binbuf_smartquotestoquotes(char* text, long length);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
