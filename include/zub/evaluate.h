// Sends the messages that a buffer holds.
//
// Without a receiver, the first atom of a message names it; a semicolon ends its turn. "$1" to "$9"
// stand for arguments. Argument lists begin with the value of "$0", which is unique to each
// evaluation by binbuf_eval. A message that can't be sent is reported and skipped. The buffer may
// change while it is evaluated; the atoms it held at the start are sent. Once a message has freed
// its receiver, the others up to the next semicolon are dropped. Every function returns the result
// of the last message.
#pragma once

#include "zub/binbuf.h"

#ifdef __cplusplus
extern "C" {
#endif

void* binbuf_eval(binbuf* x, long argc, const atom* argv, void* receiver);   // without "$0"
void* binbuf_make(binbuf* x, long argc, const atom* argv, void* receiver);   // argv[0] is "$0"
void* atombuf_eval(atombuf* x, long argc, const atom* argv, void* receiver); // "$0" is 0

// The usual argument list: "$0" and nine arguments, filled up with zeros.
enum { ARGPAD_COUNT = 10 };
void argpad(long argc, const atom* argv, long* count, atom* list);

// The atoms of a buffer, or of any other place. 1 when a placeholder such as "#1" was replaced.
long atombuf_replacepoundargs(atombuf* x, long argc, const atom* argv);
// Bit 0: begins with "patcher" or "p". Bit 1: holds a semicolon or comma.
long atombuf_misc(atombuf* x);
// The numbers behind `name`, in a new handle. 1 when the atoms don't begin with it, -1 when memory
// runs out.
long binbuf_gethandle(binbuf* x, sysmem_handle* numbers, long* count, symbol* name);

long ispound(const atom* value); // 1 for a symbol such as "#1"
void helpstring(void);           // does nothing

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
