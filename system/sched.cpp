// The poll of the global scheduler, and the switches that decide who polls it.
#include "kernel/upcalls.h"
#include "system/clock.h"
#include "system/qelem.h"
#include "system/systhread.h"
#include "system/timerthread.h"
#include "system/transport/transport.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

// Polls the global scheduler: sched_trypoll enters the timer region, sets the time, hands waiting
// MIDI packets to deliver and runs due clocks, round after round up to the poll throttle. deliver
// parses a packet into its port's own state and passes it to the functions that the setters
// registered. Stops are counted in s_stopped, and the poll does nothing while that isn't 0. A
// takeover replaces the timer's clock with a time of its own; sched_set_takeover and sched_preempt
// carry the time across in both directions, so that it goes on without a jump. sched_init binds
// several entry points to symbols, where others can find them by name.
int8_t g_zub_preempt = 0;

takeover g_takeover = {};

namespace {

// The thing bound to "##suspend##".
struct suspend_record {
    void* word; // for whoever holds the record
    int8_t ignorecancel;
    int8_t suspended;
};

// Reachable through its symbol once sched_ui_init has run, so others can set the flags that keep
// sched_shouldstop from returning true.
suspend_record s_suspend;
void* s_takeover_word;
// A count and no flag: only the step from 0 to 1 pauses the scheduler, and one sched_restart
// clears all stops at once.
std::atomic<int32_t> s_stopped{0};
std::atomic<double> s_moved{0}; // by move_time, in all
std::atomic<bool> s_takeover;
int8_t s_closing;
long s_polls; // so far; guarded by the global timer region
// The initial-exec model spares the lookup call on each access, but needs room in the static
// thread storage if this is loaded at run time.
__attribute__((tls_model("initial-exec"))) thread_local bool t_inpoll = false;
std::atomic<void (*)()> s_triggerpoll{nullptr};
std::atomic<midiin_sendinput_method> s_midiin_sendinput{nullptr};
std::atomic<stdin_sendinput_method> s_stdin_sendinput{nullptr};
std::atomic<stdin_handlemapping_method> s_stdin_handlemapping{nullptr};

void set_time(double t, bool audio) {
    g_scheduler->settime(t);
    if (audio)
        g_scheduler->audiotime = t;
}

// The parse state belongs to the port and outlasts the call: data without a status byte keeps the
// kind and channel of the message before it. Empty data is ignored, and a null scheduler means the
// global one.
void deliver(_midiportinfo* port, const uint8_t* data, long length, scheduler* s, double time,
             bool mapping) {
    if (length < 1)
        return;
    if (s == nullptr)
        s = g_scheduler;
    midiparse* const parse = &port->parse;
    parse->bytes = data;
    parse->length = length;
    scheduler_settime(s, time);
    const midiin_sendinput_method midiin = s_midiin_sendinput;
    const uint8_t status = data[0];
    // Realtime bytes may come in the middle of another message, so they leave kind, channel and
    // insysex as they were and never reach the stdin functions.
    if (status >= 0xf8) {
        if (midiin != nullptr)
            midiin(1, s, parse, port, data, 1);
        return;
    }
    if (midiin != nullptr)
        midiin(2, s, parse, port, data, length);
    const uint8_t* rest = data;
    // For 0x93 the kind is 9 & 7 = 1, the channel is 3 plus the port's offset, and rest points
    // behind the status. For 0xf0 and 0xf7 rest still includes the status byte.
    if (status & 0x80) {
        parse->kind = status >> 4 & 7;
        parse->channel = (status & 15) + port->offset;
        if (status == 0xf0 || status == 0xf7)
            parse->insysex = 1;
        else
            ++rest;
    }
    if (const stdin_handlemapping_method handle = s_stdin_handlemapping; mapping && handle)
        handle(parse, port, rest);
    if (const stdin_sendinput_method send = s_stdin_sendinput)
        send(s, parse, port, rest);
    if (parse->insysex) {
        if (midiin != nullptr)
            midiin(3, s, parse, port, data, length);
        // Cleared after the calls, so that the functions still see insysex set for the packet that
        // holds the closing 0xf7.
        if (std::find(data, data + length, 0xf7) != data + length)
            parse->insysex = 0;
    }
}

bool deliver_packet(double now) {
    midipacketheader header = {};
    midipacketbuffer buffer = {};
    if (!g_upcalls.sysmidi_usingdriver() || g_upcalls.sysmidi_rcvpacket(&header, &buffer) != 0)
        return false;
    const uint8_t* bytes = buffer.block != nullptr ? buffer.block : buffer.bytes;
    // A packet keeps its own time unless that lies more than 1000 back: with now at 5000, 4000
    // stays and 3999 becomes 5000. The block is freed after delivery, as the functions get
    // pointers into it.
    deliver(header.port, bytes, header.length, nullptr,
            header.time < now - 1000 ? now : header.time, true);
    sysmem_freeptr(buffer.block);
    return true;
}

void notify_transport(const char* message) {
    if (void* transport = g_upcalls.itm_getglobal())
        object_notify(transport, gensym(message), nullptr);
}

} // namespace

