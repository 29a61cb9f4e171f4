#include "system/remote/connection.h"

#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "system/remote/sameuser.h"
#include "system/remote/socket.h"
#include "system/remote/trace.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/remote.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <juce_core/juce_core.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <fcntl.h>
#include <memory>
#include <mutex>
#include <poll.h>
#include <string>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

// Who gets the connections that come in.
struct listening {
    void* owner = nullptr;
    method handler =
        nullptr; // kept, as the owner may be gone when a connection's thread gets there
    systhread* thread = nullptr;
    std::atomic<bool> stop = false;

    void setowner(void* x) {
        owner = x;
        handler = object_getmethod(x, "handleconnection"_sym);
    }
    void join() {
        if (thread)
            systhread_join(thread, nullptr);
        thread = nullptr;
    }
};

struct arrival {
    void* owner;
    method handler;
    void* connection;
    int socket; // -1 for pipes, which other users can't open
};

static void* handle_arrival(arrival* given) {
    const std::unique_ptr<arrival> a(given);
    if (a->socket < 0 || is_sameuser(a->socket))
        a->handler(a->owner, a->connection);
    else
        object_free(a->connection);
    return nullptr;
}

// Hands the connection over, on a thread of its own unless the owner asked for it at once.
static void arrive(const listening& from, void* connection, int socket, bool immediate) {
    auto* const a = new arrival{from.owner, from.handler, connection, socket};
    if (immediate) {
        remote_trace("tcpconnection_listenthread: calling handleconnection\n");
        handle_arrival(a);
        return;
    }
    remote_trace("tcpconnection_listenthread: calling systhread_create\n");
    systhread* thread;
    const long failed = systhread_create((method)handle_arrival, a, 0, 0, 0, &thread);
    remote_trace("tcpconnection_listenthread: systhread_create returned error %x\n", int(failed));
    if (!failed) {
        systhread_detach(thread);
    } else {
        object_free(connection);
        delete a;
    }
}

// Longer ones are no messages: a program that only sends would use up the memory.
constexpr size_t longest_line = 64 << 20;

// Reads up to the line feed, without carriage returns. `next` gives a byte, or -1 at the end.
template <class Next> static long read_line(char** line, long* length, bool zeroends, Next next) {
    std::string text;
    int byte;
    while ((byte = next()) >= 0 && byte != '\n' && !(zeroends && byte == 0) &&
           text.size() < longest_line)
        if (byte != '\r')
            text += char(byte);
    *line = (char*)sysmem_newptr(text.size() + 1);
    if (!*line)
        return -1;
    memcpy(*line, text.c_str(), text.size() + 1);
    *length = long(text.size());
    return byte == '\n' || (zeroends && byte == 0) ? 0 : -1;
}

// Sockets.

struct socketstate {
    int descriptor = -1;
    ListeningSocket socket;
    struct listening listening;
    char ahead[4096]; // was read already
    ssize_t from = 0, to = 0;

    ~socketstate() { hang_up(); }
    void hang_up() {
        if (descriptor >= 0)
            close(std::exchange(descriptor, -1));
        from = to = 0;
    }
    bool fill() {
        do
            to = recv(descriptor, ahead, sizeof(ahead), 0);
        while (to < 0 && errno == EINTR);
        from = 0;
        return to > 0;
    }
};

struct tcpconnection {
    object ob;
    socketstate* state;
    int8_t handleimmediate;
    int8_t wantsprefix;
};

static zubclass* s_tcpclass;

static tcpconnection* tcpconnection_new() {
    auto* const x = (tcpconnection*)object_alloc(s_tcpclass);
    if (x) {
        x->state = new socketstate;
        x->wantsprefix = 1;
    }
    return x;
}

static std::string socket_folder() {
    return "/tmp/com.velloc." + std::to_string(geteuid());
}

static std::string socket_path(const tcpconnection* x, const std::string& name) {
    return x->wantsprefix ? socket_folder() + "/" + name : name;
}

