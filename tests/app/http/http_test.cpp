// The classes "jurl" and "ipcwrapper", against servers in this program.
#include "kernel/containers/dictionaryparts.h"
#include "kernel/messaging/systemlog.h"
#include "kernel/quittasks.h"
#include "patcher/startupclasses.h"
#include "tests/support/fromjson.h"
#include "tests/support/kept.h"
#include "tests/support/kernel.h"
#include "tests/support/nothreads.h"
#include "tests/support/ports.h"
#include "tests/support/stored.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <juce_events/juce_events.h>

#include <algorithm>
#include <arpa/inet.h>
#include <filesystem>
#include <functional>
#include <optional>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {
// Answers each request by its path, and writes down what came.
class WebServer {
public:
    // Tries ports from 48200 upwards until one is free, so several test programs can run side by
    // side. The thread starts only once the listener is bound.
    WebServer() {
        for (port = 48200; !listener.createListener(port, "127.0.0.1"); ++port) {
        }
        thread = std::thread([this] { run(); });
    }
    // The order matters: the signal frees a thread that is held in "/slow", closing the listener
    // ends the loop in run(), and only then can join() return.
    ~WebServer() {
        goon.signal();
        listener.close();
        thread.join();
    }
    std::string url(const std::string& path) const {
        return "http://127.0.0.1:" + std::to_string(port) + path;
    }

    std::string request;      // the last one
    std::string all;          // since somebody took them, without what names this machine
    // Resets itself when a wait ends, so one signal lets one "/slow" request go on.
    juce::WaitableEvent goon; // for "/slow"

private:
    // Serves one connection after the other on the server's thread. While "/slow" waits, no other
    // request is answered.
    void run() {
        while (const std::unique_ptr<juce::StreamingSocket> s{listener.waitForNextConnection()}) {
            std::string text;
            size_t length = 0;
            // Reads byte by byte, since the client keeps its side open and a larger read could
            // wait for bytes that never come. The request is complete at the blank line plus the
            // body: if the headers end at index 100 and the length is 2, that is at 106 bytes.
            // Without a length the number is 0, and the blank line ends it.
            for (char c; s->read(&c, 1, true) == 1;) {
                text += c;
                const size_t end = text.find("\r\n\r\n");
                if (end == std::string::npos)
                    continue;
                const auto field =
                    juce::String(text).fromFirstOccurrenceOf("Content-Length: ", false, true);
                length = end + 4 + size_t(field.getIntValue());
                if (text.size() == length)
                    break;
            }
            request = text;
            // Noted before the answer goes out, so a test can see that a "/slow" request has
            // arrived while it is still held.
            for (const std::string& line : lines_of(text))
                if (!line.starts_with("Host: ") && !line.starts_with("User-Agent: ") &&
                    !line.starts_with("Accept: "))
                    all += "  > " + line.substr(0, line.find('\r')) + "\n";
            // The method stays in front, as in "GET /old", which is why the comparisons below look
            // at the end only. A query after the path would also keep them from matching.
            const std::string path = text.substr(0, text.find(" HTTP"));
            // The default for paths not named below, "/new" among them, so the redirect from
            // "/old" ends well while "/circle" leads back to itself. The redirects and "/missing"
            // replace the whole text and so carry no X-Colour.
            std::string answer = "200 OK\r\nX-Colour: blue\r\n";
            std::string body = "h\xc3\xa9llo";
            if (path.ends_with("/old"))
                answer = "302 Found\r\nLocation: /new\r\n";
            else if (path.ends_with("/circle"))
                answer = "302 Found\r\nLocation: /circle\r\n";
            else if (path.ends_with("/missing"))
                answer = "404 Not Found\r\n", body = "nothing";
            else if (path.ends_with("/empty"))
                body = "";
            else if (path.ends_with("/wide")) // in UTF-16
                body = std::string("\xff\xfeh\0\xe9\0", 6);
            else if (path.ends_with("/slow"))
                goon.wait(10000);
            // The length counts bytes, not characters: the default body has 6 for its five
            // letters. The connection is closed after one answer, as the socket goes at the end of
            // the loop's turn.
            answer = "HTTP/1.1 " + answer +
                     "Connection: close\r\nContent-Length: " + std::to_string(body.size()) +
                     "\r\n\r\n" + body;
            s->write(answer.data(), int(answer.size()));
        }
    }
    int port = 0;
    juce::StreamingSocket listener;
    std::thread thread;
};

