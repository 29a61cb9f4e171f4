/*
 * Keeps directed graphs, sorts their nodes so that each follows what feeds it, and runs a callback
 * over them on several threads. An edge stands in the list of its outlet and in that of its inlet,
 * and both nodes count their connections; the graph derives its sources and sinks from these
 * counts. A scheduler reads the order once, when it is made. In a pass, workers acquire a node,
 * call back and release it, which readies its successors; multigraph_scheduler_complete prepares
 * the next pass. Only the scheduler locks. multigraph_init must run first, as it makes the
 * classes.
 */
#include "zub/multigraph.h"

#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/sysparallel.h"

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

static zubclass* s_nodeclass;
static zubclass* s_edgeclass;
static zubclass* s_graphclass;
static zubclass* s_schedulerclass;

// Calls with each edge; the list may not change meanwhile.
template <class Function> static void each_edge(const _linklist* list, Function function) {
    // An edge can't be taken out from inside `function`, since `e` is still needed for the next
    // step. Callers that remove edges collect them first.
    for (const linklistelem* e = list->head; e; e = e->next)
        if (e->thing)
            function((multiedge*)e->thing);
}

template <class Function> static void each_edge(_linklist** lists, long count, Function function) {
    for (long i = 0; i < count; ++i)
        each_edge(lists[i], function);
}

static _linklist* new_list(long flags) {
    _linklist* const x = linklist_new();
    if (x) {
        linklist_flags(x, flags);
        linklist_readonly(x, 1); // whoever owns a graph uses it on one thread
    }
    return x;
}

static void free_data(void* data, uint64_t flags) {
    // Flags of 0 mean an object that is freed with its owner. With KFLAG_REF or KFLAG_DATA the
    // data remains somebody else's.
    if (!data || flags & (KFLAG_REF | KFLAG_DATA))
        return;
    if (flags & KFLAG_MEMORY)
        sysmem_freeptr(data);
    else
        freeobject(data);
}

// Nodes and edges.

static bool resize_lists(_linklist**& lists, int64_t& count, long wanted) {
    wanted = std::max(wanted, 0l);
    // One element more than needed, so that a node without inlets gets a block too and null means
    // nothing but failure.
    auto** const resized = (_linklist**)sysmem_newptrclear((wanted + 1) * sizeof(_linklist*));
    if (!resized)
        return false;
    for (long i = 0; i < wanted; ++i) {
        // Lists that stay are handed over with their edges. The node's own array isn't touched
        // until nothing can fail any more, so after false it is as before.
        resized[i] = i < count ? lists[i] : new_list(KFLAG_REF);
        if (!resized[i]) {
            // Frees only the lists made here, as the first `count` still belong to the node.
            // Growing from 2 to 5 and failing at 4, it frees 3 and 2.
            while (i-- > count)
                object_free(resized[i]);
            sysmem_freeptr(resized);
            return false;
        }
    }
    // When the node shrinks, the lists at the end go, but not the edges in them: those lists only
    // refer to edges.
    for (long i = wanted; i < count; ++i)
        object_free(lists[i]);
    sysmem_freeptr(lists);
    lists = resized;
    count = wanted;
    return true;
}

multinode* multinode_new(long inputs, long outputs, void* data, long flags) {
    auto* const x = (multinode*)object_alloc(s_nodeclass);
    if (!x)
        return nullptr;
    if (!resize_lists(x->inputs, x->inputcount, inputs) ||
        !resize_lists(x->outputs, x->outputcount, outputs)) {
        // The data isn't set yet, so it isn't freed with the node and remains the caller's.
        object_free(x);
        return nullptr;
    }
    x->data = data;
    x->dataflags = flags;
    return x;
}

static void multinode_free(multinode* x) {
    for (long i = 0; i < x->inputcount; ++i)
        object_free(x->inputs[i]);
    for (long i = 0; i < x->outputcount; ++i)
        object_free(x->outputs[i]);
    sysmem_freeptr(x->inputs);
    sysmem_freeptr(x->outputs);
    free_data(x->data, x->dataflags);
}

