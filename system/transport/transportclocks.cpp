// Clocks at positions of a transport, and what runs them.

#include "kernel/object/symbol_literal.h"
#include "system/transport/transport.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <vector>

// Keeps clocks in lists sorted by position and calls their functions when a transport gets there.
// Setting a clock takes it out of its list, gives it a position, puts it back and arms a scheduler
// clock: tick for the regular list, permtick for permanent clocks. itm_tick and itm_permtick run
// what is due and arm the next one. A regular clock leaves its list before it runs; a permanent
// one stays and remembers where it ran. Functions that call needs_transport take no Hold
// themselves.
static zubclass* s_class;

uint64_t itm_newstretch() {
    static std::atomic<uint64_t> last{0};
    return ++last;
}

// Lists.

static void take_out(itmclock* c) {
    // The key is rebuilt from the clock, so ticks and serial must not change while it is in a
    // list: extract would find nothing and the clock would be left without its node.
    if (!c->list)
        return;
    *c->node = c->list->extract({c->ticks, c->serial});
    c->list = nullptr;
}

static void put_in(itmclock* c, clocklist& list) {
    needs_transport(c->transport);
    // A fresh serial keeps keys apart and lets clocks at the same ticks run in the order they were
    // put in: at 480, serial 7 comes before serial 8.
    c->serial = ++c->transport->state->serials;
    c->node->key() = {c->ticks, c->serial};
    c->node->mapped() = c;
    list.insert(std::move(*c->node));
    c->list = &list;
}

static itmclock* first_of(const clocklist& list) {
    return list.empty() ? nullptr : list.begin()->second;
}

static itmclock* first_from(const clocklist& list, double ticks) {
    const auto found = list.lower_bound({ticks, 0});
    return found == list.end() ? nullptr : found->second;
}

itmclock* itm_nextpermanent(itm* x, double ticks) {
    needs_transport(x);
    return first_from(x->state->permanent, ticks);
}

// When a position is reached, on the transport's scheduler.
static double time_of(itm* x, double ticks) {
    const Timeline::values line = x->state->line.get();
    const double now = itm_schedulertime(x);
    // An internal transport is reckoned from its line: with time 1000, ticks 480 and rate 0.96,
    // ticks 960 fall at 1500. Otherwise the distance counts from the present position. What is
    // already past gives now.
    const double then = itm_isinternal(x) ? line.time + (ticks - line.ticks) / line.rate
                                          : now + (ticks - itm_getticks(x)) / line.rate;
    return std::max(then, now);
}

void itm_poke(itm* x, double ticks) {
    if (!x)
        return;
    clock_fset(x->state->tick, time_of(x, ticks));
}

void itm_pokeperm(itm* x, itmclock* c) {
    needs_transport(x);
    x->state->permtarget = c->ticks;
    clock_fset(x->state->permtick, time_of(x, c->ticks));
}

void itm_repoke(itm* x) {
    needs_transport(x);
    if (const itmclock* const c = first_of(x->state->regular))
        itm_poke(x, c->ticks);
    if (itmclock* const c = itm_nextpermanent(x, itm_getticks(x)))
        itm_pokeperm(x, c);
}

// Installing.

static void install(itmclock* c, itm* x, symbol* eventlist) {
    needs_transport(x);
    transport& t = *x->state;
    if (c->permanent) {
        clocklist& list = eventlist ? t.eventlists[eventlist] : t.permanent;
        c->transport = x;
        c->eventlist = eventlist;
        put_in(c, list);
        if (itmclock* const next = first_from(list, itm_getticks(x)))
            itm_pokeperm(x, next);
        return;
    }
    c->transport = x;
    // itm_moveclocks reads this: a clock that was set while the transport stood still is not left
    // behind the new position.
    c->whilerunning = itm_getstate(x) > 0;
    put_in(c, t.regular);
    // One scheduler clock serves the whole list, so it is armed for the first clock, which need
    // not be this one.
    itm_poke(x, t.regular.begin()->first.first);
}

void itmclock_unset(itmclock* c) {
    itm* const x = c ? __atomic_load_n(&c->transport, __ATOMIC_ACQUIRE) : nullptr;
    if (!x)
        return;
    const Hold hold(x);
    take_out(c);
    // A clock being freed comes through here too, so no pointer to it may stay behind.
    if (x->state->lastpermanent == c)
        x->state->lastpermanent = nullptr;
    __atomic_store_n(&c->transport, (itm*)nullptr, __ATOMIC_RELEASE);
}

// Before the clock stands on `x`.
static void leave(itmclock* c, itm* x) {
    needs_transport(x);
    // On the same transport the clock only changes its place, and install writes the rest. Another
    // transport has lists of its own, so itmclock_unset holds that one and clears what it
    // remembers.
    if (c->transport == x)
        take_out(c);
    else
        itmclock_unset(c);
}

