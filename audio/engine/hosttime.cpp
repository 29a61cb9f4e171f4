#include "hosttime.h"

#include "zub/audioplugin.h"
#include "zub/symbol.h"

#include <atomic>
#include <mutex>

// The number is odd while somebody writes.
static std::mutex s_writing;
static struct {
    std::atomic<unsigned> number{0};
    std::atomic<double> time{0}, quarters{0}, sincebar{0}, tempo{0};
    std::atomic<long> numerator{4}, denominator{4}, running{0};
} s_host;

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
    const std::unique_lock hold(s_writing, std::try_to_lock);
    if (!hold)
        return;
    s_host.number.fetch_add(1);
    s_host.time = time;
    s_host.quarters = now.quarters;
    s_host.sincebar = now.units + (double)(now.beat - 1) * 4 / (double)now.denominator;
    s_host.tempo = now.tempo;
    s_host.numerator = now.numerator;
    s_host.denominator = now.denominator;
    s_host.running = now.running;
    s_host.number.fetch_add(1);
}

bool hosttime_read(itm_syncrecord& record, double now) {
    s_read.store(true, std::memory_order_relaxed);
    for (int tries = 0; tries < 4; ++tries) {
        const unsigned number = s_host.number;
        if (!number)
            return false;
        record.tempo = s_host.tempo;
        record.running = s_host.running;
        const double passed =
            record.running ? (now - s_host.time) * record.tempo / 60000 : 0; // in quarters
        record.quarters = s_host.quarters + passed;
        record.units = s_host.sincebar + passed;
        record.numerator = s_host.numerator;
        record.denominator = s_host.denominator;
        if (!(number & 1) && number == s_host.number)
            break;
    }
    record.flags = AUDIOPLUGIN_POSITION | AUDIOPLUGIN_TIMESIGNATURE | AUDIOPLUGIN_TEMPO |
                   (record.running ? AUDIOPLUGIN_PLAYING : 0);
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
