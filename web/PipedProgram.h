// Another program that is driven through two pipes: it reads texts from descriptor 3 and writes its
// own to 4, each ended by a zero byte. It ends when the pipes close, so also when this program is
// killed. Ignore SIGPIPE before.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <thread>
#include <vector>

class PipedProgram {
public:
    struct Start {
        std::vector<std::string> arguments;   // the program first, by its path
        std::vector<std::string> environment; // "NAME=value", in place of what is inherited
        std::string log;                      // the file that takes its errors; may be empty
    };

    // Null when it can't be started. `received` gets each text, which it may answer at once, and
    // `ended` is called once, both on a thread of this object.
    using Received = std::function<void(PipedProgram& sender, std::string_view text)>;
    static std::unique_ptr<PipedProgram> start(const Start& how, Received received,
                                               std::function<void()> ended);
    ~PipedProgram(); // ends the program, if need be by force. Waits for that

    void send(std::string_view text); // any thread. Never waits
    pid_t id() const { return process; }

private:
    PipedProgram() = default;
    void run();
    void read();
    void write(); // what waits
    static void wake(int event);

    Received onText;
    std::function<void()> onEnd;
    pid_t process = -1;
    int incoming = -1, outgoing = -1, woken = -1;
    std::vector<char> piece = std::vector<char>(1 << 18); // as read last
    std::string arrived;                                  // of an unfinished text
    std::string waiting;                                  // for the pipe to have room
    std::mutex sending; // guards `waiting`, `outgoing` and `closing`
    bool closing = false;
    bool over = false; // the program closed its pipe
    std::thread thread;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
