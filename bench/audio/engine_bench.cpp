// The audio thread's work: many oscillators against a loop that looks the same numbers up, and a
// device's call for a block against the framework's player.
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "kernel/object/symbol_literal.h"
#include "objects/audio/jaudiowrapper.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/inlet.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <array>
#include <cmath>
#include <dlfcn.h>
#include <numbers>
#include <string>
#include <vector>

namespace {

constexpr int frames = 256, voices = 500, few = 20, bits = 12, size = 1 << bits;
constexpr double rate = 44100;

// Loads the engine once, however often the benchmarks are run. `z_sysinit` puts the engine's
// object into the symbol `dsp`, so this has to come before anything that reads it there.
void start() {
    start_patchers();
    [[maybe_unused]] static const bool started = [] {
        void* const code = dlopen(AUDIOENGINE_FILE, RTLD_NOW | RTLD_LOCAL);
        ((void (*)(long))dlsym(code, "z_sysinit"))(0);
        return true;
    }();
}

// Both sides take their frequencies from this text, as the argument of a cycle~ or through `stod`:
// 100.5, 101.5 and so on, up to 599.5 for 500 voices.
std::string pitch(int voice) {
    return std::to_string(100 + voice) + ".5";
}

// `count` cycle~ into one dac~. Freed by the caller.
void* play(int count, const char* driver) {
    start();
    void* const dsp = "dsp"_sym->thing;
    // Rate and driver are set before the sound is switched on below, so that it starts with them.
    object_attr_setlong(dsp, "samplerate"_sym, (long)rate);
    object_attr_setsym(dsp, "driver"_sym, gensym(driver));
    void* const patcher = object_new_typed("nobox"_sym, "jpatcher"_sym, 0, nullptr);
    void* const out = jbox_get_object(newobject_fromboxtext(patcher, "dac~ 1"));
    for (int i = 0; i < count; ++i) {
        _jbox* const box = newobject_fromboxtext(patcher, ("cycle~ " + pitch(i)).c_str());
        outlet_add(outlet_nth(jbox_get_object(box), 0), out);
    }
    object_attr_setlong(dsp, "attr_dspstate"_sym, 1);
    // No message loop runs here, so what waits in the queue gets its turn from these calls, before
    // the timing begins.
    for (int i = 0; i < 5; ++i)
        sched_dequeue();
    return patcher;
}

// The sound goes off first, so that the patcher isn't freed while its objects are still being
// played.
void stop(void* patcher) {
    object_attr_setlong("dsp"_sym->thing, "attr_dspstate"_sym, 0);
    object_free(patcher);
    sched_dequeue();
}

// The phase `at` is a fraction of a turn in units of 2^-64, so the overflow of the addition is the
// start of the next turn and needs no test. At 100.5 Hz and a rate of 44100, `step` is about
// 0.00228 turns, which is 9.33 entries of the table for each sample.
struct Oscillator {
    uint64_t at = 0, step = 0;

    // The frequency must be at least 0 and below the rate, or the product doesn't fit into 64
    // bits.
    explicit Oscillator(double frequency) : step((uint64_t)std::ldexp(frequency / rate, 64)) {}

