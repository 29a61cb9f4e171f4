// The connections themselves: sockets by path, and named pipes.
#include "system/remote/connection.h"
#include "system/remote/server.h"
#include "system/remote/socket.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/nothreads.h"
#include "tests/support/ports.h"
#include "tests/support/stored.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/remote.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>
#include <utility>

using namespace std::string_literals;

namespace {
// Answers each line with itself, turned round, and takes its time for "late".
struct echoer {
    // Has to be the first member, as the object functions find the header at the start of the
    // memory they are given.
    object ob;
};
// s_open counts handlers at work, s_handled those begun since it was last set to 0. Handlers
// change them on threads of the listener's side while the test reads them.
std::atomic<int> s_open, s_handled;
std::atomic<long> s_bytes; // or so many bytes in place of a line
std::atomic<std::thread::id> s_handler;

// Owns the connection it is given and frees it. After its answer it stays until the caller hangs
// up. s_open goes down only after the connection is freed, so once wait_for_end sees 0 no handler
// uses one any longer.
void echoer_handleconnection(echoer*, void* connection) {
    s_handler = std::this_thread::get_id();
    ++s_open;
    ++s_handled;
    char* line = nullptr;
    long length = s_bytes;
    if (length) {
        line = (char*)sysmem_newptrclear(length);
        length = (long)object_method(connection, gensym("read"), line, length);
    }
    // When lines are wanted, length is still 0 here, so readline decides, and its 0 means that a
    // line came.
    if (length > 0 || !object_method(connection, gensym("readline"), &line, &length)) {
        std::string text(line, size_t(length));
        if (text == "late")
            usleep(150'000);
        text = std::string(text.rbegin(), text.rend()) + "\n";
        object_method(connection, gensym("write"), text.data(), (long)text.size());
        object_method(connection, gensym("waitforclientdisconnect"));
    }
    if (line)
        sysmem_freeptr(line);
    object_free(connection);
    --s_open;
}

// Gives a test a listener and callers of the class named by its parameter, which meet at one path
// in a temporary folder. TearDown then puts what the test used to work again, so a test also
// checks that nothing it did changes how the objects behave later.
class Connections : public FolderTest, public testing::WithParamInterface<const char*> {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        zubremote_init();
        // A static local, so the class is made once and shared by the tests that follow.
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("echoer", nullptr, nullptr, sizeof(echoer), nullptr, 0);
            class_addmethod(made, (method)echoer_handleconnection, "handleconnection", ATYPE_CANT,
                            0);
            return made;
        }();
        owner = object_alloc(c);
        path = (folder / "sub/spoken").string();
        std::filesystem::create_directory(folder / "sub");
    }
    void TearDown() override {
        // A copy, because conduct makes further objects and made grows while the loop below runs.
        const std::vector<void*> used = made;
        // The listeners stop before anybody hangs up, and both messages also go to objects that
        // never listened or connected, which have to bear it.
        for (const char* const end : {"stoplistening", "disconnect"})
            for (void* const each : used)
                object_method(each, gensym(end));
        wait_for_end();
        const std::string expected = used.empty() ? "" : conduct(make());
        for (void* const each : used) // whatever was done to it
            EXPECT_EQ(conduct(each), expected);
        while (!made.empty())
            release(made.back());
        // The handlers that conduct started were called on owner, so they have to be over before
        // it is freed.
        wait_for_end();
        object_free(owner);
        FolderTest::TearDown();
    }
    void* make() { // until the end of the test, or its release
        void* const x = object_new_typed(gensym("nobox"), gensym(GetParam()), 0, nullptr);
        if (!strcmp(GetParam(), "tcpconnection"))
            object_attr_setchar(x, gensym("wantsprefix"), 0);
        made.push_back(x);
        return x;
    }
    void release(void* x) {
        std::erase(made, x);
        object_free(x);
    }
    // What an idle one says, and then does as a listener and as a caller.
    std::string conduct(void* x) {
        // Collects a text without judging it. TearDown compares it with the text of a fresh
        // object, so the same check serves sockets and pipes even where their answers differ.
        std::string all;
        const auto ask_idle = [&] {
            char byte = 0;
            all += object_method(x, gensym("isconnected")) ? "connected, " : "idle, ";
            all += (long)object_method(x, gensym("read"), &byte, 1L) > 0 ? "reads, " : "";
            all += read_line(x) + "\n";
        };
        const auto talk = [&](void* listener, void* caller) {
            all += "listens " + std::to_string(listen(listener));
            if (!dial(caller)) {
                ADD_FAILURE() << "out of reach";
                return;
            }
            all += ", answers " + ask(caller, "ab\n");
            all +=
                ", hangs up " + std::to_string((long)object_method(caller, gensym("disconnect")));
            // The listener is stopped after its handler has ended, so the folder is not listed in
            // the middle of a conversation.
            wait_for_end();
            const long stopped = (long)object_method(listener, gensym("stoplistening"));
            all += ", stops " + std::to_string(stopped);
            all += ", leaves " + listing("sub") + "\n";
        };
        ask_idle();
        // The object first listens to a fresh caller and then calls a fresh listener. The idle
        // questions at both ends show whether either role leaves something behind.
        talk(x, make());
        talk(make(), x);
        ask_idle();
        return all;
    }
    // Passes two atoms, the path and the object whose handleconnection is called for a connection.
    // The result is 0 on success.
    long listen(void* x) {
        atom where[2] = {symbol_atom(path.c_str()), {}};
        atom_setobj(&where[1], owner);
        return (long)object_method(x, gensym("startlistening"), nullptr, 2L, where);
    }
    // Tries up to 2000 times with a pause of 1 ms, so for at least two seconds, and gives back the
    // connected object or nullptr. A new object stays in made even if it never connects.
    void* dial(void* x = nullptr) { // or once more
        if (!x)
            x = make();
        for (int i = 0; i < 2000; ++i) {
            if (!object_method(x, gensym("connect"), gensym(path.c_str())))
                return x;
            usleep(1000); // pipes come up a moment later
        }
        return nullptr;
    }
    // Turns each outcome into a text that can be compared: the line, or (none) if no buffer came,
    // with (end) behind it on failure. The buffer belongs to the caller and is freed here.
    static std::string read_line(void* x) {
        char* line = nullptr;
        long length = 0;
        const long failed = (long)object_method(x, gensym("readline"), &line, &length);
        // Built with the length, since a line may contain zero bytes.
        const std::string text = line ? std::string(line, size_t(length)) : "(none)";
        if (line)
            sysmem_freeptr(line);
        return failed ? text + " (end)" : text;
    }
    static std::string ask(void* x, const std::string& text) {
        const long count = (long)object_method(x, gensym("write"), text.data(), (long)text.size());
        // A short write is reported in place of an answer; reading after it could wait for one
        // that never comes.
        return count == (long)text.size() ? read_line(x) : "wrote " + std::to_string(count);
    }
    bool is_pipe() const { return !strcmp(GetParam(), "namedpipeconnection"); }
    // The file that callers open: it stands for whoever listens there.
    ino_t listening_file() const {
        // A pipe consists of two files, ending in _in and _out. The result 0 stands for a file
        // that is not there.
        struct stat found;
        return stat((path + (is_pipe() ? "_out" : "")).c_str(), &found) ? 0 : found.st_ino;
    }
    // Waits up to about five seconds for a file with another inode than before; with 0 any file
    // will do. It returns what it finds at the end, so the caller still has to compare.
    ino_t next_file(ino_t before) const {
        for (int i = 0; i < 5000 && (!listening_file() || listening_file() == before); ++i)
            usleep(1000);
        return listening_file();
    }
    // As debuggers show them.
    static bool has_thread(const std::string& name) {
        std::error_code ended;
        // Linux keeps a folder for each thread of the process here, with the thread's name and a
        // newline in comm.
        for (const auto& each : std::filesystem::directory_iterator("/proc/self/task", ended))
            if (read_file(each.path() / "comm") == name + "\n")
                return true;
        return false;
    }
    static void wait_for_end() {
        for (int i = 0; i < 5000 && s_open; ++i)
            usleep(1000);
        EXPECT_EQ(s_open, 0);
    }
    void* owner = nullptr;
    std::vector<void*> made;
    std::string path;
};
} // namespace

