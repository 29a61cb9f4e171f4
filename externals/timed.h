// What metro and delay have in common: bangs that come in time, and a right inlet that sets it.
#pragma once

#include "zub.h"

#include <stdatomic.h>
#include <stdbool.h>

typedef struct timed {
    object ob;
    outlet* out;
    void* right; // the right inlet
    long inlet;
    timevalue* time;
    atomic_bool waits; // for a bang that a change of the transport sets anew
} timed;

// Null when memory runs out. `tick` (timed*) is called in time.
static inline timed* timed_new(zubclass* c, const char* attribute, method tick, long flags) {
    timed* x = object_alloc(c);
    if (!x)
        return NULL;
    x->right = proxy_new(x, 1, &x->inlet);
    x->out = bangout(x);
    x->time = time_new(x, gensym(attribute), tick, flags);
    if (x->time)
        return x;
    object_free(x);
    return NULL;
}

static inline void timed_free(timed* x) {
    if (x->time)
        object_free(x->time);
    if (x->right)
        freeobject(x->right);
}

// The time, unless it is none: then it says so and is false. `flags` are those of the time.
static inline bool timed_settime(timed* x, long argc, atom* argv, long flags) {
    double ticks, ms;
    symbol* unit;
    itm_barbeatunits record;
    char filled;
    bool istime = !argc || !itm_parse(time_getitm(x->time), argc, argv, flags, &ticks, &ms, &unit,
                                      &record, &filled);
    if (istime)
        time_setvalue(x->time, NULL, argc, argv);
    else
        object_error(x, "that is no time");
    return istime;
}

static inline void timed_clock(timed* x, symbol* name) {
    time_setclock(x->time, name);
}

static inline void timed_reschedule(timed* x, timevalue* time) {
    if (x->waits)
        time_schedule(time, NULL);
}

// An edit makes it anew elsewhere: it goes on there, in time.
static inline void timed_appendprogress(timed* x, _dictionary* d) {
    object_method(x->time, gensym("appendprogress"), d);
    dictionary_appendlong(d, gensym("waits"), x->waits);
}

static inline void timed_takeprogress(timed* x, _dictionary* d) {
    long waits = 0;
    dictionary_getdeflong(d, gensym("waits"), &waits, 0);
    x->waits = waits != 0;
    object_method(x->time, gensym("takeprogress"), d);
}

static inline void timed_addmessages(zubclass* c) {
    class_addmethod(c, (method)timed_clock, "clock", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)timed_reschedule, "reschedule", ATYPE_CANT, 0);
    class_addmethod(c, (method)timed_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)timed_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
