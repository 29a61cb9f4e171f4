/*
 * Lets the audio wrapper drive devices that need no hardware. The wrapper scans a Type for names,
 * has it make a Device, then opens and starts it; from then on a thread of the device calls for a
 * block about every two milliseconds. Tests and devices meet in one shared FakeDevices: tests set
 * there what is to go wrong, and devices leave there what they were told and how loud the last
 * block was.
 */
#include "tests/objects/audio/fakedevices.h"

#include "objects/audio/jaudiowrapper.h"

#include <algorithm>
#include <cmath>
#include <thread>
#include <utility>

// Never destroyed, so a device that is closed while the program ends can still read and log here.
static FakeDevices& state() {
    static auto& devices = *new FakeDevices;
    return devices;
}

namespace {

class Device : public juce::AudioIODevice {
public:
    explicit Device(const juce::String& name) : AudioIODevice(name, "Fake") {}
    // The thread has to be joined before its std::thread goes, or the program would be terminated.
    // That holds for a device that hangs too, as close() stops it before it gives up.
    ~Device() override { close(); }

    juce::StringArray getOutputChannelNames() override {
        return state().gone ? juce::StringArray() : juce::StringArray{"Left", "Right"};
    }
    juce::StringArray getInputChannelNames() override {
        juce::StringArray names;
        for (int i = 1; i <= state().inputs; ++i)
            names.add("Mic " + juce::String(i));
        return names;
    }
    juce::Array<double> getAvailableSampleRates() override {
        return {state().rates.data(), (int)state().rates.size()};
    }
    juce::Array<int> getAvailableBufferSizes() override {
        return {state().sizes.data(), (int)state().sizes.size()};
    }
    // The last size, 256 of 64 and 256, so the list must not be empty.
    int getDefaultBufferSize() override { return state().sizes.back(); }
    juce::String open(const juce::BigInteger& ins, const juce::BigInteger& outs, double wanted,
                      int size) override {
        // Channels are logged as binary digits, the first one at the right: both outputs are "11".
        log("open " + juce::String(wanted) + " " + juce::String(size) + " in " + ins.toString(2) +
            " out " + outs.toString(2));
        rate = wanted;
        frames = size;
        ++state().opened;
        // An empty text means success, so whatever rate and size are wanted are accepted. A rate
        // above 0 is also what isOpen() goes by.
        return {};
    }
    void close() override {
        if (isOpen())
            log("close");
        stop();
        // A device that hangs keeps its rate and thus still says that it is open, although its
        // thread has ended.
        if (state().hangs)
            return;
        rate = 0;
    }
    bool isOpen() override { return rate > 0; }
    void start(juce::AudioIODeviceCallback* callback) override {
        // A literal and not the name itself, because the atomic holds a bare pointer that must
        // outlast the device.
        state().playing = getName().startsWith("S") ? "Speakers" : "Headphones";
        log("start");
        state().callback = callback;
        if (runs)
            return;
        // Set before the thread exists: run() looks at it first and would otherwise leave at once.
        runs = true;
        thread = std::thread([=, this] { run(callback); });
    }
    void stop() override {
        if (runs)
            log("stop");
        // The flag ends the loop and the join waits for it, so no callback comes after stop() has
        // returned. A second call finds nothing to join and logs nothing.
        runs = false;
        if (thread.joinable())
            thread.join();
    }
    bool isPlaying() override { return runs; }
    juce::String getLastError() override { return {}; }
    int getCurrentBufferSizeSamples() override { return frames; }
    double getCurrentSampleRate() override { return rate; }
    int getCurrentBitDepth() override { return 32; }
    // The bits of 3 stand for channels 0 and 1, left and right.
    juce::BigInteger getActiveOutputChannels() const override { return 3; }
    juce::BigInteger getActiveInputChannels() const override { return 0; }
    int getOutputLatencyInSamples() override { return 0; }
    int getInputLatencyInSamples() override { return 0; }

private:
    void log(const juce::String& what) const {
        state().log += (getName() + ": " + what + "\n").toStdString();
    }
    void run(juce::AudioIODeviceCallback* callback) {
        std::vector<float> samples((size_t)frames);
        float* const out[] = {samples.data(), nullptr}; // nobody needs the right one
        int filled = 0; // blocks of the device's buffer, which aren't heard yet
        const auto play = [&] {
            callback->audioDeviceIOCallbackWithContext(nullptr, 0, out, 2, frames, {});
        };
        while (runs) {
            // While it is pulled out the thread lives on but calls nobody, so the wrapper learns
            // of it by silence alone.
            if (!state().pulled) {
                // An absurdly loud value, so a callback that leaves the buffer untouched shows up
                // as a peak of 1e9 and can't pass for silence.
                std::fill(samples.begin(), samples.end(), 1e9f);
                play();
                float peak = 0;
                for (const float each : samples)
                    peak = std::max(peak, std::fabs(each));
                // The peaks of the first four blocks are passed over; the fifth is the first to be
                // told.
                if (++filled > 4)
                    state().peak = peak;
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        // Taken out of the shared state, so that one device runs it once. It runs while stop()
        // waits in its join, and can thus call for a block in the midst of stopping.
        if (const auto last = std::exchange(state().last, nullptr))
            last(play);
    }

    double rate = 0;
    int frames = 0;
    std::atomic<bool> runs{false};
    std::thread thread;
};

class Type : public juce::AudioIODeviceType {
public:
    Type() : AudioIODeviceType("Fake") {}
    void scanForDevices() override {
        // Leads to the listeners of the type that scanned last, so tests can call it only after a
        // scan.
        state().changed = [this] { callDeviceChangeListeners(); };
        ins.clear();
        outs.clear();
        if (state().inputs)
            ins.add("Mic");
        for (const std::string& each : state().names)
            outs.add(each);
    }
    // Gives the lists of the last scan: a change of names isn't seen here before the next one.
    juce::StringArray getDeviceNames(bool inputs) const override { return inputs ? ins : outs; }
    int getDefaultDeviceIndex(bool inputs) const override { return inputs ? 0 : state().preferred; }
    int getIndexOfDevice(juce::AudioIODevice*, bool) const override { return 0; }
    bool hasSeparateInputsAndOutputs() const override { return true; }
    juce::AudioIODevice* createDevice(const juce::String& output,
                                      const juce::String& input) override {
        state().log += ("make '" + output + "' '" + input + "'\n").toStdString();
        const std::vector<std::string>& all = state().names;
        // Looks at the names of this moment and not at those of the scan, so a device that has
        // vanished since then can't be made. The caller owns what it gets. The input is logged but
        // doesn't matter otherwise.
        return std::find(all.begin(), all.end(), output.toStdString()) != all.end()
                   ? new Device(output)
                   : nullptr;
    }

private:
    juce::StringArray ins, outs; // as they were found last
};

} // namespace

FakeDevices& fake_devices() {
    jaudiowrapper_addtype(std::make_unique<Type>());
    return state();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
