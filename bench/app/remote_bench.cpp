// A request of another program every 5 ms, as a controller sends them, against a bare echo that
// also takes a new connection and the framework's message thread for each. And requests without a
// pause: each may cost one run of the main queue, which comes every `eventinterval`.
#include "app/MainThreadEventHandler.h"
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "system/remote/server.h"
#include "tests/support/start_kernel.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/qelem.h"

#include <juce_events/juce_events.h>

#include <atomic>
#include <functional>
#include <thread>

namespace juce {
bool dispatchNextMessageOnSystemQueue(bool returnIfNoPendingMessages);
}

namespace {
constexpr int port = 47312;
const juce::String request("remote message object_free\r\n");

// Everything that a caller does: connects, asks, reads the line, hangs up.
void ask(int where) {
    juce::StreamingSocket socket;
    char byte = 0;
    if (socket.connect("127.0.0.1", where, 1000) &&
        socket.write(request.toRawUTF8(), int(request.getNumBytesAsUTF8())) > 0)
        while (byte != '\n' && socket.read(&byte, 1, true) == 1) {
        }
}

// The caller is on a thread of its own, the messages on this one.
void measure(benchmark::State& state, int where, int pause) {
    std::atomic<bool> over = false;
    std::thread caller([&] {
        for (auto _ : state) {
            if (pause) {
                state.PauseTiming();
                std::this_thread::sleep_for(std::chrono::milliseconds(pause));
                state.ResumeTiming();
            }
            ask(where);
        }
        juce::MessageManager::callAsync([&] { over = true; });
    });
    while (!over)
        juce::dispatchNextMessageOnSystemQueue(false);
    caller.join();
}

void ask_server(benchmark::State& state, int pause) {
    start_framework();
    static auto& pump = *new MainThreadEventHandler;
    start_kernel();
    defer_init();
    sched_set_triggerscheddequeuemethod([] { pump.triggerSchedDequeue(); });
    zubserver* const server = zubserver_new();
    atom number;
    atom_setlong(&number, port);
    zubserver_start(server, nullptr, 1, &number);
    sched_dequeue();
    measure(state, port, pause);
    object_free(server);
}

void ask_now_and_then(benchmark::State& state) {
    ask_server(state, 5);
}

void ask_back_to_back(benchmark::State& state) {
    ask_server(state, 0);
}

void wait_for_queue(benchmark::State& state) {
    constexpr auto eventinterval = std::chrono::milliseconds(2);
    for (auto _ : state)
        std::this_thread::sleep_for(eventinterval);
}

void ask_echo(benchmark::State& state) {
    start_framework();
    juce::StreamingSocket listener;
    listener.createListener(port + 1, "127.0.0.1");
    std::thread server([&] {
        while (const auto caller =
                   std::shared_ptr<juce::StreamingSocket>(listener.waitForNextConnection()))
            std::thread([caller] {
                juce::String line;
                for (char byte = 0; byte != '\n' && caller->read(&byte, 1, true) == 1;)
                    line += byte;
                juce::WaitableEvent done;
                juce::MessageManager::callAsync([&] {
                    caller->write(line.toRawUTF8(), int(line.getNumBytesAsUTF8()));
                    done.signal();
                });
                done.wait();
            }).detach();
    });
    measure(state, port + 1, 5);
    listener.close();
    server.join();
}

YARDSTICK("remote request", ask_now_and_then, "echo on the message thread", ask_echo, 2.0);
YARDSTICK("remote requests back to back", ask_back_to_back, "eventinterval", wait_for_queue, 1.0);
} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
