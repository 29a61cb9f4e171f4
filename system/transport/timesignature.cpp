// Time signatures: bars and beats from ticks and back, and the record that outside code reads.

#include "kernel/object/symbol_literal.h"
#include "system/transport/transport.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cmath>
#include <vector>

// Ticks in a beat; 0 when there is no such signature, or its beats are shorter than a tick.
static double beat_length(long denominator) {
    // With a resolution of 480, an 8 gives 240 ticks. A negative denominator becomes 0 on the next
    // line.
    const double length = denominator ? 4.0 / (double)denominator * g_itm_resolution : 0;
    return length >= 1 ? length : 0;
}

// Bars and beats as far as their ticks are still told apart. Messages may bring any number.
static long within_reach(long count) {
    // Whole numbers of this size are still exact in the doubles that the conversions work in.
    constexpr long most = 1'000'000'000'000'000;
    return std::clamp(count, -most, most);
}

// Intervals: from 0, under one signature.

void itm_tickstobarbeatunits_timesig(long numerator, long denominator, double ticks, long* bars,
                                     long* beats, double* units, long position) {
    const double beat = beat_length(denominator ? denominator : 1);
    *bars = *beats = 0;
    *units = 0;
    // The outputs are already 0. Casting NaN or a value beyond long to a whole number is
    // undefined, so such ticks stop here.
    if (beat == 0 || !std::isfinite(ticks) || std::abs(ticks) > 1e15)
        return;
    const long n = std::max(within_reach(numerator), 1l);
    const double bar = (double)n * beat;
    *bars = (long)(ticks / bar);
    *units = (double)((long)std::abs(ticks) % (long)beat);
    // In 4/4 with beats of 480 ticks, 2500 is bar 1, beat 1 and 100 units, as 2500 - 1920 leaves
    // 580; as a position it is 2.2.100.
    if (ticks >= 0) {
        *beats = (long)((ticks - (double)*bars * bar) / beat);
        if (position) {
            ++*bars;
            ++*beats;
        }
        return;
    }
    // Before 0 the beats count back from the end of a bar. For -100 in 4/4 with position set, 5 -
    // 100 / 480 is cut to beat 4, the units become 480 - 100 = 380, and the bar becomes -1, as
    // positions have no bar 0.
    const double within = -ticks - (double)std::labs(*bars) * bar;
    *beats = (long)((double)(position ? n + 1 : n) - within / beat);
    if (*units != 0)
        *units = beat - *units;
    if (position)
        --*bars;
}

void itm_barbeatunitstoticks_timesig(long numerator, long denominator, long bars, long beats,
                                     double units, double* ticks, long position) {
    const double beat = beat_length(denominator ? denominator : 1);
    *ticks = 0;
    if (beat == 0)
        return;
    const long n = std::max(within_reach(numerator), 1l);
    bars = within_reach(bars);
    beats = within_reach(beats);
    // Kept before bars is moved: position -1 becomes 0 below, and its sign would be lost.
    const bool before = bars < 0;
    // Bars 1 and -1 both become 0, and beat 0 reads as beat 1. So -1.4.380 in 4/4 gives 0 - (4 -
    // 3) * 480 + 380 = -100, the reverse of the function above.
    if (position) {
        beats -= beats != 0;
        bars += before ? 1 : bars != 0 ? -1 : 0;
    }
    const double start = (double)bars * (double)n * beat;
    *ticks = before ? start - (double)std::max(n - beats, 0l) * beat + units
                    : start + (double)beats * beat + units;
}

// Positions: from 1, from where the signature began to hold.

