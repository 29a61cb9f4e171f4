// What it costs to tell one listener of every event, against the counting alone.
#include "bench/support/yardstick.h"

#include <juce_events/juce_events.h>

#include <atomic>

namespace {

struct Listener : juce::EventContextListener {
    void eventContextBegin(EventContextType, void*, int depth) override { last = depth; }
    void eventContextEnd(int depth) override { last = depth; }
    int last = 0;
};

void tell_listener(benchmark::State& state) {
    juce::MessageManager& manager = *juce::MessageManager::getInstance();
    Listener listener;
    manager.addEventContextListener(&listener);
    for (auto _ : state) {
        manager.notifyBeginEventContext(juce::EventContextListener::mouseEvent, nullptr);
        manager.notifyEndEventContext();
    }
    manager.removeEventContextListener(&listener);
}

void count_twice(benchmark::State& state) {
    std::atomic<int> depth = 0;
    for (auto _ : state) {
        ++depth;
        --depth;
    }
}

} // namespace

YARDSTICK("begin and end of an event context", tell_listener, "two atomic increments", count_twice,
          3.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
