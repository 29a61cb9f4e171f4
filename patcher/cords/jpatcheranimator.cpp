/*
 * Keeps, for each patcher that asks, a list of moving cords and a clock that runs while the list
 * has entries. jpatcheranimator_addtask starts the clock with the first task; tick then gives each
 * cord the share of its time that has passed and drops those that are done. The tasks hold plain
 * pointers, so jpatcheranimator_canceltasks has to be called before a cord or its record goes.
 */
#include "patcher/cords/jpatcheranimator.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/keptpatcher.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <vector>

namespace {
struct task {
    _jpatchline* line;
    _jpatchline_animation* record;
    double start, duration;
};
} // namespace

struct _jpatcheranimator {
    object header;
    _jpatcher* patcher;
    struct clock* clock;
    std::vector<task>* tasks;
};

constexpr double between_frames = 33; // milliseconds

static double now() {
    double time = 0;
    clock_getftime(&time);
    return time;
}

// A cord may go when it is done, and others with it.
static void tick(_jpatcheranimator* x) {
    typedef void (*animate)(_jpatchline*, _jpatchline_animation*, double, long);
    const KeptPatcher kept(x->patcher);
    // A copy, because a call of "animate" may add or cancel tasks and so move the elements of the
    // list.
    const std::vector<task> all = *x->tasks;
    for (const task& each : all) {
        // Looked up again by its record, which is only compared: a task that an earlier call
        // cancelled may point to a freed cord.
        const auto place = std::find_if(x->tasks->begin(), x->tasks->end(),
                                        [&](const task& t) { return t.record == each.record; });
        if (place == x->tasks->end())
            continue;
        const double elapsed = now() - each.start;
        // After 100 of 400 milliseconds the cord gets 0.25. A clock that went back ends the
        // movement.
        const bool done = elapsed >= each.duration || elapsed < 0;
        // Erased before the call, which may free the cord; place wouldn't be valid afterwards
        // either.
        if (done)
            x->tasks->erase(place);
        ((animate)zgetfn(each.line, "animate"_sym))(each.line, each.record,
                                                    done ? 1 : elapsed / each.duration, done);
    }
    if (!x->tasks->empty())
        clock_fdelay(x->clock, between_frames);
}

long jpatcheranimator_addtask(_jpatcheranimator* x, _jpatchline* line,
                              _jpatchline_animation* record, double milliseconds) {
    if (sched_isstopped() || milliseconds <= 0)
        return 0;
    // If there are tasks already, the clock is set, or tick is running and sets it at its end.
    if (x->tasks->empty())
        clock_fdelay(x->clock, between_frames);
    x->tasks->push_back({line, record, now(), milliseconds});
    return 1;
}

void jpatcheranimator_canceltasks(_jpatcheranimator* x, _jpatchline* line) {
    std::erase_if(*x->tasks, [=](const task& each) { return each.line == line; });
    if (x->tasks->empty())
        clock_unset(x->clock);
}

static void animator_free(_jpatcheranimator* x) {
    // The clock goes first, so that no tick meets the deleted list.
    freeobject(x->clock);
    delete x->tasks;
}

_jpatcheranimator* jpatcheranimator_get(void* patcher) {
    void* known = nullptr;
    // A lookup that returns 0 has found the animator; for a null patcher, known is still null.
    if (!patcher || !object_obex_lookup(patcher, "##patcheranimator##"_sym, &known))
        return (_jpatcheranimator*)known;
    static zubclass* const c = class_new("jpatcheranimator", nullptr, (method)animator_free,
                                         sizeof(_jpatcheranimator), nullptr, ATYPE_CANT, 0);
    auto* const x = (_jpatcheranimator*)object_alloc(c);
    if (!x)
        return nullptr;
    x->patcher = (_jpatcher*)patcher;
    x->tasks = new std::vector<task>;
    x->clock = clock_new_withscheduler(x, (method)tick, scheduler_getglobal());
    clock_set_mainthread(x->clock, 1);
    object_obex_store(patcher, "##patcheranimator##"_sym, x); // which frees it
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