static void to_position(itm* x, double ticks, long* bars, long* beats, double* units) {
    needs_transport(x);
    const transport& t = *x->state;
    const long n = t.numerator;
    const double from = ticks - t.origin.ticks;
    itm_tickstobarbeatunits_timesig(n, t.denominator, from, bars, beats, units, 0);
    *units += t.origin.units + (from - std::trunc(from));
    // The units at the origin can fill up a beat: 300 there and 200 since make 500, which is one
    // beat of 480 and 20 units.
    if (const double beat = beat_length(t.denominator); beat > 0 && *units >= beat) {
        const double over = std::floor(*units / beat);
        *beats += (long)over;
        *units -= over * beat;
    }
    *beats += t.origin.beat;
    // Beats run from 1 to n here, so the last beat of a bar must not carry: with n = 4, beat 8
    // gives one bar and beat 4, beat 9 two bars and beat 1.
    if (*beats > n) {
        const long over = (*beats - 1) / n;
        *bars += over;
        *beats -= over * n;
    }
    *bars += t.origin.bar;
}

static void from_position(itm* x, long bars, long beats, double units, double* ticks) {
    needs_transport(x);
    const transport& t = *x->state;
    const long n = t.numerator;
    bars = within_reach(bars);
    beats = within_reach(beats);
    // Undoes to_position: takes the origin off first, then borrows beats for units below 0 and
    // bars for beats below 0.
    if (bars >= t.origin.bar) {
        long b = bars - t.origin.bar, k = beats - t.origin.beat;
        double u = units - t.origin.units;
        if (const double beat = beat_length(t.denominator); beat > 0 && u < 0) {
            const double under = std::ceil(-u / beat);
            k -= (long)under;
            u += under * beat;
        }
        if (k < 0) {
            // Rounds up, so that k ends between 0 and n - 1: with n = 4, -1 borrows one bar and
            // becomes 3, -4 borrows one and becomes 0.
            const long under = (n - 1 - k) / n;
            k += under * n;
            b -= under;
        }
        itm_barbeatunitstoticks_timesig(n, t.denominator, b, k, u, ticks, 0);
        // Below 0 the place lies before the origin, and the last line counts it from tick 0
        // instead.
        if (*ticks >= 0) {
            *ticks += t.origin.ticks;
            return;
        }
    }
    itm_barbeatunitstoticks_timesig(n, t.denominator, bars, beats, units, ticks, 1);
}

void itm_tickstobarbeatunits(itm* x, double ticks, long* bars, long* beats, double* units,
                             long position) {
    if (!x)
        return;
    const Hold hold(x);
    if (position)
        to_position(x, ticks, bars, beats, units);
    else
        itm_tickstobarbeatunits_timesig(x->state->numerator, x->state->denominator, ticks, bars,
                                        beats, units, 0);
}

void itm_barbeatunitstoticks(itm* x, long bars, long beats, double units, double* ticks,
                             long position) {
    if (!x)
        return;
    const Hold hold(x);
    if (position)
        from_position(x, bars, beats, units, ticks);
    else
        itm_barbeatunitstoticks_timesig(x->state->numerator, x->state->denominator, bars, beats,
                                        units, ticks, 0);
}

// Changes.

void itm_settimesigorigin(itm* x, double from, double to) {
    needs_transport(x);
    if (!itm_isinternal(x) || to < 0)
        return;
    transport& t = *x->state;
    barorigin o;
    o.ticks = to;
    // Going back, the present origin may lie ahead of the target, so the bars are counted afresh
    // from tick 0.
    if (from > to) {
        itm_tickstobarbeatunits_timesig(t.numerator, t.denominator, to, &o.bar, &o.beat, &o.units,
                                        0);
        ++o.bar;
        ++o.beat;
        if (x->resetbarcount) {
            o.beat = 1;
            o.units = 0;
        }
    } else {
        to_position(x, to, &o.bar, &o.beat, &o.units);
        if (x->resetbarcount) {
            // With the count reset, 3.2.0 becomes 4.1.0, while 3.1.100 stays in its bar and
            // becomes 3.1.0.
            if (o.beat > 1 || o.units > 240) {
                ++o.bar;
                o.beat = 1;
            }
            o.units = 0;
        }
    }
    t.origin = o;
}

