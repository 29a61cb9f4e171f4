// What an object box tells while its text is typed: names that go on like the text, and what the
// named class takes.
//
// Messages of "newobj". New arrays and texts belong to the caller, who frees them with
// sysmem_freeptr; what the records point to belongs to the reference pages.
#pragma once

#include "zub/base.h"

struct _dictionary;

enum { // kinds of "autocompletion_query"
    COMPLETE_PREFIX,
    COMPLETE_CONTAINED,   // for short texts
    COMPLETE_DESCRIPTION, // and what is written about the object
    COMPLETE_ANY,
};

enum { TOKEN_NAME, TOKEN_ARGUMENTS, TOKEN_ATTRIBUTES }; // answers of "tokenmode"

struct argumentinfo {
    symbol* name;
    const char *fullname, *type, *digest, *description; // or null
    long optional;
};

struct attributeinfo {
    symbol* name;
    const char *type, *description, *digest; // or null
    long reserved;
    long size;
    const char* defaultvalue; // or null
};

// From a class's reference information. Answer how many there are.
long read_argumentinfo(_dictionary* info, argumentinfo** records);
long read_attributeinfo(_dictionary* info, attributeinfo** records);

void jnewobj_addcompletion(zubclass* c);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
