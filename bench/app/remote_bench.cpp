// A request of another program every 5 ms, as a controller sends them, against a bare echo that
// also takes a new connection and the framework's message thread for each.
#include "app/MainThreadEventHandler.h"
#include "bench/support/yardstick.h"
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
void measure(benchmark::State& state, int where) {
    std::atomic<bool> over = false;
    std::thread caller([&] {
        for (auto _ : state) {
            state.PauseTiming();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            state.ResumeTiming();
            ask(where);
        }
        juce::MessageManager::callAsync([&] { over = true; });
    });
    while (!over)
        juce::dispatchNextMessageOnSystemQueue(false);
    caller.join();
}

void ask_server(benchmark::State& state) {
    static const juce::ScopedJuceInitialiser_GUI framework;
    static MainThreadEventHandler pump;
    start_kernel();
    defer_init();
    sched_set_triggerscheddequeuemethod([] { pump.triggerSchedDequeue(); });
    zubserver* const server = zubserver_new();
    atom number;
    atom_setlong(&number, port);
    zubserver_start(server, nullptr, 1, &number);
    sched_dequeue();
    measure(state, port);
    object_free(server);
}

void ask_echo(benchmark::State& state) {
    static const juce::ScopedJuceInitialiser_GUI framework;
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
    measure(state, port + 1);
    listener.close();
    server.join();
}

YARDSTICK("remote request", ask_server, "echo on the message thread", ask_echo, 2.0);
} // namespace