void itmclock_set(itmclock* c, itm* x, symbol* eventlist, double ticks) {
    if (!c || !x)
        return;
    const Hold hold(x);
    leave(c, x);
    // NaN compares false with everything and would break the order of the list.
    c->ticks = std::isnan(ticks) ? 0 : ticks;
    install(c, x, eventlist && eventlist != ps_ ? eventlist : nullptr);
}

void itmclock_delay(itmclock* c, itm* x, symbol* eventlist, long quantum, double ticks) {
    if (!c || !x)
        return;
    const Hold hold(x);
    leave(c, x);
    c->quantum = quantum;
    c->ticks = itm_getticks(x) + (std::isnan(ticks) ? 0 : ticks);
    install(c, x, eventlist && eventlist != ps_ ? eventlist : nullptr);
}

// Running.

// False when a clock's function freed the transport.
static bool run(itm* x, itmclock* c) {
    x->state->logical = c->ticks;
    const eventcontext* const context =
        eventcontext_begin(EVENTCONTEXT_TRANSPORT, EVENTVARIANT_NONE, nullptr, x);
    // The clock may be freed by its function.
    if (c->function)
        ((void (*)(void*, void*, void*))c->function)(c->owner, nullptr, c->timevalue);
    // Read before the context ends. If the object is no longer x, its state must not be touched,
    // here or in the callers, which return at once.
    const bool there = context->object == x;
    eventcontext_end();
    if (there)
        x->state->logical = 0;
    return there;
}

void itm_tick(itm* x) {
    constexpr int most = 300;
    // Clocks up to 3 ticks ahead count as due: at 100, one at 102.5 runs now, while one at 104 is
    // left to the scheduler.
    constexpr double soon = 3;
    const Hold hold(x);
    transport& t = *x->state;
    if (!itm_getstate(x))
        return;
    t.sought = false;
    const double now = itm_getticks(x);
    for (int i = 0; i < most; ++i) {
        itmclock* const c = first_of(t.regular);
        if (!c)
            return;
        if (c->ticks > now + soon) {
            itm_poke(x, c->ticks);
            return;
        }
        // Done before the function runs, so that it can set the same clock again or free it.
        take_out(c);
        __atomic_store_n(&c->transport, (itm*)nullptr, __ATOMIC_RELEASE);
        if (!run(x, c) || t.sought)
            return;
    }
}

void itm_permtick(itm* x) {
    const Hold hold(x);
    transport& t = *x->state;
    if (!itm_getstate(x))
        return;
    t.lastpermanent = nullptr;
    double now = itm_getticks(x);
    // Up to 5 ticks late still counts as on time. With a target of 960 and a position of 963, now
    // becomes 960; otherwise the clock at 960 would be more than a tick behind and be passed over.
    if (t.permtarget >= 0 && now >= t.permtarget && now <= t.permtarget + 5)
        now = t.permtarget;
    // This pass runs clocks up to now + 1, so the next one takes that as its start and treats
    // slightly late clocks before it as past.
    const double start = std::exchange(t.permstart, now + 1);
    t.sought = false;
    // A function may take any clock out of the list, and free it.
    for (auto at = t.permanent.begin(); at != t.permanent.end();) {
        // A copy, because the iterator may be dead after the function ran; upper_bound finds the
        // way on even if this key is gone.
        const auto key = at->first;
        itmclock* const c = at->second;
        if (c->ticks > now + 1) {
            if (itm_getstate(x))
                itm_pokeperm(x, c);
            return;
        }
        const bool past = c->ticks < now && (c->ticks < now - 1 || c->ticks < start);
        // The same position in the same stretch runs once. A new stretch, or a clock set to other
        // ticks, lets it run again.
        const bool ran = c->stretch == t.stretch && c->ranat == c->ticks;
        if (!past && !ran) {
            c->stretch = t.stretch;
            c->ranat = c->ticks;
            t.lastpermanent = c;
            if (!run(x, c))
                return;
            if (t.sought) {
                if (itmclock* const next = itm_nextpermanent(x, itm_getticks(x));
                    next && itm_getstate(x))
                    itm_pokeperm(x, next);
                return;
            }
        }
        at = t.permanent.upper_bound(key);
    }
}

void itm_moveclocks(itm* x, double oldticks, double newticks) {
    needs_transport(x);
    transport& t = *x->state;
    // Collected first, since clocks that are put back while the list is walked could be met twice.
    std::vector<itmclock*> all;
    for (const auto& each : t.regular)
        all.push_back(each.second);
    for (itmclock* c : all) {
        // The distance to the position is kept: a move from 1000 to 1500 takes a clock from 1200
        // to 1700.
        double ticks = newticks + (c->ticks - oldticks);
        // With a quantum the clock goes to the next multiple at or after the new position: 480 and
        // 1000 give 960, which is past, so 1440. A clock that is at most 3 ticks behind stays, as
        // it is just due.
        if (c->quantum > 0) {
            const double quantum = (double)c->quantum;
            ticks = quantum * std::trunc(newticks / quantum);
            if (newticks > ticks)
                ticks += quantum;
            if (newticks - c->ticks >= 0 && newticks - c->ticks <= 3)
                ticks = c->ticks;
        } else if (!c->whilerunning && c->ticks < oldticks) {
            ticks = newticks;
        }
        if (ticks == c->ticks)
            continue;
        take_out(c);
        c->ticks = ticks;
        put_in(c, t.regular);
    }
}

