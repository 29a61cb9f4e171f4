// Posting from many threads, and a long console that goes on growing.
#include "bench/support/yardstick.h"
#include "bench/view/benchcanvas.h"
#include "kernel/object/symbol_literal.h"
#include "ui/console/EventViewerComponent.h"
#include "ui/console/ZubWindowEventViewerModel.h"
#include "ui/console/zubviewerbox.h"
#include "ui/console/zubwindow.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#define FMT_HEADER_ONLY
#include <spdlog/async.h>
#include <spdlog/sinks/null_sink.h>
#include <thread>
#include <vector>

namespace {

// Floods the console's store from several threads against spdlog, then compares a long console
// with a short one when a row is added and when it scrolls. Posted lines wait in the store's queue
// until takeRows turns them into rows. The benchmarks share that one store, so each clears it
// before or after use. This function must come first: its canvas is made once and kept, which
// keeps kernel and windows running.
void start() {
    static _patcherview* const first = new_canvas(0, 0); // starts the kernel and the windows
    (void)first;
    g_zub_mirrortoconsole = 0;
}

// Four threads with 250,000 lines each make a million for one pass.
constexpr int threads = 4, lines = 250'000;

// Each thread posts its lines; the main thread does what it has to do for them meanwhile. They wait
// for room: dropped lines cost next to nothing, and how many there are is up to the machine.
template <class Post, class Work> void flood(benchmark::State& state, Post post, Work work) {
    for (auto _ : state) {
        std::atomic<int> running = threads;
        std::vector<std::thread> all;
        for (int t = 0; t < threads; ++t)
            all.emplace_back([&, t] {
                for (int i = 0; i < lines; ++i)
                    post(t, i);
                // Comes last in the thread, so running reaches zero only when the final line has
                // been posted. Until then work is called without pause; it has to go on making
                // room, or the posting threads would wait forever.
                --running;
            });
        while (running)
            work();
        for (std::thread& each : all)
            each.join();
    }
}

void post_lines(benchmark::State& state) {
    start();
    static zubclass* const c =
        class_new("benchposter", nullptr, nullptr, sizeof(object), nullptr, 0);
    void* posters[threads];
    for (void*& x : posters)
        x = object_alloc(c);
    Poststore& store = *zubwindow_instance()->store;
    flood(
        state,
        [&](int t, int i) {
            while (store.queue.isFull())
                std::this_thread::yield();
            char text[64];
            snprintf(text, sizeof text, "message %d of a flood", i);
            object_poststring(posters[t], 0, 7, text);
        },
        [&] {
            sched_dequeue();
            // Throws old rows away, so the flood does not measure an ever longer store.
            if (store.getRows().size() > 10000)
                store.clear();
        });
    // Lines can still be queued when the last thread ends. They are taken before the clear, or
    // they would turn up as rows in the next benchmark.
    while (!store.queue.isEmpty())
        store.takeRows();
    store.clear();
    for (void* const x : posters)
        object_free(x);
}

void log_lines(benchmark::State& state) {
    // The logger holds its pool only weakly; spdlog's registry keeps it alive. With the block
    // policy a full queue of 10,000 makes callers wait, as the loop on isFull does for the
    // console.
    spdlog::init_thread_pool(10000, 1);
    const auto logger = std::make_shared<spdlog::async_logger>(
        "bench", std::make_shared<spdlog::sinks::null_sink_mt>(), spdlog::thread_pool(),
        spdlog::async_overflow_policy::block);
    flood(
        state, [&](int, int i) { logger->info("message {} of a flood", i); },
        [] { std::this_thread::yield(); });
}

// --- Lists

// The console with so many rows, in a view.
struct ShownConsole {
    explicit ShownConsole(int rows) {
        start();
        // Borrowed from the window and not freed here. It is emptied first, so that the number of
        // rows is the one asked for when the box is made.
        store = zubwindow_instance()->store;
        store->clear();
        for (int i = 0; i < rows; ++i)
            add();
        view = new_canvas(0, 0);
        box = newobject_sprintf(view->patcher, "@zubclass zubviewerbox @globalzubwindow 1 "
                                               "@patching_rect 0 0 500 400 @autoscroll 1");
        void* found = nullptr;
        object_method(view, "getcontainedcomponent"_sym, box, &found);
        // The component comes back as an untyped pointer, which must be cast to the
        // juce::Component it was before dynamic_cast can find the viewer in it.
        component = dynamic_cast<EventViewerComponent*>((juce::Component*)found);
        component->refresh();
    }
    ~ShownConsole() { object_free(view->patcher); }

    void add() {
        char text[] = "one more line of the console";
        object_poststring(nullptr, 0, 7, text);
        // Taken at once, so the row is in the store when add returns and the queue does not fill
        // up.
        store->takeRows();
    }

    Poststore* store;
    _patcherview* view;
    _jbox* box;
    EventViewerComponent* component;
};

template <int rows> void add_row(benchmark::State& state) {
    ShownConsole console(rows);
    for (auto _ : state)
        console.add();
}

template <int rows> void scroll(benchmark::State& state) {
    ShownConsole console(rows);
    juce::Viewport& viewport = *console.component->getListBox().getViewport();
    juce::Image image(juce::Image::ARGB, 500, 400, true);
    int y = 0;
    for (auto _ : state) {
        // Goes down by 37 pixels and wraps: 1480 is followed by 1517 % 1500 = 17. Both lengths are
        // scrolled over the same offsets.
        viewport.setViewPosition(0, y = (y + 37) % 1500);
        juce::Graphics g(image);
        console.component->paintEntireComponent(g, false);
    }
}

} // namespace

YARDSTICK("a million lines from four threads to the console", post_lines, "spdlog, asynchronous",
          log_lines, 1.0);
YARDSTICK("a new row of the console with 100,000", add_row<100'000>, "with 100", add_row<100>, 1.5);
YARDSTICK("scrolling a console of 100,000 rows", scroll<100'000>, "of 100", scroll<100>, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