TEST_P(Connections, AnswerSeveralAtOnce) {
    void* const listener = make();
    ASSERT_EQ(listen(listener), 0);
    std::vector<void*> callers;
    for (int i = 0; i < 5; ++i) {
        void* const x = dial();
        ASSERT_NE(x, nullptr);
        // Six bytes: a, the digit, a carriage return, a zero byte, b and the newline. The zero
        // byte rules out measuring by strlen. The answer comes without the carriage return, so a0
        // and the rest turn into b, zero, 0a.
        const std::string text = "a" + std::to_string(i) + "\r\0b\n"s;
        EXPECT_EQ((long)object_method(x, gensym("write"), text.data(), (long)text.size()), 6);
        // The callers stay connected until the fifth has its answer. A handler lasts until its
        // caller hangs up, so a listener that took one after the other would never answer the
        // second.
        callers.push_back(x);
        EXPECT_EQ(read_line(x), "b\0"s + std::to_string(i) + "a");
    }
    EXPECT_TRUE(has_thread("zub listener"));
    for (void* each : callers)
        release(each);
    EXPECT_EQ((long)object_method(listener, gensym("stoplistening")), 0);
    EXPECT_EQ(listing("sub"), ""); // no file is left
    EXPECT_NE(object_method(listener, gensym("connect"), gensym(path.c_str())), nullptr);
}

