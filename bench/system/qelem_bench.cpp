// Handing work to the main thread, and the context in which events run.
#include "bench/support/yardstick.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/qelem.h"

#include <atomic>
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

namespace {

// Measures what it costs to hand calls to the main thread and run them there, and to open and
// close an event context. Bursts go through qelems or defer_low and are run by sched_dequeue; the
// yardstick is this queue, filled by push and emptied by run on the same thread. run moves one
// call out under the lock and calls it after letting go, so that a call may push another without
// deadlock. It returns once it finds the queue empty.
struct locked_queue {
    std::mutex mutex;
    std::deque<std::function<void()>> calls;

    void push(std::function<void()> call) {
        std::lock_guard hold(mutex);
        calls.push_back(std::move(call));
    }

    void run() {
        for (;;) {
            std::function<void()> call;
            {
                std::lock_guard hold(mutex);
                if (calls.empty())
                    return;
                call = std::move(calls.front());
                calls.pop_front();
            }
            call();
        }
    }
};

long s_runs;

void count(void*) {
    benchmark::DoNotOptimize(++s_runs);
}

// With the four atoms of value 1 used here, one call adds 4 + 1 = 5 to s_runs, so both the count
// and the contents have to arrive.
void count_atoms(void*, symbol*, long argc, atom* argv) {
    benchmark::DoNotOptimize(s_runs += argc + argv[0].value.as_long);
}

constexpr int burst = 50; // less than one pass takes

void set_elements(benchmark::State& state) {
    std::vector<qelem*> elements(burst);
    for (qelem*& each : elements)
        each = qelem_new(nullptr, (method)count);
    // Each pass sets the 50 elements and runs them with a single sched_dequeue, so the time is
    // that of 50 round trips, as in push_functions.
    for (auto _ : state) {
        for (qelem* each : elements)
            qelem_set(each);
        sched_dequeue();
    }
    for (qelem* each : elements)
        qelem_free(each);
}

void push_functions(benchmark::State& state) {
    locked_queue queue;
    for (auto _ : state) {
        for (int i = 0; i < burst; ++i)
            queue.push([] { count(nullptr); });
        queue.run();
    }
}

const std::vector<atom> s_atoms(4, atom{ATYPE_LONG, {1}});

void defer_calls(benchmark::State& state) {
    for (auto _ : state) {
        for (int i = 0; i < burst; ++i)
            defer_low(nullptr, (method)count_atoms, nullptr, 4, s_atoms.data());
        sched_dequeue();
    }
}

void push_calls(benchmark::State& state) {
    locked_queue queue;
    for (auto _ : state) {
        // The closure carries its own copy of the atoms, so the call does not depend on the
        // sender's array. It is mutable because count_atoms takes a pointer to atoms that are not
        // const.
        for (int i = 0; i < burst; ++i)
            queue.push(
                [atoms = s_atoms]() mutable { count_atoms(nullptr, nullptr, 4, atoms.data()); });
        queue.run();
    }
}

void set_again(benchmark::State& state) {
    qelem* element = qelem_new(nullptr, (method)count);
    // Set once before the loop and not run in between, so the loop times only the setting of an
    // element that is already waiting.
    qelem_set(element);
    for (auto _ : state)
        qelem_set(element);
    qelem_free(element);
}

void lock_and_look(benchmark::State& state) {
    std::mutex mutex;
    bool set = true;
    for (auto _ : state) {
        std::lock_guard hold(mutex);
        benchmark::DoNotOptimize(set);
    }
}

void nest_context(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(eventcontext_begin(EVENTCONTEXT_QUEUE, 0, nullptr, &state));
        eventcontext_end();
    }
}

void push_numbered(benchmark::State& state) {
    static std::atomic<uint64_t> serial;
    thread_local std::vector<eventcontext> contexts;
    for (auto _ : state) {
        // The vector is empty again after each pass but keeps its capacity, so after the first
        // push no memory is allocated. The atomic increment is the shared number.
        contexts.push_back({EVENTCONTEXT_QUEUE, 0, nullptr, &state, ++serial, nullptr, 0});
        benchmark::DoNotOptimize(contexts.data());
        contexts.pop_back();
    }
}

} // namespace

// Every element runs in an event context of its own.
YARDSTICK("qelem_set and run", set_elements, "deque of functions, mutex", push_functions, 1.3);
YARDSTICK("qelem_set of a set element", set_again, "mutex", lock_and_look, 1.0);
YARDSTICK("defer_low and run", defer_calls, "deque of functions, mutex", push_calls, 1.0);
// All contexts of the process are numbered in their order. The yardstick draws such a number as
// well: it costs several times what the bare push and pop do.
YARDSTICK("eventcontext_begin and _end", nest_context,
          "thread-local push and pop, with a shared number", push_numbered, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
