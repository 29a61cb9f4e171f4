/*
 * Tests a server that lets other programs reach this program's objects over a loopback connection,
 * together with the client calls that talk to such a server. The fixture gives each test a
 * listening server and an object behind the symbol "answerer". Tests either send raw request lines
 * from a forked child and compare the bytes that come back, or use the client functions from a
 * second thread, from a second copy of this program, or against a socket that the test plays
 * itself. Requests are carried out by the main thread, in sched_dequeue or while it waits for an
 * answer of its own, so a test that waits for a reply must keep that thread working. After each
 * test the used server must still behave as a new one does.
 */
#include "kernel/messaging/systemlog.h"
#include "kernel/object/symbol_literal.h"
#include "system/remote/server.h"
#include "system/remote/trace.h"
#include "tests/support/atoms.h"
#include "tests/support/counted.h"
#include "tests/support/kept.h"
#include "tests/support/nothreads.h"
#include "tests/support/ports.h"
#include "tests/support/receiver.h"
#include "tests/support/scheduler.h"
#include "tests/support/start_kernel.h"
#include "tests/support/stored.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/remote.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <functional>
#include <mutex>
#include <poll.h>
#include <regex>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

using namespace std::string_literals;

// An object that programs ask for all sorts of answers.

struct answerer {
    object ob;
    int64_t volume;
    int64_t range[3];
};

// Every argument is read as a float, so whole numbers and fractions mix: 2 and 0.25 give 2.25.
// With no arguments the answer is 0.
static long answerer_add(answerer*, symbol*, long argc, const atom* argv, atom* result) {
    double sum = 0;
    for (long i = 0; i < argc; ++i)
        sum += atom_getfloat(argv + i);
    atom_setfloat(result, sum);
    return 0;
}

// The dictionary is made for this one call and nothing here keeps it. The asker frees the one that
// it receives.
static long answerer_dictionary(answerer*, symbol*, long, const atom*, atom* result) {
    _dictionary* const d = dictionary_new();
    dictionary_appendlong(d, gensym("size"), 12);
    atom_setobj(result, d);
    return 0;
}

// 32 << 20 is 33554432 characters, far more than a connection holds while nobody reads at its
// other end.
static long answerer_much(answerer*, symbol*, long, const atom*, atom* result) {
    atom_setobj(result, string_new(std::string(32 << 20, 'x').c_str()));
    return 0;
}

// Such an object doesn't travel: the asker receives the number 0. The one made here has to be gone
// after the call, which the tests see in counted::alive.
static long answerer_counted(answerer*, symbol*, long, const atom*, atom* result) {
    atom_setobj(result, counted::make());
    return 0;
}

// Gives back the content that came with the request, as a symbol, so a zero byte would end it
// early. The string is built even when the call fails, which works because zubserver_getcontent
// then sets a length of 0 and a null pointer. Its status becomes that of the method.
static long answerer_content(answerer*, symbol*, long, const atom*, atom* result) {
    long length = 0;
    void* bytes = nullptr;
    const long failed = zubserver_getcontent(&length, &bytes);
    atom_setsym(result, gensym(std::string((char*)bytes, size_t(length)).c_str()));
    return failed;
}

// Asks the caller's own object, whose program waits for this answer.
static long answerer_askback(answerer*, symbol*, long, const atom* argv, atom* result) {
    // The first argument is the caller's own URL. This lookup, the call after it and the release
    // are requests in the opposite direction, so they can only end if the caller serves them while
    // it waits for us.
    remoteobject* const caller =
        remote_object_get(atom_getsym(argv)->name, gensym("answerer"), 0, nullptr);
    const atom numbers[] = {long_atom(1), long_atom(2)};
    // The sum goes straight into the answer that the outer caller waits for: 1 + 2 arrives there
    // as the float 3.
    const long failed =
        remote_object_method_typed(caller, gensym("add"), 2, numbers, result, 0, nullptr);
    object_free(caller);
    return failed;
}

// The latest object of the class "remembered". With it a test can free, behind the server's back,
// an object that was made for another program; after that the pointer mustn't be used until
// another one is made.
static void* s_remembered;

static void* remember() {
    return s_remembered = object_alloc(class_findbyname(gensym("nobox"), gensym("remembered")));
}

// A constructor that frees the running server, and so does it in the middle of the request that
// asked for the new object.
static void* end_server() {
    object_free(zubserver_instance());
    return object_alloc(class_findbyname(gensym("nobox"), gensym("serverending")));
}