TEST_P(Connections, ReadToTheEndOfALostPeer) {
    void* const listener = make();
    ASSERT_EQ(listen(listener), 0);
    void* const x = dial();
    ASSERT_NE(x, nullptr);
    object_method(x, gensym("write"), "half a li", 9L);
    // Waits until the handler has begun, since it is to lose its caller while it waits for the
    // rest of a line.
    while (!s_open)
        usleep(1000);
    release(x); // the owner's line ends here, and with it the connection
    void* const second = dial();
    ASSERT_NE(second, nullptr);
    object_method(second, gensym("write"), "x\n", 2L);
    EXPECT_EQ(read_line(second), "x");
}

// Whatever came before, with part of an answer unread.
TEST_P(Connections, AreAsNewWhenTheyAreUsedAgain) {
    void* const listener = make();
    void* x = nullptr;
    // The second run starts the same listener again on the same path, with the same caller.
    for (int run = 0; run < 2; ++run) {
        ASSERT_EQ(listen(listener), 0);
        // An interrupted connection stands between two that end in the usual way, so an
        // interruption that stuck to the object would spoil the next one.
        for (const bool interrupted : {false, true, false}) {
            SCOPED_TRACE(interrupted);
            x = dial(x);
            ASSERT_NE(x, nullptr);
            EXPECT_TRUE(object_method(x, gensym("isconnected")));
            object_method(x, gensym("write"), "one\n", 4L);
            char first = 0;
            // Takes one byte of the answer "eno" and leaves two letters and the newline unread.
            // They must not appear in front of the next answer.
            EXPECT_EQ((long)object_method(x, gensym("read"), &first, 1L), 1);
            EXPECT_EQ(first, 'e');
            if (interrupted)
                connection_interrupt(x);
            EXPECT_EQ((long)object_method(x, gensym("disconnect")), 0);
            EXPECT_FALSE(object_method(x, gensym("isconnected")));
            EXPECT_LE((long)object_method(x, gensym("read"), &first, 1L), 0); // the rest is gone
            wait_for_end(); // the other one notices
            x = dial(x);
            ASSERT_NE(x, nullptr);
            // The answer takes 150 ms, so the reader really has to wait on the reused connection.
            object_method(x, gensym("write"), "late\n", 5L);
            EXPECT_EQ(read_line(x), "etal");
        }
        object_method(x, gensym("disconnect"));
        EXPECT_EQ((long)object_method(listener, gensym("stoplistening")), 0);
        EXPECT_EQ(listing("sub"), "");
    }
}

// Else each has a thread of its own.
TEST_P(Connections, AreHandledByTheListenerWhenItsOwnerWantsThat) {
    void* const listener = make();
    const auto call = [&] {
        void* const x = dial();
        EXPECT_NE(x, nullptr);
        object_method(x, gensym("write"), "ab\n", 3L);
        EXPECT_EQ(read_line(x), "ba");
        return x;
    };
    // With a thread for each, the first caller stays connected while the second is served, so both
    // handler threads exist at once and their ids must differ. With handleimmediate the listener
    // is busy until its caller hangs up, so the first has to go before the second is dialled.
    for (const bool immediate : {false, true}) {
        SCOPED_TRACE(immediate);
        object_attr_setchar(listener, gensym("handleimmediate"), immediate);
        ASSERT_EQ(listen(listener), 0);
        void* first = call();
        const std::thread::id handler = s_handler;
        // Leaves nullptr in first, so that it is not released again further down.
        if (immediate)
            release(std::exchange(first, nullptr)); // it takes one after the other
        release(call());
        EXPECT_EQ(handler == s_handler.load(), immediate);
        if (first)
            release(first);
        EXPECT_EQ((long)object_method(listener, gensym("stoplistening")), 0);
    }
}

