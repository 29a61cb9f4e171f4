// The cache folder, where pictures and previews of files are kept, and its index: what was kept for
// which file.
//
// Main thread. A key is chosen by whoever keeps something. With identifier 0 no file belongs to it.
#pragma once

#include "zub/path.h"

extern "C" {
t_pathid zubcache_getpath(); // 0 when there is no such folder
// 1 when there is something for the key and its file hasn't changed since.
long zubcache_checkfile(symbol* key, t_pathid id, const char* name);
void zubcache_usefile(symbol* key, t_pathid id, const char* name);

typedef struct zubcache zubcache;
long zubcache_init();
void zubcache_initclass();
zubcache* zubcache_new();
void zubcache_free(zubcache* x);
void zubcache_tick(zubcache* x);
void zubcache_qfn(zubcache* x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
