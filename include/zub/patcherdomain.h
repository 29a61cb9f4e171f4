// Domains: classes of a plug-in whose objects form a graph of their own inside a patcher, beside
// the messages that pass along the same cords.
//
// Main thread. An object of a domain answers three messages: "patcherdomain_getdomain" (1 for an
// outlet or 0 for an inlet, its index) with the domain's name, "patcherdomain_getmultinode"
// (domain, 1 or 0, index) with its node, and "patcherdomain_getmultigraph" (domain) with the graph.
#pragma once

#include "zub/base.h"
#include "zub/multigraph.h"

#ifdef __cplusplus
extern "C" {
#endif

// A patcher has one graph for each domain, from its first node to its last. Null and a null `graph`
// when the object is in no patcher.
multinode* patcherdomain_node_new(void* x, symbol* domain, long inputs, long outputs,
                                  multigraph** graph);
long patcherdomain_node_free(void* x, symbol* domain, multinode* node);
multigraph* patcherdomain_graph(void* x, symbol* domain); // framework only

// Ready-made methods for "connectionaccept", which refuses cycles, and for "patchlineupdate", which
// keeps the graph like the cords.
long patcherdomain_simple_connectionaccept(void* source, void* destination, long outlet,
                                           long inlet);
long patcherdomain_simple_patchlineupdate(void* x, void* line, long type, void* source, long outlet,
                                          void* destination, long inlet);
// From right to left.
long patcherdomain_patchline_cmpfn(const multiedge* a, const multiedge* b); // framework only

// Arrays of inlets (the proxies, without the object's own first one) and of outlets, which end with
// null. The object's class frees them.
long patcherdomain_makeinlets(void* x, long count, void*** inlets, long* current);
long patcherdomain_makeoutlets(void* x, long count, void*** outlets, const char* type);
long patcherdomain_inlets_resize(void* x, long count, void*** inlets, long oldcount);
long patcherdomain_outlets_resize(void* x, long count, void*** outlets, long oldcount,
                                  const char* type);
long patcherdomain_freeinlets(void* x, void** inlets);
long patcherdomain_freeoutlets(void* x, void** outlets); // the outlets go with the object

// Patchers whose classes come from this name space make their objects with `create` (name space,
// name, count, atoms), which may be null.
void patcherdomain_namespace_init(symbol* name_space, method create);
long patcherdomain_class_register(symbol* name_space, zubclass* c, long flags);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
