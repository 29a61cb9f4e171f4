// Two containers for messages: the binbuf, an object that grows while a file or a text is read into
// it, and the atombuf, a plain block that holds the text of a box.
//
// A semicolon atom ends a message, a comma atom separates two messages to the same receiver. One
// thread uses a buffer at a time.
#pragma once

#include "zub/base.h"
#include "zub/sysmem.h"

#include <stdarg.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct binbuf {
    tinyobject ob;
    sysmem_handle storage; // a type byte for each atom and a final 0, then the values
    int64_t type_area;     // bytes before the values
    int64_t count;
    int64_t used; // bytes of the storage
} binbuf;

ZUB_STATIC_ASSERT(sizeof(binbuf) == 48);

typedef struct atombuf {
    int64_t count;
    atom atoms[1]; // `count` of them
} atombuf;

ZUB_STATIC_ASSERT(offsetof(atombuf, atoms) == 8);

binbuf* binbuf_new(void);
void binbuf_free(binbuf* x); // for the class only: free a binbuf with object_free
void binbuf_clear(binbuf* x);

// Insertion returns 0, or -1 when memory runs out; the buffer is then as it was. Symbols such as
// "$1" or ";" become the atoms that they stand for, also in the caller's atoms.
long binbuf_set(binbuf* x, symbol* ignored, long count, atom* atoms);
long binbuf_append(binbuf* x, symbol* ignored, long count, atom* atoms);
// One message and its semicolon. Here "#1" stands for an argument.
void binbuf_insert(binbuf* x, symbol* ignored, long count, atom* atoms);
// The same from values: l (32-bit integer), f (double), s (symbol), o (object). At most 32.
void binbuf_vinsert(binbuf* x, const char* letters, ...);
void binbuf_valistinsert(binbuf* x, const char* letters, va_list values);
void binbuf_inshandle(binbuf* x, sysmem_handle numbers, long count); // 64-bit integers
// Atoms as they are. `grow` leaves room for more; with `growonly` the storage never shrinks.
long binbuf_insq(binbuf* x, long count, const atom* atoms, long grow, long growonly);

// Read one atom and move both positions on; they start at 0. 0 when there was one (of that type).
long binbuf_getatom(binbuf* x, long* type_position, long* value_position, atom* out);
long binbuf_getint32(binbuf* x, long* type_position, long* value_position, int32_t* out);
long binbuf_getsemi(binbuf* x, long* type_position, long* value_position);
long binbuf_countatoms(binbuf* x);

// Removes the atoms between two type positions and their values between two value positions.
void binbuf_delete(binbuf* x, long first, long end, long first_value, long end_value);

// Text, in a handle or behind any pointer. 1 when memory runs out: the buffer is empty then.
long binbuf_text(binbuf* x, char** text, long length);
long binbuf_addtext(binbuf* x, char** text, long length);      // ";" and "," stay symbols
long binbuf_totext(binbuf* x, sysmem_handle text, long* size); // not terminated

// Files, as text or in the old binary form. Failures are reported and give a value other than 0.
long binbuf_read(binbuf* x, const char* name, short path, long binary);
long binbuf_write(binbuf* x, const char* name, short path, long binary);

// An atombuf that can't be made is null; the functions that replace one then keep the old one.
atombuf* atombuf_new(long count, const atom* atoms); // null atoms: the caller fills them in
void atombuf_free(atombuf* x);
long atombuf_count(atombuf* x);
void atombuf_replace(atombuf** x, symbol* ignored, long count, const atom* atoms);
atombuf** atombuf_prepend(atombuf** x, symbol* ignored, long count, const atom* atoms);
atombuf** atombuf_append(atombuf** x, symbol* ignored, long count, const atom* atoms);
void atombuf_set(atombuf* x, long first, long count); // converts symbols; 0, 0: all

long atombuf_next(atombuf* x, long* index, atom* out); // 1 at the end
long atombuf_firstatom(atombuf* x, atom* out);         // 1 when it is empty
void atombuf_subst(atombuf* x, const atom* value, long index);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