// More than comes in one piece, and fewer bytes than there are.
TEST_P(Connections, CarryAsManyBytesAsThereAre) {
    void* const listener = make();
    ASSERT_EQ(listen(listener), 0);
    void* const x = dial();
    ASSERT_NE(x, nullptr);
    std::string text;
    // A cycle of 23 letters does not divide a power of two, so a block of such a size that was
    // lost or doubled would shift the letters and show in the comparison.
    for (int i = 0; i < 9000; ++i)
        text += char('a' + i % 23);
    const std::string line = text + "\n";
    EXPECT_EQ((long)object_method(x, gensym("write"), line.data(), 9001L), 9001);
    // The answer has 9000 letters and a newline, read as 5000 + 4001 = 9001 bytes. The buffer is
    // two longer, and its last two dashes must still be there afterwards.
    std::string answer(9003, '-');
    EXPECT_EQ((long)object_method(x, gensym("read"), answer.data(), 5000L), 5000);
    EXPECT_EQ((long)object_method(x, gensym("read"), answer.data() + 5000, 4001L), 4001);
    EXPECT_EQ(answer, std::string(text.rbegin(), text.rend()) + "\n--");
    release(x);

    // A pipe hands out what has come; a socket waits for the rest.
    s_bytes = is_pipe() ? 10 : 4;
    void* const bytes = dial();
    ASSERT_NE(bytes, nullptr);
    EXPECT_EQ(ask(bytes, "ab\rc"), "cba"); // without the carriage return, as any line
    // The running handler took its copy at the start, so this affects only later connections,
    // among them those of TearDown.
    s_bytes = 0;
    const std::string zeros(4096, '\0'); // the other one reads until we hang up
    // In all 20 * 4096 = 81920 bytes, more than the 65536 a Linux pipe holds by default. A handler
    // that waited without reading would bring the writes to a halt.
    for (int i = 0; i < 20; ++i)
        ASSERT_EQ((long)object_method(bytes, gensym("write"), zeros.data(), 4096L), 4096) << i;
}

TEST_P(Connections, LeaveAPathToWhoeverTookItOver) {
    void *const first = make(), *const second = make();
    ASSERT_EQ(listen(first), 0);
    // Has to be noted before the second listener starts, as the inode is what tells the two
    // listeners' files apart.
    const ino_t before = next_file(0);
    ASSERT_EQ(listen(second), 0);
    const ino_t after = next_file(before);
    EXPECT_NE(before, after);
    // The first listener no longer owns the file at its path and must leave it there when it
    // stops.
    EXPECT_EQ((long)object_method(first, gensym("stoplistening")), 0);
    EXPECT_EQ(listening_file(), after);
    void* const x = dial();
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(ask(x, "ab\n"), "ba");
    release(x);
    // Frees the second one without stopping it first; that has to remove its files as well.
    release(second);
    EXPECT_EQ(listing("sub"), "");
}

TEST_P(Connections, HangUpWhenNoThreadIsLeftForThem) {
    void* const listener = make();
    {
        // A listener needs a thread, so starting has to fail here, and the same object has to work
        // once threads can be had again.
        const NoThreads refused;
        EXPECT_NE(listen(listener), 0);
    }
    EXPECT_EQ((long)object_method(listener, gensym("stoplistening")), 0);
    ASSERT_EQ(listen(listener), 0);
    s_handled = 0;
    {
        // The listener has its thread already and accepts the caller, but gets none for the
        // handler. It has to hang up, so the caller reads an end instead of waiting forever.
        const NoThreads refused;
        void* const x = dial();
        ASSERT_NE(x, nullptr);
        // The result is not looked at, as the other side may have hung up before the bytes are
        // written.
        object_method(x, gensym("write"), "ab\n", 3L);
        EXPECT_EQ(read_line(x), " (end)");
        release(x);
    }
    EXPECT_EQ(s_handled, 0);
    void* const x = dial();
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(ask(x, "ab\n"), "ba");
}

using SocketConnections = Connections;

