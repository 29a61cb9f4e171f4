// Work for the main thread: queue elements, deferred calls, and calls after a delay. Any thread may
// set elements and defer calls; their functions run on the main thread with no lock held.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Runs function(owner) once, however often it was set before the main thread came to it.
typedef struct qelem {
    tinyobject ob;
    struct qelem* next;
    void* owner;
    method function;
    int16_t set;
    void* purgeowner;     // freeing it removes the element from the queue
    struct qelem** place; // who points to the element while it is set
} qelem;

qelem* qelem_new(void* owner, method fn);
void qelem_set(qelem* q);
void qelem_front(qelem* q);
void qelem_unset(qelem* q);
void qelem_free(qelem* q);
void qelem_setowner(qelem* q, void* object);
void qelem_idleset(qelem* q);
void qelem_idlefront(qelem* q);
void qelem_idleunset(qelem* q);
void qelem_idlefree(qelem* q);

void sched_set_triggerscheddequeuemethod(void (*fn)(void)); // called from any thread
void sched_triggerscheddequeue(void);
void sched_dequeue(void); // one pass, main thread
long sched_idledequeue(void);
long sched_isinqueue(void);
long sched_setqueuethrottle(long n, long* old);
void* sched_disablequeue(void* value); // passes run nothing while it isn't null
void sched_set_schedshouldstopmethod(long (*fn)(void));
void sched_purgeqelems(void* object);
void sched_setflushrate(double milliseconds);
double sched_getflushrate(void);

// Low priority: elements are objects of the class "sysqelem", made with object_new from an owner
// and a function, which gets the owner and the element.
typedef struct sysqelem sysqelem;
void sysqelem_set(sysqelem* q);
long sysqelem_unset(sysqelem* q);
void sysqelem_dequeue(void); // one pass, main thread
long sysqelem_setthrottle(long n, long* old);
void sysqelem_set_triggersysqelemdequeuemethod(void (*fn)(void)); // called from any thread
void sysqelem_init(void);

// Call fn(receiver, selector, argc, argv) on the main thread, with a copy of the arguments. Freeing
// the receiver cancels the call. On the main thread itself, defer and defer_medium call fn at once;
// the others always wait for their turn.
void defer_init(void);
void* defer(void* receiver, method fn, symbol* selector, long argc, const atom* argv);
void* defer_medium(void* receiver, method fn, symbol* selector, long argc, const atom* argv);
void* defer_low(void* receiver, method fn, symbol* selector, long argc, const atom* argv);
void* defer_front(void* receiver, method fn, symbol* selector, long argc, const atom* argv);
void* defer_sys_low(void* receiver, method fn, symbol* selector, long argc, const atom* argv);

// The same on the receiver's scheduler, at a time or after a delay. The last two defer it from
// there to the main thread.
void* schedule(void* receiver, method fn, long time, symbol* selector, long argc, const atom* argv);
void* schedulef(void* receiver, method fn, double time, symbol* selector, long argc,
                const atom* argv);
void* schedule_delay(void* receiver, method fn, long delay, symbol* selector, long argc,
                     const atom* argv);
void* schedule_fdelay(void* receiver, method fn, double delay, symbol* selector, long argc,
                      const atom* argv);
void* schedule_defer(void* receiver, method fn, long delay, symbol* selector, long argc,
                     const atom* argv);
void* schedule_fdefer(void* receiver, method fn, double delay, symbol* selector, long argc,
                      const atom* argv);

// Values passed to fn(owner, value) on the owner's scheduler. Freed with freeobject.
typedef struct schedulequeue schedulequeue;
schedulequeue* schedule_queue_new(void* owner, method fn);
long schedule_queue(schedulequeue* q, void* value); // -1 when 32 values wait already

// fn(receiver, selector, argc, argv) runs on the main thread again and again: after that many
// milliseconds when it returns more than 0, at the next turn for 0, never for less.
typedef struct spawntask spawntask;
spawntask* spawn_new(void* receiver, method fn, method finaliser, symbol* selector, long argc,
                     const atom* argv, long front); // framework only
void spawn_kill(spawntask* task);                   // framework only

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