// Serves both as a plain function for the tests and as the constructor of its own class. The
// classes are registered once, at the first call; that step only takes this function's address and
// doesn't call it, so the static can't be entered again while it is being set up.
static answerer* make_answerer() {
    static zubclass* const made = [] {
        zubclass* const c = class_new("answerer", (method)make_answerer, nullptr, sizeof(answerer),
                                      nullptr, ATYPE_NOTHING);
        // ATYPE_GIMMEBACK goes with the signature that all six functions share: message name,
        // count and atoms come in, one atom goes out through result, and the return value is the
        // status, 0 for success.
        class_addmethod(c, (method)answerer_add, "add", ATYPE_GIMMEBACK, 0);
        class_addmethod(c, (method)answerer_dictionary, "dictionary", ATYPE_GIMMEBACK, 0);
        class_addmethod(c, (method)answerer_much, "much", ATYPE_GIMMEBACK, 0);
        class_addmethod(c, (method)answerer_counted, "counted", ATYPE_GIMMEBACK, 0);
        class_addmethod(c, (method)answerer_content, "content", ATYPE_GIMMEBACK, 0);
        class_addmethod(c, (method)answerer_askback, "askback", ATYPE_GIMMEBACK, 0);
        // Both attributes lie in the struct itself, at these offsets. A value set over the
        // connection can therefore be read directly as object->volume, as CarriesValuesAndObjects
        // does.
        class_addattr(c, attr_offset_new("volume", gensym("long"), 0, nullptr, nullptr,
                                         offsetof(answerer, volume)));
        class_addattr(c, attr_offset_array_new("range", gensym("long"), 3, 0, nullptr, nullptr, 0,
                                               offsetof(answerer, range)));
        class_register(gensym("nobox"), c);
        class_register(gensym("nobox"), class_new("remembered", (method)remember, nullptr,
                                                  sizeof(object), nullptr, ATYPE_NOTHING));
        class_register(gensym("nobox"), class_new("serverending", (method)end_server, nullptr,
                                                  sizeof(object), nullptr, ATYPE_NOTHING));
        counted::class_of();
        return c;
    }();
    return (answerer*)object_alloc(made);
}

// Another program, started from this one: serves an object on a port, and calls that of the program
// which started it without a pause.

static void be_peer() {
    // Not set in an ordinary run, which returns here and goes on to its tests. In a peer whose
    // kernel has started, the loop below never ends, so that process runs no test and stops only
    // when it is killed.
    const char* const port = getenv("ZUB_TEST_PEER");
    if (!port || !start_kernel())
        return;
    // A test that leaves early through a failed ASSERT doesn't reach its own kill, and the loop
    // below has no way out. This makes the system end the peer together with its parent.
    prctl(PR_SET_PDEATHSIG, SIGKILL); // also when the test fails
    defer_init();
    gensym("answerer")->thing = make_answerer();
    const atom number = long_atom(atol(port));
    zubserver_start(zubserver_new(), nullptr, 1, &number);
    // The two programs use neighbouring ports: the parent passes its own port + 1, so one less
    // leads back to it.
    const std::string url = "zubremote://127.0.0.1:" + std::to_string(atol(port) - 1);
    for (;;) {
        sched_dequeue();
        // Serving and asking take turns in this one thread. The object is given back at once,
        // since only the traffic matters, and a null is simply tried again at the next pass.
        if (remoteobject* const other =
                remote_object_get(url.c_str(), gensym("answerer"), 0, nullptr))
            object_free(other);
        usleep(500);
    }
}

// Registered before main runs. The framework calls SetUp of its environments before the first
// test, which lets a peer take over the process in time. The framework also owns the Environment
// from here on, so nothing here may delete it.
[[maybe_unused]] static auto* const s_peer = [] {
    struct Peer : testing::Environment {
        void SetUp() override { be_peer(); }
    };
    return testing::AddGlobalTestEnvironment(new Peer);
}();

namespace {
// A test may change or free the server and clear the symbol, but if it leaves a server running,
// that one has to listen on port again at the end. Several tests also use port + 1, for a second
// listener.
class Remote : public SchedulerTest {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        // Has to exist before begin, which puts it behind its symbol.
        object = make_answerer();
        begin();
        url = "zubremote://127.0.0.1:" + std::to_string(port);
    }
    void TearDown() override {
        // Compares the server that went through the test with a new one. The text starts with the
        // URL and the port, so a test that moved or stopped its server must call listen_again
        // before it ends. A test that freed its server gets no comparison.
        if (zubserver_instance()) { // whatever it was asked
            const std::string left = conduct();
            object_free(server);
            begin();
            EXPECT_EQ(left, conduct());
        }
        // After the comparison this is the second server, no longer the one that the test used. It
        // goes before the object that it gives out.
        object_free(zubserver_instance());
        object_free(object);
        gensym("answerer")->thing = nullptr;
        SchedulerTest::TearDown();
    }

    void begin() {
        gensym("answerer")->thing = object;
        server = zubserver_new();
        listen_again();
    }
    // Also brings back a server that was stopped or that moved to another address. The start takes
    // effect only in the main thread's queue, hence the sched_dequeue after it.
    void listen_again() {
        const atom number = long_atom(port);
        zubserver_start(server, nullptr, 1, &number);
        sched_dequeue(); // it listens from now on
    }
    // What other programs get from the server.
    std::string conduct() {
        // A test may have cleared the symbol, and then the lookup below would find nothing.
        gensym("answerer")->thing = object;
        std::string all = std::string(zubserver_getremoteurl()->name) + " from " +
                          std::to_string(object_attr_getlong(server, gensym("startparam"))) + "\n";
        // The number is the last word of the reply: from "object_get_response 0 17" it takes 17,
        // and atol stops at the zero byte behind it. The number is cut out of the text, because a
        // used server has counted further than a new one and the two texts would differ.
        const std::string found = ask("remote message object_get \"answerer\"\r\n");
        const std::string number = // which isn't used again
            std::to_string(atol(found.c_str() + found.rfind(' ') + 1));
        all += found.substr(0, found.rfind(' ')) + "\n";
        // The last request comes twice on purpose: the number is valid the first time and gone the
        // second. The line end added to each request lies, in the third one, behind the two bytes
        // of content that it announces.
        for (const std::string& request :
             {"message object_method_typed " + number + " \"add\" 2 0.25",
              "flags 1 message object_attr_getvalueof " + number + " \"volume\"",
              "content-length 2 message object_method_typed " + number + " \"content\"\r\nab",
              "message object_free " + number, "message object_free " + number})
            all += ask("remote " + request + "\r\n");
        return all;
    }

