// JSON text to and from dictionaries: objects are dictionaries, arrays are atom arrays, strings are
// string objects, and "true", "false" and "null" are 1, 0 and the empty atom.
//
// Any thread; a reader or writer is used by one thread at a time.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;
struct jsonreader_stack;

typedef struct jsonreader {
    object header;
    const char* text;
    int64_t size;
    int64_t position; // after a parse: where it stopped
    int32_t state;
    symbol* key;
    struct jsonreader_stack* stack; // null between parses
    int64_t result;
    int64_t line;   // from 1
    int64_t column; // in bytes; the first byte of a line has 2
    int64_t final_mode;
    char* token;
    int64_t token_length;
    int64_t token_capacity;
    int64_t escaped; // the token had a \u escape
} jsonreader;

jsonreader* jsonreader_new(void);
void jsonreader_free(jsonreader* reader);

// Parse a text, up to its zero byte or a length. On success `result` holds a dictionary or an atom
// array that the caller owns. A text that ends too early may also answer 0, with `result` left
// alone: clear it before, test it after, and treat it as a failure. jsonreader_errorstring
// describes both.
long jsonreader_parse(jsonreader* reader, const char* text, atom* result);
long jsonreader_parse_len(jsonreader* reader, const char* text, long length, atom* result);

// `text` is the text that was parsed; `message` has room for 256 bytes.
long jsonreader_errorstring(jsonreader* reader, const char* text, char* message);

// Behind the end of a section in brackets (or braces), or null. Builds nothing.
const char* json_skipsection(const char* text, char open, char close);
const char* json_skipobject(const char* text);

typedef struct jsonwriter {
    object header;
    int64_t depth;
    char** output; // a sysmem handle, always zero-terminated
    int64_t length;
    int64_t entry_written; // the dictionary being written has an entry already
    int8_t detached;       // the output belongs to the caller
    int8_t incomplete;     // the output could not grow, or would be nested too deep to be read
    int64_t capacity;      // bytes of the handle
} jsonwriter;

jsonwriter* jsonwriter_new(void);
void jsonwriter_free(jsonwriter* writer);

// Each appends to the output and returns 0; -1 when the output is incomplete, and for atoms that
// JSON has no form for (a substitute is written).
long jsonwriter_writedictionary(jsonwriter* writer, struct _dictionary* dictionary);
long jsonwriter_writeatomarray(jsonwriter* writer, void* atoms);
long jsonwriter_writeatom(jsonwriter* writer, atom* value);

// The output, cut to its length and a zero byte. It stays the writer's unless it is detached. -1
// when it is incomplete.
long jsonwriter_getoutput(jsonwriter* writer, char*** output);
void jsonwriter_detachoutput(jsonwriter* writer, long detach);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
