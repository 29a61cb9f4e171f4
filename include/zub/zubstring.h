// A text held by an object. No lock: the owner guards it.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _string {
    object ob;
    char* text;   // null: made from no text
    int64_t size; // bytes of the block
} _string;

ZUB_STATIC_ASSERT(sizeof(_string) == 48);

_string* string_new(const char* text);
const char* string_getptr(_string* x); // until the next change
void string_reserve(_string* x, long size);
void string_append(_string* x, const char* text);
void string_chop(_string* x, long count); // cuts the last characters

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
