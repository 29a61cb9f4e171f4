// Transports: named musical time lines, with a position in ticks, a tempo, a time signature and
// clocks that run at positions. Units of time, and their conversions.
//
// A quarter note has 480 ticks. Positions, tempos and times are doubles, times in milliseconds.
//
// Any thread may call everything here. Functions of transport clocks run on the thread of the
// transport's scheduler, inside an event context of the kind EVENTCONTEXT_TRANSPORT; there the
// position is exactly the clock's.
#pragma once

#include "zub/clock.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct itm itm;
typedef struct itmclock itmclock;

enum { EVENTCONTEXT_TRANSPORT = 11 }; // the context's object is the transport

// --- Transports

void itm_initclass(void);
// Null: the global scheduler, the usual clock source.
itm* itm_new(symbol* name, scheduler* s, symbol* clocksource);
itm* itm_getglobal(void); // "internal", which is never freed
// An empty name, or "<default>", is the default name, else "internal". Without `create`: null when
// there is none.
itm* itm_getnamed(symbol* name, scheduler* s, symbol* defaultname, long create);
itm* itm_getfromarg(void* x, symbol* name); // as the object `x`, which may be null, sees it
void itm_reference(itm* x);
void itm_dereference(itm* x); // frees it with the last reference
void itm_keep(itm* x);        // lets it stay while an edit makes anew what follows it. Main thread
symbol* itm_getname(itm* x);

long itm_getstate(itm* x);                   // not 0: it runs
long itm_ranbefore(itm* x, uint64_t serial); // it runs since before the event of this number
double itm_getticks(itm* x);
double itm_gettempo(itm* x); // beats a minute
double itm_getsr(itm* x);    // samples a second
double itm_gettime(void);    // of the thread's scheduler
void itm_seek(itm* x, double oldticks, double newticks);
void itm_pause(itm* x); // these two only with the internal clock source
void itm_resume(itm* x);
// For a document: unless it runs, "begins" with that tells all who follow it before.
void itm_resumefor(itm* x, void* document);
void itm_sync(itm* x);
void itm_setresolution(double ticks); // a quarter note, for all transports
double itm_getresolution(void);

// --- Clock sources drive transports. Each getter writes through its last argument.

typedef struct itm_clocksource {
    object ob;
    void (*getticks)(struct itm_clocksource* source, itm* x, double* ticks);
    long (*getstate)(struct itm_clocksource* source, itm* x);
    symbol* name;
    void* reserved;
    void (*gettempo)(struct itm_clocksource* source, itm* x, double* tempo);
    void (*gettimesignature)(struct itm_clocksource* source, itm* x, long* numerator,
                             long* denominator);
    void (*getsr)(struct itm_clocksource* source, itm* x, double* samples);
} itm_clocksource;

itm_clocksource* itm_clocksource_getnamed(symbol* name, long create);
void itm_getclocksources(long* count, symbol*** names); // the caller frees the array

// What sources notify their transports of: "updatestate" (null: stopped), "tempo" (double*), "seek"
// (double[2]: old and new position), "timesigchanged" and "notifymult" with these records.
typedef struct itm_timesignature {
    int64_t numerator;
    int64_t denominator;
    double origin; // the position where a bar begins, or -1
    int64_t bar;   // its number, or -1
} itm_timesignature;

enum { ITM_TEMPO = 1, ITM_STATE = 2, ITM_SEEK = 4, ITM_TIMESIGNATURE = 8 };
typedef struct itm_notification {
    int64_t flags; // which of these hold
    double tempo;
    double oldticks;
    double newticks;
    void* state;
    itm_timesignature* timesignature;
} itm_notification;

// --- Transport clocks call function(owner, 0, time value) at a position. Freed with object_free.
// A permanent clock does so whenever the transport passes; others once, and they move with it when
// it seeks.

itmclock* itmclock_new(void* owner, void* timevalue, method function, void* data, long permanent);
void itmclock_set(itmclock* c, itm* x, symbol* eventlist, double ticks);
// With a quantum the clock stays on its multiples when the transport seeks.
void itmclock_delay(itmclock* c, itm* x, symbol* eventlist, long quantum, double ticks);
void itmclock_unset(itmclock* c);
void itm_poke(itm* x, double ticks); // looks for due clocks there