struct webreader {
    object ob;
};
// Collects what receivers heard, for the tests to compare. It is shared by all of them, so SetUp()
// empties it.
std::string s_answer;
std::function<void(void* jurl)> s_react;

// Writes one line per answer, such as "page 404 nothing" followed by "|name: value" for each
// header. The headers are sorted because the order of a hash table's keys is no part of the
// result.
void hear(const char* message, void* jurl, const char* text, _hashtab* headers, long status) {
    s_answer += std::string(message) + std::to_string(status) + " " + text;
    std::vector<std::string> all;
    for (symbol* const key : keys_of(headers)) {
        void* value = nullptr;
        hashtab_lookup(headers, key, &value);
        all.push_back(std::string("|") + key->name + ": " + ((symbol*)value)->name);
    }
    std::sort(all.begin(), all.end());
    for (const std::string& each : all)
        s_answer += each;
    s_answer += "\n";
    // Called only when the line is complete, so a request made from here doesn't get mixed into
    // it.
    if (s_react)
        s_react(jurl);
}

void webreader_response(webreader*, void* jurl, const char* text, _hashtab* headers, long status) {
    hear("", jurl, text, headers, status);
}

void webreader_page(webreader*, void* jurl, const char* text, _hashtab* headers, long status) {
    hear("page ", jurl, text, headers, status);
}

// Holds one "jurl", one object that hears its answers, and the server. The framework is declared
// before the server and so outlives it, and TearDown() frees both objects while the two are still
// there.
class Web : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        // Classes stay registered for the whole process, so this runs for the first test only. The
        // "jurl" class may have been made elsewhere already and is then left alone.
        static const bool made = [] {
            if (!class_getifloaded(gensym("nobox"), gensym("jurl")))
                jipcwrapper_initclass();
            zubclass* const c =
                class_new("webreader", nullptr, nullptr, sizeof(webreader), nullptr, 0);
            class_addmethod(c, (method)webreader_response, "response", ATYPE_CANT, 0);
            class_addmethod(c, (method)webreader_page, "page", ATYPE_CANT, 0);
            class_register(gensym("nobox"), c);
            return true;
        }();
        ASSERT_TRUE(made);
        jurl = object_new(gensym("nobox"), gensym("jurl"));
        reader = object_alloc(class_findbyname(gensym("nobox"), gensym("webreader")));
        s_answer.clear();
        s_react = nullptr;
    }
    // A test that frees one of these itself puts null in its place, so that it isn't freed a
    // second time here.
    void TearDown() override {
        object_free(jurl);
        object_free(reader);
        KernelTest::TearDown();
    }
    // Further entries as JSON: R"(, "timeout": 5)".
    void get(const std::string& address, const std::string& more = "", char** result = nullptr) {
        // The entries are pasted in as JSON: an address and R"(, "timeout": 5)" give {"url":
        // "...", "timeout": 5}. Neither part is escaped, so both must already be valid there.
        _dictionary* const d = parse_record(("{\"url\": \"" + address + "\"" + more + "}").c_str());
        // A caller that passes a result pointer gets the text through it, so no receiver is named.
        // Otherwise the reader goes in as a reference, for it is used again after this dictionary
        // is freed.
        if (!result)
            dictionary_appendobject_flags(d, gensym("receiver"), reader, KFLAG_REF);
        object_method(jurl, gensym("dictionary"), d, result);
        object_free(d);
    }
    // Runs the message loop, on which answers arrive, in up to 2000 turns of 5 ms, about ten
    // seconds. The text is taken away, so the next call waits for a new answer; an empty string
    // means that none came.
    static std::string answer() {
        for (int i = 0; i < 2000 && s_answer.empty(); ++i)
            juce::MessageManager::getInstance()->runDispatchLoopUntil(5);
        return std::exchange(s_answer, {});
    }

    const juce::ScopedJuceInitialiser_GUI framework;
    WebServer server;
    void* jurl = nullptr;
    void* reader = nullptr;
};
} // namespace

