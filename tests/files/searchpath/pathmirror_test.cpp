/*
 * Sends messages to an object of class remotezubpathsync and checks both the paths it then lists
 * and the requests it makes of another program. That program is played by a thread on a loopback
 * port, which gives one prepared reply to each connection and keeps what it was sent. Changes to
 * the global search path set the requests off, so the listener has to be there before a test makes
 * them.
 */
#include "files/searchpath/pathmirror.h"
#include "files/searchpath/searchpath.h"
#include "system/remote/server.h"
#include "tests/files/support/search.h"
#include "tests/support/atoms.h"
#include "tests/support/kept.h"
#include "tests/support/ports.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/remote.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <arpa/inet.h>
#include <functional>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {
class PathMirror : public SearchTest {
protected:
    void SetUp() override {
        SearchTest::SetUp();
        remotezubpathsync_initclass();
        const atom theirs = symbol_atom("theirs");
        mirror = object_new_typed(gensym("nobox"), gensym("remotezubpathsync"), 1,
                                  const_cast<atom*>(&theirs));
        ASSERT_NE(mirror, nullptr);
    }
    void TearDown() override {
        object_free(mirror);
        // The search path is global, so what a test left in it would reach the next one.
        while (s_pathlist_search)
            path_remove(&s_pathlist_search, s_pathlist_search->id, 1);
        SearchTest::TearDown();
    }
    std::string pathname(const std::string& name) {
        char text[PATH_NAME_SIZE];
        path_topathname(id(name), "", text);
        return text;
    }
    atom ask(const char* message, std::vector<atom> atoms) const {
        atom result = {};
        EXPECT_EQ(
            object_method_typed(mirror, gensym(message), long(atoms.size()), atoms.data(), &result),
            0);
        return result;
    }
    // An answer that isn't an object counts as an empty list. The array received is freed here,
    // after its atoms have been turned into text.
    std::string all() const {
        const atom result = ask("getallpaths", {});
        if (result.type != ATYPE_OBJ)
            return "none";
        long count = 0;
        atom* atoms = nullptr;
        atomarray_getatoms((_atomarray*)result.value.as_obj, &count, &atoms);
        const std::string text = describe(count, atoms);
        object_free(result.value.as_obj);
        return text;
    }
    // A test in which the object is freed early leaves null here, or TearDown would free it again.
    void* mirror = nullptr;
};
} // namespace

TEST_F(PathMirror, TakesFoldersInTheirOrder) {
    EXPECT_EQ(all(), "none");
    EXPECT_FALSE(keeps_something([this] { all(); }));
    write("a/below/x", "");
    const std::string a = pathname("a"), b = pathname("b"), c = pathname("c");
    ask("addpath", {symbol_atom(a.c_str()), long_atom(1)});
    // Five atoms make two pairs, and the last, which has no number after it, must add nothing.
    ask("addpaths", {symbol_atom(c.c_str()), long_atom(0), symbol_atom(b.c_str()), long_atom(1),
                     symbol_atom("half a pair")});
    EXPECT_EQ(all(), "s" + a + " l1 s" + c + " l0 s" + b + " l1"); // without what lies below
    ask("removepath", {symbol_atom(c.c_str())});
    EXPECT_EQ(all(), "s" + a + " l1 s" + b + " l1");
}

