/*
 * Keeps one multigraph per patcher and domain, and puts a node in it for an object that takes
 * part. An object's node creation finds or makes the graph, and its node removal may take the
 * graph down again. Cords become edges: both ends are asked for their nodes, a cord that would
 * close a loop is refused, and an outlet's edges are sorted by the cords' endpoints. The rest
 * builds, resizes and frees arrays of inlets and outlets, and sets up a namespace with its box
 * classes.
 */
#include "zub/patcherdomain.h"

#include "kernel/checks.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "zub/class.h"
#include "zub/inlet.h"
#include "zub/jpatchline.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <map>
#include <utility>

// Graphs. They are registered too, so that others can attach to them, but a patcher that is being
// freed has lost its name already.

static std::map<std::pair<void*, symbol*>, multigraph*> s_graphs; // by patcher and domain

// Looks up without creating, so null means that no graph exists yet. The map has no lock of its
// own; make_graph and patcherdomain_node_free touch it only after passing through here.
multigraph* patcherdomain_graph(void* x, symbol* domain) {
    main_thread_only();
    const auto found = s_graphs.find({patcher_around(x), domain});
    return found == s_graphs.end() ? nullptr : found->second;
}

static multigraph* make_graph(void* patcher, symbol* domain) {
    symbol *name_space = nullptr, *name = nullptr;
    multigraph* const graph = multigraph_new(patcher, 0);
    if (!graph)
        return nullptr;
    // Zero from the lookup means the patcher is registered, and its name is then reused with the
    // domain as namespace. Without a name the graph still works, but is found through the map
    // alone.
    if (!object_findregisteredbyptr(&name_space, &name, patcher))
        object_register(name, domain, graph);
    return s_graphs[{patcher, domain}] = graph;
}

// Returns the node and, through graph, the multigraph holding it. On failure both are null.
multinode* patcherdomain_node_new(void* x, symbol* domain, long inputs, long outputs,
                                  multigraph** graph) {
    *graph = nullptr;
    void* const patcher = patcher_around(x);
    // The node comes before the graph, so a failed node leaves no empty graph behind in the map.
    multinode* const node = patcher ? multinode_new(inputs, outputs, x, KFLAG_REF) : nullptr;
    if (!node)
        return nullptr;
    *graph = patcherdomain_graph(x, domain);
    if (!*graph)
        *graph = make_graph(patcher, domain);
    if (!*graph) {
        object_free(node);
        return nullptr;
    }
    multigraph_add(*graph, node);
    return node;
}

long patcherdomain_node_free(void* x, symbol* domain, multinode* node) {
    if (!node)
        return 0;
    multigraph* const graph = patcherdomain_graph(x, domain);
    if (graph && !multigraph_remove(graph, node)) {
        // The entry goes before the graph is freed, so that no lookup can return a dying pointer.
        // The key is worked out afresh, so x must still lie in the patcher where the node was
        // made.
        s_graphs.erase({patcher_around(x), domain});
        object_free(graph);
    }
    object_free(node);
    return 0;
}

// Cords.

namespace {
struct connection {
    symbol* domain;
    multinode* source;
    multinode* destination;
};
} // namespace

// The source's outlet decides the domain, and the destination is asked for a node in that same
// domain. Without a domain neither end is asked and both nodes are null.
static connection ask_ends(void* source, long outlet, void* destination, long inlet) {
    constexpr long out = 1, in = 0;
    auto* const domain = (symbol*)object_method(source, "patcherdomain_getdomain"_sym, out, outlet);
    const auto node = [&](void* x, long direction, long index) {
        return domain ? (multinode*)object_method(x, "patcherdomain_getmultinode"_sym, domain,
                                                  direction, index)
                      : nullptr;
    };
    return {domain, node(source, out, outlet), node(destination, in, inlet)};
}

long patcherdomain_simple_connectionaccept(void* source, void* destination, long outlet,
                                           long inlet) {
    const connection c = ask_ends(source, outlet, destination, inlet);
    // If A already leads to B, a cord from B to A is refused because A has B as a descendant.
    return c.source && c.destination && c.source != c.destination &&
           !multinode_hasdescendant(c.destination, c.source);
}

// Compares x first and y only on a tie: (30, 10) against (20, 50) gives 1, and equal endpoints
// give 0 either way round.
long patcherdomain_patchline_cmpfn(const multiedge* a, const multiedge* b) {
    double ax = 0, ay = 0, bx = 0, by = 0;
    jpatchline_get_endpoint(a->data, &ax, &ay);
    jpatchline_get_endpoint(b->data, &bx, &by);
    return ax > bx || (ax == bx && ay > by);
}

