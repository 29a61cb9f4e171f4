// Clocks call a function at a logical time in milliseconds; schedulers hold them. Any thread may
// set and unset clocks. Their functions run with the scheduler's timer critical region held.
#pragma once

#include "zub/base.h"
#include "zub/systhread.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct scheduler scheduler;
struct qelem;

// Freed with freeobject. No typedef: clock() is a function of the C library. Objects that keep
// clocks in a list of their own use `next`, `list` and `time`, under the scheduler's clock mutex.
struct clock {
    tinyobject ob;
    struct clock* next;
    void* owner; // passed to the function
    method function;
    struct clock** list; // where the list that holds the clock begins; null while unset
    double key;          // time plus offset: the order in the list
    double time;
    scheduler* sched;         // null: the global one
    void* purgeowner;         // freeing it removes the clock from its list
    struct qelem* mainthread; // through which it fires on the main thread, or null
    // The scheduler's own: in which of its lists the clock was last, and its place there.
    struct clock** home;
    struct clock** place;
    struct clockchunk* chunk;
    uint64_t generation;
};

struct clock* clock_new(void* owner, method fn);
struct clock* clock_new_withscheduler(void* owner, method fn, scheduler* s);
void clock_set(struct clock* c, long t);
void clock_fset(struct clock* c, double t);
void clock_insert(struct clock* c, double t);
void clock_fset2(struct clock* c, double t, double offset); // sorted as if at t + offset
void clock_delay(struct clock* c, long delay);
void clock_fdelay(struct clock* c, double delay);
void clock_fdelay2(struct clock* c, double delay, double offset);
void clock_unset(struct clock* c);
long clock_isset_nolock(struct clock* c);
void clock_setowner(struct clock* c, void* object); // whose end purges the clock
void clock_set_mainthread(struct clock* c, long flag);
void clock_execute(struct clock* c); // calls its function: for those who drive clocks themselves
void clock_getftime(double* t);
void clock_getftime_nocache(double* t);
double clock_returntime(void);
void object_getftime(void* object, double* t);

void scheduler_init(void);
scheduler* scheduler_new(void);         // freed with freeobject
scheduler* scheduler_get(void);         // of the calling thread, else the global one
scheduler* scheduler_set(scheduler* s); // returns the one before
scheduler* scheduler_getglobal(void);
scheduler* scheduler_fromobject(void* object);
void scheduler_chaintoglobal(scheduler* s, long flag);
void scheduler_run(scheduler* s, double until);
void* scheduler_getowner(scheduler* s);
void scheduler_settime(scheduler* s, double t);
void scheduler_gettime(scheduler* s, double* t);
void scheduler_gettime_nocache(scheduler* s, double* t);
void scheduler_setaudioschedulertime(scheduler* s, double t);
void scheduler_getaudioschedulertime(scheduler* s, double* t);
void scheduler_shift(scheduler* s, double delta);
void scheduler_purgeclocks(scheduler* s, void* owner);
struct clock** scheduler_getclkset(scheduler* s);
systhread_mutex* scheduler_get_clock_mutex(scheduler* s);
critical_region* scheduler_get_timer_critical(scheduler* s);
void scheduler_is_run_by_pluginterface(scheduler* s);
long scheduler_any_threads_possible(void);

// The value before; -1 only reads.
long sched_setpollthrottle(long n, long* old);
long sched_getpollthrottle(void);
double sched_setslop(double* old, double milliseconds); // returns `milliseconds`
double sched_getslop(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
