// Directed graphs: nodes with numbered inlets and outlets, edges between them, an order in which
// each node follows those that feed it, and passes that run independent nodes on several threads.
//
// Whoever owns a graph edits and walks it on one thread. A pass takes its own locks.
#pragma once

#include "zub/base.h"
#include "zub/linklist.h"

#ifdef __cplusplus
extern "C" {
#endif

struct sysparallel_worker;

// `dataflags` say what happens to the data in the end, as in lists: KFLAG_OBJ, KFLAG_REF,
// KFLAG_DATA or KFLAG_MEMORY.
typedef struct multinode {
    object ob;
    uint64_t dataflags;
    void* data;
    int64_t inputcount;
    _linklist** inputs; // of edges, a list for each inlet
    int64_t connectedinputs;
    int64_t outputcount;
    _linklist** outputs;
    int64_t connectedoutputs;
    int32_t completedinputs; // during a pass
} multinode;

typedef struct multiedge {
    object ob;
    uint64_t dataflags;
    void* data;
    multinode* source;
    int64_t outlet;
    multinode* destination;
    int64_t inlet;
} multiedge;

// Tells who is attached: "add" and "remove" with the node, "connect" and "disconnect" with the
// edge.
typedef struct multigraph {
    object ob;
    int64_t flags;
    void* owner;
    _linklist* nodes;
    _linklist* edges;
    _linklist* sources; // nodes without connected inputs
    _linklist* sinks;   // nodes without connected outputs
} multigraph;

typedef struct multigraph_scheduler multigraph_scheduler;
typedef struct multigraph_parallel_iterator multigraph_parallel_iterator;

void multigraph_init(void);

// Nodes are freed with object_free, once they have left their graph.
multinode* multinode_new(long inputs, long outputs, void* data, long flags);
long multinode_resizeio(multinode* x, long inputs, long outputs); // always -1
// Null for an inlet or outlet that isn't there. multinode_connect counts the edge, too.
multiedge* multiedge_new(multinode* source, long outlet, multinode* destination, long inlet,
                         void* data, long flags);
multiedge* multinode_connect(multinode* source, long outlet, multinode* destination, long inlet,
                             void* data, long flags);
multiedge* multinode_disconnect(multinode* source, long outlet, multinode* destination,
                                long inlet);                // the caller frees it
void multiedge_disconnect(multiedge* x, multinode* except); // leaves the lists of that node alone

enum {
    MULTINODE_ITER_UPSTREAM = 0x1,
    MULTINODE_ITER_EDGES = 0x2, // the function gets edges, not nodes
    MULTINODE_ITER_DATA = 0x4,  // the function gets the nodes' data
    MULTINODE_ITER_ONCE = 0x8,
    MULTINODE_ITER_BREAK = 0x10,      // a result that isn't 0 skips the rest of that node's edges
    MULTINODE_ITER_NEIGHBOURS = 0x20, // no further than these
    MULTINODE_ITER_SELF = 0x40,       // begins with the node itself
};
void multinode_iterfun(multinode* x, long flags, method fn, void* arg); // fn(item, arg)
long multinode_hasdescendant(multinode* x, multinode* target);

// Every node behind all that feed it, in a list that the caller frees. Null when there is a cycle:
// `cycle`, which may be null, then receives a node of it.
_linklist* multinode_dependency_chain(multinode* x, multinode** cycle);
_linklist* multigraph_dependency_chain(multigraph* x, multinode** cycle);

multigraph* multigraph_new(void* owner, long flags);    // frees its nodes and edges with it
long multigraph_add(multigraph* x, multinode* node);    // the number of nodes
long multigraph_remove(multigraph* x, multinode* node); // disconnects it; the caller frees it
// -1 when there is no such inlet or outlet, or when the edge would close a cycle. The relaxed form
// lets cycles pass.
long multigraph_connect(multigraph* x, multinode* source, long outlet, multinode* destination,
                        long inlet, void* data, long flags);
long multigraph_connect_relaxed(multigraph* x, multinode* source, long outlet,
                                multinode* destination, long inlet, void* data, long flags);
long multigraph_disconnect(multigraph* x, multinode* source, long outlet, multinode* destination,
                           long inlet);
void multigraph_disconnectnode(multigraph* x, multinode* node);

// Hands the nodes of a graph to workers, each as soon as all that feeds it has run. Made for the
// graph as it is: after a change, make a new one. Freed with object_free.
multigraph_scheduler* multigraph_scheduler_new(multigraph* graph);
multinode* multigraph_scheduler_acquire(multigraph_scheduler* x); // waits; null: the pass is over
long multigraph_scheduler_release(multigraph_scheduler* x, multinode* node);
void multigraph_scheduler_complete(multigraph_scheduler* x); // between two passes

// One pass calls callback(worker, node, data) for each node, on so many threads. Without data, the
// callback gets the iterator.
multigraph_parallel_iterator* multigraph_parallel_iterator_new(multigraph_scheduler* scheduler,
                                                               void* data, method callback,
                                                               long workers, long priority);
void multigraph_parallel_iterator_free(multigraph_parallel_iterator* x);
void multigraph_parallel_iterator_scheduler(multigraph_parallel_iterator* x,
                                            multigraph_scheduler* scheduler);
void multigraph_parallel_iterator_data(multigraph_parallel_iterator* x, void* data);
long multigraph_parallel_iterator_execute(multigraph_parallel_iterator* x);
void multigraph_parallel_iterator_workerproc(struct sysparallel_worker* worker);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
