// Time values: attributes that hold a time in any unit ("500", "4n", "1.2.0", "2 hz") and call
// their owner at that time. Those in musical units follow the tempo of the owner's transport, and
// rest while it does.
//
//     class_time_addattr(c, "interval", "Interval", TIME_CLOCKS | TIME_TRANSPORT);
//     ...
//     const long flags = TIME_CLOCKS | TIME_TRANSPORT;
//     x->interval = time_new(x, gensym("interval"), (method)mine_tick, flags);
//     time_setvalue(x->interval, NULL, argc, argv);
//     time_schedule(x->interval, NULL); // calls mine_tick(x)
//
// The owner frees its time values with object_free. It may answer "reschedule" (time value), after
// its transport was changed, and "unitchanged" (time value), when ticks replace ms or the reverse.
// When an edit makes the owner anew, it goes on in time if it passes the dictionaries of its own
// "appendprogress" and "takeprogress" to the time value.
#pragma once

#include "zub/itm.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct timevalue timevalue;

// `flags` are those of itm.h.

void class_time_addattr(zubclass* c, const char* name, const char* label, long flags);
void time_enable_attributes(timevalue* t); // "quantize" and "transport", which need musical units

timevalue* time_new(void* owner, symbol* attribute, method function, long flags);
timevalue* time_new_custom(void* owner, symbol* attribute, method function, long flags,
                           void* reportedowner);
timevalue* time_getnamed(void* owner, symbol* attribute); // or null
itm* time_getitm(timevalue* t);

void time_setvalue(timevalue* t, symbol* selector, long argc, const atom* argv);
double time_getticks(timevalue* t);
double time_getms(timevalue* t);
// Where the transport stands within the value, 0 to 1. `slope` (by sample) may be null. For fixed
// units the phase is 0, and the others stay as they were.
void time_getphase(timevalue* t, double* phase, double* slope, double* position);
long time_isfixedunit(timevalue* t);

// --- Scheduling. `quantize` may be null: else the call falls on its grid.

void time_schedule(timevalue* t, timevalue* quantize);
void time_now(timevalue* t, timevalue* quantize);
void time_schedule_limit(timevalue* t, timevalue* quantize); // at most once in that time
void time_stop(timevalue* t);
void time_tick(timevalue* t);
double time_calcquantize(timevalue* t, itm* x, timevalue* quantize); // ticks from now

void time_listen(timevalue* t, symbol* attribute); // of the owner: kept at the value in ms
void time_setclock(timevalue* t, symbol* name);    // a "setclock" for fixed units; empty: none

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
