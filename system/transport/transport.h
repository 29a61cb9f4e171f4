// The records behind transports and their clocks.
//
// Everything but the time line and the plain numbers is guarded by the region in which the
// transport's scheduler runs its clocks (`Hold`). A clock's function runs inside it; notifications
// are sent without it, unless a clock's function caused them.
#pragma once

#include "kernel/checks.h"
#include "zub/itm.h"

#include <atomic>
#include <map>
#include <source_location>
#include <unordered_map>
#include <utility>

// By position; clocks of one position in the order in which they were installed.
using clocklist = std::map<std::pair<double, uint64_t>, itmclock*>;

struct itmclock {
    object ob;
    double ticks;
    method function;
    void* data;
    void* owner;
    void* timevalue;
    long permanent;
    long quantum;      // 0: none
    symbol* eventlist; // a permanent clock's list; null: the usual one
    itm* transport;    // null while it isn't installed
    clocklist* list;
    clocklist::node_type*
        node; // its place while it stands in no list: installing allocates nothing
    uint64_t serial;
    uint64_t stretch;  // in which a permanent clock ran last
    double ranat;      // and its position then, at which it may have been set again
    bool whilerunning; // the transport ran when it was installed
};

// Where the transport was at a time, and how fast it goes: read whole on any thread.
class Timeline {
public:
    struct values {
        double time, ticks, rate; // ticks in a millisecond
    };
    void set(const values& v); // one thread at a time
    values get() const;

private:
    std::atomic<uint32_t> version{0}; // odd while it changes
    std::atomic<double> time{0}, ticks{0}, rate{0};
};

// Where bars are counted from.
struct barorigin {
    double ticks = 0;
    long bar = 1;
    long beat = 1;
    double units = 0;
};

// From one seek of a transport to the next no position comes twice. Of all transports, each such
// stretch has its own number.
uint64_t itm_newstretch();

struct transport {
    symbol* name;
    scheduler* sched;
    Timeline line;
    std::atomic<double> logical{0}; // the position of the clock that runs; 0: none runs
    std::atomic<long> running{0};   // of the internal clock source, as the next one
    std::atomic<uint64_t> began{0}; // behind the event of this number
    std::atomic<double> tempo{120};
    std::atomic<long> numerator{4}, denominator{4};
    std::atomic<itm_clocksource*> source{nullptr};
    symbol* sourcename = nullptr;
    double lasttempo = 120;            // set through the attribute
    std::atomic<bool> untouched{true}; // nobody has set it or moved it since it was made

    struct clock* tick = nullptr; // runs `regular`
    clocklist regular;
    struct clock* permtick = nullptr; // runs `permanent`
    clocklist permanent;
    double permtarget = -1; // the position that it waits for
    double permstart = 0;   // permanent clocks before are past
    itmclock* lastpermanent = nullptr;
    uint64_t stretch = itm_newstretch();
    std::unordered_map<symbol*, clocklist> eventlists;
    clocklist* currentlist = nullptr;
    bool listchanged = false;
    bool sought = false; // ends the walk through the clocks that are due
    uint64_t serials = 0;

    barorigin origin;
    bool signaturechanged = false;
    long references = 0;
    itm_syncrecord* sync = nullptr;
};

struct itm {
    object ob;
    transport* state;
    char resetbarcount; // a new signature begins a new bar
};

class Hold {
public:
    explicit Hold(itm* x) : region(scheduler_get_timer_critical(x->state->sched)) {
        critical_enter(region);
    }
    ~Hold() { critical_exit(region); }
    Hold(const Hold&) = delete;

private:
    critical_region* region;
};
inline void needs_transport(itm* x, std::source_location where = std::source_location::current()) {
    if (g_checks)
        needs_region(scheduler_get_timer_critical(x->state->sched), where);
}

extern double g_itm_resolution;

bool itm_isinternal(itm* x); // driven by the internal clock source
double itm_schedulertime(itm* x);

// With the transport held.
void itm_repoke(itm* x);
void itm_pokeperm(itm* x, itmclock* c);
itmclock* itm_nextpermanent(itm* x, double ticks); // the first one there or behind, or null
void itm_moveclocks(itm* x, double oldticks, double newticks);
void itm_forgetclocks(itm* x); // it goes

// The scheduler goes on after a pause, in which positions moved on.
void itm_goon();
void itm_shifttime(double distance); // somebody moves the global scheduler's time
void itm_skippast(itm* x);

void itm_tick(itm* x);
void itm_permtick(itm* x);

void itm_settimesignature_base(itm* x, long numerator, long denominator, double origin, long bar);
void itm_settimesigorigin(itm* x, double from, double to);
void itm_updatepermtimesignature(itm* x);
itm_syncrecord* itm_syncrecord_new(itm* x);

void* setclock_new(symbol* name, long count, atom* atoms);
void itmclock_initclass();
void timevalue_initclass();
void time_updatetimesignature(void* timevalue);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
