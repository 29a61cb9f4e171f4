// A block of an audio plug-in through its object, against the same plug-in alone.
#include "bench/support/yardstick.h"
#include "objects/audio/jpluginwrapper.h"
#include "patcher/startupclasses.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <cstdlib>

namespace {

// Runs one loaded plug-in two ways: perform goes through the jpluginwrapper object, process_block
// calls the plug-in's own processBlock. Both take the plug-in and the sample arrays from the one
// Played, whose constructor does the set-up in order: JUCE, the class, the object, prepare. Each
// pass works on the same two channels of 256 samples.
constexpr int frames = 256;

struct Played {
    void* x = nullptr;
    juce::AudioPluginInstance* plugin = nullptr;
    float samples[2][frames] = {};
    float* channels[2] = {samples[0], samples[1]};
    lockfreequeue* const in = lockfreequeue_new(64, 4);
    lockfreequeue* const out = lockfreequeue_new(64, 4);

    Played() {
        juce::initialiseJuce_GUI();
        jpluginwrapper_initclass();
        x = object_new(gensym("nobox"), gensym("jpluginwrapper"), gensym("VST3"), "gain.vst3", 0L,
                       nullptr, AUDIOPLUGINS "/gain.vst3", 0L);
        if (!x) {
            fputs("the plug-in doesn't load\n", stderr);
            exit(1);
        }
        object_method(x, gensym("prepare"), 48000L, (long)frames, 0L);
        plugin = ((_jpluginwrapper*)x)->instance;
    }
};

Played& played() {
    // Never deleted, so no static destructor tears the plug-in down at exit.
    static auto* const made = new Played;
    return *made;
}

void perform(benchmark::State& state) {
    Played& p = played();
    symbol* const message = gensym("perform");
    // Looked up once, so the loop times the call through the pointer and not the search for the
    // method.
    const auto call = (audioplugin_perform)object_method_direct_getmethod(p.x, message);
    for (auto _ : state)
        call(p.x, p.channels, 2, frames, p.in, p.out);
}

void process_block(benchmark::State& state) {
    Played& p = played();
    // Refers to the samples through the given pointers and doesn't copy them.
    juce::AudioBuffer<float> buffer(p.channels, 2, frames);
    juce::MidiBuffer midi;
    for (auto _ : state)
        p.plugin->processBlock(buffer, midi);
}

YARDSTICK("perform a plug-in", perform, "processBlock", process_block, 1.1);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