// Each request as it reached the server, and what its receiver or a caller that waits got.
TEST_F(Web, RequestsAreAsStored) {
    const std::pair<const char*, const char*> cases[] = {
        {"/plain", ""},
        {"/m\u00fcll", ""},
        {"/old", ""},
        {"/circle", ""},
        {"/missing", R"(, "receiver_method": "page")"},
        {"/plain", R"(, "receiver_method": "")"},
        {"/q", R"(, "params": {"a": "b c&d", "n": 5, "f": 1.5, "e": ""})"},
        {"/q?x=1", R"(, "params": {"a": "\u00e9"}, "timeout": 5000)"},
        {"/q", R"(, "params": {"l": [1, "b c", 2.5], "none": []})"},
        {"/p", R"(, "postdata": "{}")"},
        {"/p", R"(, "postdata": "")"},
        {"/p", R"(, "postdata": "x", "postdatamimetype": "")"},
        {"/p", R"(, "postdata": "x", "postdatamimetype": "text/plain", "params": {"a": 1})"},
        {"/empty", ""},
        {"/wide", ""},
    };
    std::string result;
    // Each case is asked twice, first with a receiver and then by a caller that waits, so that the
    // stored text shows both next to each other.
    for (const auto& [path, more] : cases)
        for (const bool waits : {false, true}) {
            result += std::string(path) + more + (waits ? " waits\n" : "\n");
            char* text = nullptr;
            get(server.url(path), more, waits ? &text : nullptr);
            std::string got = waits ? (text ? text : "nothing") : answer();
            sysmem_freeptr(text);
            // Emptying the server's notes puts under a case just the requests it led to, be it one
            // or a chain of redirects. The answer is cut at its first line end, which hear() adds
            // and a waiting caller's text lacks.
            result += std::exchange(server.all, {}) + "  < " + got.substr(0, got.find('\n')) + "\n";
        }
    result += posted();
    expect_stored("tests/app/http/requests.txt", result);
}

// Its thread has a name by which it is found in a debugger.
static long count_requests() {
    long count = 0;
    // Linux lists each thread of the process as a folder here, and its "comm" file holds the name
    // with a line end, hence "url\n".
    for (const auto& each : std::filesystem::directory_iterator("/proc/self/task"))
        count += read_file(each.path() / "comm") == "url\n";
    return count;
}

TEST_F(Web, GivesUpAtOnceWhenNobodyWantsTheAnswer) {
    get(server.url("/slow"));
    // Counts once more at the end, so that after a timeout the expectation shows the number that
    // was really there.
    const auto until = [](long count) {
        for (int i = 0; i < 2000 && count_requests() != count; ++i)
            juce::MessageManager::getInstance()->runDispatchLoopUntil(5);
        return count_requests();
    };
    EXPECT_EQ(until(1), 1);
    // The server still holds the request, so the thread can only go away by giving up its wait.
    object_free(std::exchange(jurl, nullptr));
    EXPECT_EQ(until(0), 0); // though the server hasn't answered
}