    template <class Number, class Use> void run(int count, Number*, const Use& use) {
        static const auto table = [] {
            std::array<double, size + 1> made{};
            // One entry more than a turn has, so that `index + 1` is still inside the table when
            // `index` is 4095.
            for (int i = 0; i <= size; ++i)
                made[i] = std::sin(2 * std::numbers::pi * i / size);
            return made;
        }();
        for (int i = 0; i < count; ++i, at += step) {
            // The top 12 bits choose the entry, the 32 below them say how far it is to the next.
            // With `at` = 2^63 + 2^51, `index` is 2048 and `part` is 0.5, so the value lies midway
            // between entries 2048 and 2049.
            const uint64_t index = at >> (64 - bits);
            const double part = (double)(uint32_t)(at >> (32 - bits)) * 0x1p-32;
            use(i, table[index] + part * (table[index + 1] - table[index]));
        }
    }
};

std::vector<Oscillator> oscillators(int count) {
    std::vector<Oscillator> all;
    for (int i = 0; i < count; ++i)
        all.emplace_back(std::stod(pitch(i)));
    return all;
}

// Asks for the blocks itself with `render`, one channel of 256 frames at a time. Building the
// patcher and freeing it stay outside the timed loop.
void many_voices(benchmark::State& state) {
    void* const patcher = play(voices, "None");
    std::vector<double> samples(frames);
    double* const channels[] = {samples.data()};
    void* const dsp = "dsp"_sym->thing;
    for (auto _ : state) {
        object_method(dsp, "render"_sym, channels, 1L, (long)frames);
        benchmark::DoNotOptimize(samples.data());
    }
    stop(patcher);
}

void bare_loop(benchmark::State& state) {
    std::vector<Oscillator> all = oscillators(voices);
    std::vector<double> samples(frames);
    for (auto _ : state) {
        // The oscillators add to what is there, so each block has to begin at zero.
        std::fill(samples.begin(), samples.end(), 0.0);
        double* const sum = samples.data();
        for (Oscillator& each : all)
            each.run(frames, sum, [=](int i, double value) { sum[i] += value; });
        benchmark::DoNotOptimize(samples.data());
    }
}

// --- Blocks for a device

juce::AudioIODeviceCallback* s_callback;

// A device without a clock: `start` only keeps the callback in `s_callback`, and the benchmark
// calls it as fast as it can. It offers a single rate and a single block size, the ones that the
// bare loops use as well.
class BenchDevice : public juce::AudioIODevice {
public:
    BenchDevice() : AudioIODevice("Bench", "Bench") {}
    juce::StringArray getOutputChannelNames() override { return {"Left", "Right"}; }
    juce::StringArray getInputChannelNames() override { return {}; }
    juce::Array<double> getAvailableSampleRates() override { return {rate}; }
    juce::Array<int> getAvailableBufferSizes() override { return {frames}; }
    int getDefaultBufferSize() override { return frames; }
    juce::String open(const juce::BigInteger&, const juce::BigInteger&, double, int) override {
        // An empty string tells JUCE that opening succeeded.
        return opened = true, juce::String();
    }
    void close() override { opened = false; }
    bool isOpen() override { return opened; }
    void start(juce::AudioIODeviceCallback* callback) override { s_callback = callback; }
    void stop() override { s_callback = nullptr; }
    bool isPlaying() override { return s_callback; }
    juce::String getLastError() override { return {}; }
    int getCurrentBufferSizeSamples() override { return frames; }
    double getCurrentSampleRate() override { return rate; }
    int getCurrentBitDepth() override { return 32; }
    // A set of bits, one for each channel: 3 is 0 and 1, left and right.
    juce::BigInteger getActiveOutputChannels() const override { return 3; }
    juce::BigInteger getActiveInputChannels() const override { return 0; }
    int getOutputLatencyInSamples() override { return 0; }
    int getInputLatencyInSamples() override { return 0; }

private:
    bool opened = false;
};

class BenchType : public juce::AudioIODeviceType {
public:
    BenchType() : AudioIODeviceType("Bench") {}
    void scanForDevices() override {}
    juce::StringArray getDeviceNames(bool inputs) const override {
        return inputs ? juce::StringArray() : juce::StringArray("Bench");
    }
    int getDefaultDeviceIndex(bool) const override { return 0; }
    int getIndexOfDevice(juce::AudioIODevice*, bool) const override { return 0; }
    bool hasSeparateInputsAndOutputs() const override { return true; }
    juce::AudioIODevice* createDevice(const juce::String&, const juce::String&) override {
        return new BenchDevice;
    }
};

// Both sides are measured by this loop, with no inputs and two outputs of 256 frames, so they
// differ only in the callback.
void call_for_blocks(benchmark::State& state, juce::AudioIODeviceCallback& callback) {
    float left[frames], right[frames], *const out[] = {left, right};
    for (auto _ : state) {
        callback.audioDeviceIOCallbackWithContext(nullptr, 0, out, 2, frames, {});
        benchmark::DoNotOptimize(left);
    }
}

void device_block(benchmark::State& state) {
    start();
    // Has to come before `play`, which chooses the driver by the name "Bench". It is static
    // because the benchmark may run more than once, and the type must be added a single time.
    static const bool added = (jaudiowrapper_addtype(std::make_unique<BenchType>()), true);
    (void)added;
    void* const patcher = play(few, "Bench");
    // Set only if the engine has opened and started the device. Otherwise there is nothing to
    // call, but the patcher still has to be stopped and freed below.
    if (s_callback)
        call_for_blocks(state, *s_callback);
    else
        state.SkipWithError("no device");
    stop(patcher);
}

// The same look-ups as in the bare loop, for 20 voices and added up as floats. They go to the
// first channel only, and the second stays silent from the clearing.
class Voices : public juce::AudioSource {
public:
    void prepareToPlay(int, double) override {}
    void releaseResources() override {}
    void getNextAudioBlock(const juce::AudioSourceChannelInfo& info) override {
        info.clearActiveBufferRegion();
        float* const samples = info.buffer->getWritePointer(0, info.startSample);
        for (Oscillator& each : all)
            each.run(info.numSamples, samples,
                     [=](int i, double value) { samples[i] += (float)value; });
    }

private:
    std::vector<Oscillator> all = oscillators(few);
};

void player_block(benchmark::State& state) {
    start();
    Voices voices;
    BenchDevice device;
    juce::AudioSourcePlayer player;
    // Tells the player the rate and block size of the device, which it hands to the source when
    // that is set.
    player.audioDeviceAboutToStart(&device);
    player.setSource(&voices);
    call_for_blocks(state, player);
    player.setSource(nullptr);
}

YARDSTICK("500 cycle~ into one dac~, a vector", many_voices, "a loop of the same look-ups",
          bare_loop, 1.5);
YARDSTICK("a device's block of 20 cycle~", device_block, "AudioSourcePlayer with the same look-ups",
          player_block, 1.5);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
