#include "files/searchpath/pathmirror.h"
#include "files/searchpath/searchpath.h"
#include "system/remote/server.h"
#include "tests/files/support/search.h"
#include "tests/support/atoms.h"
#include "tests/support/ports.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <utility>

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
    void* mirror = nullptr;
};
} // namespace

TEST_F(PathMirror, TakesFoldersInTheirOrder) {
    EXPECT_EQ(all(), "none");
    write("a/below/x", "");
    const std::string a = pathname("a"), b = pathname("b"), c = pathname("c");
    ask("addpath", {symbol_atom(a.c_str()), long_atom(1)});
    ask("addpaths", {symbol_atom(c.c_str()), long_atom(0), symbol_atom(b.c_str()), long_atom(1),
                     symbol_atom("half a pair")});
    EXPECT_EQ(all(), "s" + a + " l1 s" + c + " l0 s" + b + " l1"); // without what lies below
    ask("removepath", {symbol_atom(c.c_str())});
    EXPECT_EQ(all(), "s" + a + " l1 s" + b + " l1");
}

// The other program is a thread that knows only its lines.
TEST_F(PathMirror, TellsTheOtherProgramWhatItDidntSend) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const OwnPorts ports;
    address.sin_port = htons(uint16_t(ports.first + 1));
    ASSERT_EQ(bind(listener, (const sockaddr*)&address, sizeof(address)), 0);
    ASSERT_EQ(listen(listener, 1), 0);
    std::string lines;
    std::thread other([&] {
        for (const char* reply : {"object_get_response 0 5", "object_method_typed_response 0 0",
                                  "object_method_typed_response 0 0", "object_free_response 0"}) {
            const int caller = accept(listener, nullptr, nullptr);
            for (char byte; ::read(caller, &byte, 1) == 1 && byte != '\n';)
                if (byte && byte != '\r')
                    lines += byte;
            lines += '\n';
            const std::string answer = std::string("remote message ") + reply + "\r\n";
            EXPECT_EQ(::write(caller, answer.data(), answer.size()), ssize_t(answer.size()));
            close(caller);
        }
    });
    const atom number = long_atom(ports.first);
    zubserver* const server = zubserver_new();
    zubserver_start(server, nullptr, 1, &number);
    write("a/below/x", "");
    const std::string a = pathname("a"), b = pathname("b");
    ask("addpath", {symbol_atom(b.c_str()), long_atom(0)}); // comes from there
    path_addnamed(1, a.c_str(), 1, 0);
    path_removenamed(0, a.c_str());
    object_free(std::exchange(mirror, nullptr));
    other.join();
    object_free(server);
    close(listener);
    EXPECT_EQ(lines, "remote message object_get \"theirs\"\n"
                     "remote message object_method_typed 5 \"addpath\" \"" +
                         a +
                         "\" 1\n"
                         "remote message object_method_typed 5 \"removepath\" \"" +
                         a +
                         "\" 0\n"
                         "remote message object_free 5\n");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