static long tcpconnection_connect(tcpconnection* x, symbol* endpoint) {
    std::string address = std::string(endpoint->name).substr(0, 2047);
    if (const size_t scheme = address.find("://"); scheme != std::string::npos)
        address.erase(0, scheme + 3);
    const size_t colon = address.find(':');
    int descriptor;
    if (colon == std::string::npos) {
        remote_trace("tcpconnection_connect: calling connect\n");
        descriptor = socket_connect(socket_path(x, address), 100);
        if (descriptor >= 0 && !is_sameuser(descriptor)) {
            close(descriptor);
            descriptor = -1;
        }
        remote_trace("tcpconnection_connect: %s\n", descriptor >= 0 ? "succeeded" : "failed!");
    } else {
        const long port = strtol(address.c_str() + colon + 1, nullptr, 10);
        descriptor = port < 65536 ? socket_connect(address.substr(0, colon), int(port), 100) : -1;
    }
    if (descriptor < 0)
        return -1;
    socketstate& s = *x->state;
    s.hang_up();
    s.descriptor = descriptor;
    return 0;
}

static long tcpconnection_disconnect(tcpconnection* x) {
    if (x->state->descriptor < 0)
        return -1;
    x->state->hang_up();
    return 0;
}

static void* listen_to_socket(tcpconnection* x) {
    systhread_set_name("zub listener");
    socketstate& s = *x->state;
    while (!s.listening.stop) {
        const int accepted = s.socket.accept();
        tcpconnection* const made = accepted < 0 ? nullptr : tcpconnection_new();
        remote_trace("tcpconnection_listenthread: returned %p from waitForNextConnection\n",
                     (void*)made);
        if (!made) {
            if (accepted >= 0)
                close(accepted);
            if (!s.listening.stop)
                systhread_sleep(5);
            continue;
        }
        made->state->descriptor = accepted;
        arrive(s.listening, made, accepted, x->handleimmediate);
    }
    return nullptr;
}

static long tcpconnection_stoplistening(tcpconnection* x) {
    socketstate& s = *x->state;
    if (s.listening.thread) {
        s.listening.stop = true;
        s.socket.interrupt();
        s.listening.join();
    }
    s.socket.close();
    return 0;
}

static long tcpconnection_startlistening(tcpconnection* x, symbol*, long argc, const atom* argv) {
    if (argc < 2 || !argv)
        return -1;
    tcpconnection_stoplistening(x);
    socketstate& s = *x->state;
    s.listening.stop = false;
    s.listening.setowner(atom_getobj(argv + 1));
    const symbol* const name = argv->type == ATYPE_SYM ? argv->value.as_sym : nullptr;
    bool listens;
    if (name && *name->name) {
        const std::string path = socket_path(x, name->name);
        if (!x->wantsprefix && path.rfind('/') != std::string::npos)
            mkdir(path.substr(0, path.rfind('/')).c_str(), 0755);
        listens = (!x->wantsprefix || socket_ownfolder(socket_folder())) && s.socket.listen(path);
    } else {
        listens = s.socket.listen(int(std::clamp<int64_t>(atom_getlong(argv), 0, 65536)));
    }
    if (!listens)
        return -1;
    const long failed = systhread_create((method)listen_to_socket, x, 0, 0, 0, &s.listening.thread);
    if (failed)
        s.listening.thread = nullptr;
    return failed;
}

static long tcpconnection_isconnected(tcpconnection* x) {
    return x->state->descriptor >= 0;
}

static long tcpconnection_write(tcpconnection* x, const char* bytes, long count) {
    long written = 0;
    while (written < count) {
        const ssize_t n =
            send(x->state->descriptor, bytes + written, size_t(count - written), MSG_NOSIGNAL);
        if (n < 0 && errno == EINTR)
            continue;
        if (n <= 0)
            return written ? written : -1;
        written += n;
    }
    return written;
}

static long tcpconnection_read(tcpconnection* x, char* bytes, long count) {
    socketstate& s = *x->state;
    long done = 0;
    while (done < count && (s.from < s.to || s.fill())) {
        const long n = std::min<long>(count - done, s.to - s.from);
        memcpy(bytes + done, s.ahead + s.from, size_t(n));
        s.from += n;
        done += n;
    }
    return done || !count ? done : -1;
}

static long tcpconnection_readline(tcpconnection* x, char** line, long* length) {
    if (!line || !length || !tcpconnection_isconnected(x))
        return -1;
    socketstate& s = *x->state;
    return read_line(line, length, false, [&] {
        return s.from < s.to || s.fill() ? int(uint8_t(s.ahead[s.from++])) : -1;
    });
}

static void tcpconnection_waitforclientdisconnect(tcpconnection* x) {
    while (tcpconnection_isconnected(x) && x->state->fill()) {
    }
}

