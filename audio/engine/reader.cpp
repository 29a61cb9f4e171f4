#include "reader.h"

#include "engine.h"
#include "pulse.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/objectfiles.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <ctime>

static std::mutex s_lock; // guards the playbacks
static auto& s_playbacks = *new std::vector<std::weak_ptr<Playback>>;
static auto& s_finished = *new std::vector<Playback*>; // the reader was the last to hold them
static qelem* s_free;
static systhread* s_thread;
static std::atomic<bool> s_stops;
static std::atomic<int> s_wakes; // changes whenever there may be something to read

constexpr long chunk = 1024; // frames read at once

static void* run(void*) {
    systhread_set_name("zub reader");
    while (!s_stops) {
        const int before = s_wakes;
        if (reader_fill())
            systhread_sleep(10);
        else
            s_wakes.wait(before);
    }
    return nullptr;
}

void reader_wake() {
    ++s_wakes;
    s_wakes.notify_one();
}

bool reader_fill() {
    std::vector<std::shared_ptr<Playback>> all;
    {
        const std::lock_guard hold(s_lock);
        std::erase_if(s_playbacks, [](const auto& each) { return each.expired(); });
        for (const auto& each : s_playbacks)
            if (std::shared_ptr<Playback> playback = each.lock())
                all.push_back(std::move(playback));
    }
    bool more = false;
    for (const auto& each : all)
        more |= each->fill();
    return more;
}

// Files are closed on the main thread.
void Playback::finish(Playback* x) {
    if (systhread_ismainthread()) {
        delete x;
        return;
    }
    const std::lock_guard hold(s_lock);
    s_finished.push_back(x);
    qelem_set(s_free);
}

void Playback::freeFinished() {
    std::vector<Playback*> all;
    {
        const std::lock_guard hold(s_lock);
        all.swap(s_finished);
    }
    for (Playback* const each : all)
        delete each;
}

void reader_stop() {
    if (!s_thread)
        return;
    s_stops = true;
    reader_wake();
    systhread_join(s_thread, nullptr);
    s_thread = nullptr;
    Playback::freeFinished();
}

std::shared_ptr<Playback> Playback::open(void* x, symbol* file, int channels, double rate,
                                         bool loops, double from) {
    char name[PATH_NAME_SIZE] = "";
    snprintf(name, sizeof name, "%s", file->name);
    t_pathid path = 0;
    uint32_t type = 0;
    if (locatefile_forobject(x, name, &path, &type, nullptr, 0)) {
        object_error(x, "can't find \"%s\"", file->name);
        return nullptr;
    }
    if (!s_free)
        s_free = qelem_new(
            nullptr, (method) + [](void*) { Playback::freeFinished(); });
    std::shared_ptr<Playback> made(new Playback, finish);
    made->source = object_new(gensym("nobox"), gensym("jsoundfile"));
    if (!made->source ||
        object_method(made->source, gensym("open"), (long)path, name, (long)channels, chunk)) {
        object_error(x, "can't read \"%s\": it is no sound file", file->name);
        return nullptr;
    }
    made->file = file;
    made->channels = channels;
    made->rate = rate;
    made->rampframes = std::max(1L, (long)(rate / 200));
    const auto frames = (double)(long)object_method(made->source, gensym("getlength"));
    const auto own = (double)(long)object_method(made->source, gensym("getsr"));
    double ratio = own > 0 ? own / rate : 1;
    made->length = std::max<int64_t>(1, (int64_t)(frames / ratio));
    object_method(made->source, gensym("preparetoplay"), chunk, &rate);
    object_method(made->source, gensym("speed"), &ratio);
    object_method(made->source, gensym("start"));
    made->size = ((int64_t)(rate / 2) / chunk + 2) * chunk;
    made->ring.resize((size_t)(made->size * channels));
    made->block.resize((size_t)(chunk * channels));
    made->loops = loops;
    made->begin = (int64_t)(std::clamp(from, 0.0, 1.0) * (double)made->length) / chunk * chunk;
    made->written = made->taken = made->begin;
    if (!made->begin)
        made->fill();
    const std::lock_guard hold(s_lock);
    s_playbacks.push_back(made);
    if (!s_thread) {
        s_stops = false;
        systhread_create((method)run, nullptr, 0, 0, 0, &s_thread);
    }
    reader_wake();
    return made;
}