// Edges of inlets or outlets that go are not disconnected. They stay in the graph, in the list at
// their other end and in the counts of both nodes; multigraph_remove finds them by these counts.
long multinode_resizeio(multinode* x, long inputs, long outputs) {
    resize_lists(x->inputs, x->inputcount, inputs);
    resize_lists(x->outputs, x->outputcount, outputs);
    return -1;
}

// Enters the edge into both lists but leaves the nodes' counts alone; multinode_connect adds
// those. Null for a missing node or an index out of range.
multiedge* multiedge_new(multinode* source, long outlet, multinode* destination, long inlet,
                         void* data, long flags) {
    if (!source || !destination || outlet < 0 || outlet >= source->outputcount || inlet < 0 ||
        inlet >= destination->inputcount)
        return nullptr;
    auto* const x = (multiedge*)object_alloc(s_edgeclass);
    if (!x)
        return nullptr;
    x->source = source;
    x->outlet = outlet;
    x->destination = destination;
    x->inlet = inlet;
    if (linklist_append(source->outputs[outlet], x) < 0 ||
        linklist_append(destination->inputs[inlet], x) < 0) {
        // One of the lists may have taken the edge already and must not keep a pointer to it.
        multiedge_disconnect(x, nullptr);
        object_free(x);
        return nullptr;
    }
    x->data = data; // from here on it is freed with the edge
    x->dataflags = flags;
    return x;
}

// Doesn't touch the lists of the nodes, so an edge has to be disconnected before it is freed.
static void multiedge_free(multiedge* x) {
    free_data(x->data, x->dataflags);
}

multiedge* multinode_connect(multinode* source, long outlet, multinode* destination, long inlet,
                             void* data, long flags) {
    multiedge* const x = multiedge_new(source, outlet, destination, inlet, data, flags);
    if (x) {
        ++source->connectedoutputs;
        ++destination->connectedinputs;
    }
    return x;
}

// Of several edges between the same outlet and inlet this finds the first in the list.
static multiedge* find_edge(multinode* source, long outlet, multinode* destination, long inlet) {
    multiedge* found = nullptr;
    if (source && outlet >= 0 && outlet < source->outputcount)
        each_edge(source->outputs[outlet], [&](multiedge* e) {
            if (!found && e->destination == destination && e->inlet == inlet)
                found = e;
        });
    return found;
}

// The reverse of multinode_connect, without freeing the edge. The counts go down even where the
// inlet or outlet no longer exists, as they still included the edge.
static void detach(multiedge* x) {
    --x->source->connectedoutputs;
    --x->destination->connectedinputs;
    multiedge_disconnect(x, nullptr);
}

// The edge is returned and not freed. No graph is told: its edges, sources and sinks are kept
// right by multigraph_disconnect instead.
multiedge* multinode_disconnect(multinode* source, long outlet, multinode* destination,
                                long inlet) {
    multiedge* const x = find_edge(source, outlet, destination, inlet);
    if (x)
        detach(x);
    return x;
}

// Leaves the lists of `except` as they are, and the counts of both nodes too.
void multiedge_disconnect(multiedge* x, multinode* except) {
    // The inlet or outlet may have gone, and its list with it.
    if (x->source != except && x->outlet < x->source->outputcount)
        linklist_chuckobject(x->source->outputs[x->outlet], x);
    if (x->destination != except && x->inlet < x->destination->inputcount)
        linklist_chuckobject(x->destination->inputs[x->inlet], x);
}

// Walks.

