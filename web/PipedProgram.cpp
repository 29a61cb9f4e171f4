/*
 * Starts a program with one pipe to it and one back, then trades texts with it that end in a zero
 * byte. send writes on the caller's thread while nothing else waits; what the pipe doesn't take at
 * once stays in a queue that the object's own thread empties. That thread sleeps in poll until the
 * program writes, room appears or the eventfd wakes it. A mutex guards the queue, while the text
 * being received belongs to the thread alone. The destructor closes the outgoing pipe, joins the
 * thread and then collects the process.
 */
#include "web/PipedProgram.h"

#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/eventfd.h>
#include <sys/wait.h>
#include <unistd.h>

// Above the numbers that the program expects.
static int move_up(int descriptor) {
    // In the child, the ends are copied to 3 and 4. If one had one of these numbers already, the
    // first copy could overwrite it before the second is made.
    const int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, 10);
    close(descriptor);
    return moved;
}

static bool make_pipe(int (&ends)[2]) {
    if (pipe2(ends, O_CLOEXEC))
        return false;
    for (int& each : ends)
        each = move_up(each);
    // Asks for 1 MiB of room. The result doesn't matter: a pipe that can't grow keeps its size,
    // and send queues the rest.
    fcntl(ends[1], F_SETPIPE_SZ, 1 << 20);
    return true;
}

static pid_t spawn(const PipedProgram::Start& how, int input, int output) {
    std::vector<std::string> texts = how.environment;
    const auto is_replaced = [&](const char* variable) {
        // Counts the "=", so that "HOME=/a" (length 5) is replaced by "HOME=/b" but not by
        // "HOMES=/b".
        const size_t length = strcspn(variable, "=") + 1;
        for (const std::string& each : how.environment)
            if (!each.compare(0, length, variable, length))
                return true;
        return false;
    };
    for (char** each = environ; *each; ++each)
        if (!is_replaced(*each))
            texts.push_back(*each);
    // Pointers are taken only when the list of texts is complete, as adding to it may move the
    // strings.
    std::vector<char*> variables, words;
    for (std::string& each : texts)
        variables.push_back(each.data());
    variables.push_back(nullptr);
    std::vector<std::string> arguments = how.arguments;
    for (std::string& each : arguments)
        words.push_back(each.data());
    words.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addopen(&files, 0, "/dev/null", O_RDONLY, 0);
    const char* const log = how.log.empty() ? "/dev/null" : how.log.c_str();
    posix_spawn_file_actions_addopen(&files, 2, log, O_WRONLY | O_CREAT | O_TRUNC, 0600);
    // Copied rather than opened twice, so that both outputs share one position in the file and
    // don't overwrite each other.
    posix_spawn_file_actions_adddup2(&files, 2, 1);
    // The copies at 3 and 4 lose the close-on-exec flag and survive the start of the program; the
    // originals don't.
    posix_spawn_file_actions_adddup2(&files, input, 3);
    posix_spawn_file_actions_adddup2(&files, output, 4);
    posix_spawn_file_actions_addclosefrom_np(&files, 5);

    // In a group of its own, which can be ended whole, and which a terminal's Ctrl-C doesn't reach.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t all, none;
    sigfillset(&all);
    sigemptyset(&none);
    // Ignored signals and the mask would be inherited, and with them the SIGPIPE that this program
    // ignores.
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setpgroup(&attributes, 0);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK |
                                              POSIX_SPAWN_SETPGROUP);
    pid_t child = -1;
    if (posix_spawn(&child, words[0], &files, &attributes, words.data(), variables.data()))
        child = -1;
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    return child;
}

std::unique_ptr<PipedProgram> PipedProgram::start(const Start& how, Received received,
                                                  std::function<void()> ended) {
    int there[2], back[2];
    if (!make_pipe(there))
        return nullptr;
    if (!make_pipe(back)) {
        close(there[0]);
        close(there[1]);
        return nullptr;
    }
    const pid_t child = spawn(how, there[0], back[1]);
    // The child's ends must be closed here: while this process held a writing end itself, reading
    // would never report that the program has ended.
    close(there[0]);
    close(back[1]);
    if (child < 0) {
        close(there[1]);
        close(back[0]);
        return nullptr;
    }
    std::unique_ptr<PipedProgram> made(new PipedProgram);
    made->process = child;
    made->incoming = back[0];
    made->outgoing = there[1];
    fcntl(made->incoming, F_SETFL, O_NONBLOCK);
    fcntl(made->outgoing, F_SETFL, O_NONBLOCK);
    made->woken = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    made->onText = std::move(received);
    made->onEnd = std::move(ended);
    // Last, because run uses all that is set above. The bare pointer stays valid, as the
    // destructor joins the thread.
    made->thread = std::thread([x = made.get()] { x->run(); });
    return made;
}

