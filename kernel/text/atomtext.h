// What only the loaders and the kernel use of message text.
#pragma once

#include "zub/atomtext.h"

#include <string>

// As messages are written, with all digits: every atom reads back as it was.
std::string message_text(long count, const atom* atoms);

extern "C" {
// Old patchers quote differently. While this is on, readatom reads as they were written, on the
// calling thread. Returns the value before.
long cmdlex_setoldreadatom(long on);

// Typographic single quotes become double quotes, in place. Returns the new length.
long binbuf_smartquotestoquotes(char* text, long length);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