void multinode_iterfun(multinode* x, long flags, method fn, void* arg) {
    // The walk goes depth first over a stack of its own, so a long chain of nodes doesn't use up
    // the thread's stack. `next` is the index of the edge to follow when the walk comes back to
    // this node.
    struct step {
        multinode* node;
        std::vector<multiedge*> edges; // the function may change the graph
        size_t next = 0;
    };
    const bool upstream = flags & MULTINODE_ITER_UPSTREAM;
    std::unordered_set<void*> given;
    // Only the nodes between the start and the current one. A node that two branches lead to is
    // therefore walked twice, unless MULTINODE_ITER_ONCE is set.
    std::unordered_set<multinode*> on_path;
    std::vector<step> path;
    const auto give = [&](void* item) { return fn(item, arg) && flags & MULTINODE_ITER_BREAK; };
    const auto item_of = [&](multinode* node) {
        return flags & MULTINODE_ITER_DATA ? node->data : node;
    };
    const auto enter = [&](multinode* node) {
        // A node that closes a cycle is given but not entered again: with a feeding b and b
        // feeding a, a walk from a gives b, then a, and ends.
        if (!on_path.insert(node).second)
            return; // a cycle
        step& made = path.emplace_back(node);
        each_edge(upstream ? node->inputs : node->outputs,
                  upstream ? node->inputcount : node->outputcount,
                  [&](multiedge* e) { made.edges.push_back(e); });
    };

    // Without MULTINODE_ITER_SELF the start isn't given here; when edges are wanted, the flag has
    // no effect.
    if (flags & MULTINODE_ITER_SELF && !(flags & MULTINODE_ITER_EDGES)) {
        given.insert(x);
        if (give(item_of(x)))
            return;
    }
    enter(x);
    while (!path.empty()) {
        step& here = path.back();
        if (here.next == here.edges.size()) {
            on_path.erase(here.node);
            path.pop_back();
            continue;
        }
        multiedge* const edge = here.edges[here.next++];
        multinode* const neighbour = upstream ? edge->source : edge->destination;
        const bool wants_edges = flags & MULTINODE_ITER_EDGES;
        if (flags & MULTINODE_ITER_ONCE &&
            !given.insert(wants_edges ? (void*)edge : neighbour).second)
            continue; // what follows it was given, too
        // A break skips the neighbour's own edges and the remaining ones of this node. The walk
        // then goes on with the node before it on the path.
        if (give(wants_edges ? edge : item_of(neighbour)))
            here.next = here.edges.size();
        else if (!(flags & MULTINODE_ITER_NEIGHBOURS))
            enter(neighbour);
    }
}

// A node is its own descendant only if a cycle leads back to it.
long multinode_hasdescendant(multinode* x, multinode* target) {
    std::unordered_set<multinode*> seen;
    std::vector<multinode*> open = {x};
    while (!open.empty()) {
        multinode* const node = open.back();
        open.pop_back();
        bool found = false;
        each_edge(node->outputs, node->outputcount, [&](multiedge* e) {
            // Compared before `seen` is asked, so the target is noticed on whichever edge reaches
            // it.
            found |= e->destination == target;
            if (seen.insert(e->destination).second)
                open.push_back(e->destination);
        });
        if (found)
            return 1;
    }
    return 0;
}

namespace {
// Numbers nodes in the order in which they are met on the way to what feeds them, but each behind
// all that it feeds. The chain is that order read backwards.
class Chain {
public:
    explicit Chain(multinode** cycle) : found(cycle) {
        if (found)
            *found = nullptr;
    }

    // With a feeding b and c, and both feeding d, adding d gives d 1, b 2, c 3 and a 4; read
    // backwards that is a, c, b, d. May be called again for another end: the numbers go on, and
    // what both share is kept once.
    bool add(multinode* last) {
        std::vector<multinode*> open{last}, met;
        numbers[last] = ++newest;
        while (!open.empty()) {
            multinode* const node = open.back();
            open.pop_back();
            bool circular = false;
            each_edge(node->inputs, node->inputcount, [&](multiedge* e) {
                // Numbers start at 1, so the 0 of a new entry means that the node wasn't met
                // before.
                int64_t& number = numbers[e->source];
                if (!number) {
                    number = ++newest;
                    met.push_back(e->source);
                } else if (!circular && number <= numbers[node]) {
                    // The feeder was met earlier and would come after this node in the chain. If a
                    // feeds b and both feed d, then d has 1, a 2 and b 3; at b, a is moved to 4,
                    // which gives a, b, d.
                    circular = !move(e->source, node);
                }
            });
            if (circular) {
                if (found)
                    *found = node;
                return false;
            }
            // `open` is taken from its end, hence the reversal.
            open.insert(open.end(), met.rbegin(), met.rend()); // the first one comes first
            met.clear();
        }
        return true;
    }

