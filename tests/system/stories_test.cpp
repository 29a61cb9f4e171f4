// What clocks, queues, graphs and files do while many calls change the same ones.
#include "system/clock.h"
#include "system/qelem.h"
#include "tests/support/callstory.h"
#include "zub/clock.h"
#include "zub/eventcontext.h"
#include "zub/multigraph.h"
#include "zub/qelem.h"

namespace {

// Records what runs because of a story's calls. Clocks, queue elements and deferred calls end in
// ran or ran_with, which append to s_ran, and happened hands that text over. Both then call act,
// so a story can also change things from inside a running function.
class SystemStories : public CallStory {
protected:
    void SetUp() override {
        CallStory::SetUp();
        present = this;
        // Taking the text also empties it, so a report holds only what ran since the last one. A
        // run of "a" outside an event gives "runs a, " once, and then nothing until something runs
        // again.
        happened = [] { return s_ran.empty() ? "" : "runs " + std::exchange(s_ran, {}) + "\n"; };
    }
    // Clocks and queues take plain functions, which cannot capture the fixture and reach it
    // through this pointer.
    static inline SystemStories* present;
    static inline std::string s_ran;

    // The argument is the owner that the clock or element was made with; named filled it with a
    // readable name, so it can be printed directly. The event class is added only while an event
    // context exists.
    static void ran(const char* name) {
        const eventcontext* const context = eventcontext_get();
        s_ran += std::string(name) + (context ? " in " + std::to_string(context->eventclass) : "") +
                 ", ";
        act();
    }
    // The counterpart for deferred messages: the receiver is looked up by its name in the story,
    // and the message and its arguments are written out, so lost or altered arguments show.
    static long ran_with(receiver* x, symbol* s, long count, atom* atoms) {
        s_ran += present->called(x) + " " + s->name + " [" + describe(count, atoms) + "], ";
        act();
        return 0;
    }
    // What the next function does that runs.
    static inline std::function<void()> next;
    // The stored work is taken out before it is called. It therefore runs once, and may itself
    // store new work for the run after it.
    static void act() {
        if (next)
            std::exchange(next, nullptr)();
    }
};

// As long as an object: clocks look whether they belong to one.
void* named(symbol* name) {
    // Entries of a map do not move, so the address stays valid as long as the program runs, and
    // the same symbol gets the same address again.
    static std::map<symbol*, std::array<char, sizeof(object) + 64>> names;
    // New entries are filled with zeros and at most 60 characters are copied, so the name is
    // terminated however long it is.
    return strncpy(names[name].data(), name->name, 60);
}

} // namespace

// Offers a function to the stories under its own name, for those whose parameters need no
// adapting.
#define ADD(function) add(#function, function)