// Clocks that are past keep their place in the bar, but in a later one: what repeats would make up
// for the whole pause at once.
void itm_skippast(itm* x) {
    const Hold hold(x);
    if (!itm_getstate(x))
        return;
    clocklist& list = x->state->regular;
    const double now = itm_getticks(x);
    double bar = 0;
    itm_barbeatunitstoticks(x, 1, 0, 0, &bar, 0);
    for (itmclock* c; (c = first_of(list)) && c->ticks < now; put_in(c, list)) {
        take_out(c);
        // With a bar of 1920, a clock at 1000 and now at 5000, three bars are added, giving 6760.
        // The result is never below now, even for a bar of 0, where the NaN loses the comparison,
        // so the loop comes to an end.
        c->ticks = std::max(now, c->ticks + bar * std::ceil((now - c->ticks) / bar));
    }
    itm_repoke(x);
}

static void forget(clocklist& list) {
    // The clocks are neither run nor freed. Each gets its node back and can be set again.
    while (itmclock* const c = first_of(list)) {
        take_out(c);
        __atomic_store_n(&c->transport, (itm*)nullptr, __ATOMIC_RELEASE);
    }
}

void itm_forgetclocks(itm* x) {
    needs_transport(x);
    transport& t = *x->state;
    forget(t.regular);
    forget(t.permanent);
    for (auto& each : t.eventlists)
        forget(each.second);
}

// Named lists.

void itm_deleteeventlist(itm* x, symbol* name) {
    if (!x)
        return;
    const Hold hold(x);
    transport& t = *x->state;
    const auto found = t.eventlists.find(name);
    if (found == t.eventlists.end())
        return;
    // Before the list is erased, as its clocks point to it and their nodes are in it.
    forget(found->second);
    if (t.currentlist == &found->second)
        t.currentlist = &t.permanent;
    t.eventlists.erase(found);
}

void* itm_switcheventlist(itm* x, symbol* name) {
    if (!x)
        return nullptr;
    const Hold hold(x);
    transport& t = *x->state;
    const auto found = t.eventlists.find(name);
    // No name means the permanent list. An unknown name leaves no current list and returns null,
    // without marking a change.
    t.currentlist = !name ? &t.permanent : found == t.eventlists.end() ? nullptr : &found->second;
    if (t.currentlist)
        t.listchanged = true;
    return t.currentlist;
}

void itm_eventlistseek(itm* x) {
    if (!x)
        return;
    const Hold hold(x);
    x->state->listchanged = true;
}

void itm_geteventlistnames(itm* x, long* count, symbol*** names) {
    if (!x)
        return;
    const Hold hold(x);
    const auto& all = x->state->eventlists;
    *count = 0;
    *names = all.empty() ? nullptr : (symbol**)sysmem_newptr(all.size() * sizeof(symbol*));
    for (const auto& each : all)
        if (*names)
            (*names)[(*count)++] = each.first;
}

static void dump(const clocklist& list) {
    for (const auto& each : list) {
        const itmclock* const c = each.second;
        if (!c->owner)
            post("<no owner> %.2f", c->ticks);
        else if (object_isnogood(c->owner))
            post("BAD OWNER -- this is not good");
        else
            post("%s %.2f", object_classname(c->owner)->name, c->ticks);
    }
}

void itm_dump(itm* x) {
    if (!x)
        return;
    const Hold hold(x);
    const transport& t = *x->state;
    post("%s regular list:", t.name->name);
    dump(t.regular);
    post("%s permanent list:", t.name->name);
    dump(t.permanent);
    if (t.currentlist) {
        post("%s current eventlist:", t.name->name);
        dump(*t.currentlist);
    }
}

// Life.

static void itmclock_free(itmclock* c) {
    // First out of the list, so that the node is back with the clock when it is deleted.
    itmclock_unset(c);
    delete c->node;
}

itmclock* itmclock_new(void* owner, void* timevalue, method function, void* data, long permanent) {
    auto* const c = (itmclock*)object_alloc(s_class);
    if (!c)
        return nullptr;
    // Only a list can make a node, so this one is taken out of a list again.
    clocklist maker;
    // An empty handle that is filled below. From then on the clock carries its one node from list
    // to list, and putting it in allocates no other.
    c->node = new (std::nothrow) clocklist::node_type;
    if (!c->node) {
        object_free(c);
        return nullptr;
    }
    maker[{0, 0}] = c;
    *c->node = maker.extract(maker.begin());
    c->owner = owner;
    c->timevalue = timevalue;
    c->function = function;
    c->data = data;
    c->permanent = permanent != 0;
    return c;
}

void itmclock_initclass() {
    s_class = class_new("itmclock", (method)itmclock_new, (method)itmclock_free, sizeof(itmclock),
                        nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