    _linklist* finish() const {
        std::vector<std::pair<int64_t, multinode*>> all;
        for (const auto& [node, number] : numbers)
            all.emplace_back(number, node);
        // The highest number is the node farthest up, so it comes first.
        std::ranges::sort(all, std::greater());
        _linklist* const list = new_list(KFLAG_REF);
        for (const auto& [number, node] : all)
            linklist_append(list, node);
        return list;
    }

private:
    // Behind `visited`, with all that feeds it. False: that is `visited` itself.
    bool move(multinode* first, const multinode* visited) {
        // `open` marks the nodes between `first` and the current one, `done` those whose feeders
        // were all visited.
        enum state { unseen, open, done };
        std::unordered_map<multinode*, state> states;
        std::vector<multinode*> path{first}, moved;
        while (!path.empty()) {
            multinode* const node = path.back();
            state& here = states[node];
            // A node is on top again once its feeders are finished, and goes into `moved` after
            // them. One that was pushed twice is `done` the second time and is dropped.
            if (here != unseen) {
                if (here == open)
                    moved.push_back(node);
                here = done;
                path.pop_back();
                continue;
            }
            here = open;
            bool circular = node == visited;
            each_edge(node->inputs, node->inputcount, [&](multiedge* e) {
                const state source = states[e->source];
                // A feeder that is still open closes a cycle.
                circular |= source == open;
                // Feeders without a number are left out: when `add` reaches them they get a higher
                // one anyway.
                if (source == unseen && numbers.count(e->source))
                    path.push_back(e->source);
            });
            if (circular)
                return false;
        }
        // `moved` has the feeders first, so backwards `first` gets the lowest of the new numbers
        // and each feeder a higher one than what it feeds. Nothing is renumbered before the whole
        // way is known to be free of cycles.
        for (auto node = moved.rbegin(); node != moved.rend(); ++node)
            numbers[*node] = ++newest;
        return true;
    }

    multinode** found;
    int64_t newest = 0;
    std::unordered_map<multinode*, int64_t> numbers;
};
} // namespace

// Null if there is a cycle; *cycle is then the node at which it was noticed. Otherwise the caller
// frees the list, which only refers to the nodes.
_linklist* multinode_dependency_chain(multinode* x, multinode** cycle) {
    Chain chain(cycle);
    return chain.add(x) ? chain.finish() : nullptr;
}

_linklist* multigraph_dependency_chain(multigraph* x, multinode** cycle) {
    Chain chain(cycle);
    // Starts from each sink in turn with the same numbers, so a node that feeds several sinks is
    // listed once, before all of them.
    for (const linklistelem* e = x->sinks->head; e; e = e->next)
        if (e->thing && !chain.add((multinode*)e->thing))
            return nullptr;
    return chain.finish();
}

// Graphs.

multigraph* multigraph_new(void* owner, long flags) {
    auto* const x = (multigraph*)object_alloc(s_graphclass);
    if (!x)
        return nullptr;
    x->owner = owner;
    x->flags = flags;
    x->nodes = new_list(KFLAG_OBJ);
    x->edges = new_list(KFLAG_OBJ);
    x->sources = new_list(KFLAG_REF);
    x->sinks = new_list(KFLAG_REF);
    if (!x->nodes || !x->edges || !x->sources || !x->sinks) {
        object_free(x);
        return nullptr;
    }
    return x;
}

static void multigraph_free(multigraph* x) {
    // Freeing an edge doesn't look at its nodes, so these may go first.
    for (_linklist* each : {x->sources, x->sinks, x->nodes, x->edges})
        object_free(each);
}