static void tcpconnection_free(tcpconnection* x) {
    tcpconnection_stoplistening(x);
    delete x->state;
}

// Pipes. The system has one pair of files for a name, and bytes of all who write there would mix.
// So each caller gets a pair of its own: once the first byte has come, the name goes to a new pair.

struct pipestate {
    std::unique_ptr<juce::NamedPipe> pipe;
    struct listening listening;
    std::mutex lock; // guards the listener's `pipe`
    std::string name;
    // Only to wait with: a read of JUCE's pipe with a time limit may overrun it.
    int in = -1, out = -1;
    int pending = -1;
    std::atomic<bool> interrupted = false;

    ~pipestate() { forget(); }
    void forget() {
        for (int* each : {&in, &out})
            if (*each >= 0)
                close(std::exchange(*each, -1));
    }
    // Waits for a byte, for the other program to go, or so many milliseconds. True when that
    // program has gone, or somebody has interrupted the connection.
    bool wait(int limit) {
        pollfd ends[] = {{in, POLLIN, 0}, {out, 0, 0}};
        poll(ends, 2, limit);
        return interrupted || ends[1].revents & (POLLERR | POLLHUP);
    }
    int next() {
        if (pending >= 0)
            return std::exchange(pending, -1);
        uint8_t byte;
        for (bool gone = false;; gone = wait(100)) {
            if (pipe->read(&byte, 1, 0) == 1)
                return byte;
            if (gone || !pipe->isOpen()) // and nothing was left
                return -1;
        }
    }
};

struct namedpipeconnection {
    object ob;
    pipestate* state;
    int8_t handleimmediate;
};

static zubclass* s_pipeclass;

static namedpipeconnection* namedpipeconnection_new() {
    auto* const x = (namedpipeconnection*)object_alloc(s_pipeclass);
    if (x)
        x->state = new pipestate;
    return x;
}

static std::string pipe_path(const std::string& name) {
    return name[0] == '/' ? name : "/tmp/" + juce::File::createLegalFileName(name).toStdString();
}

static bool is_ownpipe(const std::string& path) {
    struct stat found;
    return !lstat(path.c_str(), &found) && S_ISFIFO(found.st_mode) && found.st_uid == geteuid();
}

