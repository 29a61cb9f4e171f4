// Where the sound goes: to the chosen device, else to the default one, else to nobody, at the same
// pace. Main thread.
#pragma once

#include "zub/base.h"

#include <atomic>
#include <string>
#include <vector>

struct DeviceSettings {
    symbol* driver = nullptr; // null: the first that plays. "None": time passes by "render" only
    symbol* output = nullptr; // null: the default one
    long rate = 0;            // 0: the device's own choice
    long frames = 0;          // of a block
};

class Device {
public:
    ~Device() { close(); }

    // Chooses and prepares one, which starts with start(). Tries the chosen one first, or with
    // `next` the one that comes after the present one.
    void open(const DeviceSettings& wanted, bool next);
    void start();
    void close();
    // Whether a better one than the present has appeared.
    bool isBetterThere();

    double getRate() const { return rate; }
    // The rate and the size of blocks where there is no other, as with a server that serves many.
    const DeviceSettings& getFixed() const { return fixed; }
    bool isSubstitute() const { return settings.output ? !isChosen() : isSilent(); }
    bool isSilent() const { return attempt == nobody(); }
    const std::string& getName() const { return name; }
    long getOutputs() const { return outputs; } // 0 before it was opened

    static std::vector<symbol*> types();
    static std::vector<symbol*> names(symbol* driver); // null: of the first one that has any

private:
    struct Driver {
        Driver(symbol* called) : name(called) {}
        symbol* name;
        void* wrapper = nullptr; // kept without a device, too: it sees new ones
        bool missed = false;     // the better one has been away
    };
    // Attempts: the chosen device of each driver, then the default one of each, then nobody.
    int first() const { return settings.output ? 0 : (int)drivers.size(); }
    int nobody() const { return 2 * (int)drivers.size(); }
    bool isChosen() const { return attempt < (int)drivers.size(); }
    Driver& getDriver() { return drivers[(size_t)attempt % drivers.size()]; }
    bool prepare();
    bool isBetterIn(Driver& driver);
    void runSilently();

    DeviceSettings settings, fixed;
    int attempt = 0;
    std::vector<Driver> drivers; // that are tried
    double rate = 44100;
    long frames = 512;
    long outputs = 0;
    std::string name;
    struct systhread* thread = nullptr; // plays to nobody
    std::atomic<bool> stops{false};
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