TEST_F(SystemStories, OfClocksAndQueues) {
    static scheduler* s_own;
    prepare = [] { s_own = scheduler_new(); };
    // Work that never ran is dropped, as it may refer to clocks or elements of the story that is
    // over. The exchange leaves no pointer to the freed scheduler, so ending twice does no harm.
    ended = [] {
        next = nullptr;
        if (s_own)
            freeobject(std::exchange(s_own, nullptr));
    };
    shows<struct clock>(
        [](struct clock* c) { return std::string(clock_isset_nolock(c) ? "set" : "rests"); });
    shows<qelem>([](qelem* q) { return std::string(q->set ? "set" : "rests"); });
    make(
        "clock", +[](symbol* called) { return clock_new(named(called), (method)ran); });
    // Needs the scheduler that prepare makes, whereas "clock" does without one.
    make(
        "ownclock",
        +[](symbol* called) { return clock_new_withscheduler(named(called), (method)ran, s_own); });
    // Elements are given their own way to be freed, qelem_free.
    make(
        "element", +[](symbol* called) { return qelem_new(named(called), (method)ran); },
        [](void* q) { qelem_free((qelem*)q); });
    make(
        "receiver", +[](const char* called) { return receiver_new(called); });
    add(
        "pass", +[](double time) { present->pass_time(time); }); // much, as the machine may rest
    // Runs the story's scheduler up to a time counted from its own present: at 100, a step of 20
    // runs it to 120.
    add(
        "own", +[](double time) {
            double now = 0;
            scheduler_gettime(s_own, &now);
            scheduler_run(s_own, now + time);
        });
    add(
        "shift", +[](double time) { scheduler_shift(s_own, time); });
    add(
        "chain", +[](long on) { scheduler_chaintoglobal(s_own, on); });
    ADD(clock_delay);
    ADD(clock_fdelay);
    ADD(clock_fdelay2);
    ADD(clock_unset);
    ADD(clock_execute);
    ADD(clock_set_mainthread);
    add(
        "owner", +[](struct clock* c, receiver* x) { clock_setowner(c, x); });
    // Clocks and queue elements are purged by separate functions, and a receiver may own both.
    add(
        "purge", +[](receiver* x) {
            scheduler_purgeclocks(nullptr, x);
            sched_purgeqelems(x);
        });
    // The next one that runs does this, too.
    add(
        "nextdelays", +[](struct clock* c, double time) { next = [=] { clock_fdelay(c, time); }; });
    // Covers a clock that is unset from inside a running function, perhaps its own.
    add(
        "nextunsets", +[](struct clock* c) { next = [=] { clock_unset(c); }; });
    add(
        "nextqueues", +[](qelem* q) { next = [=] { qelem_set(q); }; });
    add(
        "nextdefers", +[](receiver* x, symbol* s, long count, atom* atoms) {
            // The arguments are copied into the stored work, because it runs after this call has
            // returned and the story's array may be gone.
            next = [=, all = std::vector<atom>(atoms, atoms + count)] {
                defer_low(x, (method)ran_with, s, (long)all.size(), all.data());
            };
        });
    ADD(qelem_set);
    ADD(qelem_front);
    ADD(qelem_unset);
    ADD(qelem_idleset);
    ADD(qelem_idlefront);
    ADD(qelem_idleunset);
    add(
        "elementowner", +[](qelem* q, receiver* x) { qelem_setowner(q, x); });
    ADD(sched_dequeue);
    ADD(sched_idledequeue);
    ADD(sysqelem_dequeue);
    // Sets both limits, lets the queue and then the clocks run under them, and puts the former
    // values back, so later calls of the story are not slowed down.
    add(
        "throttle", +[](long n) { // elements a pass, clocks a poll
            long was = 0, polled = 0;
            sched_setqueuethrottle(n, &was);
            sched_setpollthrottle(n, &polled);
            sched_dequeue();
            present->pass_time(50);
            sched_setqueuethrottle(was, nullptr);
            sched_setpollthrottle(polled, nullptr);
        });
// Wraps a function that defers a message, so that the story supplies receiver, message and
// arguments while the method is ran_with. The name in the story is the function's own.
#define DEFER(function)                                                                            \
    add(                                                                                           \
        #function, +[](receiver* x, symbol* s, long count, atom* atoms) {                          \
            function(x, (method)ran_with, s, count, atoms);                                        \
        })
    DEFER(defer);
    DEFER(defer_medium);
    DEFER(defer_low);
    DEFER(defer_front);
    DEFER(defer_sys_low);
#undef DEFER
// The same for functions that take a delay, which stands before the message.
#define DEFER(function)                                                                            \
    add(                                                                                           \
        #function, +[](receiver* x, long delay, symbol* s, long count, atom* atoms) {              \
            function(x, (method)ran_with, delay, s, count, atoms);                                 \
        })
    DEFER(schedule_delay);
    DEFER(schedule_defer);
    DEFER(schedule_fdelay);
    DEFER(schedule_fdefer);
#undef DEFER
    // Comes last, as the story file may use any of the calls registered above.
    tell("tests/system/stories/clocks.txt");
}