// The ends of the two pipes. False when nobody reads what is written.
static bool open_ends(pipestate& s, const std::string& in, const std::string& out) {
    s.forget();
    s.in = open(in.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    s.out = open(out.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC);
    return s.in >= 0 && s.out >= 0;
}

static long namedpipeconnection_connect(namedpipeconnection* x, symbol* name) {
    const std::string path = pipe_path(name->name);
    if (!is_ownpipe(path + "_in") || !is_ownpipe(path + "_out"))
        return -1;
    auto pipe = std::make_unique<juce::NamedPipe>();
    if (!open_ends(*x->state, path + "_out", path + "_in") || !pipe->openExisting(path)) {
        x->state->forget();
        return -1;
    }
    pipe->write("", 0, 200); // opens it, while the name still means this pair
    x->state->pipe = std::move(pipe);
    x->state->interrupted = false;
    return 0;
}

static long namedpipeconnection_disconnect(namedpipeconnection* x) {
    if (!x->state->pipe)
        return -1;
    x->state->pipe->close();
    x->state->forget();
    return 0;
}

// The published files, by which they are known again: those of `made` go when the pipe is closed.
using pipefiles = std::array<ino_t, 2>;
constexpr const char* pipe_ends[] = {"_in", "_out"};

static bool publish_pipe(const std::string& made, const std::string& path, pipefiles& files) {
    files = {};
    for (size_t i = 0; i < files.size(); ++i) {
        const std::string source = made + pipe_ends[i], target = path + pipe_ends[i];
        chmod(source.c_str(), 0600);
        if (is_ownpipe(target))
            unlink(target.c_str()); // nobody listens there any more
        struct stat own;
        if (stat(source.c_str(), &own) || link(source.c_str(), target.c_str()))
            return false;
        files[i] = own.st_ino;
    }
    return true;
}

static void unpublish_pipe(const std::string& path, const pipefiles& files) {
    for (size_t i = 0; i < files.size(); ++i) {
        const std::string target = path + pipe_ends[i];
        struct stat found;
        if (files[i] && !stat(target.c_str(), &found) && found.st_ino == files[i])
            unlink(target.c_str());
    }
}

static void* listen_to_pipe(namedpipeconnection* x) {
    systhread_set_name("zub listener");
    pipestate& s = *x->state;
    const std::string path = pipe_path(s.name);
    static std::atomic<long> serial = 0;
    while (!s.listening.stop) {
        const std::string made =
            path + "." + std::to_string(getpid()) + "." + std::to_string(++serial);
        auto pipe = std::make_unique<juce::NamedPipe>();
        juce::NamedPipe* const current = pipe.get();
        pipefiles files{};
        if (!pipe->createNewPipe(made) || !publish_pipe(made, path, files)) {
            unpublish_pipe(path, files);
            systhread_sleep(5);
            continue;
        }
        {
            std::lock_guard hold(s.lock);
            s.pipe = std::move(pipe);
        }
        uint8_t first = 0;
        const bool came = !s.listening.stop && current->read(&first, 1, -1) == 1;
        unpublish_pipe(path, files);
        if (!came || s.listening.stop)
            continue;
        namedpipeconnection* const connection = namedpipeconnection_new();
        if (!connection)
            continue;
        current->write("", 0, 200);
        open_ends(*connection->state, made + "_in", made + "_out");
        for (const char* const end : pipe_ends) // all ends are open
            unlink((made + end).c_str());
        connection->state->pending = first;
        {
            std::lock_guard hold(s.lock);
            connection->state->pipe = std::move(s.pipe);
        }
        arrive(s.listening, connection, -1, x->handleimmediate);
    }
    return nullptr;
}

static long namedpipeconnection_stoplistening(namedpipeconnection* x) {
    pipestate& s = *x->state;
    if (s.listening.thread) {
        s.listening.stop = true;
        {
            std::lock_guard hold(s.lock);
            if (s.pipe)
                s.pipe->close();
        }
        s.listening.join();
        s.pipe.reset();
    }
    return 0;
}

static long namedpipeconnection_startlistening(namedpipeconnection* x, symbol*, long argc,
                                               const atom* argv) {
    if (argc < 2 || !argv || argv->type != ATYPE_SYM || !*argv->value.as_sym->name)
        return -1;
    namedpipeconnection_stoplistening(x);
    pipestate& s = *x->state;
    s.listening.stop = false;
    s.listening.setowner(atom_getobj(argv + 1));
    s.name = argv->value.as_sym->name;
    const long failed = systhread_create((method)listen_to_pipe, x, 0, 0, 0, &s.listening.thread);
    if (failed)
        s.listening.thread = nullptr;
    return failed;
}

long namedpipeconnection_isconnected(void* object) {
    auto* const x = (namedpipeconnection*)object;
    return x->state->pipe && x->state->pipe->isOpen();
}

static long namedpipeconnection_write(namedpipeconnection* x, const char* bytes, long count) {
    return x->state->pipe ? x->state->pipe->write(bytes, int(count), -1) : 0;
}

// JUCE's pipe loses what came before a read that ran out of time, so bytes are read singly.
static long namedpipeconnection_read(namedpipeconnection* x, char* bytes, long count) {
    pipestate& s = *x->state;
    if (!bytes || !s.pipe)
        return 0;
    const bool isfirst = s.pending >= 0;
    long done = 0;
    while (done < count) {
        if (isfirst && done > 0) {
            s.wait(1);
            if (s.pipe->read(bytes + done, 1, 0) != 1)
                break;
        } else {
            const int byte = s.next();
            if (byte < 0)
                return done ? done : -1;
            bytes[done] = char(byte);
        }
        ++done;
    }
    return done;
}

static long namedpipeconnection_readline(namedpipeconnection* x, char** line, long* length) {
    if (!line || !length || !namedpipeconnection_isconnected(x))
        return -1;
    return read_line(line, length, false, [&] { return x->state->next(); });
}

static void namedpipeconnection_waitforclientdisconnect(namedpipeconnection* x) {
    while (namedpipeconnection_isconnected(x) && x->state->next() >= 0) {
    }
}

static void namedpipeconnection_free(namedpipeconnection* x) {
    namedpipeconnection_stoplistening(x);
    delete x->state;
}

// Plain pipes, for plug-ins.

struct namedpipewrapper {
    object ob;
    juce::NamedPipe* pipe;
};

static zubclass* s_wrapperclass;

static namedpipewrapper* namedpipewrapper_new() {
    auto* const x = (namedpipewrapper*)object_alloc(s_wrapperclass);
    if (x)
        x->pipe = new juce::NamedPipe;
    return x;
}

static void namedpipewrapper_free(namedpipewrapper* x) {
    delete x->pipe;
}

long namedpipewrapper_createnewpipe_flags(void* object, symbol* name, long flags) {
    auto* const x = (namedpipewrapper*)object;
    x->pipe->close();
    return x->pipe->createNewPipe(name->name, flags & 1) ? 0 : -1;
}

static long namedpipewrapper_createnewpipe(namedpipewrapper* x, symbol* name) {
    return namedpipewrapper_createnewpipe_flags(x, name, 0);
}

static long namedpipewrapper_openexisting(namedpipewrapper* x, symbol* name) {
    return x->pipe->openExisting(name->name) ? 0 : -1;
}

static long namedpipewrapper_isopen(namedpipewrapper* x) {
    return x->pipe->isOpen();
}

static long namedpipewrapper_close(namedpipewrapper* x) {
    x->pipe->close();
    return 0;
}

static long namedpipewrapper_write(namedpipewrapper* x, const void* bytes, long count, long limit) {
    return x->pipe->write(bytes, int(count), int(limit));
}

static long namedpipewrapper_read(namedpipewrapper* x, void* bytes, long count, long limit) {
    return bytes && count ? x->pipe->read(bytes, int(count), int(limit)) : -1;
}

static long namedpipewrapper_readline(namedpipewrapper* x, char** line, long* length, long limit) {
    if (!line || !length || !x->pipe->isOpen())
        return -1;
    return read_line(line, length, true, [&] {
        uint8_t byte;
        while (x->pipe->read(&byte, 1, int(limit)) != 1)
            if (!x->pipe->isOpen())
                return -1;
        return int(byte);
    });
}

void connection_interrupt(void* x) {
    if (object_classname_compare(x, "tcpconnection"_sym))
        shutdown(((tcpconnection*)x)->state->descriptor, SHUT_RDWR);
    else if (object_classname_compare(x, "namedpipeconnection"_sym))
        ((namedpipeconnection*)x)->state->interrupted = true;
}

void connection_limitwriting(void* x, long milliseconds) {
    const timeval limit = {milliseconds / 1000, milliseconds % 1000 * 1000};
    setsockopt(((tcpconnection*)x)->state->descriptor, SOL_SOCKET, SO_SNDTIMEO, &limit,
               sizeof(limit));
}

template <class Record>
static zubclass* make_class(const char* name, Record* (*make)(), void (*release)(Record*),
                            std::initializer_list<messagerow> messages) {
    zubclass* const c =
        class_new(name, (method)make, (method)release, sizeof(Record), nullptr, ATYPE_NOTHING);
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    return c;
}

static void add_switch(zubclass* c, const char* name, long offset) {
    class_addattr(c, attr_offset_new(name, "char"_sym, 0, nullptr, nullptr, offset));
}

void connection_initclasses() {
#define METHOD(type, name) {#name, (method)type##_##name}
#define CONNECTION(type)                                                                           \
    METHOD(type, connect), METHOD(type, disconnect), METHOD(type, startlistening),                 \
        METHOD(type, stoplistening), METHOD(type, isconnected), METHOD(type, write),               \
        METHOD(type, read), METHOD(type, readline), METHOD(type, waitforclientdisconnect)
    s_tcpclass = make_class("tcpconnection", tcpconnection_new, tcpconnection_free,
                            {CONNECTION(tcpconnection)});
    add_switch(s_tcpclass, "handleimmediate", offsetof(tcpconnection, handleimmediate));
    add_switch(s_tcpclass, "wantsprefix", offsetof(tcpconnection, wantsprefix));
    s_pipeclass = make_class("namedpipeconnection", namedpipeconnection_new,
                             namedpipeconnection_free, {CONNECTION(namedpipeconnection)});
    add_switch(s_pipeclass, "handleimmediate", offsetof(namedpipeconnection, handleimmediate));
    s_wrapperclass =
        make_class("namedpipewrapper", namedpipewrapper_new, namedpipewrapper_free,
                   {METHOD(namedpipewrapper, createnewpipe), METHOD(namedpipewrapper, openexisting),
                    METHOD(namedpipewrapper, isopen), METHOD(namedpipewrapper, close),
                    METHOD(namedpipewrapper, write), METHOD(namedpipewrapper, read),
                    METHOD(namedpipewrapper, readline)});
#undef CONNECTION
#undef METHOD
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