// At the end of the program nobody waits for a server, and what was answered before is forgotten.
TEST_F(Web, EndsWithTheProgram) {
    // Runs in a child process that the death tests below start. Its exit code is 0 only if both
    // requests, the held one and the one to a closed port, were answered with status 0 and no
    // text.
    const auto quit = [this](bool refused) {
        get(server.url("/slow"));
        // The request must have reached the server before the program ends, or there would be
        // nothing to give up.
        for (int i = 0; i < 2000 && server.all.empty(); ++i)
            juce::MessageManager::getInstance()->runDispatchLoopUntil(5);
        // The first object is deliberately not freed, as that would end its request. A second one
        // is needed because an object takes one request at a time.
        jurl = object_new(gensym("nobox"), gensym("jurl"));
        {
            // Lives until the end of this block, so threads are refused for the second request
            // only, and only if asked for.
            std::optional<NoThreads> few;
            if (refused)
                few.emplace();
            get("http://127.0.0.1:1/");
        }
        const std::string first = answer();
        quittask_exec();
        // Leaves at once, without destructors, so the server's thread that is still held needs no
        // joining. The comparison gives 1 when the answers differ.
        _exit(first + answer() != "0 \n0 \n");
    };
    // This style starts the program afresh for each child, which thus has its own threads and
    // server. It also reads the variable set below at its start, as the allocator requires.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    setenv("MALLOC_PERTURB_", "165", 1); // nothing that is gone looks as before
    EXPECT_EXIT(quit(false), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(quit(true), testing::ExitedWithCode(0), "");
    unsetenv("MALLOC_PERTURB_");
}

// A machine that lets nobody in: its queue is full.
TEST_F(Web, WaitsAsLongAsItWasTold) {
    // Binding to port 0 lets the system choose one, which getsockname() then writes into the
    // address. Nobody ever accepts, so connections pile up in a queue of the smallest length.
    const int full = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    ASSERT_EQ(bind(full, (const sockaddr*)&address, size), 0);
    ASSERT_EQ(listen(full, 0), 0);
    ASSERT_EQ(getsockname(full, (sockaddr*)&address, &size), 0);
    int callers[3];
    // These fill the queue. They don't block, since at least the last of them may never get
    // through. With the queue full, Linux leaves a further caller without a reply instead of
    // refusing it, so only the timeout can end the request.
    for (int& each : callers) {
        each = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
        connect(each, (const sockaddr*)&address, size);
    }
    get("http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/", R"(, "timeout": 200)");
    EXPECT_EQ(answer(), "0 \n");
    // Kept open until the answer is in, as they are what occupies the queue.
    for (const int each : callers)
        close(each);
    close(full);
}

TEST_F(Web, KeepsNothingOfARequest) {
    const auto ask = [&] {
        get(server.url("/plain"), R"(, "params": {"a": "b"})");
        answer();
        // The server's notes grow in this same process and would otherwise look like something the
        // request had kept.
        server.all.clear();
    };
    EXPECT_FALSE(keeps_something(ask, 10));
}

TEST_F(Web, TellsWhenNobodyAnswers) {
    get("http://127.0.0.1:1/");
    EXPECT_EQ(answer(), "0 \n");
    {
        // Must last until the answer has come, so that the request finds no thread at any point.
        const NoThreads refused; // nobody can ask either
        get(server.url("/plain"));
        EXPECT_EQ(answer(), "0 \n");
    }
    // One dictionary serves three calls: without a url, with an empty one, and with a good one but
    // neither receiver nor result pointer. The first two post a message; the third does so no
    // more, and the server must not hear of it.
    _dictionary* const empty = dictionary_new();
    object_method(jurl, gensym("dictionary"), empty, nullptr);
    dictionary_appendsym(empty, gensym("url"), gensym(""));
    object_method(jurl, gensym("dictionary"), empty, nullptr);
    dictionary_appendsym(empty, gensym("url"), gensym(server.url("/plain").c_str()));
    object_method(jurl, gensym("dictionary"), empty, nullptr); // nobody wants to know
    object_free(empty);
    EXPECT_EQ(posted(), "dictionary: no url\ndictionary: no url");
    EXPECT_EQ(server.all, "");
}

TEST_F(Web, HandsTextToACallerThatWaits) {
    char* text = nullptr;
    get(server.url("/plain"), "", &text);
    ASSERT_NE(text, nullptr);
    EXPECT_STREQ(text, "h\xc3\xa9llo");
    sysmem_freeptr(text);
    get(server.url("/empty"), "", &text);
    EXPECT_EQ(text, nullptr);
}

TEST_F(Web, TakesOneRequestAtATime) {
    get(server.url("/slow"));
    // Starts as some address that isn't null, so that the check below proves a refused request
    // clears the result.
    char *text = (char*)this, **const waits = &text;
    get(server.url("/plain"), "", waits);
    EXPECT_EQ(text, nullptr);
    EXPECT_EQ(posted(), "url is busy");
    // A notice that isn't about the reader's end must not make the request drop it: its answer is
    // still expected below.
    object_notify(reader, gensym("modified"), nullptr); // it stays
    server.goon.signal();
    s_react = [&](void* x) { // the next one may come from the answer
        s_react = nullptr;
        EXPECT_EQ(x, jurl);
        get(server.url("/missing"));
    };
    // The first call takes the slow answer away, so the second waits for the request that was made
    // from within it.
    EXPECT_TRUE(answer().starts_with("200 h\xc3\xa9llo"));
    EXPECT_TRUE(answer().starts_with("404 nothing"));
}

TEST_F(Web, TellsNobodyWhoIsGone) {
    get(server.url("/slow"));
    // The registered name can be looked up even after the object is gone, when its pointer may no
    // longer be used.
    symbol *name_space = nullptr, *name = nullptr;
    ASSERT_EQ(object_findregisteredbyptr(&name_space, &name, jurl), 0);
    object_free(std::exchange(reader, nullptr));
    server.goon.signal();
    for (int i = 0; i < 2000 && object_findregistered(name_space, name); ++i)
        juce::MessageManager::getInstance()->runDispatchLoopUntil(5);
    EXPECT_EQ(object_findregistered(name_space, name), nullptr); // it frees itself
    EXPECT_EQ(s_answer, "");

    // One that is freed while it waits.
    jurl = object_new(gensym("nobox"), gensym("jurl"));
    reader = object_alloc(class_findbyname(gensym("nobox"), gensym("webreader")));
    get(server.url("/slow"));
    object_free(std::exchange(jurl, nullptr));
    server.goon.signal();
    // Gives an answer that comes too late the time to show up, since an empty text proves nothing
    // without running the loop.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(50);
    EXPECT_EQ(s_answer, "");
}

namespace {
// What an "ipcwrapper" talks to.
struct IpcServer : juce::InterprocessConnectionServer {
    // The first argument has messages delivered on the message thread, where the tests read
    // s_answer. The number must be the same at both ends, or JUCE rejects the messages.
    struct Caller : juce::InterprocessConnection {
        Caller() : InterprocessConnection(true, 0xf2b49e2c) {}
        // JUCE wants this done in the derived class, before the methods it calls back are gone.
        ~Caller() override { disconnect(); }
        void connectionMade() override {}
        void connectionLost() override {}
        // Reads the data as a C string, which relies on the sender including the zero byte. "abc"
        // is noted as "4abc", and the reply of 5 bytes has its zero too.
        void messageReceived(const juce::MemoryBlock& message) override {
            s_answer += std::to_string(message.getSize()) + (const char*)message.getData();
            sendMessage(juce::MemoryBlock("back", 5));
        }
    };
    // Ends the listening thread before the list it adds to is destroyed.
    ~IpcServer() override { stop(); }
    // The list keeps ownership, also of connections that have ended, so its size tells how many
    // were ever made.
    juce::InterprocessConnection* createConnectionObject() override {
        callers.push_back(std::make_unique<Caller>());
        return callers.back().get();
    }
    std::vector<std::unique_ptr<Caller>> callers;
};

void* s_sender;

void* owner_handlemessage(object*, void* sender, const char* text, long size) {
    EXPECT_TRUE(systhread_ismainthread());
    s_sender = sender;
    s_answer += " " + std::to_string(size) + text;
    return nullptr;
}
} // namespace

TEST_F(Web, ExchangesMessagesWithAProgram) {
    zubclass* const c = class_new("ipcowner", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addmethod(c, (method)owner_handlemessage, "handlemessage", ATYPE_CANT, 0);
    void* const owner = object_alloc(c);
    IpcServer other;
    const OwnPorts ports; // it is left for a while, and nobody else may take it then
    const int port = int(ports.first);
    ASSERT_TRUE(other.beginWaitingForSocket(port, "127.0.0.1"));
    // Static, because the log function below is a plain function pointer and its lambda can
    // capture nothing. It is emptied in case the test is repeated in one process.
    static std::string said;
    said.clear();
    const auto log = std::exchange(g_system_log, [](const char* text) {
        const std::string line = text;
        said += line.substr(line.rfind("SIDE ") + 5);
    });
    void* const x = object_new(gensym("nobox"), gensym("ipcwrapper"), owner, (long)port);
    const auto pass = [](const auto& until) {
        for (int i = 0; i < 2000 && !until(); ++i)
            juce::MessageManager::getInstance()->runDispatchLoopUntil(5);
    };
    pass([&] { return !said.empty(); }); // without a message
    const std::string made = "connection made " + std::to_string(port) + "\n",
                      lost = "connection lost " + std::to_string(port) + "\n";
    EXPECT_EQ(said, made);
    // Sends a text and waits for both notes: for "abc" the server's "4abc" and then the owner's "
    // 5back". Anything extra, such as an older message delivered late, makes the comparison fail.
    const auto exchange = [x](const char* text) {
        s_answer.clear();
        object_method(x, gensym("sendmessage"), text);
        const std::string expected =
            std::to_string(strlen(text) + 1) + text + " 5back"; // with the zero bytes
        for (int i = 0; i < 2000 && s_answer != expected; ++i)
            juce::MessageManager::getInstance()->runDispatchLoopUntil(5);
        EXPECT_EQ(s_answer, expected);
        EXPECT_EQ(s_sender, x);
    };
    exchange("abc");
    exchange("once more");
    // Both messages went over one connection. After the break there must be exactly one more, made
    // by the sending itself.
    EXPECT_EQ(other.callers.size(), 1u);
    object_method(x, gensym("disconnect")); // of which the wrapper hears only later
    exchange("after a break");
    exchange("and on");
    EXPECT_EQ(other.callers.size(), 2u);
    // The other program ends, and comes back.
    other.stop();
    // Stopping the server only ends its listening, so the open connections are closed one by one.
    // The loop then runs for a moment to let the wrapper learn of it.
    for (auto& each : other.callers)
        each->disconnect();
    juce::MessageManager::getInstance()->runDispatchLoopUntil(50);
    EXPECT_FALSE(object_method(x, gensym("connect")));
    // This text must be lost, not kept for later: the exchange after the reconnection would see it
    // in front of its own.
    object_method(x, gensym("sendmessage"), "to nobody");
    ASSERT_TRUE(other.beginWaitingForSocket(port, "127.0.0.1"));
    EXPECT_TRUE(object_method(x, gensym("connect")));
    exchange("back");
    // Both lines have the same length, so twice the first covers the pair: 22 characters each for
    // a port of five digits. Only the start and the end of the log are compared, not what lies
    // between.
    EXPECT_EQ(said.substr(0, 2 * made.size()), made + lost);
    EXPECT_TRUE(said.ends_with(lost + made)) << said;
    object_free(x);
    // Freeing the wrapper has to close its connection, which the other end learns only while the
    // loop runs.
    pass([&] { return !other.callers.back()->isConnected(); }); // the other one notices
    EXPECT_FALSE(other.callers.back()->isConnected());
    object_free(owner);
    // Put back after the wrapper is gone, so that its last lines still go to the test's own log.
    g_system_log = log;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
