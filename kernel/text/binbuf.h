// What only the kernel and the patcher model use of message buffers.
#pragma once

#include "zub/binbuf.h"
#include "zub/evaluate.h"

extern "C" {
void c_binbuf(); // installs the class

extern thread_local char s_binbuf_error; // a buffer could not grow

long binbuf_writefiletype(binbuf* x, const char* name, short path, long binary);

// The atoms of a buffer behind the first `skip` ones. The positions are those that binbuf_getatom
// has reached by then.
atombuf* atombuf_frombinbuf(binbuf* from, long type_position, long value_position, long skip);
// Copies at most `maximum` atoms in the form in which boxes are saved: without special types.
void atombuf_save(atombuf* x, atom* out, long maximum);
// 1 when a placeholder was replaced.
long atombuf_replaceargs(atombuf* x, long argc, const atom* argv, char prefix, long flag);

// A text like "$1" becomes the atom that it stands for.
void dollarprocess(atom* value);  // "$1"
void dollarprocess2(atom* value); // "#1"
}

// Whether atoms of a type have a value in a binbuf's storage.
inline bool binbuf_type_has_value(long type) {
    return type != ATYPE_SEMI && type != ATYPE_COMMA;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