PipedProgram::~PipedProgram() {
    {
        // Under the lock, so that send can't write to a descriptor that is closed or used for
        // something else by now. The destructor must not run on the object's own thread, which
        // can't join itself.
        std::lock_guard hold(sending);
        closing = true;
        close(outgoing);
        outgoing = -1;
    }
    wake(woken);
    thread.join();
    // After the join, as the thread reads from it, but before the wait: a program that is stuck
    // writing into a full pipe gets an error and can end.
    close(incoming);
    close(woken);
    using namespace std::chrono_literals;
    // Looks every 5 ms, for about a second (199 * 5 ms), before it uses force.
    for (int i = 0; i < 200; ++i) {
        if (waitpid(process, nullptr, WNOHANG))
            break;
        if (i == 199) {
            kill(process, SIGKILL);
            waitpid(process, nullptr, 0);
        }
        std::this_thread::sleep_for(5ms);
    }
    kill(-process, SIGKILL); // what it has left behind
}

void PipedProgram::wake(int event) {
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = ::write(event, &one, sizeof one);
}

void PipedProgram::send(std::string_view text) {
    std::lock_guard hold(sending);
    if (closing)
        return;
    // Anything that waits already has the thread's attention. Writing here as well would gain
    // nothing, and appending keeps the order.
    const bool idle = waiting.empty();
    waiting.append(text);
    waiting += '\0';
    if (!idle)
        return; // the thread writes it
    write();
    // The thread may be in a poll that doesn't watch for room; waking it makes it build the list
    // anew.
    if (!waiting.empty())
        wake(woken);
}

// The caller holds the mutex. If 10 bytes wait and the pipe takes 4 before it is full, 6 remain
// for the next call.
void PipedProgram::write() {
    size_t written = 0;
    while (written < waiting.size()) {
        const ssize_t count = ::write(outgoing, waiting.data() + written, waiting.size() - written);
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0 && errno != EAGAIN)
            written = waiting.size(); // the program has ended, and the thread will see it
        if (count < 0)
            break;
        written += count;
    }
    waiting.erase(0, written);
}

void PipedProgram::run() {
    while (!over) {
        // poll skips an entry of -1. The outgoing pipe is watched only while something waits,
        // since a pipe with room would end each poll at once.
        pollfd watched[3] = {{incoming, POLLIN, 0}, {woken, POLLIN, 0}, {-1, POLLOUT, 0}};
        {
            std::lock_guard hold(sending);
            // The destructor asked for this, and this way out doesn't call onEnd.
            if (closing)
                return;
            if (!waiting.empty())
                watched[2].fd = outgoing;
        }
        if (poll(watched, 3, -1) < 0 && errno != EINTR)
            break;
        if (watched[1].revents) {
            // Sets the counter back to zero; otherwise the next poll would return immediately.
            uint64_t count;
            [[maybe_unused]] const ssize_t taken = ::read(woken, &count, sizeof count);
        }
        if (watched[2].revents) {
            std::lock_guard hold(sending);
            if (!closing)
                write();
        }
        if (watched[0].revents)
            read();
    }
    onEnd();
}

void PipedProgram::read() {
    const ssize_t count = ::read(incoming, piece.data(), piece.size());
    if (!count || (count < 0 && errno != EAGAIN && errno != EINTR))
        over = true;
    if (count <= 0)
        return;
    std::string_view rest(piece.data(), count);
    // If "ab", zero, "cd" arrives and then "e", zero, the calls get "ab" and "cde". The view
    // points into a buffer that is used again, so it is valid only during the call.
    for (size_t end; (end = rest.find('\0')) != std::string_view::npos; rest.remove_prefix(end + 1))
        if (arrived.empty()) {
            onText(*this, rest.substr(0, end));
        } else {
            arrived.append(rest, 0, end);
            onText(*this, arrived);
            arrived.clear();
        }
    arrived.append(rest);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
