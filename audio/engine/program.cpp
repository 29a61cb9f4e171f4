/*
 * Mixes one block. Program::run goes through the groups, each with its Bus: it aims the ramps by
 * the bus's switches, performs the steps in order, adds their outputs as they direct, applies gain
 * and power to the mix and adds the result to the device. The steps of a group that is off and has
 * faded out are skipped. The curves for fading steps are worked out before the groups run, as all
 * of them share these.
 */
#include "program.h"

#include <numbers>

static double half_cosine(double t) {
    return t >= 1 ? 1 : 0.5 - 0.5 * std::cos(std::numbers::pi * t);
}

void Ramp::aim(double target, long frames) {
    if (target == to)
        return;
    // Starts at the current value, so a new target in the middle of a ramp makes no jump.
    from = value;
    to = target;
    // At least 1, as multiply divides by it.
    left = length = std::max(frames, 1L);
}

void Ramp::multiply(double* const* channels, int count, long frames) {
    if (!left && value == 1)
        return;
    // Worked out once for all channels; frames must not exceed SIGNAL_FRAMES.
    double gains[SIGNAL_FRAMES];
    for (long i = 0; i < frames; ++i) {
        // The last frame gets the target exactly. From 0 to 1 in 4 frames: 0.146, 0.5, 0.854, 1.
        if (left && !--left)
            value = to;
        else if (left)
            value = from + (to - from) * half_cosine((double)(length - left) / (double)length);
        gains[i] = value;
    }
    for (int c = 0; c < count; ++c)
        if (double* const samples = channels[c])
            for (long i = 0; i < frames; ++i)
                samples[i] *= gains[i];
}

// The first one overwrites, so the buffer needn't be cleared before.
static void add(const double* __restrict from, double* __restrict to, long frames, bool first) {
    if (first)
        std::copy_n(from, frames, to);
    else
        for (long i = 0; i < frames; ++i)
            to[i] += from[i];
}

static void add_fading(const double* __restrict from, double* __restrict to,
                       const double* __restrict gains, long frames, bool first) {
    for (long i = 0; i < frames; ++i)
        to[i] = (first ? 0 : to[i]) + from[i] * gains[i];
}

bool Program::run(Group& group, double* const* device, int channels, long frames) {
    Bus& bus = *group.bus;
    const bool on = bus.on.load(std::memory_order_acquire);
    const bool emerges = on && bus.emerges.load(std::memory_order_relaxed);
    bus.power.aim(on, emerges ? emergeframes : rampframes);
    bus.volume.aim(
        bus.muted.load(std::memory_order_relaxed) ? 0 : bus.gain.load(std::memory_order_relaxed),
        rampframes);
    // Asked after aiming: a group just switched off still runs until its ramp has reached 0.
    const bool sounds = bus.power.moves() || bus.power.now() > 0;
    if (sounds != bus.sounds.load(std::memory_order_relaxed))
        bus.sounds.store(sounds, std::memory_order_relaxed);
    const int count = (int)group.mix.size();
    if (!sounds) {
        for (int c = 0; c < count; ++c)
            bus.meters[c].add(0.0, frames, rate);
        return false;
    }
    for (Step& step : group.steps) {
        step.block.frames = frames;
        step.perform(step.state, &step.block);
        for (const Add& each : step.adds)
            if (each.fade == Fade::none)
                add(each.from, each.to, frames, each.first);
            else
                add_fading(each.from, each.to, each.fade == Fade::in ? rise : fall, frames,
                           each.first);
        for (const Peak& each : step.peaks)
            each.meter->add(each.from, frames, rate);
    }
    // Infinity and NaN minus themselves give NaN, not 0, so both are caught before they reach the
    // device.
    for (double* const samples : group.mix)
        if (samples)
            for (long i = 0; i < frames; ++i)
                samples[i] = samples[i] - samples[i] == 0 ? samples[i] : 0; // no number: silence
    bus.volume.multiply(group.mix.data(), count, frames);
    bus.power.multiply(group.mix.data(), count, frames);
    for (int c = 0; c < count; ++c) {
        const double* const samples = group.mix[c];
        if (!samples) {
            bus.meters[c].add(0.0, frames, rate);
            continue;
        }
        bus.meters[c].add(samples, frames, rate);
        if (c < channels)
            add(samples, device[c], frames, false);
    }
    return true;
}

bool Program::run(double* const* device, int channels, long frames) {
    if (fades)
        for (long i = 0; i < frames; ++i) {
            // The + 1 lets the last frame of the ramp reach 1 exactly. rise and fall add up to 1.
            rise[i] = half_cosine((double)(played + i + 1) / (double)rampframes);
            fall[i] = 1 - rise[i];
        }
    bool sounds = false;
    // Every group must run, so the results are joined with |=, which doesn't stop at the first
    // that sounds.
    for (Group& group : groups)
        sounds |= run(group, device, channels, frames);
    played += frames;
    if (fades && played >= rampframes && !faded.load(std::memory_order_relaxed))
        faded.store(true, std::memory_order_release);
    return sounds;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
