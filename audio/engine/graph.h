// The objects that compute sound and the cords between them, and how a program is made from both.
// Main thread.
#pragma once

#include "program.h"
#include "zub/outlet.h"

#include <memory>
#include <vector>

struct signalnode {
    object* owner;
    long ins, outs;
    std::vector<void*> proxies; // of the inlets but the leftmost
    std::shared_ptr<Sound> sound;
    struct Probe {
        std::shared_ptr<Swing> meter; // null: nobody looks
        int users = 0;
    };
    std::vector<Probe> probes; // of each outlet
    long toldrate = 0;         // the rate that its owner was last told by "dsp64"
    long toldmissing = 0;      // how many channels of dac~ its owner was told that the device lacks
};

// The parts of the patchers' cords that matter here: subpatchers are no stops.
struct Cord {
    Sound* from;
    int out;
    Sound* to;
    int in;
};

class Graph {
public:
    // The next program: with cords that fade in or out when `playing`, else as things are. Null
    // when the last one is still right.
    std::unique_ptr<Program> compile(bool playing, double rate, double rampms);
    bool isComplete() const { return complete; } // else edits wait for the program after this one

private:
    struct Placed {
        std::shared_ptr<Sound> sound;
        std::shared_ptr<Bus> bus;
        signalnode* node; // null: its object is gone
        bool operator==(const Placed&) const = default;
    };
    std::vector<Placed> present() const;
    std::vector<Cord> cordsOf(const std::vector<Placed>& all) const;
    void dropLoops(std::vector<Cord>& wanted, const std::vector<Placed>& all);

    // What sounds once the last program's fades are over.
    std::vector<Placed> placed;
    std::vector<Cord> cords;
    std::vector<Cord> ignored; // loops that were reported
    std::vector<Swing*> probed;
    std::vector<std::shared_ptr<Bus>> buses;
    double lastrate = 0;
    bool fading = false, complete = true;
};

void graph_addsignal(zubclass* c);
signalnode* graph_make(void* x, long ins, long outs);
void graph_run(signalnode* s, signal_perform perform, void* state, signal_end end);
void graph_run(signalnode* s, std::shared_ptr<Sound> sound);
void graph_silence(signalnode* s); // until it gets a new state
void graph_drop(signalnode* s);
// Warns of channels that dac~ objects name and the device doesn't have: once for each.
void graph_tellmissing(long outputs, const char* device);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