// Puts the node into the list of those without connections, or takes it out.
static void keep_ends(_linklist* ends, multinode* node, int64_t before, int64_t now) {
    if (before == 0 && now > 0)
        linklist_chuckobject(ends, node);
    else if (before > 0 && now == 0)
        linklist_append(ends, node);
}

namespace {
// Brings the graph's sources and sinks up to date when an edge has come or gone.
class Ends {
public:
    // Remembers the counts, so it has to be made before the edge is connected or detached, and
    // update called after.
    Ends(multigraph* x, multinode* from, multinode* to)
        : graph(x), source(from),
          destination(to), inputs{from->connectedinputs, to->connectedinputs},
          outputs{from->connectedoutputs, to->connectedoutputs} {}
    void update() {
        // Only the step between 0 and 1 matters. A second edge into the same node takes its count
        // from 1 to 2 and changes no list.
        keep_ends(graph->sources, destination, inputs[1], destination->connectedinputs);
        keep_ends(graph->sinks, source, outputs[0], source->connectedoutputs);
    }

private:
    multigraph* graph;
    multinode* source;
    multinode* destination;
    int64_t inputs[2], outputs[2];
};
} // namespace

// The node may have connections already; its counts decide whether it is entered as a source, a
// sink, both or neither. Returns the new number of nodes.
long multigraph_add(multigraph* x, multinode* node) {
    linklist_append(x->nodes, node);
    if (node->connectedinputs == 0)
        linklist_append(x->sources, node);
    if (node->connectedoutputs == 0)
        linklist_append(x->sinks, node);
    object_notify(x, "add"_sym, node);
    return linklist_getsize(x->nodes);
}

static void take_out(multigraph* x, multiedge* edge) {
    Ends ends(x, edge->source, edge->destination);
    detach(edge);
    // Sent while the edge is out of its nodes' lists but still alive and in the graph's, so that
    // listeners can read it.
    object_notify(x, "disconnect"_sym, edge);
    linklist_chuckobject(x->edges, edge);
    object_free(edge);
    ends.update();
}

void multigraph_disconnectnode(multigraph* x, multinode* node) {
    // Collected first, because take_out changes the lists that are being read.
    std::vector<multiedge*> edges;
    const auto collect = [&](multiedge* e) {
        // An edge from the node to itself is in both an outlet's and an inlet's list and would be
        // freed twice.
        if (!std::ranges::count(edges, e))
            edges.push_back(e);
    };
    each_edge(node->inputs, node->inputcount, collect);
    each_edge(node->outputs, node->outputcount, collect);
    for (multiedge* each : edges)
        take_out(x, each);
}

long multigraph_remove(multigraph* x, multinode* node) {
    multigraph_disconnectnode(x, node);
    // A count above 0 shows that edges remain which no list of this node holds. They are searched
    // for in the graph's own list, which is slower and therefore done only then.
    if (node->connectedinputs || node->connectedoutputs) { // edges of inlets that are gone
        std::vector<multiedge*> edges;
        each_edge(x->edges, [&](multiedge* e) {
            if (e->source == node || e->destination == node)
                edges.push_back(e);
        });
        for (multiedge* each : edges)
            take_out(x, each);
    }
    // The node leaves the lists but isn't freed here.
    linklist_chuckobject(x->nodes, node);
    linklist_chuckobject(x->sources, node);
    linklist_chuckobject(x->sinks, node);
    object_notify(x, "remove"_sym, node);
    return linklist_getsize(x->nodes);
}

// Refuses with -1 what would close a cycle: the edge is made only if `source` can't be reached
// from `destination`. multigraph_connect_relaxed leaves this check out.
long multigraph_connect(multigraph* x, multinode* source, long outlet, multinode* destination,
                        long inlet, void* data, long flags) {
    if (!source || !destination || source == destination ||
        multinode_hasdescendant(destination, source))
        return -1;
    return multigraph_connect_relaxed(x, source, outlet, destination, inlet, data, flags);
}