    // SOCK_CLOEXEC keeps these sockets out of the second program that posix_spawn starts. If it
    // inherited one, closing it here wouldn't end the connection.
    static int new_socket() { return socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0); }
    static sockaddr_in address(long number) {
        sockaddr_in a = {};
        a.sin_family = AF_INET;
        a.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        a.sin_port = htons(uint16_t(number));
        return a;
    }
    // True on success, where bind itself returns 0.
    static bool bind_port(int descriptor, long number) {
        const sockaddr_in a = address(number);
        return !bind(descriptor, (const sockaddr*)&a, sizeof(a));
    }

    // The system completes the connection as soon as the server listens, before anyone accepts it,
    // so this needs no sched_dequeue. The caller closes the descriptor.
    int dial() const {
        const int descriptor = new_socket();
        const sockaddr_in a = address(port);
        EXPECT_EQ(connect(descriptor, (const sockaddr*)&a, sizeof(a)), 0);
        return descriptor;
    }
    // Does the main thread's work until the other side has sent something, or gone.
    static void serve(int descriptor) {
        pollfd p = {descriptor, POLLIN, 0};
        // Only a timeout of one millisecond makes poll return 0. Data, the end of the connection
        // and an error all end the loop; there is no other limit on how long it waits.
        while (!poll(&p, 1, 1))
            sched_dequeue();
    }
    // What another process gets for these bytes, which knows nothing of ours. Between fork and its
    // end it may only make system calls.
    std::string ask(const std::string& bytes, uid_t user = geteuid()) const {
        // The child talks to the server and passes the reply through this pipe, while the parent
        // goes on with the main thread's work. Without an answer from the server the result is
        // empty.
        int ends[2];
        EXPECT_EQ(pipe(ends), 0);
        // Made before the fork, like the bytes to send, so that the child finds everything ready
        // and allocates nothing.
        const sockaddr_in a = address(port);
        const pid_t child = fork();
        if (child == 0) {
            // For another user the child changes its identity before it opens the socket. If that
            // fails, s is -1, connect fails as well, and the caller gets an empty reply.
            const int s = user == geteuid() || !setuid(user) ? new_socket() : -1;
            if (connect(s, (const sockaddr*)&a, sizeof(a)) ||
                write(s, bytes.data(), bytes.size()) != ssize_t(bytes.size()))
                _exit(1);
            char c, before = 0; // until the end of the line, which the test's replies have once
            // Reading up to the end of the stream would not do: the server leaves the connection
            // open for its caller. A line feed alone doesn't count as the end, only one right
            // after a carriage return.
            while (read(s, &c, 1) == 1 && write(ends[1], &c, 1) == 1) {
                if (before == '\r' && c == '\n')
                    break;
                before = c;
            }
            // _exit skips destructors and exit handlers, which belong to the parent. A plain
            // return would go on running the tests in the child.
            _exit(0);
        }
        // As long as the parent holds a writing end, its read would never see the end of the pipe
        // after the child has gone.
        close(ends[1]);
        std::string reply;
        char c;
        // The main thread must not block in read, since the child's answer depends on its work. So
        // serve runs before every byte.
        for (serve(ends[0]); read(ends[0], &c, 1) == 1; serve(ends[0]))
            reply += c;
        close(ends[0]);
        waitpid(child, nullptr, 0);
        return reply;
    }
    // For calls that this program makes to itself, from another thread.
    void elsewhere_served(const std::function<void()>& work) {
        // The client functions block until they are answered, and the answer comes from the main
        // thread, so work runs in another one. A failed ASSERT leaves only work itself; done is
        // still set and the loop ends.
        std::atomic<bool> done = false;
        std::thread other([&] {
            work();
            done = true;
        });
        while (!done) {
            sched_dequeue();
            usleep(200);
        }
        other.join();
    }

    answerer* object = nullptr;
    zubserver* server = nullptr;
    // Has to be declared before port, which is initialised from it.
    const OwnPorts ports;
    const long port = ports.first;
    std::string url;
};
} // namespace

