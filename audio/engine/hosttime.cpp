/*
 * Hands the transport's position from a thread that may wait to the audio thread, which reads it
 * without a lock. A refresh fills the slot that isn't current and publishes it by raising the
 * number. A read finds the slot by whether the number is odd, moves the position on by the time
 * passed since, and tries again, a few times at most, if the number changed meanwhile.
 */
#include "hosttime.h"

#include "zub/audioplugin.h"
#include "zub/symbol.h"

#include <atomic>
#include <mutex>

// The last time lies at its number: the next is written beside it, however long that takes.
static std::mutex s_writing;
static std::atomic<unsigned> s_number{0};
static struct {
    std::atomic<double> time{0}, quarters{0}, sincebar{0}, tempo{0};
    std::atomic<long> numerator{4}, denominator{4}, running{0};
} s_hosts[2];

static std::atomic<bool> s_read{false};

bool hosttime_isRead() {
    return s_read.exchange(false);
}

void hosttime_refresh() {
    const auto* const host = (const itm_syncrecord*)gensym("##plugsync_host##")->thing;
    if (!host)
        return;
    itm_syncrecord now = *host;
    const double time = itm_gettime();
    host->refresh(&now); // may take long, when a clock's function does
    // Only one thread at a time may fill the spare slot. One that comes second drops its answer.
    const std::unique_lock hold(s_writing, std::try_to_lock);
    if (!hold)
        return;
    const unsigned number = s_number + 1;
    auto& next = s_hosts[number % 2];
    next.time = time;
    next.quarters = now.quarters;
    // Quarters since the bar began: beat 3 of 6/8 with 0.25 units gives 0.25 + 2 * 4 / 8 = 1.25.
    next.sincebar = now.units + (double)(now.beat - 1) * 4 / (double)now.denominator;
    next.tempo = now.tempo;
    next.numerator = now.numerator;
    next.denominator = now.denominator;
    next.running = now.running;
    // Raised last, so a reader doesn't turn to the slot before it is full.
    s_number = number;
}

bool hosttime_read(itm_syncrecord& record, double now) {
    s_read.store(true, std::memory_order_relaxed);
    for (int tries = 0; tries < 4; ++tries) {
        const unsigned number = s_number;
        if (!number)
            return false;
        const auto& last = s_hosts[number % 2];
        record.tempo = last.tempo;
        record.running = last.running;
        // 500 ms at tempo 120 are 500 * 120 / 60000 = 1 quarter.
        const double passed =
            record.running ? (now - last.time) * record.tempo / 60000 : 0; // in quarters
        record.quarters = last.quarters + passed;
        record.units = last.sincebar + passed;
        record.numerator = last.numerator;
        record.denominator = last.denominator;
        if (number == s_number)
            break;
    }
    record.flags = AUDIOPLUGIN_POSITION | AUDIOPLUGIN_TIMESIGNATURE | AUDIOPLUGIN_TEMPO |
                   (record.running ? AUDIOPLUGIN_PLAYING : 0);
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