// False means that another thread has the region or waits for it, so the caller should give way.
// True also comes back when the scheduler is stopped and nothing was done.
bool sched_trypoll(bool mainthread, double now) {
    const long throttle = sched_getpollthrottle();
    const double slop = sched_getslop();
    const bool audio = systhread_isaudiothread();
    if (s_stopped)
        return true;
    if (!mainthread)
        systhread_timerstacksetup();
    critical_region* const region = g_scheduler->timer;
    if (critical_tryenter(region) != 0)
        return false;
    g_scheduler->runstart = systimer_gettime();
    // The old value is put back at the end: a nested poll must not clear the flag while the outer
    // one still runs.
    const bool inpoll = std::exchange(t_inpoll, true);
    const long poll = ++s_polls;
    // A function may open a dialog, whose event loop polls. The time has moved on then: that poll
    // has done the rest of this one's work.
    const mainturn turn;
    // A round takes at most one packet and one due clock, so neither can starve the other. With a
    // throttle of 20 and 30 packets waiting, 10 are left for later polls.
    for (long i = 0;
         i < throttle && poll == s_polls && !s_stopped && !(mainthread && turn.isover()); ++i) {
        set_time(now, audio);
        const bool packet = deliver_packet(now);
        if (packet)
            set_time(now, audio);
        dueclock due;
        const bool clock = scheduler_take_due(g_scheduler, now, slop, true, audio, &due);
        if (clock)
            dueclock_run(&due);
        if (!packet && !clock)
            break;
    }
    // After a nested poll this would turn the time back to the older now.
    if (poll == s_polls)
        set_time(now, audio);
    t_inpoll = inpoll;
    if (mainthread) {
        // The timer thread looks at the clocks that are left.
        systhread_mutex_lock(g_scheduler->mutex);
        if (g_scheduler->clocks != nullptr)
            systimer_signal();
        systhread_mutex_unlock(g_scheduler->mutex);
    }
    const bool wanted = critical_iswanted(region);
    critical_exit(region);
    return !wanted;
}

void sched_takepoll(long mainthread, double* now) {
    sched_trypoll(mainthread != 0, *now);
}

void sched_set_triggerschedpollmethod(void (*fn)(void)) {
    s_triggerpoll = fn;
}

void sched_triggerschedpoll(void) {
    if (void (*const trigger)() = s_triggerpoll)
        trigger();
}

// t_inpoll speaks for the calling thread alone; a poll on another thread doesn't count.
long sched_isinpoll(void) {
    return t_inpoll || (systhread_istimerthread() && scheduler_any_threads_possible());
}

long isr(void) {
    return systhread_istimerthread();
}

void sched_set_midiin_sendinput_method(midiin_sendinput_method fn) {
    s_midiin_sendinput = fn;
}

void sched_set_stdin_sendinput_method(stdin_sendinput_method fn) {
    s_stdin_sendinput = fn;
}

void sched_set_stdin_handlemapping_method(stdin_handlemapping_method fn) {
    s_stdin_handlemapping = fn;
}

void sched_midipacket_scheduler(_midiportinfo* port, const uint8_t* data, long length, scheduler* s,
                                double time) {
    deliver(port, data, length, s, time, false);
}

void sched_init(void) {
    gensym("##_initialenable_##")->thing = reinterpret_cast<void*>(1);
    gensym("sched_start")->thing = (void*)systimer_start;
    gensym("__takeover")->thing = &g_takeover;
    gensym("sched_midipacket_scheduler")->thing = (void*)sched_midipacket_scheduler;
    gensym("sched_disablequeue")->thing = (void*)sched_disablequeue;
    constexpr double rate = 44.1;
    g_takeover = {systimer_takeaction,
                  sched_set_takeover,
                  0,
                  {rate, 1 / rate, rate, 1 / rate},
                  &s_takeover_word,
                  0,
                  &g_zub_preempt,
                  systimer_getnexttakeaction};
    sysqelem_init();
}