// The cases run in order against one server and build on each other. The first lookup gives out
// number 1, which the following ones use; the new object gets 2, and the next lookup gets 3
// although 2 was given back. A case that hands out another number shifts those after it. The s
// suffix keeps the zero bytes inside the literals: requests work with or without one, while
// replies have it.
TEST_F(Remote, AnswersBytesWithBytes) {
    const struct {
        std::string request, reply;
    } cases[] = {
        {"remote message object_get \"answerer\"\0\r\n"s,
         "remote message object_get_response 0 1\0\r\n"s},
        {"remote message object_get \"no such name\"\0\r\n"s,
         "remote message object_get_response -1 0\0\r\n"s},
        {"remote message object_method_typed 1 \"add\" 2 0.25\0\r\n"s,
         "remote message object_method_typed_response 0 2.25\0\r\n"s},
        {"remote message object_attr_setvalueof 1 \"volume\" 9\0\r\n"s,
         "remote message object_attr_setvalueof_response 0\0\r\n"s},
        {"remote flags 1 message object_attr_getvalueof 1 \"volume\"\r\n"s,
         "remote message object_attr_getvalueof_response 0 9\0\r\n"s},
        {"remote message object_attr_setvalueof 1 \"range\" 3 4 5\r\n"s,
         "remote message object_attr_setvalueof_response 0\0\r\n"s},
        {"remote message object_attr_getvalueof 1 \"range\"\r\n"s,
         "remote message object_attr_getvalueof_response 0 3 4 5\0\r\n"s},
        {"remote message object_attr_getvalueof 1 \"nothing\"\r\n"s,
         "remote message object_attr_getvalueof_response -1\0\r\n"s},
        {"remote content-length 5 message object_method_typed 1 \"content\"\r\na\"b\\c\r\n"s,
         "remote message object_method_typed_response 0 \"a\\\"b\\\\c\"\0\r\n"s},
        {"remote message object_new_typed \"nobox\" \"answerer\"\0\r\n"s,
         "remote message object_new_typed_response 0 2\0\r\n"s},
        {"remote message object_free 2\r\n"s, "remote message object_free_response 0\0\r\n"s},
        {"remote message object_free 2\r\n"s, "remote message object_free_response -1\0\r\n"s},
        {"remote message object_free\r\n"s, "remote message object_free_response -1\0\r\n"s},
        {"remote message object_get \"answerer\"\r\n"s, // numbers aren't used again
         "remote message object_get_response 0 3\0\r\n"s},
        {"remote message stop\r\n"s, "remote message stop_response -1\0\r\n"s},
        {"remote message object_method_typed 99 \"add\"\r\n"s,
         "remote message object_method_typed_response -1\0\r\n"s},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ask(c.request), c.reply) << c.request;
}

// What makes no sense, and what the object itself refuses.
TEST_F(Remote, AnswersWhateverItIsAsked) {
    // Static because g_system_log takes a plain function, whose lambda can't capture anything. It
    // outlives the test, so it is cleared first.
    static std::string log;
    log.clear();
    const auto before = std::exchange(g_system_log, [](const char* text) { log += text; });
    std::string result;
    // The order matters here too: number 1 comes from the first request, 2 goes to the
    // "remembered" object, and 7 is never given out. The last request uses number 1 after it has
    // been given back.
    for (const char* request : {
             "object_get \"answerer\"",
             "object_get \"\"",
             "object_get",
             "object_get 5",
             "object_new_typed \"nobox\"",
             "object_new_typed \"nobox\" \"\"",
             "object_new_typed 5 \"answerer\"",
             "object_new_typed \"nobox\" \"nosuchclass\"",
             "object_new_typed \"nobox\" \"remembered\"",
             "object_method_typed",
             "object_method_typed 1",
             "object_method_typed 1 5",
             "object_method_typed 1 \"nothing\"",
             "object_method_typed 1 \"counted\"",
             "object_method_typed 1 \"content\"",
             "object_attr_setvalueof 1",
             "object_attr_setvalueof 1 5 6",
             "object_attr_setvalueof 7 \"volume\" 6",
             "object_attr_setvalueof 1 \"nothing\" 6",
             "object_attr_getvalueof 1",
             "object_attr_getvalueof 1 5",
             "object_attr_getvalueof 7 \"volume\"",
             "object_free \"answerer\"",
             "object_free 1",
             "object_method_typed 1 \"add\" 1",
         }) {
        const std::string reply = ask("remote message " + std::string(request) + "\r\n");
        // Cuts off the 15 characters of "remote message " in front, and everything from the zero
        // byte on.
        result += std::string(request) + "\n  " +
                  reply.substr(std::string("remote message ").size(), reply.find('\0') - 15) + "\n";
        // The log is emptied with every request, so each line is stored under the request that
        // caused it.
        for (const std::string& line : lines_of(std::exchange(log, {}) + posted()))
            result += "  says " + line + "\n";
    }
    g_system_log = before;
    expect_stored("tests/system/remote/answers.txt", result);

    // An object that another program made may be gone before it is given back.
    object_free(s_remembered);
    // Giving back the number succeeds although the object has gone, whereas a method call on such
    // a number gets -1.
    EXPECT_EQ(ask("remote message object_free 2\r\n"),
              "remote message object_free_response 0\0\r\n"s);
    // Whoever is made here may do anything.
    EXPECT_EQ(ask("remote message object_new_typed \"nobox\" \"serverending\"\r\n"),
              "remote message object_new_typed_response -1 0\0\r\n"s);
    // The constructor freed the server during its own request, yet the answer still went out, with
    // -1 and no number. TearDown then finds no server and compares nothing.
    EXPECT_EQ(zubserver_instance(), nullptr);
    EXPECT_EQ("s_zubserver_instance"_sym->thing, nullptr);
}

// Its caller may still read when the answer has gone out.
TEST_F(Remote, HangsUpAfterItsCaller) {
    const std::string get = "remote message object_get \"answerer\"\r\n";
    const int caller = dial();
    EXPECT_EQ(write(caller, get.data(), get.size()), ssize_t(get.size()));
    serve(caller);
    char c = 0;
    // Takes the whole reply out of the connection, so that the recv below can find only something
    // new, or the end.
    while (c != '\n' && read(caller, &c, 1) == 1) {
    }
    ask(get); // takes long enough
    // An open connection with nothing to read gives -1 and EAGAIN. Had the server hung up, recv
    // would return 0.
    EXPECT_EQ(recv(caller, &c, 1, MSG_DONTWAIT), -1);
    EXPECT_EQ(errno, EAGAIN);
    close(caller);
}

