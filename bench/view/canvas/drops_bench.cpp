// Dragging many files over a patcher.
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "ui/DragRecipient.h"

#include <juce_cryptography/juce_cryptography.h>

namespace {

// Takes nothing.
struct Target : juce::Component, DragRecipient {
    // As nothing takes the drop, the time goes to what DragRecipient itself does with the files on
    // each move.
    void* getDragReceiver(_jdrag*, juce::Point<int>) override { return nullptr; }
    void* getDragReference() override { return nullptr; }
};

const juce::StringArray& paths() {
    // The kernel is started along with the first use of the list, so before any Target gets the
    // files.
    static const juce::StringArray all = [] {
        start_kernel();
        juce::StringArray made;
        for (int i = 0; i < 1000; ++i)
            made.add("/home/someone/Music/recordings/autumn/take " + juce::String(i) + ".wav");
        return made;
    }();
    return all;
}

void hover(benchmark::State& state) {
    const juce::StringArray& files = paths();
    Target target;
    // Comes before the first move, as in a real drag, and so what it does isn't timed.
    target.isInterestedInFileDrag(files);
    // x goes from 1 to 99, then to 0, so no two moves in a row are to the same place.
    int x = 0;
    for (auto _ : state)
        target.fileDragMove(files, ++x % 100, 10);
}

void hash(benchmark::State& state) {
    const juce::StringArray& files = paths();
    // The names are joined again in each pass, so joining counts as well as hashing.
    for (auto _ : state)
        benchmark::DoNotOptimize(juce::MD5(files.joinIntoString("\n").toUTF8()));
}

YARDSTICK("move 1,000 files over a patcher", hover, "hashing their names", hash, 1.2);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
