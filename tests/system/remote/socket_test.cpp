// Sockets as other programs meet them: what is set on them, how long they wait, and whose they are.
#include "system/remote/sameuser.h"
#include "system/remote/socket.h"
#include "tests/support/folder.h"
#include "tests/support/ports.h"

#include <arpa/inet.h>
#include <cerrno>
#include <chrono>
#include <cstddef>
#include <cstring>
#include <fcntl.h>
#include <functional>
#include <linux/filter.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/seccomp.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// Puts a descriptor's settings into words, so that one comparison covers them all: anything but a
// blocking, close-on-exec socket without a limit on sending adds a phrase. A negative descriptor
// gives "none", so a failed connect or accept cannot pass for an expected text.
std::string told(int socket) {
    if (socket < 0)
        return "none";
    // Stays 0 when the query fails, as on a Unix socket, which has no TCP options; that is why the
    // pair connected by path reads "together".
    int atonce = 0;
    // Begins as something other than zero, so a query that fails shows up as ", limited" instead
    // of passing for no limit.
    timeval limit{7, 7};
    socklen_t size = sizeof atonce, limitsize = sizeof limit;
    getsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &atonce, &size);
    getsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &limit, &limitsize);
    return std::string(atonce ? "at once" : "together") +
           (fcntl(socket, F_GETFL) & O_NONBLOCK ? ", never waits" : "") +
           (fcntl(socket, F_GETFD) & FD_CLOEXEC ? "" : ", inherited") +
           (limit.tv_sec || limit.tv_usec ? ", limited" : "");
}

double milliseconds(const std::function<void()>& work) {
    // The steady clock does not jump when somebody sets the system's time.
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
        .count();
}

sockaddr_in local_address(long port) {
    sockaddr_in a{};
    a.sin_family = AF_INET;
    a.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    a.sin_port = htons(uint16_t(port));
    return a;
}

// The same address as the newer protocol writes it.
sockaddr_in6 mapped_address(long port) {
    sockaddr_in6 a{};
    a.sin6_family = AF_INET6;
    a.sin6_port = htons(uint16_t(port));
    // An IPv6 socket with this form of address speaks IPv4 underneath, so it can reach a listener
    // of the older protocol.
    inet_pton(AF_INET6, "::ffff:127.0.0.1", &a.sin6_addr);
    return a;
}

template <class Address> int call_from(const Address& from, const Address& to) {
    const int s = socket(((const sockaddr*)&from)->sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int on = 1;
    // Has to come before bind: a second caller takes the same address and port while the first is
    // still connected. The connections stay distinct because they go to different ports.
    setsockopt(s, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (bind(s, (const sockaddr*)&from, sizeof from) || connect(s, (const sockaddr*)&to, sizeof to))
        ADD_FAILURE() << strerror(errno);
    return s;
}

// Only this thread becomes somebody else.
void as_somebody_else(const std::function<void()>& work) {
    std::thread([&] {
        // The raw system call changes this thread alone, where the library's setresuid would
        // change the whole process. Each -1 keeps the real and the saved user, so only the
        // effective one becomes 65534, until the thread ends.
        syscall(SYS_setresuid, -1, 65534, -1);
        work();
    }).join();
}

// This thread gets no such answers: about sockets, which leaves the system's tables, or no files.
bool refuse(long call, unsigned first) {
    // Jumps count from the next rule. Another call number skips 3 rules to the last one, which
    // allows; another first argument skips 1 and ends there too. Only when both match does the
    // call fail with EAFNOSUPPORT. Four bytes of the argument are compared, the low half on a
    // little-endian machine.
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, (unsigned)call, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, first, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EAFNOSUPPORT),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog program{std::size(rules), rules};
    // An ordinary user may install a filter only after giving up new privileges. It cannot be
    // taken off again, so refuse belongs in a thread that ends afterwards.
    return !prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) &&
           !prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program);
}

// Some systems have no such service.
bool tells_of_sockets() {
    struct {
        nlmsghdr header{sizeof(nlmsghdr) + sizeof(inet_diag_req_v2), SOCK_DIAG_BY_FAMILY,
                        NLM_F_REQUEST | NLM_F_DUMP, 1, 0};
        inet_diag_req_v2 request{};
    } question;
    question.request.sdiag_family = AF_INET;
    question.request.sdiag_protocol = IPPROTO_TCP;
    question.request.idiag_states = ~0u;
    alignas(nlmsghdr) char answer[65536] = {};
    const int s = socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
    // The answer is awaited only if the question went out, or recv could block for nothing. An
    // error message or an empty list has another type and counts as no.
    const bool told = s >= 0 && send(s, &question, sizeof question, 0) > 0 &&
                      recv(s, answer, sizeof answer, 0) > 0 &&
                      ((const nlmsghdr*)answer)->nlmsg_type == SOCK_DIAG_BY_FAMILY;
    if (s >= 0)
        close(s);
    return told;
}

} // namespace