// Threads speak in any order.
#ifndef __SANITIZE_THREAD__ // the log's function and its switch are set before there are threads
TEST_F(Remote, TellsTheLogWhatGoesOverItsConnections) {
    // The log function is called from several threads at once, so every access to lines takes this
    // lock. Both are static because that function can't capture them.
    static std::mutex lock;
    static std::vector<std::string> lines;
    lines.clear();
    const auto before = std::exchange(g_system_log, [](const char* text) {
        const std::lock_guard hold(lock);
        lines.push_back(text);
    });
    g_zubremote_cpost_enable = 1;
    const auto has = [](const char* text) {
        const std::lock_guard hold(lock);
        return std::ranges::any_of(
            lines, [=](const std::string& line) { return line.find(text) != line.npos; });
    };
    // What differs from run to run. Only "in" and "out" form a group, so in(12) becomes (in),
    // while an address or a long u number becomes ().
    static const std::regex varying("0x[0-9a-f]+|\\(nil\\)|u[0-9]{9,}|(in|out)\\([0-9]+\\)");
    std::string result;
    const auto tell = [&](const std::string& what) {
        // The reply reaches the caller before the server's threads have written their last lines.
        // This waits for both of them, for 5000 rounds of a millisecond at the most; has releases
        // the lock each time, so the threads can go on writing.
        for (int i = 0; i < 5000 && !(has("context_free") && has("returned error")); ++i)
            usleep(1000);
        const std::lock_guard hold(lock);
        std::vector<std::string> said;
        for (const std::string& line : std::exchange(lines, {})) {
            // Drops the changing prefix: from "ZUB (12): text" only "text" is left, the 3 being
            // the length of "): ".
            const size_t time = line.starts_with("ZUB (") ? line.find("): ") + 3 : 0;
            said.push_back(std::regex_replace(line.substr(time), varying, "($1)"));
        }
        // Threads write in no fixed order, and only sorted lines can be compared with a stored
        // file.
        std::ranges::sort(said);
        result += what + "\n";
        for (const std::string& line : said)
            result += "  " + line;
    };
    for (const std::string& request :
         {"object_get \"answerer\""s, "object_method_typed 1 \"add\" 2"s,
          "object_method_typed 1 \"counted\""s, "object_attr_setvalueof 1 \"volume\" 2"s,
          "object_attr_getvalueof 1 \"volume\""s}) {
        ask("remote message " + request + "\r\n");
        tell(request);
    }
    // The object itself lives on. Without its symbol, number 1 no longer leads to it.
    gensym("answerer")->thing = nullptr;
    ask("remote flags 1 message object_method_typed 1 \"add\"\r\n");
    tell("an object that is gone");
    g_zubremote_cpost_enable = 0;
    g_system_log = before;
    expect_stored("tests/system/remote/trace.txt", result);
}
#endif

TEST_F(Remote, ListensOnTheUsualSocketWithoutANumber) {
    EXPECT_EQ("s_zubserver_instance"_sym->thing, server);
    EXPECT_EQ(object_attr_getlong(server, gensym("startparam")), port);
    // The client side of this test. Its connect returns 0 on success, which connects turns into
    // true.
    void* const x = object_new_typed(gensym("nobox"), gensym("tcpconnection"), 0, nullptr);
    const auto connects = [&](const std::string& address) {
        return !object_method(x, gensym("connect"), gensym(address.c_str()));
    };
    EXPECT_TRUE(connects(url));
    bool connected = false; // another program may begin to listen there, too, and end
    for (int i = 0; i < 50 && !connected; ++i) {
        // Without a number the server takes a named socket. Callers reach it as qdv64_818_LS,
        // while the server's own startparam and the remote URL say qdv64_818.
        zubserver_start(server, nullptr, 0, nullptr);
        sched_dequeue();
        connected = connects("qdv64_818_LS");
    }
    EXPECT_TRUE(connected);
    EXPECT_EQ(zubserver_getremoteurl()->name, "qdv64_818"s);
    EXPECT_EQ(object_attr_getsym(server, gensym("startparam")), gensym("qdv64_818"));
    EXPECT_FALSE(connects(url)); // no longer
    object_free(x);

    // Neither value is empty at the start, to show that a failing call resets both.
    // answerer_content relies on that.
    long length = 7;
    void* content = this;
    EXPECT_EQ(zubserver_getcontent(&length, &content), -1); // nobody asks for anything
    EXPECT_EQ(length, 0);
    EXPECT_EQ(content, nullptr);
    listen_again();
}

TEST_F(Remote, IsStartedWhereTheCommandLineSaysSo) {
    void* const before = gensym("zub")->thing;
    receiver* const zub = receiver_new("zub");
    gensym("zub")->thing = zub;
    // Throws away what was heard so far, so that the checks below see only their own messages.
    heard();
    zubserver_setcommandline("zub /sms 5000");
    EXPECT_EQ(zubserver_getremoteurl()->name,
              "zubremote://127.0.0.1:" + std::to_string(port + 1)); // one runs
    EXPECT_EQ(heard(), "");
    object_free(server);
    // A missing line, or the word without its slash, asks for nothing. Other words around the
    // switch don't matter, and a switch without a number is passed on as 0.
    const std::pair<const char*, const char*> cases[] = {
        {nullptr, ""},
        {"zub sms 5000", ""},
        {"zub /sms 5000", "zub: startzubserver 5000"},
        {"zub a.zubpat /sms 5001 b.zubpat", "zub: startzubserver 5001"},
        {"zub /sms ", "zub: startzubserver 0"},
    };
    for (const auto& [line, message] : cases) {
        zubserver_setcommandline(line);
        EXPECT_EQ(zubserver_getremoteurl(), nullptr);
        EXPECT_EQ(heard(), message);
    }
    // The last command line still asks for a server, but now there is no object to tell. The line
    // is cleared afterwards, so that no later test starts a server because of it.
    gensym("zub")->thing = nullptr;
    EXPECT_EQ(zubserver_getremoteurl(), nullptr);
    zubserver_setcommandline(nullptr);
    gensym("zub")->thing = before;
    object_free(zub);
}