void sched_ui_init(void) {
    gensym("##suspend##")->thing = &s_suspend;
    sched_set_schedshouldstopmethod(sched_shouldstop);
}

void sched_start(void) {
    systimer_start();
}

void sched_close(void) {
    // Set before audio is switched off: if a takeover ends on the way, sched_set_takeover must not
    // start the timer again.
    s_closing = 1;
    if (void* dsp = gensym("dsp")->thing; dsp != nullptr && !object_isnogood(dsp))
        object_attr_setlong(dsp, gensym("attr_dspstate"), 0);
    systimer_stop();
    g_upcalls.sysmidi_stop();
}

// Returns the state that holds afterwards; asking for the present state changes nothing.
long sched_set_takeover(long on) {
    if (!on == !s_takeover)
        return s_takeover;
    if (on) {
        if (g_zub_preempt)
            systimer_stop();
        takeover_time() = systimer_gettime();
    } else {
        // The timer is set before it starts, so it goes on from where the takeover's time had got
        // to. Without preempt it was never stopped here and needs neither.
        if (g_zub_preempt) {
            systimer_settime(systimer_gettakeovertime());
            if (!s_closing)
                systimer_start();
        }
        systimer_endtakeover();
    }
    s_takeover = on != 0;
    return on != 0;
}

bool sched_istakenover() {
    return s_takeover;
}

// Example: a move from 1000 to 5000 adds 4000 to s_moved, so steady_time still gives 1000. During
// a takeover the call has no effect.
void move_time(double t) {
    if (s_takeover)
        return;
    critical_enter(nullptr); // no clock runs meanwhile
    const double distance = t - systimer_gettime();
    scheduler_shiftserved(g_scheduler, distance);
    itm_shifttime(distance);
    systhread_mutex_lock(g_scheduler->mutex); // the timer thread notes for us when work was due
    systimer_settime(t);
    s_moved = s_moved + distance; // last: who sees it sees the new time
    systhread_mutex_unlock(g_scheduler->mutex);
    critical_exit(nullptr);
}

double time_moved() {
    return s_moved;
}

double steady_time() {
    return systimer_gettime() - s_moved;
}

// Switches the timer as sched_set_takeover does, for a change of preempt in the middle of a
// takeover. It doesn't store the new value: that is left to the caller.
void sched_preempt(long current, long wanted) {
    if (!s_takeover || !current == !wanted)
        return;
    if (wanted) {
        systimer_stop();
        takeover_time() = systimer_gettime();
    } else {
        systimer_settime(systimer_gettakeovertime());
        systimer_start();
    }
}

void sched_stop(void) {
    if (s_stopped++ != 0)
        return;
    scheduler_pause(g_scheduler);
    g_upcalls.ouchstring("Choose Resume to restart the scheduler.");
    notify_transport("schedsuspended");
}

void sched_restart(void) {
    if (s_stopped != 0) {
        // Resumed while s_stopped still holds polls off, so that none runs on a scheduler that is
        // half awake.
        scheduler_resume(g_scheduler);
        itm_goon();
        // The timer thread sleeps until it hears of this.
        systhread_mutex_lock(g_scheduler->mutex);
        s_stopped = 0;
        systimer_signal();
        systhread_mutex_unlock(g_scheduler->mutex);
    }
    notify_transport("schedresumed");
}

long sched_isstopped(void) {
    return s_stopped != 0;
}

long sched_shouldstop(void) {
    return !s_suspend.suspended && !s_suspend.ignorecancel && g_upcalls.CmdPeriodDown() &&
           !g_upcalls.preferences_getlong("disableschedstop");
}

// Returns the flag as it was, so that callers can put it back and nest.
long sched_ignorecancel(long flag) {
    const long before = s_suspend.ignorecancel;
    s_suspend.ignorecancel = flag != 0;
    return before;
}

void sched_takedump(void) {
    post("time %.4f", g_scheduler->time.load());
    // Posting may set clocks, so the lines are made first.
    struct line {
        double key, time;
    };
    std::vector<line> lines;
    systhread_mutex_lock(g_scheduler->mutex);
    for (const struct clock* c = g_scheduler->clocks; c != nullptr; c = c->next)
        lines.push_back({c->key, c->time});
    systhread_mutex_unlock(g_scheduler->mutex);
    long i = 0;
    for (const line& each : lines)
        post("%3ld: t %8.2f %8.2f", ++i, each.key, each.time);
}

void sched_printthreads(void) {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