// Permanent clocks in named lists stand there for those who ask; the transport doesn't run them.
void itm_deleteeventlist(itm* x, symbol* name);
void* itm_switcheventlist(itm* x, symbol* name); // null: the permanent clocks
void itm_eventlistseek(itm* x);
void itm_geteventlistnames(itm* x, long* count, symbol*** names); // the caller frees the array
void itm_dump(itm* x);                                            // to the console

// --- Time signatures, bars and beats. As positions they count from 1, from where the signature
// began to hold; as intervals from 0.

void itm_settimesignature(itm* x, long numerator, long denominator);
void itm_gettimesignature(itm* x, long* numerator, long* denominator);
void itm_tickstobarbeatunits(itm* x, double ticks, long* bars, long* beats, double* units,
                             long position);
void itm_barbeatunitstoticks(itm* x, long bars, long beats, double units, double* ticks,
                             long position);
void itm_tickstobarbeatunits_timesig(long numerator, long denominator, double ticks, long* bars,
                                     long* beats, double* units, long position);
void itm_barbeatunitstoticks_timesig(long numerator, long denominator, long bars, long beats,
                                     double units, double* ticks, long position);
double itm_nextbeat(itm* x); // ticks until then
double itm_nextunit(itm* x, double unit);

// What outside code reads of the global transport, under "##plugsync_host##". Call `refresh` first.
typedef struct itm_syncrecord {
    int64_t reserved[3];
    double quarters; // the position
    int64_t numerator;
    int64_t denominator;
    float beatquarters; // in a beat
    int32_t unused;
    int64_t beat;
    int64_t bar;
    double units; // in quarters
    double beatsamples;
    int64_t running;
    int64_t flags;
    void (*refresh)(struct itm_syncrecord* record);
    itm* transport;
    double tempo;
} itm_syncrecord;

ZUB_STATIC_ASSERT(sizeof(itm_syncrecord) == 128);
ZUB_STATIC_ASSERT(offsetof(itm_syncrecord, beat) == 56);
ZUB_STATIC_ASSERT(offsetof(itm_syncrecord, refresh) == 104);

// --- Units: "ms", "hh:mm:ss", "hz" and "samples" are fixed, "ticks", "bars.beats.units" ("bbu")
// and "notevalues" ("4n", "8nd", "16nt") follow the tempo.

typedef struct itm_barbeatunits {
    int64_t bars;
    int64_t beats;
    int64_t units;
} itm_barbeatunits;

// For units, and for time values (timevalue.h).
enum {
    TIME_POSITION = 0x1, // bars and beats are positions
    TIME_TICKSONLY = 0x2,
    TIME_FIXEDONLY = 0x4,
    TIME_LOOKAHEAD = 0x8,   // class_time_addattr: an attribute "lookahead"
    TIME_CLOCKS = 0x10,     // it can be scheduled
    TIME_LIMITED = 0x20,    // function(owner, defer, time value), see time_schedule_limit
    TIME_PERMANENT = 0x80,  // scheduled anew whenever the value changes
    TIME_TRANSPORT = 0x100, // class_time_addattr: an attribute "transport"
    TIME_EVENTLIST = 0x200, // class_time_addattr: an attribute "eventlist"
    TIME_ASKOWNER = 0x400,  // first ask the owner "canschedule" (name of the attribute)
    TIME_NOUNIT = 0x1000,   // write no unit
    TIME_POSITIVE = 0x4000, // what is below 0 becomes 0
};

// The unit tells which of `ticks` and `ms` counts. -1 for what is no time: the unit stays then.
// `filled` is set when `record` was.
long itm_parse(itm* x, long argc, const atom* argv, long flags, double* ticks, double* ms,
               symbol** unit, itm_barbeatunits* record, char* filled);
// Into an array of the caller's with room for 5, or a new one for sysmem_freeptr.
long itm_format(itm* x, long flags, symbol* unit, long* argc, atom** argv, double ms, double ticks);
long itm_isunitfixed(symbol* unit);
double itm_mstoticks(itm* x, double ms);
double itm_tickstoms(itm* x, double ticks);
double itm_mstosamps(itm* x, double ms);
double itm_sampstoms(itm* x, double samples);
double itm_tickstosamps(itm* x, double ticks);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