TEST_F(Remote, TellsTheLogWhenItsPortIsTaken) {
    // Keeps port + 1 occupied, so that the server can't have it.
    const int other = new_socket();
    ASSERT_TRUE(bind_port(other, port + 1));
    ASSERT_EQ(listen(other, 1), 0);
    static std::string log;
    log.clear();
    const auto before = std::exchange(g_system_log, [](const char* text) { log += text; });
    const atom number = long_atom(port + 1);
    zubserver_start(server, nullptr, 1, &number);
    // The start itself reports nothing to its caller. The failure shows up in the log when the
    // queue is worked off, so the log function stays in place until after this.
    sched_dequeue();
    g_system_log = before;
    EXPECT_EQ(log, "zubserver: can't listen on " + std::to_string(port + 1) + "\n");
    close(other);
    // Even after a failed attempt to listen there is something to stop, once.
    EXPECT_EQ(zubserver_stop(server), 0);
    EXPECT_EQ(zubserver_stop(server), -1); // once is enough
    listen_again();
}

TEST_F(Remote, LetsNobodyElseIn) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can become somebody else";
    // An empty reply would also come from a child that couldn't change its user, so the check
    // means something only when root runs it.
    EXPECT_EQ(ask("remote message object_get \"answerer\"\r\n", 65534), "");
}

TEST_F(Remote, FindsOnlyObjectsThatLive) {
    const auto get = [&](const char* name) {
        return ask("remote message object_get \"" + std::string(name) + "\"\r\n")
            .starts_with("remote message object_get_response 0 ");
    };
    // Neither is an object: one is a small number, the other the address of code. The lookup has
    // to turn both down without treating them as one.
    gensym("remote number")->thing = (void*)5;
    gensym("remote function")->thing = (void*)make_answerer;
    EXPECT_FALSE(get("remote number"));
    EXPECT_FALSE(get("remote function"));
    gensym("remote number")->thing = gensym("remote function")->thing = nullptr;

    EXPECT_TRUE(get("answerer")); // 1
    // The object is still alive; clearing its symbol is enough to make number 1 useless.
    gensym("answerer")->thing = nullptr;
    EXPECT_EQ(ask("remote message object_method_typed 1 \"add\" 1\r\n"),
              "remote message object_method_typed_response -1\0\r\n"s);
    // An object that another program made, and this one frees.
    EXPECT_EQ(ask("remote message object_new_typed \"nobox\" \"remembered\"\r\n"),
              "remote message object_new_typed_response 0 2\0\r\n"s);
    object_free(s_remembered);
    EXPECT_EQ(ask("remote message object_method_typed 2 \"add\" 1\r\n"),
              "remote message object_method_typed_response -1\0\r\n"s);
}