TEST(Sockets, WaitAndSendAsMessagesNeedIt) {
    const TestFolder folder;
    const OwnPorts ports;
    const int port = int(ports.first);
    const std::string path = folder.folder / "spoken";
    ListeningSocket numbered, named;
    ASSERT_TRUE(numbered.listen(port));
    ASSERT_TRUE(named.listen(path));
    // The machine may have several addresses, and the first may be one where nobody listens.
    const int caller = socket_connect("localhost", port, 5000), called = numbered.accept();
    EXPECT_EQ(told(caller), "at once");
    EXPECT_EQ(told(called), "at once");
    // One thread can play both ends, since a connection is complete in the listener's queue before
    // accept takes it.
    const int near = socket_connect(path, 5000), other = named.accept();
    EXPECT_EQ(told(near), "together");
    EXPECT_EQ(told(other), "together");
    EXPECT_EQ(socket_connect("127.0.0.2", port, 1000), -1); // as from another machine
    for (const int wrong : {port + 1, 0, -5})
        EXPECT_EQ(socket_connect("127.0.0.1", wrong, 1000), -1) << wrong;

    // Again at once, though the last connection is still known to the system.
    for (const int each : {called, caller, near, other})
        close(each);
    // The accepted end was closed first, so it is the one that lingers and keeps the port
    // occupied. Listening there again needs a socket that may reuse the address.
    ASSERT_TRUE(numbered.listen(port));
    // The values just outside 1 to 65535, and a negative one. Even a refused listen gives up the
    // former socket, so each round has to listen anew.
    for (const int wrong : {0, -1, 65536}) {
        EXPECT_FALSE(numbered.listen(wrong)) << wrong;
        EXPECT_EQ(socket_connect("127.0.0.1", port, 1000), -1); // the old one is gone
        ASSERT_TRUE(numbered.listen(port));
    }
}

TEST(Sockets, GiveUpWhereNobodyAccepts) {
    const TestFolder folder;
    const std::string path = folder.folder / "full";
    sockaddr_un address{AF_UNIX, {}};
    strcpy(address.sun_path, path.c_str());
    const int full = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(bind(full, (const sockaddr*)&address, sizeof address), 0);
    ASSERT_EQ(listen(full, 0), 0);
    std::vector<int> callers;
    // Callers that never wait fill the queue until one is turned away; a blocking one would hang
    // here. The last, unconnected one is kept as well, to be closed with the others.
    do
        callers.push_back(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    while (!connect(callers.back(), (const sockaddr*)&address, sizeof address));
    // The lower bound shows that the call did wait instead of failing at once; 50 for a limit of
    // 60 leaves room for rounding.
    EXPECT_GE(milliseconds([&] { EXPECT_EQ(socket_connect(path, 60), -1); }), 50);

    const OwnPorts ports;
    const sockaddr_in there = local_address(ports.first);
    const int busy = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(bind(busy, (const sockaddr*)&there, sizeof there), 0);
    ASSERT_EQ(listen(busy, 0), 0);
    // Results are ignored, as a connect that never waits normally reports that it is still in
    // progress. Once the queue is full, Linux leaves further callers without an answer.
    for (int i = 0; i < 3; ++i) {
        callers.push_back(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        connect(callers.back(), (const sockaddr*)&there, sizeof there);
    }
    EXPECT_GE(
        milliseconds([&] { EXPECT_EQ(socket_connect("127.0.0.1", int(ports.first), 60), -1); }),
        50);
    // The listeners stay open until the timing is over, as a closed one would refuse at once.
    callers.insert(callers.end(), {full, busy});
    for (const int each : callers)
        close(each);
}

TEST(LocalSockets, LeaveNothingWhereTheyCannotListen) {
    const TestFolder folder;
    // A folder with something in it cannot be removed as a leftover socket could, so the path
    // stays taken.
    folder.write("taken/x", "");
    ListeningSocket socket;
    EXPECT_FALSE(socket.listen(folder.folder / "taken"));
    EXPECT_FALSE(socket.listen(""));
    EXPECT_EQ(folder.listing(), "taken taken/x");
}

// However the system tells it, and whatever protocol the other program speaks.
TEST(SameUser, IsToldFromOthers) {
    const OwnPorts ports, callers;
    ListeningSocket listening[2];
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(listening[i].listen(int(ports.first) + i));
    struct Called {
        const char* protocol;
        bool ours;
        int socket, caller;
    };
    std::vector<Called> all;
    // Callers of both users have the same address: only whom they called tells them apart.
    const auto call = [&](auto address, long from, const char* protocol) {
        for (const bool ours : {true, false}) {
            if (!ours && geteuid() != 0)
                continue; // only root can become somebody else
            int caller = -1;
            const auto work = [&] {
                // Own calls go to ports.first + 0 and those of the other user to ports.first + 1,
                // which are listeners 0 and 1.
                caller = call_from(address(from), address(ports.first + !ours));
            };
            ours ? work() : as_somebody_else(work);
            all.push_back({protocol, ours, listening[!ours].accept(), caller});
        }
    };
    call(local_address, callers.first, "the older protocol");
    // Where the system lacks the newer protocol, its half is skipped. It calls from the next port,
    // as the first one is still in use.
    if (const int newer = socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0); newer >= 0) {
        close(newer);
        call(mapped_address, callers.first + 1, "the newer protocol");
    }
    const auto check = [&](const char* source) {
        for (const Called& each : all)
            EXPECT_EQ(is_sameuser(each.socket), each.ours) << each.protocol << source;
    };
    check(", asked");
    std::thread([&] {
        if (refuse(SYS_socket, AF_NETLINK))
            check(", from the tables");
    }).join();
    std::thread([&] {
        // The service is asked first, because with neither it nor the tables there would be no
        // source left. Refusing openat relative to the working folder stops the library's ordinary
        // opening of files.
        if (tells_of_sockets() && refuse(SYS_openat, (unsigned)AT_FDCWD))
            check(", without the tables");
    }).join();
    for (const Called& each : all) {
        close(each.caller);
        close(each.socket);
    }

    int pair[2], pipes[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
    ASSERT_EQ(pipe(pipes), 0);
    const int alone = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    EXPECT_TRUE(is_sameuser(pair[0]));
    EXPECT_FALSE(is_sameuser(pipes[0])); // no socket
    EXPECT_FALSE(is_sameuser(alone));    // connected to nobody
    for (const int each : {pair[0], pair[1], pipes[0], pipes[1], alone})
        close(each);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
