// The system clock, the timer thread that drives the global scheduler, and the scheduler's polls.
#pragma once

#include "zub/base.h"
#include "zub/clock.h"
#include "zub/midiport.h"

#ifdef __cplusplus
extern "C" {
#endif

extern int8_t g_zub_preempt; // overdrive: the timer thread runs the clocks, else the main thread

void sched_init(void);
void sched_ui_init(void);
void sched_start(void);
void sched_close(void);

void systimer_start(void);
void systimer_stop(void);
double systimer_gettime(void); // milliseconds since the first call
void systimer_settime(double t);
void systimer_signal(void); // the earliest clock changed, or MIDI came
void systimer_setinterval(double milliseconds);
double systimer_getinterval(void);
void systimer_pollaction(void);
void systimer_dosynctakeovertime(double threshold);
void systimer_notifystartiovector(void);
void systimer_takeaction(void);

void sched_poll(long mainthread);
void sched_takepoll(long mainthread, double* now);
void sched_set_triggerschedpollmethod(void (*fn)(void)); // called with the clock mutex held
void sched_triggerschedpoll(void);
long sched_isinpoll(void);
long isr(void);

// The MIDI objects' side of MIDI input. Kinds: 1 a real-time byte, 2 a packet, 3 a system-exclusive
// packet once more.
typedef void (*midiin_sendinput_method)(long kind, scheduler* s, midiparse* parse,
                                        _midiportinfo* port, const uint8_t* data, long length);
typedef void (*stdin_sendinput_method)(scheduler* s, midiparse* parse, _midiportinfo* port,
                                       const uint8_t* data);
typedef void (*stdin_handlemapping_method)(midiparse* parse, _midiportinfo* port,
                                           const uint8_t* data);
void sched_set_midiin_sendinput_method(midiin_sendinput_method fn);
void sched_set_stdin_sendinput_method(stdin_sendinput_method fn);
void sched_set_stdin_handlemapping_method(stdin_handlemapping_method fn);
void sched_midipacket_scheduler(_midiportinfo* port, const uint8_t* data, long length, scheduler* s,
                                double time);

// The thing bound to "__takeover", read and written by the audio engine.
typedef struct takeover {
    void (*takeaction)(void);
    long (*settakeover)(long on);
    double time;
    double reserved[4];
    void* word;
    int64_t zero;
    int8_t* preempt;
    // Returns the time at which `takeaction` has something to do next. If it becomes earlier
    // meanwhile, `wake` is called, on any thread. Until then, the caller needn't set `time`.
    double (*getnext)(void (*wake)(void));
} takeover;
ZUB_STATIC_ASSERT(offsetof(takeover, time) == 16);
ZUB_STATIC_ASSERT(offsetof(takeover, word) == 56);
ZUB_STATIC_ASSERT(offsetof(takeover, preempt) == 72);

long sched_set_takeover(long on);
void sched_preempt(long current, long wanted);

void sched_stop(void);
void sched_restart(void);
long sched_isstopped(void);
long sched_shouldstop(void);
long sched_ignorecancel(long flag); // returns the value before

void sched_takedump(void);
void sched_printqueue(void);
void sched_printthreads(void); // does nothing

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
