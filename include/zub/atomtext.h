// Message text: how atoms are written in boxes, files and scripts, and read again.
//
// Any thread.
#pragma once

#include "zub/binbuf.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { READATOM_TOKEN_SIZE = 32768 }; // bytes of the token buffer that readatom works in

// Reads the atom at *position of a text of `length` bytes and moves on. 0 at the end.
long readatom(char* token, char** text, long* position, long length, atom* out);

// Flags of the text: with them commas and semicolons are ordinary characters.
enum { ATOMTEXT_PLAIN_COMMA = 1, ATOMTEXT_PLAIN_SEMI = 2 };

long readatom_flags(char* token, char** text, long* position, long length, atom* out, long flags);

// Replaces the atombuf by the atoms of a text.
void atombuf_text(atombuf** x, char** text, long length);
void atombuf_text_flags(atombuf** x, char** text, long length, long flags);

// More flags, for writing.
enum {
    // Every atom reads back as it was: numbers keep all their digits, and symbols that are empty,
    // hold a tab or look like "0x1F" stand in quotes.
    ATOMTEXT_EXACT = 4,
    // With it, for the eye: numbers have six decimals, but small ones six digits.
    ATOMTEXT_SIXDIGITS = 8,
};

// The text of the atoms, not terminated. 1 when memory runs out.
long atombuf_totext(atombuf* x, sysmem_handle text, long* size);
long atombuf_totext_flags(atombuf* x, sysmem_handle text, long* size, long flags);

// One line of text for the screen.
enum {
    ATOM_GETTEXT_SYM_NO_QUOTE = 0x02,    // symbols as they are
    ATOM_GETTEXT_SYM_FORCE_QUOTE = 0x04, // always in quotes
    ATOM_GETTEXT_COMMA_DELIM = 0x08,     // ", " between atoms
    ATOM_GETTEXT_KEEP_ZEROS = 0x10,      // at the ends of floats
    ATOM_GETTEXT_PRECISION_12 = 0x20,    // decimals of floats, 6 otherwise
    ATOM_GETTEXT_PRECISION_2 = 0x40,
    ATOM_GETTEXT_NO_ESCAPE = 0x80,          // no backslashes
    ATOM_GETTEXT_LINEBREAK_NODELIM = 0x100, // nothing around symbols that are a line break
    ATOM_GETTEXT_EXACT = 0x200,             // all digits of floats that they need to be read again
    ATOM_GETTEXT_SIXDIGITS = 0x400,         // six decimals of floats, but six digits of small ones
};

// With a text pointer and a size, fills that buffer and cuts what doesn't fit. Otherwise allocates
// the text, which the caller frees with sysmem_freeptr, and gives its size with the final zero.
// KERR_GENERIC without atoms.
long atom_gettext(long count, const atom* atoms, long* size, char** text, long options);
long atom_gettext_precision(long count, const atom* atoms, long* size, char** text, long options,
                            long precision); // -1: as the options say
long atom_gettext_atomislinebreak(const atom* value);

// Makes symbols of what is read as "$5 off", ";" or "," and means something in messages: nobody can
// be sent that. Others stay as they are.
void atom_marktotext(atom* a);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