TEST_F(Remote, LosesOnlyTheConnectionOfABadPeer) {
    // Each of these peers misbehaves in its own way: one says nothing, one leaves in the middle of
    // a word, one sends no valid request, one announces content that never comes, and one doesn't
    // read its answer.
    const int silent = dial();
    const int dying = dial();
    EXPECT_EQ(write(dying, "remote mess", 11), 11);
    close(dying);
    const int rubbish = dial();
    const std::string noise = "\n\0\xff\xff"s + std::string(5000, 'x') + "\r\n";
    EXPECT_EQ(write(rubbish, noise.data(), noise.size()), ssize_t(noise.size()));
    serve(rubbish);
    char c;
    // Either 0 for an orderly end or -1 for a reset, which a peer can get when its bytes were left
    // unread.
    EXPECT_LE(read(rubbish, &c, 1), 0); // closed without an answer
    close(rubbish);
    const int greedy = dial(); // claims a terabyte
    const std::string claim = "remote content-length 1000000000000 message object_free 1\r\nabc";
    EXPECT_EQ(write(greedy, claim.data(), claim.size()), ssize_t(claim.size()));

    // Gets more than fits into the connection, and reads nothing of it.
    ask("remote message object_get \"answerer\"\r\n");
    const int deaf = dial();
    const std::string much = "remote message object_method_typed 1 \"much\"\r\n";
    EXPECT_EQ(write(deaf, much.data(), much.size()), ssize_t(much.size()));
    // Returns with the first bytes of the answer, when the server is already sending and most of
    // the 32 MiB still has no room.
    serve(deaf);

    EXPECT_EQ(ask("remote message object_free\r\n"),
              "remote message object_free_response -1\0\r\n"s);
    object_free(server); // waits for none of them, and hangs up
    // The deaf one is left out: it still has part of its answer to read, so a read would return
    // data and not the end.
    for (const int each : {silent, greedy}) {
        pollfd p = {each, POLLIN, 0};
        EXPECT_EQ(poll(&p, 1, 20'000), 1);
        EXPECT_LE(read(each, &c, 1), 0);
    }
    for (const int each : {silent, greedy, deaf})
        close(each);
}

TEST_F(Remote, CarriesValuesAndObjects) {
    elsewhere_served([&] {
        remoteobject* const x = remote_object_get(url.c_str(), gensym("answerer"), 0, nullptr);
        ASSERT_NE(x, nullptr);
        const atom numbers[] = {long_atom(-3), float_atom(0.5)};
        atom result;
        // -3 and 0.5 give -2.5, which describe writes as a float, with an f in front.
        EXPECT_EQ(remote_object_method_typed(x, gensym("add"), 2, numbers, &result, 0, nullptr), 0);
        EXPECT_EQ(describe(1, &result), "f-2.5");
        // The length counts, not the end of the string: 6 of the 7 characters arrive, as the
        // symbol "one,tw".
        EXPECT_EQ(
            remote_object_method_typed(x, gensym("content"), 0, nullptr, &result, 6, "one,two"), 0);
        EXPECT_EQ(describe(1, &result), "sone,tw");

        EXPECT_EQ(
            remote_object_method_typed(x, gensym("dictionary"), 0, nullptr, &result, 0, nullptr),
            0);
        ASSERT_EQ(result.type, ATYPE_OBJ);
        long size = 0;
        dictionary_getlong((_dictionary*)result.value.as_obj, gensym("size"), &size);
        EXPECT_EQ(size, 12);
        object_free(result.value.as_obj);

        // Server and asker share one process here, so this count would show an object left over on
        // either side.
        const long alive = counted::alive;
        EXPECT_EQ(remote_object_method_typed(x, gensym("counted"), 0, nullptr, &result, 0, nullptr),
                  0);
        EXPECT_EQ(describe(1, &result), "l0");
        EXPECT_EQ(counted::alive, alive);

        const atom volume = long_atom(11);
        EXPECT_EQ(remote_object_attr_setvalueof(x, gensym("volume"), 1, &volume, 0, nullptr), 0);
        long argc = 0;
        atom* argv = nullptr;
        EXPECT_EQ(remote_object_attr_getvalueof(x, gensym("volume"), &argc, &argv, 0, nullptr), 0);
        EXPECT_EQ(describe(argc, argv), "l11");
        // The atoms were allocated for the asker, who frees them.
        sysmem_freeptr(argv);
        object_free(x);

        // Unlike an object found by name, which outlives its remoteobject, one made through the
        // connection belongs to its asker: freeing made also ends the real object, as the count
        // shows.
        remoteobject* const made = remote_object_new_typed(
            url.c_str(), gensym("nobox"), gensym("counted"), 0, nullptr, 0, nullptr);
        ASSERT_NE(made, nullptr);
        EXPECT_EQ(counted::alive, alive + 1);
        object_free(made);
        EXPECT_EQ(counted::alive, alive);

        EXPECT_EQ(remote_object_get(url.c_str(), gensym("no such name"), 0, nullptr), nullptr);
        EXPECT_EQ(remote_object_get("nobody listens there", gensym("answerer"), 0, nullptr),
                  nullptr);
    });
    EXPECT_EQ(object->volume, 11);
}

// Neither the server nor the one who asks.
TEST_F(Remote, KeepsNothingOfACall) {
    // Linux lists one directory entry for each thread of the process.
    const auto threads = [] {
        return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
    };
    const auto before = threads();
    const auto ask_all = [&] {
        elsewhere_served([&] {
            remoteobject* const x = remote_object_get(url.c_str(), gensym("answerer"), 0, nullptr);
            const atom number = long_atom(1);
            atom result;
            remote_object_method_typed(x, gensym("add"), 1, &number, &result, 0, nullptr);
            remote_object_method_typed(x, gensym("content"), 0, nullptr, &result, 3, "abc");
            remote_object_method_typed(x, gensym("counted"), 0, nullptr, &result, 0, nullptr);
            remote_object_method_typed(x, gensym("dictionary"), 0, nullptr, &result, 0, nullptr);
            // The dictionary is the one result here that is an object, and so has to be freed;
            // "counted" arrived as a plain number.
            object_free(atom_getobj(&result));
            remote_object_attr_setvalueof(x, gensym("volume"), 1, &number, 0, nullptr);
            long count = 0;
            atom* atoms = nullptr;
            remote_object_attr_getvalueof(x, gensym("volume"), &count, &atoms, 0, nullptr);
            sysmem_freeptr(atoms);
            object_free(x);
            remote_object_get(url.c_str(), gensym("no such name"), 0, nullptr);
            remote_object_get("nobody listens there", gensym("answerer"), 0, nullptr);
        });
        // A connection's thread may outlast the call. Without this wait it could be taken for
        // something that was kept.
        while (threads() > before + 1) // those of its connections end a little later
            usleep(100);
    };
    // A first round outside the measurement, so that what is set up only once doesn't count.
    ask_all();
    EXPECT_FALSE(keeps_something(ask_all, 10));
}

// Both main threads wait for each other again and again.
TEST_F(Remote, LetsTwoProgramsCallEachOtherAtOnce) {
    // be_peer takes this as its own port and finds us one below it.
    const std::string setting = "ZUB_TEST_PEER=" + std::to_string(port + 1);
    std::string path = "/proc/self/exe";
    char* const arguments[] = {path.data(), nullptr};
    // Comes before the inherited variables, because getenv takes the first match. The array holds
    // only pointers, so setting has to live until the spawn.
    std::vector<char*> environment = {const_cast<char*>(setting.c_str())};
    for (char** each = environ; *each; ++each)
        environment.push_back(*each);
    environment.push_back(nullptr);
    pid_t peer;
    ASSERT_EQ(posix_spawn(&peer, path.c_str(), nullptr, nullptr, arguments, environment.data()), 0);

    const symbol* const other = zubserver_getremoteurl();
    EXPECT_EQ(other->name, "zubremote://127.0.0.1:" + std::to_string(port + 1));
    remoteobject* x = nullptr;
    // The peer needs time to start, so this tries for at least 20 seconds. It may already be
    // asking us, hence the sched_dequeue in between.
    for (int i = 0; i < 20000 && !x; ++i) {
        sched_dequeue();
        x = remote_object_get(other->name, gensym("answerer"), 0, nullptr);
        usleep(1000);
    }
    ASSERT_NE(x, nullptr);
    const atom here = symbol_atom(url.c_str());
    for (int i = 0; i < 50; ++i) {
        atom result;
        // While this waits, the peer calls back for the sum of 1 and 2, and its own loop sends
        // lookups as well. Each side can only go on if it answers while it waits.
        ASSERT_EQ(remote_object_method_typed(x, gensym("askback"), 1, &here, &result, 0, nullptr),
                  0);
        ASSERT_EQ(describe(1, &result), "f3");
    }
    // Comes before the kill, while there is still somebody to give the number back to.
    object_free(x);
    kill(peer, SIGKILL);
    waitpid(peer, nullptr, 0);
}

// The main thread would wait for ever: for an answer, or to be rid of its content.
TEST_F(Remote, GivesUpAProgramThatHangs) {
    const int peer = new_socket();
    ASSERT_TRUE(bind_port(peer, port + 1));
    // Listens but never accepts. The system still completes the connection and buffers some bytes,
    // so a caller gets through and then hears nothing.
    ASSERT_EQ(listen(peer, 2), 0);
    const char* const there = zubserver_getremoteurl()->name;
    const std::string much(32 << 20, 'x');
    EXPECT_EQ(g_zubremote_patience, 10000);
    // Shortened for the two calls that follow. The first sends its request and waits for an answer
    // in vain; the second gets stuck earlier, because 32 MiB don't fit into the buffers.
    const long before = std::exchange(g_zubremote_patience, 50);
    EXPECT_EQ(remote_object_get(there, gensym("any"), 0, nullptr), nullptr);
    EXPECT_EQ(remote_object_get(there, gensym("any"), long(much.size()), much.data()), nullptr);
    g_zubremote_patience = before;
    // The usual patience is back by now, so this call isn't meant to end by waiting.
    const NoThreads refused; // nobody could read the answer
    EXPECT_EQ(remote_object_get(there, gensym("any"), 0, nullptr), nullptr);
    close(peer);
}

// Held back while the main thread waits for an answer of its own.
TEST_F(Remote, KeepsFlaggedRequestsForLater) {
    const int peer = new_socket();
    ASSERT_TRUE(bind_port(peer, port + 1));
    ASSERT_EQ(listen(peer, 1), 0);
    // Starts as true, so the test fails unless the thread really looked and found nothing.
    bool answered = true;
    // Plays the other program: it takes the main thread's call and, before answering it, sends two
    // requests of its own, one flagged and one plain.
    std::thread other([&] {
        const int called = accept(peer, nullptr, nullptr);
        const int flagged = dial(), plain = dial();
        const std::string get = "message object_get \"answerer\"\r\n";
        // The lengths added are those of the prefixes: "remote flags 1 " has 15 characters,
        // "remote " has 7.
        EXPECT_GT(write(flagged, ("remote flags 1 " + get).data(), get.size() + 15), 0);
        usleep(20000); // most often it is there first
        EXPECT_GT(write(plain, ("remote " + get).data(), get.size() + 7), 0);
        char c;
        // Comes back while the main thread still waits for its own answer, so the plain request
        // was served during that wait. The flagged one must have no reply at this point.
        EXPECT_EQ(read(plain, &c, 1), 1);
        pollfd p = {flagged, POLLIN, 0};
        answered = poll(&p, 1, 0) > 0;
        // Ends the main thread's wait, and its 7 becomes x->id. It is sent after answered is set,
        // so the main thread reads that value only once it is final.
        const std::string reply = "remote message object_get_response 0 7\r\n";
        EXPECT_GT(write(called, reply.data(), reply.size()), 0);
        EXPECT_EQ(read(flagged, &c, 1), 1); // at the next pass
        for (const int each : {called, flagged, plain})
            close(each);
    });
    remoteobject* const x =
        remote_object_get(zubserver_getremoteurl()->name, gensym("any"), 0, nullptr);
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(x->id, 7);
    EXPECT_FALSE(answered);
    std::atomic<bool> over = false;
    // The other thread ends only after the flagged request is answered, which takes the main
    // thread's work. Joining it directly would block that work for ever, so a third thread does
    // the joining.
    std::thread waiting([&] {
        other.join();
        over = true;
    });
    while (!over) {
        sched_dequeue();
        usleep(200);
    }
    waiting.join();
    close(peer);
    // The peer has closed its sockets, so nobody is left to take number 7 back. That is why x is
    // detached before it is freed.
    object_method(x, gensym("detach"));
    object_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
