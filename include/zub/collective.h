// Collectives: one file that holds patchers and all they need. An open one is a volume: its number
// is a path identifier, and a name there names one of its entries. It stays as long as somebody
// holds it. Main thread.
#pragma once

#include "zub/path.h"
#include "zub/sysmem.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct xpcoll xpcoll;

// From a file of type 'zb@c'. With `load` its patchers open. Null when it can't be opened.
xpcoll* xpcoll_open(const char* name, t_pathid path, uint32_t type, long load, long argc,
                    atom* argv);
// From an open handle on memory, which it owns from then on; after a failure it stays the caller's.
xpcoll* xpcoll_opensysfile(const char* name, uint32_t type, sysfile* file, long load, long argc,
                           atom* argv);
// The open one that holds this name, or with `create` a new one that holds the data under it. It
// lasts for a minute after its last use.
xpcoll* xpcoll_fromnameddata(sysmem_handle data, long create, const char* name);
void xpcoll_load(xpcoll* x, long argc, atom* argv);
// Documents then go to callback(client, collective, document).
void xpcoll_setclientcallback(xpcoll* x, void* client, method callback);
void xpcoll_reference(xpcoll* x);
void xpcoll_dereference(xpcoll* x);

t_pathid xpcoll_getvol(xpcoll* x);
long xpcoll_openfile(const char* name, t_pathid volume, sysfile** file, long permission);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