TEST_F(SystemStories, OfGraphs) {
    static multigraph* s_graph;
    prepare = [] { s_graph = multigraph_new(nullptr, 0); };
    ended = [] {
        if (s_graph)
            object_free(std::exchange(s_graph, nullptr));
    };
    // The former function is copied first, since the new one calls it and would otherwise call
    // itself without end.
    const auto state = story.state;
    story.state = [this, state] {
        ToldStory::State all = state();
        // Lists the members and then the edges, as in "nodes a b; sources a; sinks b; a0-b1",
        // where outlet 0 of a leads to inlet 1 of b. A node in the wrong list or an edge left
        // behind changes the text.
        std::string text;
        for (const auto& [what, list] : {std::pair{"nodes", s_graph->nodes},
                                         {"sources", s_graph->sources},
                                         {"sinks", s_graph->sinks}}) {
            text += std::string(text.empty() ? "" : "; ") + what;
            for (linklistelem* each = list->head; each; each = each->next)
                text += " " + called(each->thing);
        }
        for (linklistelem* each = s_graph->edges->head; each; each = each->next) {
            auto* const e = (multiedge*)each->thing;
            text += "; " + called(e->source) + std::to_string(e->outlet) + "-" +
                    called(e->destination) + std::to_string(e->inlet);
        }
        all["graph"] = text;
        return all;
    };
    shows<multinode>([](multinode* x) {
        return std::to_string(x->connectedinputs) + " of " + std::to_string(x->inputcount) +
               " in, " + std::to_string(x->connectedoutputs) + " of " +
               std::to_string(x->outputcount) + " out";
    });
    // The mask keeps both counts between 0 and 3, whatever number a story holds: 5 becomes 1 and
    // -1 becomes 3.
    make(
        "node",
        +[](long in, long out) { return multinode_new(in & 3, out & 3, nullptr, KFLAG_DATA); },
        [](void* x) {
            // The node leaves the graph before it is freed, or the graph's lists would still point
            // to it.
            multigraph_remove(s_graph, (multinode*)x);
            object_free(x);
        });
    add(
        "put", +[](multinode* x) { return multigraph_add(s_graph, x); });
    // Unlike freeing, this leaves the node alive, so a story can put it back.
    add(
        "take", +[](multinode* x) { return multigraph_remove(s_graph, x); });
    add(
        "connect", +[](multinode* from, long out, multinode* to, long in) {
            return multigraph_connect(s_graph, from, out, to, in, nullptr, KFLAG_DATA);
        });
    // Takes the same arguments as "connect", so a story can try one connection under both sets of
    // rules.
    add(
        "anyway", +[](multinode* from, long out, multinode* to, long in) {
            return multigraph_connect_relaxed(s_graph, from, out, to, in, nullptr, KFLAG_DATA);
        });
    add(
        "disconnect", +[](multinode* from, long out, multinode* to, long in) {
            return multigraph_disconnect(s_graph, from, out, to, in);
        });
    add(
        "alone", +[](multinode* x) { multigraph_disconnectnode(s_graph, x); });
    ADD(multinode_resizeio);
    ADD(multinode_hasdescendant);
    // Only the bits of 0x69 are let through to the walk. The visitor adds names as it meets them,
    // so the order of the visit is recorded too.
    add(
        "walk", +[](multinode* x, long flags) {
            s_ran += "walk: ";
            multinode_iterfun(
                x, flags & (0x1 | 0x8 | 0x20 | 0x40),
                (method) +
                    [](multinode* x, void*) {
                        s_ran += present->called(x) + " ";
                        return 0L;
                    },
                nullptr);
        });
    // Gives the nodes in order of dependency, or names a node on a cycle when there is no chain.
    // The text goes back as a symbol, so the story can show it as the result; the list belongs to
    // the caller and is freed here.
    add(
        "order", +[] {
            multinode* cycle = nullptr;
            _linklist* const chain = multigraph_dependency_chain(s_graph, &cycle);
            std::string all = chain ? "" : "cycle at " + present->called(cycle);
            for (linklistelem* each = chain ? chain->head : nullptr; each; each = each->next)
                all += present->called(each->thing) + " ";
            if (chain)
                object_free(chain);
            return gensym(all.c_str());
        });
    tell("tests/system/stories/graphs.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
