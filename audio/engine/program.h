// What the audio thread runs: steps in the order of their cords, and the mix of what the patchers
// send to the device. The main thread makes a program for every edit and frees it when the next
// one plays.
#pragma once

#include "meter.h"
#include "zub/signal.h"

#include <array>
#include <atomic>
#include <deque>
#include <memory>
#include <vector>

constexpr int most_channels = 64;

// A state of an object, for as long as any program holds it. Main thread, but for its function.
struct Sound {
    signal_perform perform = nullptr;
    void* state = nullptr;
    signal_end end = nullptr;
    int ins = 0, outs = 0;
    std::vector<int> speakers; // of dac~, which has no function: the channel of each inlet

    Sound() = default;
    Sound(const Sound&) = delete;
    ~Sound() {
        if (end)
            end(state);
    }
};

// A value that moves to another without a click, on a cosine. Audio thread.
class Ramp {
public:
    explicit Ramp(double start) : from(start), to(start), value(start) {}
    void aim(double target, long frames);
    bool moves() const { return left > 0; }
    double now() const { return value; }
    void multiply(double* const* channels, int count, long frames);

private:
    double from, to, value;
    long left = 0, length = 1;
};

// Where the dac~ objects of one patcher meet.
struct Bus {
    std::atomic<double> gain{1};
    std::atomic<bool> muted{false};
    std::atomic<bool> on{false};
    std::atomic<bool> emerges{false}; // switched on while it was there: rises slowly
    std::atomic<bool> sounds{false};  // it is on, or still falls
    std::array<Meter, most_channels> meters;
    std::atomic<int> channels{2};

    Ramp volume{1}, power{0}; // the audio thread's

    // Before any program has it: its first sample is as loud as all others.
    void begin() { volume = Ramp(muted ? 0 : gain.load()); }
};

struct alignas(64) Vector {
    double samples[SIGNAL_FRAMES] = {};
};

enum class Fade : uint8_t { none, in, out };

struct Program {
    struct Add {
        const double* from;
        double* to;
        Fade fade;
        bool first; // overwrites what is there
    };
    struct Peak {
        const double* from;
        Swing* meter;
    };
    struct Step {
        signal_perform perform;
        void* state;
        signal_block block;
        std::vector<Add> adds; // what goes on to inlets with more than one cord
        std::vector<Peak> peaks;
    };
    struct Group {
        std::shared_ptr<Bus> bus;
        std::vector<Step> steps;
        std::vector<double*> mix; // a channel each; null: silent
    };

    std::vector<Group> groups;
    std::deque<Vector> vectors;
    std::deque<std::vector<double*>> ports;
    std::vector<std::shared_ptr<Sound>> sounds; // lets them live
    std::vector<std::shared_ptr<Swing>> meters; // of probed outlets
    double rate = 44100;
    long rampframes = 441;          // of fading cords, and of gain and power
    long emergeframes = 13230;      // of what was switched on: nobody starts
    bool fades = false;             // some cords do
    std::atomic<bool> faded{false}; // all of them have

    // Adds to the device's channels. False when all patchers are off. Audio thread.
    bool run(double* const* device, int channels, long frames);

private:
    bool run(Group& group, double* const* device, int channels, long frames);

    long played = 0;
    double rise[SIGNAL_FRAMES], fall[SIGNAL_FRAMES];
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