long multigraph_connect_relaxed(multigraph* x, multinode* source, long outlet,
                                multinode* destination, long inlet, void* data, long flags) {
    if (!x || !source || !destination)
        return 0;
    Ends ends(x, source, destination);
    multiedge* const edge = multinode_connect(source, outlet, destination, inlet, data, flags);
    if (!edge)
        return -1;
    if (linklist_append(x->edges, edge) < 0) {
        // Takes back the connection and its counts; ends.update() isn't called, as the graph's
        // sources and sinks weren't changed yet.
        detach(edge);
        edge->data = nullptr; // remains the caller's
        object_free(edge);
        return -1;
    }
    ends.update();
    object_notify(x, "connect"_sym, edge);
    return 0;
}

long multigraph_disconnect(multigraph* x, multinode* source, long outlet, multinode* destination,
                           long inlet) {
    if (!x || !source || !destination)
        return 0;
    multiedge* const edge = find_edge(source, outlet, destination, inlet);
    if (!edge)
        return -1;
    take_out(x, edge);
    return 0;
}

// Passes.

struct multigraph_scheduler {
    object ob;
    struct state {
        std::mutex lock; // guards the members below
        std::condition_variable changed;
        std::vector<multinode*> pending; // in the order in which they can run
        std::vector<multinode*> done;
        // A worker that waits for a node in multigraph_scheduler_acquire isn't counted.
        long active = 0; // workers that don't wait
        long ready = 0;  // nodes that can run now; -1 once all have
    } * state;
};

// Nodes that nothing feeds.
static long count_ready(const std::vector<multinode*>& nodes) {
    return std::ranges::count(nodes, 0, &multinode::connectedinputs);
}

multigraph_scheduler* multigraph_scheduler_new(multigraph* graph) {
    auto* const x = (multigraph_scheduler*)object_alloc(s_schedulerclass);
    if (!x)
        return nullptr;
    // Made with new, since the mutex and the vectors need their constructors, which object_alloc
    // can't run.
    x->state = new struct multigraph_scheduler::state;
    // Without a graph, or if it has a cycle, nothing is pending and a pass ends at once.
    if (_linklist* const chain = graph ? multigraph_dependency_chain(graph, nullptr) : nullptr) {
        for (const linklistelem* e = chain->head; e; e = e->next)
            x->state->pending.push_back((multinode*)e->thing);
        object_free(chain);
    }
    x->state->ready = count_ready(x->state->pending);
    return x;
}

static void multigraph_scheduler_free(multigraph_scheduler* x) {
    delete x->state;
}

// Waits until a node can run and takes it; null tells the worker that the pass is over.
multinode* multigraph_scheduler_acquire(multigraph_scheduler* x) {
    auto& s = *x->state;
    multinode* found = nullptr;
    std::unique_lock hold(s.lock);
    // The worker came here with its node done, so it counts as waiting until the wait is over.
    --s.active;
    s.changed.wait(hold, [&] { return s.ready != 0; });
    ++s.active;
    if (s.ready > 0) {
        // The first one that is ready is taken, so nodes run roughly in the order of the chain. A
        // node without inputs passes with 0 >= 0.
        const auto place = std::ranges::find_if(s.pending, [](const multinode* node) {
            return node->completedinputs >= node->connectedinputs;
        });
        if (place != s.pending.end()) {
            found = *place;
            s.pending.erase(place);
            s.done.push_back(found);
            --s.ready;
        }
    }
    // Each active worker will come back for a node, so a sleeping one is woken only for the
    // surplus: with 2 nodes left and 1 worker active, one more is called. It makes the same check
    // in its turn.
    const bool more = s.ready > s.active;
    hold.unlock();
    if (more)
        s.changed.notify_one();
    return found;
}