long patcherdomain_simple_patchlineupdate(void* x, void* line, long type, void* source, long outlet,
                                          void* destination, long inlet) {
    // Only the source end acts, so a cord reported to both of its objects changes the graph once.
    if (x != source || !destination)
        return 0;
    const connection c = ask_ends(source, outlet, destination, inlet);
    auto* const graph =
        (multigraph*)(c.domain ? object_method(source, "patcherdomain_getmultigraph"_sym, c.domain)
                               : nullptr);
    if (!graph || !c.source || !c.destination)
        return 0;
    if (type == LINEUPDATE_DISCONNECTED) {
        multigraph_disconnect(graph, c.source, outlet, c.destination, inlet);
        return 0;
    }
    if (type == LINEUPDATE_CONNECTED) {
        // A node without inputs takes no edge, not even at inlet 0; the nonzero result reports the
        // refusal.
        if (inlet == 0 && c.destination->inputcount == 0)
            return -1;
        if (const long failed = multigraph_connect(graph, c.source, outlet, c.destination, inlet,
                                                   line, KFLAG_REF)) {
            object_error(source, "infinite loop connecting outlet %ld to (%s) inlet %ld", outlet,
                         object_classname(destination)->name, inlet);
            return failed;
        }
    }
    // Reached after a connection and for the other update types, but not after a disconnection,
    // which returned above. The bound check guards the index into outputs, and a single edge needs
    // no sorting.
    if (outlet < c.source->outputcount && linklist_getsize(c.source->outputs[outlet]) > 1)
        linklist_sort(c.source->outputs[outlet], (method)patcherdomain_patchline_cmpfn);
    return 0;
}

// Inlets and outlets.

static void** new_array(long count) {
    // One cleared slot beyond count leaves a null at the end, which patcherdomain_freeinlets
    // relies on to stop.
    return (void**)sysmem_newptrclear((count + 1) * sizeof(void*));
}

static void replace_array(void*** array, void** made) {
    sysmem_freeptr(*array);
    *array = made;
}

// The object's own first inlet has no slot, so inlet i sits at i - 1. A count of 3 makes proxies 2
// and 1, in slots 1 and 0; a count below 2 leaves the array null.
long patcherdomain_makeinlets(void* x, long count, void*** inlets, long* current) {
    *inlets = count < 2 ? nullptr : new_array(count - 1);
    for (long i = count - 1; *inlets && i > 0; --i) // each comes to the left of those before
        (*inlets)[i - 1] = proxy_new(x, i, current);
    return 0;
}

long patcherdomain_makeoutlets(void* x, long count, void*** outlets, const char* type) {
    *outlets = count < 1 ? nullptr : new_array(count);
    // Runs from last to first, as with the inlets, so that slot 0 ends up with the leftmost
    // outlet.
    for (long i = count - 1; *outlets && i >= 0; --i)
        (*outlets)[i] = outlet_new(x, type);
    return 0;
}

long patcherdomain_inlets_resize(void* x, long count, void*** inlets, long oldcount) {
    if (!object_class(x)->noinlet) { // its own first inlet is no proxy
        --count;
        --oldcount;
    }
    count = std::max(count, 0l);
    oldcount = *inlets ? std::max(oldcount, 0l) : 0;
    void** const made = new_array(count);
    if (!made)
        return 0;
    // With no old array oldcount is 0, so made only stands in as a valid source and nothing is
    // copied.
    std::copy_n(*inlets ? *inlets : made, std::min(count, oldcount), made);
    // Going from 2 to 4 inlets with an own first inlet means 1 to 3 proxies: slot 0 is kept, slots
    // 1 and 2 are appended.
    for (long i = oldcount; i < count; ++i)
        made[i] = proxy_append(x, i, nullptr);
    // Surplus proxies are read from the old array, which therefore has to live until replace_array
    // frees it.
    for (long i = oldcount; i-- > count;)
        proxy_delete((*inlets)[i]);
    replace_array(inlets, made);
    return 0;
}

long patcherdomain_outlets_resize(void* x, long count, void*** outlets, long oldcount,
                                  const char* type) {
    count = std::max(count, 0l);
    void** const made = count ? new_array(count) : nullptr;
    // Zero outlets need no array, so null is a failure only for a positive count. Leaving here
    // keeps the old outlets and array as they were.
    if (count && !made)
        return 0;
    // Deleting from the highest index down keeps the lower positions valid for outlet_nth.
    for (long i = oldcount; i-- > count;)
        outlet_delete(outlet_nth(x, i));
    if (*outlets)
        std::copy_n(*outlets, std::min(count, oldcount), made);
    for (long i = oldcount; i < count; ++i)
        made[i] = outlet_append(x, nullptr, type ? gensym(type) : nullptr);
    replace_array(outlets, made);
    return 0;
}

long patcherdomain_freeinlets(void*, void** inlets) {
    for (void** each = inlets; each && *each; ++each)
        object_free(*each);
    sysmem_freeptr(inlets);
    return 0;
}

// Frees the array alone; unlike the proxies above, the outlets in it are not freed here.
long patcherdomain_freeoutlets(void*, void** outlets) {
    sysmem_freeptr(outlets);
    return 0;
}

// Classes.

void patcherdomain_namespace_init(symbol* name_space, method create) {
    main_thread_only();
    symbol* const factories = "jpatcher_classfactory"_sym;
    if (create && !object_findregistered(factories, name_space))
        object_register(factories, name_space,
                        object_new("nobox"_sym, factories, name_space, (void*)create));
    // newobj stands for both classes, since the loop below copies it together with comment.
    if (class_getifloaded(name_space, "newobj"_sym))
        return;
    for (symbol* each : {"newobj"_sym, "comment"_sym})
        class_copy("box"_sym, each, name_space, each);
}

long patcherdomain_class_register(symbol* name_space, zubclass* c, long) {
    const long failed = class_register(name_space, c);
    c->flags |= CLASS_FLAG_BOX; // only now: it would land among all boxes
    return failed;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
