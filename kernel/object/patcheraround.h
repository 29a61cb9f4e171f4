// Where an object lives.
#pragma once

#include "zub/commonsyms.h"
#include "zub/obex.h"

// The patcher in which it was made. Null when there is none. Any thread.
inline void* patcher_around(void* x) {
    void* patcher = nullptr;
    object_obex_lookup(x, common_sym(hash_P), &patcher);
    return patcher;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