Playback::~Playback() {
    if (source)
        object_free(source);
}

double Playback::getPosition() const {
    return (double)(taken.load(std::memory_order_relaxed) % length) / (double)length;
}

long Playback::writable() const {
    return (long)(size - (written.load(std::memory_order_relaxed) -
                          taken.load(std::memory_order_acquire)));
}

void Playback::read() {
    double* places[most_channels];
    for (int c = 0; c < channels; ++c)
        places[c] = block.data() + c * chunk;
    object_method(source, gensym("playsamples"), (long)channels, chunk, places);
}

// What was read ahead may hold the file many times. Not within the blocks that play now.
void Playback::endThisPass() {
    const int64_t from = taken + (plays ? 8 * chunk : 0);
    const int64_t passend = (from / length + 1) * length;
    if (passend <= written)
        end.store(passend, std::memory_order_release);
}

bool Playback::fill() {
    const std::lock_guard hold(lock);
    if (looping != loops) {
        looping = loops;
        object_method(source, gensym("loop"), (long)looping);
        if (!looping)
            endThisPass();
        else if (end && !ended) { // it goes on behind its last sample
            if (end == written)
                object_method(source, gensym("start"));
            end.store(0, std::memory_order_release);
        }
    }
    for (int i = 0; i < 256 && skipped < begin; ++i, skipped += chunk) // others wait for theirs
        read();
    if (skipped < begin)
        return true;
    while (writable() >= chunk && !end) {
        read();
        const int64_t at = written.load(std::memory_order_relaxed);
        const int64_t passend = (at / length + 1) * length;
        const bool last = !looping && passend <= at + chunk;
        const auto frames = last ? (long)(passend - at) : chunk;
        const long first = std::min(frames, (long)(size - at % size)); // before the ring's end
        for (int c = 0; c < channels; ++c) {
            const double* const samples = block.data() + c * chunk;
            std::copy_n(samples, first, ring.data() + c * size + at % size);
            std::copy_n(samples + first, frames - first, ring.data() + c * size);
        }
        written.store(at + frames, std::memory_order_release);
        if (last)
            end.store(at + frames, std::memory_order_release);
    }
    return plays && !end;
}

long Playback::getBegin(long frames) const {
    if (!plays.load(std::memory_order_acquire))
        return frames;
    return running ? 0 : std::min(engine().getDelay(asked), frames);
}

void Playback::play(double* const* out, int count, double* position, long frames, long from,
                    long until) {
    running = from < frames;
    if (from > 0)
        playPart(false, out, count, position, 0, from);
    if (from < until)
        playPart(true, out, count, position, from, until);
    if (const long rest = std::max(from, until); rest < frames)
        playPart(false, out, count, position, rest, frames);
}

void Playback::playPart(bool on, double* const* out, int count, double* position, long from,
                        long to) {
    const long frames = to - from;
    double* places[most_channels];
    for (int c = 0; c < count; ++c)
        places[c] = out[c] + from;
    level.aim(on, rampframes);
    const int64_t at = taken.load(std::memory_order_relaxed);
    const int64_t last = end.load(std::memory_order_acquire);
    const bool moves = !isSilent();
    int64_t there = moves ? written.load(std::memory_order_acquire) - at : 0;
    if (last)
        there = std::min(there, last - at);
    const long used = (long)std::clamp<int64_t>(there, 0, frames);
    for (int c = 0; c < count; ++c) {
        const long ready = c < channels ? used : 0;
        const long first = std::min(ready, (long)(size - at % size)); // before the ring's end
        const double* const samples = ring.data() + std::min(c, channels - 1) * size;
        std::copy_n(samples + at % size, first, places[c]);
        std::copy_n(samples, ready - first, places[c] + first);
        std::fill_n(places[c] + ready, frames - ready, 0.0);
    }
    level.multiply(places, count, frames);
    if (position)
        for (long i = 0; i < frames; ++i)
            position[from + i] = (double)((at + std::min(i, used)) % length) * 1000 / rate;
    taken.store(at + used, std::memory_order_release);
    if (moves && last && at + used >= last && !ended.load(std::memory_order_relaxed)) {
        ended.store(true, std::memory_order_release);
        pulse_wake();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
