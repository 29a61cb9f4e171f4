// The object bound to "dsp": it opens the device, hands it programs, and knows the time of what is
// heard.
#pragma once

#include "blocktime.h"
#include "device.h"
#include "graph.h"
#include "zub/base.h"

#include <atomic>
#include <memory>
#include <mutex>

struct qelem;
struct takeover;

class Engine {
public:
    Engine();

    void* object() const { return dsp; }
    double getRate() const { return rate.load(std::memory_order_relaxed); }
    bool isActive() const { return active; }

    // Any thread. What they ask for happens on the main thread, soon.
    void edited();  // cords, objects or states changed
    void powered(); // a patcher's switch did

    // Main thread.
    bool stop(); // at once. False while a block doesn't end: the device goes on
    void end();  // for good: what sounded is freed
    void status();
    void render(double* const* channels, long count, long frames); // with the driver "None"
    void setAudioClock(bool on);
    bool getAudioClock() const { return audioclock; }
    DeviceSettings& getSettings() { return settings; }
    void settingsChanged();
    bool isChanging() const { return changed; } // the device is opened anew soon
    const Device& getDevice() const { return device; }
    bool hasSubstitute() const { return substitute; } // plays instead of the chosen device
    bool isHeard() const { return heard; }

    // The device's thread. Channels may be null.
    double getBlockTime() const { return time + part; }
    // How many frames of this block pass before something begins that was asked for at a time of
    // the scheduler. All are equally late, by a block and a few ms: so they keep their distance.
    long getDelay(double asked) const;
    void playBlock(float* const* channels, int count, int frames);

    // On the thread of `pulse`; after each "render" on the main thread.
    void pulse();
    double getPulseRest(); // ms until the next call, unless pulse_wake() asks for it earlier

private:
    void compile();
    void switchDevice();
    void start(bool next);
    void takeOver(bool on);
    void compute(double* const* channels, int count, long frames);
    void beginBlock();
    void endBlock(long frames);
    bool hasPlayed() const;
    bool isLost() const;
    void followDevice();
    void lookForBlocks(double now);
    bool hasLeftPrograms() const;
    bool isBlockStuck(int patience);
    bool stopWithin(int patience);
    double rampTime() const;

    void* dsp = nullptr;
    qelem *edits, *power;
    Graph graph;
    Device device;
    DeviceSettings settings;
    std::atomic<double> rate{44100};
    std::atomic<bool> active{false};
    bool audioclock = false;
    bool again = false;                  // the last program only leads over to another one
    std::atomic<bool> renders{false};    // with the driver "None"
    std::atomic<bool> substitute{false}; // for the device that was chosen
    std::atomic<bool> heard{true};       // false: there is no device at all
    std::atomic<bool> taken{false};      // the system's time follows
    std::mutex takelock;                 // guards the take-over's record

    // Programs belong to the main thread. `next` waits for the audio thread, which runs `current`.
    std::unique_ptr<Program> playing, coming;
    std::atomic<Program*> next{nullptr};
    Program* current = nullptr;
    std::atomic<bool> dirty{false};      // edited since the last program was made
    std::atomic<bool> unfinished{false}; // look again once the fades are over
    std::atomic<bool> swapped{false};    // the audio thread has left a program
    std::atomic<bool> settled{true}, quiet{true};
    std::atomic<bool> changed{false}; // the device's settings did

    double time = 0; // of the block, in ms of the scheduler; the audio thread's
    BlockTime blocktime;
    double part = 0;              // of the block that was played, in ms: long ones come in parts
    std::atomic<double> ahead{0}; // that time minus the monotonic clock's when the block began
    std::atomic<double> systemahead{0}; // the same of the system's time
    std::atomic<double> load{0};
    std::atomic<long> blocks{0}, late{0};
    std::atomic<bool> computing{false}; // a block is under way
    std::atomic<bool> hangs{false};     // and doesn't end
    std::atomic<bool> waits{false};     // the device is to stop once it has
    std::atomic<bool> closing{false};   // blocks that begin now ask no object
    std::atomic<bool> toldofhanging{false};
    std::atomic<long> counted{0};                // blocks, when the pulse last looked,
    std::atomic<double> lastblock{0};            // and when their number last changed
    std::atomic<double> began{0}, length{0};     // of the last block, in ms
    std::atomic<double> lastlook{0};             // for a better device
    std::atomic<double> lastread{0};             // when a plug-in last asked for the time
    std::atomic<bool> lost{false}, looks{false}; // for another device
};

Engine& engine();
void engine_initclass();
void engine_init();
void engine_definepreferences();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