namespace {
// The other program is a thread that knows only its lines.
class OtherProgram {
public:
    // Before it answers the first request, it does something itself.
    OtherProgram(std::vector<const char*> replies,
                 std::function<void(const char* url)> first = {}) {
        listener = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons(uint16_t(ports.first + 1));
        EXPECT_EQ(bind(listener, (const sockaddr*)&address, sizeof(address)), 0);
        EXPECT_EQ(listen(listener, 1), 0);
        // The replies and the function are copied, as the thread outlives the constructor's
        // arguments. Each reply uses up one connection, so with fewer requests than replies the
        // thread stays in accept and heard never returns.
        thread = std::thread([=, this] {
            for (const char* reply : replies) {
                const int caller = accept(listener, nullptr, nullptr);
                for (char byte; ::read(caller, &byte, 1) == 1 && byte != '\n';)
                    if (byte && byte != '\r')
                        lines += byte;
                lines += '\n';
                // This compares pointers and not text, so the first reply mustn't appear again
                // later in the list. The caller is still waiting for its answer at this point.
                if (first && reply == replies.front())
                    first(("127.0.0.1:" + std::to_string(ports.first)).c_str());
                const std::string answer = std::string("remote message ") + reply + "\r\n";
                EXPECT_EQ(::write(caller, answer.data(), answer.size()), ssize_t(answer.size()));
                close(caller);
            }
        });
        const atom number = long_atom(ports.first);
        server = zubserver_new();
        zubserver_start(server, nullptr, 1, &number);
        sched_dequeue(); // it listens from then on
    }
    // What it was sent, once it has answered all of it.
    std::string heard() {
        // The thread adds to lines until its last reply, so joining comes first. It can be done
        // only once, and a test that left it out would end the program when the thread member is
        // destroyed.
        thread.join();
        object_free(server);
        close(listener);
        return lines;
    }

private:
    const OwnPorts ports;
    int listener;
    std::thread thread;
    std::string lines;
    zubserver* server;
};
} // namespace

TEST_F(PathMirror, TellsTheOtherProgramWhatItDidntSend) {
    // The 5 in the first reply is the number by which the later requests name the object. The four
    // replies match the four lines expected below, none of which mentions b.
    OtherProgram other({"object_get_response 0 5", "object_method_typed_response 0 0",
                        "object_method_typed_response 0 0", "object_free_response 0"});
    write("a/below/x", "");
    const std::string a = pathname("a"), b = pathname("b");
    ask("addpath", {symbol_atom(b.c_str()), long_atom(0)}); // comes from there
    ask("removepath", {symbol_atom(b.c_str())});
    path_addnamed(1, a.c_str(), 1, 0);
    path_removenamed(0, a.c_str());
    // The last request is sent when the object is freed, so this has to come before heard.
    object_free(std::exchange(mirror, nullptr));
    EXPECT_EQ(other.heard(), "remote message object_get \"theirs\"\n"
                             "remote message object_method_typed 5 \"addpath\" \"" +
                                 a +
                                 "\" 1\n"
                                 "remote message object_method_typed 5 \"removepath\" \"" +
                                 a +
                                 "\" 0\n"
                                 "remote message object_free 5\n");
}

// While this program waits for an answer, it does what the other one asks.
TEST_F(PathMirror, MayBeFreedWhileItLooksForTheOther) {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("mirrorbreaker", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(
            made,
            (method) + [](void*, symbol*, long, atom*, atom*) -> long {
                object_free(gensym("##remotezubpathsync_instance##")->thing);
                return 0;
            },
            "break", ATYPE_GIMMEBACK, 0);
        return made;
    }();
    void* const breaker = object_alloc(c);
    gensym("breaker")->thing = (object*)breaker;
    // The change to the path makes the object ask for "theirs". Before the thread answers, it
    // calls back into this program and has breaker free that object. The answer 5 then comes too
    // late to be used, so object_free 5 must follow, with no addpath.
    OtherProgram other({"object_get_response 0 5", "object_free_response 0"}, [](const char* url) {
        remoteobject* const x = remote_object_get(url, gensym("breaker"), 0, nullptr);
        atom result;
        EXPECT_EQ(remote_object_method_typed(x, gensym("break"), 0, nullptr, &result, 0, nullptr),
                  0);
        object_free(x);
    });
    path_addnamed(1, pathname("a").c_str(), 0, 0);
    mirror = nullptr;
    EXPECT_EQ(other.heard(), "remote message object_get \"theirs\"\n"
                             "remote message object_free 5\n");
    // The name must stop pointing to the object before that is gone.
    gensym("breaker")->thing = nullptr;
    object_free(breaker);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
