// The loudest sample of the last 50 ms. The audio thread writes; reading changes nothing, so any
// number of displays agree.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>

class Meter {
public:
    void add(double peak, long frames, double rate) {
        const auto level = (float)std::min(peak, 1e30);
        if (level > peaks[at].load(std::memory_order_relaxed))
            peaks[at].store(level, std::memory_order_relaxed);
        filled += frames;
        if ((double)filled < rate / 100)
            return;
        filled = 0;
        at = (at + 1) % slots;
        peaks[at].store(0, std::memory_order_relaxed);
    }
    void add(const double* samples, long frames, double rate) {
        double highest[4] = {}; // side by side, they don't wait for each other
        for (long i = 0; i < frames; ++i)
            highest[i % 4] = std::max(highest[i % 4], std::fabs(samples[i]));
        add(std::max({highest[0], highest[1], highest[2], highest[3]}), frames, rate);
    }
    void clear() { // while nothing plays
        for (auto& peak : peaks)
            peak.store(0, std::memory_order_relaxed);
    }

    double peak() const {
        float highest = 0;
        for (const auto& peak : peaks)
            highest = std::max(highest, peak.load(std::memory_order_relaxed));
        return highest;
    }
    double decibels() const { return std::max(-200.0, 20 * std::log10(std::max(peak(), 1e-20))); }

private:
    static constexpr int slots = 6; // of 10 ms: five whole ones, and one that fills
    std::atomic<float> peaks[slots] = {};
    int at = 0;
    long filled = 0;
};

// The value of a signal as a person reads it: how far it swings, or below zero while it stays
// there.
class Swing {
public:
    void add(const double* samples, long frames, double rate) {
        all.add(samples, frames, rate);
        positive.add(std::max(0.0, *std::max_element(samples, samples + frames)), frames, rate);
    }
    double value() const {
        const double most = all.peak();
        return most > 0 && positive.peak() == 0 ? -most : most;
    }

private:
    Meter all, positive;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