TEST_P(SocketConnections, AreMadeAtPathsAndPorts) {
    void* const listener = make();
    path = (folder / "new/spoken").string();
    // The folder does not exist yet and is made by listening. A known mask makes its mode
    // predictable: 0777 without 022 is 0755. The mask belongs to the whole process, so it is put
    // back.
    const mode_t mask = umask(022);
    ASSERT_EQ(listen(listener), 0);
    umask(mask);
    struct stat made;
    ASSERT_EQ(stat((folder / "new").c_str(), &made), 0);
    EXPECT_EQ(made.st_mode & 0777, 0755u);

    const OwnPorts ports;
    const std::string port = std::to_string(ports.first);
    atom where[2] = {long_atom(ports.first), {}};
    atom_setobj(&where[1], owner);
    ASSERT_EQ((long)object_method(listener, gensym("startlistening"), nullptr, 2L, where), 0);
    // Nobody called stoplistening: starting again at a port gives up the earlier path and removes
    // its file.
    EXPECT_EQ(listing("new"), "");
    void* const x = make();
    for (const std::string& address : {"127.0.0.1:" + port, "zub://127.0.0.1:" + port}) {
        ASSERT_EQ((long)object_method(x, gensym("connect"), gensym(address.c_str())), 0);
        EXPECT_EQ(ask(x, "ab\n"), "ba");
    }
    // Cut to 16 bits, this number would be the port that is listening, and connecting would
    // succeed. It has to be refused because of its range.
    const std::string beyond = "127.0.0.1:" + std::to_string(ports.first + 65536);
    EXPECT_NE(object_method(x, gensym("connect"), gensym(beyond.c_str())), nullptr);
}

TEST_P(SocketConnections, GiveUpProgramsThatReadNothing) {
    ListeningSocket silent;
    ASSERT_TRUE(silent.listen(path));
    void* const x = dial();
    const int other = silent.accept();
    connection_limitwriting(x, 60);
    // This is 32 MiB, far more than the buffers of a socket take while nobody reads, so the write
    // has to stall until its limit.
    const std::string much(32 << 20, 'x');
    const auto start = std::chrono::steady_clock::now();
    const long written = (long)object_method(x, gensym("write"), much.data(), (long)much.size());
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(50));
    // Part of the text went out before the limit. After that the connection is given up, and even
    // 9 more bytes fail with -1.
    EXPECT_GT(written, 0);
    EXPECT_LT(written, (long)much.size());
    EXPECT_EQ((long)object_method(x, gensym("write"), much.data(), 9L), -1);
    release(x);
    close(other);
}

// Signals come at any moment, as when a child has ended.
TEST_P(SocketConnections, GoOnAfterSignals) {
    void* const listener = make();
    ASSERT_EQ(listen(listener), 0);
    void* const x = dial();
    ASSERT_NE(x, nullptr);
    // Everything but the handler is zero, so SA_RESTART is not set, and a waiting system call
    // comes back with EINTR when the signal arrives. The connection has to take up such calls
    // again by itself.
    struct sigaction act {
    }, before;
    static std::atomic<int> signals;
    act.sa_handler = [](int) { ++signals; };
    sigaction(SIGUSR1, &act, &before);
    const std::string much(3 << 20, 'x'); // more than fits into the connection
    std::string first;
    std::atomic<bool> over = false;
    std::thread caller([&] {
        first = ask(x, "late\n"); // waits for the answer
        object_method(x, gensym("write"), much.data(), (long)much.size());
        over = true;
    });
    while (!over) {
        // The thread is joined only after the loop, so its handle stays valid even if it has just
        // finished.
        pthread_kill(caller.native_handle(), SIGUSR1);
        usleep(500);
    }
    caller.join();
    // Put back only when no more signals are sent, as the default action of SIGUSR1 ends the
    // program.
    sigaction(SIGUSR1, &before, nullptr);
    EXPECT_EQ(first, "etal");
}

// Whoever could listen in the place of another program of this user.
TEST_P(SocketConnections, AreNotMadeToOtherUsers) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can become somebody else";
    // The other user has to pass through the folder and create a file in sub, which root made for
    // itself.
    chmod(folder.c_str(), 0777);
    chmod((folder / "sub").c_str(), 0777);
    ListeningSocket theirs;
    bool listens = false;
    std::thread([&] {
        // The raw system call changes this thread alone, whereas setresuid of the C library
        // changes the whole process. The two -1 keep the real and the saved user, so only the
        // effective one becomes 65534.
        syscall(SYS_setresuid, -1, 65534, -1); // this thread alone
        listens = theirs.listen(path);
    }).join();
    ASSERT_TRUE(listens);
    // Shows that somebody answers at this path. The refusal below must then come from who it is
    // and not from a missing listener.
    const int there = socket_connect(path, 1000);
    EXPECT_GE(there, 0);
    close(there);
    void* const x = make();
    EXPECT_NE(object_method(x, gensym("connect"), gensym(path.c_str())), nullptr);
    EXPECT_FALSE(object_method(x, gensym("isconnected")));
}