long multigraph_scheduler_release(multigraph_scheduler* x, multinode* node) {
    auto& s = *x->state;
    long made_ready = 0;
    std::unique_lock hold(s.lock);
    each_edge(node->outputs, node->outputcount, [&](multiedge* e) {
        // Each edge counts for itself: a node fed by two edges from the same source becomes ready
        // at the second. The equality holds once per pass, so no node is counted twice.
        if (++e->destination->completedinputs == e->destination->connectedinputs)
            ++made_ready;
    });
    // Back to 0 for the next pass; the node has run, so nobody asks for the count again in this
    // one.
    node->completedinputs = 0;
    s.ready += made_ready;
    // Nothing is left to take, though other workers may still be running their last nodes. The -1
    // ends the wait of all workers, and those that release later leave it as it is.
    const bool over = s.ready == 0 && s.pending.empty();
    if (over)
        s.ready = -1;
    const bool more = s.ready > s.active;
    hold.unlock();
    if (over)
        s.changed.notify_all();
    else if (more)
        s.changed.notify_one();
    return made_ready;
}

// Prepares the next pass. `done` holds the nodes in the order in which they were taken, which
// again has each one after its feeders. Call it when all workers have finished.
void multigraph_scheduler_complete(multigraph_scheduler* x) {
    auto& s = *x->state;
    std::lock_guard hold(s.lock);
    s.pending.swap(s.done);
    s.ready = count_ready(s.pending);
}

struct multigraph_parallel_iterator {
    sysparallel_task* task;
    multigraph_scheduler* scheduler;
    void* data;
    method callback;
};

multigraph_parallel_iterator* multigraph_parallel_iterator_new(multigraph_scheduler* scheduler,
                                                               void* data, method callback,
                                                               long workers, long priority) {
    auto x = std::make_unique<multigraph_parallel_iterator>();
    // The task gets the iterator as its data, which the worker procedure reads back; so the
    // iterator must outlive the task.
    x->task =
        sysparallel_task_new(x.get(), (method)multigraph_parallel_iterator_workerproc, workers);
    if (!x->task)
        return nullptr;
    x->task->priority = uint8_t(priority);
    x->scheduler = scheduler;
    // Without data the callback gets the iterator itself. multigraph_parallel_iterator_data makes
    // no such replacement.
    x->data = data ? data : x.get();
    x->callback = callback;
    return x.release();
}

void multigraph_parallel_iterator_free(multigraph_parallel_iterator* x) {
    if (x)
        object_free(x->task);
    delete x;
}

void multigraph_parallel_iterator_scheduler(multigraph_parallel_iterator* x,
                                            multigraph_scheduler* scheduler) {
    x->scheduler = scheduler;
}

void multigraph_parallel_iterator_data(multigraph_parallel_iterator* x, void* data) {
    x->data = data;
}

long multigraph_parallel_iterator_execute(multigraph_parallel_iterator* x) {
    auto& s = *x->scheduler->state;
    {
        std::lock_guard hold(s.lock);
        // With nothing to run no node would ever be released, and the workers would wait for ever.
        if (s.ready == 0 && s.pending.empty())
            return 0;
        // All workers count as active at the start, because each takes itself off when it first
        // asks for a node.
        s.active = x->task->active;
    }
    return sysparallel_task_execute(x->task);
}

void multigraph_parallel_iterator_workerproc(sysparallel_worker* worker) {
    auto* const x = (multigraph_parallel_iterator*)worker->data;
    // The callback runs without the lock. Its node is released only afterwards, so what it feeds
    // can't start before it has returned.
    while (multinode* const node = multigraph_scheduler_acquire(x->scheduler)) {
        x->callback(worker, node, x->data);
        multigraph_scheduler_release(x->scheduler, node);
    }
}

// Has to run before the first node, edge, graph or scheduler is made, as object_alloc needs these
// classes.
void multigraph_init() {
    const auto make = [](const char* name, auto free, long size) {
        zubclass* const c = class_new(name, nullptr, (method)free, size, nullptr, ATYPE_NOTHING);
        class_register("nobox"_sym, c);
        return c;
    };
    s_nodeclass = make("multinode", multinode_free, sizeof(multinode));
    s_edgeclass = make("multiedge", multiedge_free, sizeof(multiedge));
    s_schedulerclass =
        make("multigraph_scheduler", multigraph_scheduler_free, sizeof(multigraph_scheduler));
    s_graphclass = make("graph", multigraph_free, sizeof(multigraph));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
