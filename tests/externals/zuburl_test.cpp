// Downloads, from a server of the test's own.
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/packages/projects/projecttest.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <chrono>
#include <netinet/in.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace {

// Answers one request.
class Server {
public:
    // The socket listens before the constructor returns, so a client may connect at once, even
    // before the thread has come to accept.
    explicit Server(std::string reply) : text(std::move(reply)) {
        // The port stays 0, which lets the system pick a free one. getsockname reads it back for
        // the URL.
        sockaddr_in address{};
        socklen_t size = sizeof address;
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        EXPECT_EQ(bind(listener, (sockaddr*)&address, size) | listen(listener, 1), 0);
        getsockname(listener, (sockaddr*)&address, &size);
        // The path has an escaped blank, and the query has bare quotes, so that the client must
        // cope with both. Tests that need only the scheme, host and port cut the URL at its last
        // slash.
        url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/a%20b?c=\"d\"";
        // Started last because it uses listener and text through this. The object has to stay in
        // its place until the destructor has joined the thread.
        thread = std::thread([this] {
            const int client = accept(listener, nullptr, nullptr);
            char request[4096];
            // One read is enough to know that somebody asked. What was asked doesn't matter, as
            // the same reply goes to everybody.
            if (client >= 0 && read(client, request, sizeof request) > 0)
                (void)!write(client, text.data(), text.size());
            close(client);
        });
    }
    ~Server() {
        // Wakes the thread if it still waits in accept because no client came, or the join would
        // never end. The descriptor is closed after the join, so its number can't be reused while
        // the thread works with it.
        shutdown(listener, SHUT_RDWR);
        thread.join();
        close(listener);
    }
    std::string url;

private:
    const std::string text;
    int listener;
    std::thread thread;
};

// done is a plain function without a place of its own, so it leaves its results here. A status of
// -1 means that nothing has come yet.
long s_status, s_length;

void done(void*, _dictionary* result, symbol*) {
    dictionary_getlong(result, "status"_sym, &s_status);
    dictionary_getlong(result, "content_length_download"_sym, &s_length);
}

void load(void* x, const std::string& url, const std::string& file) {
    _dictionary* const request = dictionary_new();
    dictionary_appendstring(request, "url"_sym, url.c_str());
    dictionary_appendstring(request, "filename_out"_sym, file.c_str());
    dictionary_appendlong(request, "overwrite_output_file"_sym, 1);
    s_status = -1;
    object_method(x, "set_dictionary"_sym, request, done, "a"_sym);
    object_free(request);
    // Waits at most 1000 times 10 milliseconds, about ten seconds, and lets queued work run after
    // each wait. If no answer comes, s_status stays -1 and matches no expected status.
    for (int i = 0; i < 1000 && s_status == -1; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        sched_dequeue();
    }
}

} // namespace

using Downloads = FolderTest;

TEST_F(Downloads, ReplaceFilesOnlyOnceTheyAreWhole) {
    load_external("zuburl");
    void* const x = object_new("box"_sym, "zuburl"_sym);
    ASSERT_NE(x, nullptr);
    // The order matters, as each case finds the file that the first one left. Nine bytes promised
    // and four sent count as a failure with status 0. A 404 is told as such, but its body doesn't
    // replace the file, and a redirection to a local file isn't followed.
    const struct {
        const char* reply;
        long status, length;
        const char* file;
    } cases[] = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", 200, 5, "hello"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhell", 0, 0, "hello"}, // the old one stays
        {"HTTP/1.1 404 No\r\nContent-Length: 2\r\n\r\nno", 404, 0, "hello"},
        {"HTTP/1.1 302 Go\r\nLocation: file:///etc/hostname\r\n\r\n", 0, 0, "hello"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.reply);
        // A server answers once, so each case needs its own.
        const Server server(c.reply);
        load(x, server.url, folder / "out");
        EXPECT_EQ(s_status, c.status);
        EXPECT_EQ(s_length, c.length);
        EXPECT_EQ(read("out"), c.file);
        // Nothing but the target may lie in the folder, so a broken download can't leave a
        // half-written file beside it.
        EXPECT_EQ(listing(), "out");
    }
    object_free(x);
}

TEST_F(Downloads, GoThroughTheProxyOfThePreferences) {
    load_external("zuburl");
    m_obj_init(); // which makes "zub"
    void* const x = object_new("box"_sym, "zuburl"_sym);
    const Server proxy("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello");
    const std::string address = proxy.url.substr(0, proxy.url.rfind('/'));
    object_attr_setsym("zub"_sym->thing, "zuburlproxy"_sym, gensym(address.c_str()));
    // Names under .invalid are reserved and never resolve, so "hello" can only have come through
    // the proxy.
    load(x, "http://nowhere.invalid/song", folder / "out");
    object_attr_setsym("zub"_sym->thing, "zuburlproxy"_sym, ""_sym);
    EXPECT_EQ(read("out"), "hello");
    object_free(x);
}

using ProjectsOfTheWeb = ProjectTest;

TEST_F(ProjectsOfTheWeb, OpenWhereProjectsLie) {
    load_external("zuburl");
    m_obj_init(); // which makes "zub"
    _project* x = open(R"({"name": "song", "readonly": 0, "hideprojectwindow": 1})");
    ASSERT_TRUE(x);
    // The archive is made here from a real project, then served as the body of a download.
    ASSERT_EQ(project_pack(x, "demo", id(), "demo.zubzip"), 0);
    object_free(x);
    char projects[PATH_NAME_SIZE];
    snprintf(projects, sizeof projects, "%s", full_pathname(id("elsewhere")).c_str());
    project_setdefaultpotentialpath(projects, 0);
    const std::string bytes = read("demo.zubzip");
    // The archive may hold zero bytes. std::string keeps them, and size() counts them for the
    // length.
    const Server server("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(bytes.size()) +
                        "\r\n\r\n" + bytes);
    const std::string url = server.url.substr(0, server.url.rfind('/'));
    atom address;
    // The query has to be cut off before the name is used: the project is expected in a folder
    // "demo", not in one with "?from=here" in its name.
    atom_setsym(&address, gensym((url + "/demo.zubzip?from=here").c_str()));
    object_method_typed("zub"_sym->thing, "openprojecturl"_sym, 1, &address, nullptr);
    const auto file = folder / "elsewhere/Projects/demo/demo.zubproj";
    // The download and the unpacking go on after the call has returned, so the test lets the queue
    // run until the file is there or ten seconds are over.
    for (int i = 0; i < 1000 && !std::filesystem::exists(file); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        sched_dequeue();
    }
    EXPECT_TRUE(std::filesystem::exists(file)) << posted();
    // This copy lies outside the test's own folder, so it has to be removed by hand.
    path_deletefile("demo.zubzip", path_tempfolder());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