// The alias shares the fixture, but TEST_P forms a suite from the name it is given. So the tests
// under this name run for sockets only, those under Connections for both kinds.
INSTANTIATE_TEST_SUITE_P(All, SocketConnections, testing::Values("tcpconnection"));

// Each answers at once.
TEST(UnconnectedConnections, HaveNothingToTell) {
    ASSERT_TRUE(start_kernel());
    zubremote_init();
    const TestFolder folder;
    std::string result;
    for (const char* const kind : {"tcpconnection", "namedpipeconnection"}) {
        void* const x = object_new_typed(gensym("nobox"), gensym(kind), 0, nullptr);
        const auto ask = [&](const char* message, const void* a = nullptr, long b = 0,
                             const void* c = nullptr) {
            // Cutting the answer to int first keeps a 32-bit -1 from being printed as 4294967295.
            const long answer = (int)(intptr_t)object_method(x, gensym(message), a, b, c);
            result += std::string(kind) + " " + message + ": " + std::to_string(answer) + "\n";
        };
        char bytes[4] = "abc";
        char* line = nullptr;
        // The 7 is a mark, like the letters in bytes and the null in line: calls that fail must
        // leave them as they are, which is checked at the end.
        long length = 7;
        ask("isconnected");
        ask("disconnect");
        ask("write", bytes, 3L);
        ask("read", bytes, 3L);
        ask("read", bytes, 0L);
        ask("readline", &line, (long)&length);
        ask("readline", nullptr, (long)&length);
        object_method(x, gensym("waitforclientdisconnect"));
        for (const std::string& name :
             {(folder.folder / "nobody").string(), "zub://127.0.0.1:0"s, "127.0.0.1:70000"s,
              "127.0.0.1:-5"s, std::string(3000, 'x')})
            ask("connect", gensym(name.c_str()));
        atom where[2] = {symbol_atom(""), {}};
        atom_setobj(&where[1], x);
        // Too few atoms first, then a count of 2 without an array. Both have to be turned down
        // without reading atoms that are not there.
        ask("startlistening", nullptr, 0, where);
        ask("startlistening", nullptr, 1, where);
        ask("startlistening", nullptr, 2);
        ask("startlistening", nullptr, 2L, where);
        // Ports end at 65535, so this number has to be refused as well.
        atom_setlong(where, 70000);
        ask("startlistening", nullptr, 2L, where);
        ask("stoplistening");
        ask("isconnected");
        EXPECT_EQ(line, nullptr);
        EXPECT_EQ(length, 7);
        EXPECT_STREQ(bytes, "abc");
        object_free(x);
    }
    expect_stored("tests/system/remote/unconnected.txt", result);
}

INSTANTIATE_TEST_SUITE_P(All, Connections, testing::Values("tcpconnection", "namedpipeconnection"),
                         [](const auto& each) { return std::string(each.param); });

// The usual folder belongs to the user alone.
TEST(SocketFolder, IsTheUsersOwn) {
    ASSERT_TRUE(start_kernel());
    zubremote_init();
    const std::string folder = "/tmp/com.velloc." + std::to_string(geteuid());
    // The process id keeps test programs that run at the same time from taking each other's path.
    const std::string name = "test" + std::to_string(getpid());
    void* const listener = object_new_typed(gensym("nobox"), gensym("tcpconnection"), 0, nullptr);
    atom where[2] = {symbol_atom(name.c_str()), {}};
    atom_setobj(&where[1], listener);
    ASSERT_EQ((long)object_method(listener, gensym("startlistening"), nullptr, 2L, where), 0);
    struct stat found;
    // lstat does not follow links, so a link in place of the folder would show up with a mode of
    // its own.
    ASSERT_EQ(lstat(folder.c_str(), &found), 0);
    EXPECT_EQ(found.st_mode & 0777, 0700u);
    ASSERT_EQ(lstat((folder + "/" + name).c_str(), &found), 0);
    EXPECT_EQ(found.st_mode & 0777, 0600u);
    // Freed without stoplistening, the listener still has to remove its socket.
    object_free(listener);
    EXPECT_NE(lstat((folder + "/" + name).c_str(), &found), 0);
}