void itm_updatepermtimesignature(itm* x) {
    needs_transport(x);
    transport& t = *x->state;
    // Copied out first, as updating a value can reschedule its clock and call listeners while
    // t.permanent would still be walked.
    std::vector<void*> values;
    for (const auto& each : t.permanent)
        values.push_back(each.second->timevalue);
    for (void* value : values)
        if (value)
            time_updatetimesignature(value);
    if (itmclock* const next = itm_nextpermanent(x, itm_getticks(x));
        next && next != t.lastpermanent)
        itm_pokeperm(x, next);
}

void itm_settimesignature_base(itm* x, long numerator, long denominator, double origin, long bar) {
    numerator = std::max(within_reach(numerator), 1l);
    denominator = denominator ? denominator : 1;
    if (beat_length(denominator) == 0)
        return;
    {
        const Hold hold(x);
        transport& t = *x->state;
        t.untouched = false;
        // -1 for both asks for an origin worked out from the present ticks. That has to come
        // before the new signature is stored, as it counts bars by the old one.
        if (origin != -1 || bar != -1)
            t.origin = {origin, bar, 1, 0};
        else
            itm_settimesigorigin(x, 0, itm_getticks(x));
        if (t.numerator == numerator && t.denominator == denominator)
            return;
        t.numerator = numerator;
        t.denominator = denominator;
    }
    // Sent after the Hold above has ended, with the new signature already in place for whoever
    // reads it.
    object_notify(x, common_sym(timesigchanged), nullptr);
    const Hold hold(x);
    itm_updatepermtimesignature(x);
    x->state->signaturechanged = true;
}

void itm_settimesignature(itm* x, long numerator, long denominator) {
    if (!x)
        return;
    itm_settimesignature_base(x, numerator, denominator, -1, -1);
}

void itm_gettimesignature(itm* x, long* numerator, long* denominator) {
    if (!x)
        return;
    itm_clocksource* const source = x->state->source;
    source->gettimesignature(source, x, numerator, denominator);
}

// What comes next.

double itm_nextunit(itm* x, double unit) {
    if (!x)
        return 0;
    if (!(unit > 0))
        return 0;
    const double ticks = itm_getticks(x), count = ticks / unit;
    // Counted from tick 0, not from the origin: with a unit of 480, tick 1000 has 3 * 480 - 1000 =
    // 440 to go, and tick 960 has 0.
    return count == std::trunc(count) ? 0 : (std::trunc(count) + 1) * unit - ticks;
}

double itm_nextbeat(itm* x) {
    if (!x)
        return 0;
    return itm_nextunit(x, beat_length(x->state->denominator));
}

// The record for outside code.

static void refresh(itm_syncrecord* r) {
    itm* const x = r->transport;
    long bar, beat;
    double units;
    const double ticks = itm_getticks(x);
    itm_tickstobarbeatunits(x, ticks, &bar, &beat, &units, 1);
    r->reserved[1] = r->reserved[2] = 0;
    r->running = itm_getstate(x);
    r->numerator = x->state->numerator;
    r->denominator = x->state->denominator;
    r->beatquarters = 4 / (float)r->denominator;
    r->bar = bar;
    r->beat = beat;
    r->units = units / g_itm_resolution;
    r->quarters = ticks / g_itm_resolution;
    r->flags = 0x1e;
    r->tempo = itm_gettempo(x);
    // Goes by the tempo, whatever the denominator: 48000 samples a second at tempo 120 give 24000.
    r->beatsamples = itm_getsr(x) * 60 / r->tempo;
}

itm_syncrecord* itm_syncrecord_new(itm* x) {
    auto* const r = (itm_syncrecord*)sysmem_newptrclear(sizeof(itm_syncrecord));
    if (!r)
        return nullptr;
    r->numerator = r->denominator = 4;
    r->beatquarters = 1;
    // Outside code calls this with the record to bring it up to date; until then it holds 4/4 and
    // zeros.
    r->refresh = refresh;
    r->transport = x;
    return r;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