// Whoever made it first could listen in our place, or let others do so.
TEST(SocketFolder, IsRefusedWhenOthersPreparedIt) {
    const TestFolder folder;
    namespace fs = std::filesystem;
    const fs::path own = folder.folder / "own", other = folder.folder / "other";
    EXPECT_TRUE(socket_ownfolder(own));
    EXPECT_TRUE(socket_ownfolder(own)); // at the next start
    // The first three give some right to the group or to others. The last lacks the owner's right
    // to write, so a mode other than 0700 is refused even if it is stricter.
    for (const mode_t mode : {0711, 0770, 0707, 0500}) {
        ASSERT_EQ(chmod(own.c_str(), mode), 0);
        EXPECT_FALSE(socket_ownfolder(own)) << std::oct << mode;
    }
    // With the right mode again, the folder itself would be accepted, so the next refusal is due
    // to the link.
    ASSERT_EQ(chmod(own.c_str(), 0700), 0);
    fs::create_directory_symlink(own, other);
    EXPECT_FALSE(socket_ownfolder(other));
    fs::remove(other);
    folder.write("other", "a file");
    // The file gets the mode a folder should have, so it can only be refused for not being a
    // folder.
    chmod(other.c_str(), 0700);
    EXPECT_FALSE(socket_ownfolder(other));
    if (geteuid() == 0) { // only root can give it to somebody else
        ASSERT_EQ(chown(own.c_str(), 65534, 65534), 0);
        EXPECT_FALSE(socket_ownfolder(own));
    }
}

TEST(LocalSockets, LeaveAPathToWhoeverTookItOver) {
    const TestFolder folder;
    const std::string path = folder.folder / "spoken";
    ListeningSocket first, second;
    ASSERT_TRUE(first.listen(path));
    ASSERT_TRUE(second.listen(path));
    // Another socket stands at the path by now, and closing the first must not remove it: the
    // caller below still gets through.
    first.close();
    const int caller = socket_connect(path, 100);
    EXPECT_GE(caller, 0);
    close(caller);
    second.close();
    EXPECT_EQ(socket_connect(path, 100), -1);
    EXPECT_EQ(folder.listing(), "");

    // Fills the path up to the longest that is allowed. One more x has to be refused and not cut
    // off, since the shortened name would lead to the first socket, which listens there.
    const std::string longest = path + std::string(socket_longestpath - path.size(), 'x');
    EXPECT_TRUE(first.listen(longest));
    EXPECT_FALSE(second.listen(longest + "x"));
    EXPECT_EQ(socket_connect(longest + "x", 100), -1);
    // No folder of that name exists, and listening at this level does not create one.
    EXPECT_FALSE(second.listen(path + "/below"));
}

using Pipes = FolderTest;

// The ends of one pipe, as two programs have them.
TEST_F(Pipes, CarryBytesBothWays) {
    zubremote_init();
    symbol* const name = gensym((folder / "talk").c_str());
    void* const here = object_new(gensym("nobox"), gensym("namedpipewrapper"));
    ASSERT_TRUE(here);
    const auto ask = [](void* x, const char* message, const void* bytes, long count) {
        return (long)(int)(intptr_t)object_method(x, gensym(message), bytes, count, 60000L);
    };
    EXPECT_NE(object_method(here, gensym("openexisting"), name), nullptr); // there is none
    ASSERT_EQ(object_method(here, gensym("createnewpipe"), name), nullptr);
    // A thread plays the other program. It starts after the pipe was created, as openexisting
    // fails when there is none.
    std::thread other([&] {
        void* const there = object_new(gensym("nobox"), gensym("namedpipewrapper"));
        EXPECT_EQ(object_method(there, gensym("openexisting"), name), nullptr);
        char* line = nullptr;
        long length = 0;
        EXPECT_EQ(object_method(there, gensym("readline"), &line, &length, 60000L), nullptr);
        // A failed readline may leave line null, from which no string can be made. The text
        // arrives without its newline, so 12 of the 13 bytes written.
        EXPECT_EQ(std::string(line ? line : "", size_t(length)), "how are you?");
        sysmem_freeptr(line);
        EXPECT_EQ(ask(there, "write", "fine", 4), 4);
        object_free(there);
    });
    EXPECT_EQ(ask(here, "write", "how are you?\n", 13), 13);
    // One byte more than the four that are read; it stays 0 and ends the string for the
    // comparison.
    char answer[5] = "";
    EXPECT_EQ(ask(here, "read", answer, 4), 4);
    EXPECT_STREQ(answer, "fine");
    other.join();
    EXPECT_NE(object_method(here, gensym("isopen")), nullptr);
    // The pipe is still open here, so these two fail because of what is asked: no bytes, or no
    // place for them.
    EXPECT_EQ(ask(here, "read", answer, 0), -1);
    EXPECT_EQ(ask(here, "read", nullptr, 4), -1);
    EXPECT_EQ(object_method(here, gensym("close")), nullptr);
    EXPECT_EQ(object_method(here, gensym("isopen")), nullptr);
    char* line = nullptr;
    long length = 0;
    EXPECT_NE(object_method(here, gensym("readline"), &line, &length, 10L), nullptr);
    EXPECT_EQ(line, nullptr);

    // Somebody else's may be there, and then a new one can be insisted on.
    mkfifo((folder / "talk_in").c_str(), 0600);
    mkfifo((folder / "talk_out").c_str(), 0600);
    // With 1 the call fails, as both files are there already; with 2 it succeeds in spite of them.
    EXPECT_EQ(namedpipewrapper_createnewpipe_flags(here, name, 1), -1);
    EXPECT_EQ(namedpipewrapper_createnewpipe_flags(here, name, 2), 0);
    object_free(here);
}

// Whoever has them could listen in, and nobody reads what stands in a file.
TEST_F(Pipes, OfOthersAreRefused) {
    zubremote_init();
    void* const x = object_new(gensym("nobox"), gensym("namedpipeconnection"));
    // Hangs up after each try, so that the next one starts anew and is not helped by an earlier
    // connection.
    const auto connects = [&] {
        const bool connected =
            !object_method(x, gensym("connect"), gensym((folder / "talk").c_str()));
        object_method(x, gensym("disconnect"));
        return connected;
    };
    const std::string ends[] = {folder / "talk_in", folder / "talk_out"};
    // Spoils one end at a time while the other stays right, so a check of only one end would be
    // noticed.
    for (const std::string& wrong : ends) {
        SCOPED_TRACE(wrong);
        int readers[2];
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(mkfifo(ends[i].c_str(), 0600), 0);
            // On Linux, opening a fifo for both reading and writing does not wait for a partner,
            // and it gives the connection a reader and a writer to meet. The plain connect below
            // has to succeed, or the refusals after it would prove nothing.
            readers[i] = open(ends[i].c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
        }
        EXPECT_TRUE(connects());
        if (geteuid() == 0) {
            EXPECT_EQ(chown(wrong.c_str(), 65534, 65534), 0);
            EXPECT_FALSE(connects());
        }
        std::filesystem::remove(wrong);
        EXPECT_FALSE(connects());
        // An ordinary file takes the place of the missing end. It could be opened and written to,
        // but nobody would read it.
        write(std::filesystem::path(wrong).filename(), "");
        EXPECT_FALSE(connects());
        for (int i = 0; i < 2; ++i) {
            close(readers[i]);
            std::filesystem::remove(ends[i]);
        }
    }
    object_free(x);
}

// A name without a folder stands for a file that all programs find.
TEST_F(Pipes, AreTheUsersAlone) {
    zubremote_init();
    void *const listener = object_new(gensym("nobox"), gensym("namedpipeconnection")),
                *const caller = object_new(gensym("nobox"), gensym("namedpipeconnection"));
    const std::string own = "zub pipe" + std::to_string(getpid()), path = "/tmp/" + own;
    // These begin with rights for others as far as the umask permits, and have to be down to 0600
    // once the listener has taken over the name.
    for (const char* end : {"_in", "_out"}) // of a program that was killed
        mkfifo((path + end).c_str(), 0666);
    // The name is given with a question mark at its end, while the files are looked for without
    // it: the character is dropped from the path.
    atom where[2] = {symbol_atom((own + "?").c_str()), {}};
    atom_setobj(&where[1], listener);
    ASSERT_EQ((long)object_method(listener, gensym("startlistening"), nullptr, 2L, where), 0);
    bool connected = false;
    // The pipes come up some time after startlistening has returned, so the caller tries again
    // every millisecond, up to 5000 times.
    for (int i = 0; i < 5000 && !connected; ++i, usleep(1000))
        connected = !object_method(caller, gensym("connect"), gensym((own + "?").c_str()));
    EXPECT_TRUE(connected);
    for (const char* end : {"_in", "_out"}) {
        struct stat found {};
        EXPECT_EQ(stat((path + end).c_str(), &found), 0);
        EXPECT_EQ(found.st_mode & 0777, 0600u) << end;
    }
    // The listener goes while its caller is still connected, and neither of the two files may be
    // left behind.
    object_free(listener);
    object_free(caller);
    for (const char* end : {"_in", "_out"})
        EXPECT_FALSE(std::filesystem::exists(path + end));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
