// The lines that programs send each other, byte by byte, and what is made of them.
#include "kernel/messaging/systemlog.h"
#include "system/remote/protocol.h"
#include "system/remote/server.h"
#include "system/remote/socket.h"
#include "system/remote/trace.h"
#include "tests/support/atoms.h"
#include "tests/support/counted.h"
#include "tests/support/kernel.h"
#include "tests/support/ports.h"
#include "tests/support/stored.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <thread>
#include <unistd.h>
#include <utility>

using namespace std::string_literals;

namespace {

using RemoteLines = KernelTest;

// Line ends as "|", other bytes that can't be read as "~".
std::string readable(std::string bytes) {
    // A lone "\r" or "\n" isn't a line end and is left for the next loop, so "a\r\nb\n" comes out
    // as "a|b~". Each turn shortens the string by one, so the search comes to an end.
    for (size_t end; (end = bytes.find("\r\n")) != std::string::npos;)
        bytes.replace(end, 2, "|");
    // Where char is signed, bytes from 0x80 up are negative and become "~" as well.
    for (char& c : bytes)
        c = c < ' ' ? '~' : c;
    return bytes;
}

// Stands for a connection over which these bytes come.
struct given {
    object header;
    // Borrowed from the test, so the string must outlive the object. Reads take from its front,
    // writes append to its end.
    std::string* bytes;
    long most; // that one read gives
};

// Hands out a whole line whatever "most" says; that limit holds for read and write only. The
// buffer is new memory for the caller, and the length counts neither the line end nor the closing
// zero.
long given_readline(given* x, char** line, long* length) {
    const size_t end = x->bytes->find("\r\n");
    // An unfinished line counts as a broken connection: the bytes stay and the caller's variables
    // aren't touched.
    if (end == std::string::npos)
        return -1;
    *line = (char*)sysmem_newptr(end + 1);
    memcpy(*line, x->bytes->data(), end);
    (*line)[end] = 0;
    *length = (long)end;
    // The line end goes too: with "ab\r\ncd", end is 2, four bytes are dropped and "cd" is left
    // for the next read.
    x->bytes->erase(0, end + 2);
    return 0;
}

// Gives the least of what is asked for, "most" and what is left. With nothing left it returns -1
// and not 0, so a reader that wants more sees a failure.
long given_read(given* x, char* bytes, long count) {
    const size_t done = x->bytes->copy(bytes, (size_t)std::min(count, x->most));
    x->bytes->erase(0, done);
    return done ? (long)done : -1;
}

// May take less than it was offered and says how much, as a socket does. With a "most" of 5, six
// bytes leave the last one unwritten.
long given_write(given* x, const char* bytes, long count) {
    count = std::min(count, x->most);
    x->bytes->append(bytes, (size_t)count);
    return count;
}

given* connection_with(std::string& bytes, long most) {
    // Made on the first call and shared by all later ones, so the class is registered only once.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("givenconnection", nullptr, nullptr, sizeof(given), nullptr, 0);
        class_addmethod(made, (method)given_readline, "readline", ATYPE_CANT, 0);
        class_addmethod(made, (method)given_read, "read", ATYPE_CANT, 0);
        class_addmethod(made, (method)given_write, "write", ATYPE_CANT, 0);
        return made;
    }();
    auto* const x = (given*)object_alloc(c);
    x->bytes = &bytes;
    x->most = most;
    return x;
}

// Outside the test because the log function put in place there captures nothing and needs
// somewhere to write.
std::string s_log;

} // namespace

TEST_F(RemoteLines, SayTheSameOnBothSides) {
    std::string result;
    const atom atoms[] = {long_atom(-3), float_atom(0.5), symbol_atom("a \"b\", c"),
                          symbol_atom("")};
    // Twelve lines: the counts take the first 0, 1 or 4 atoms, so that only the last has the
    // symbols with quotes, a comma or no letters. The content holds a line end itself, which only
    // its length of 4 can tell from the real one.
    for (const long count : {0, 1, 4})
        for (const long flags : {0, 5})
            for (const char* content : {(const char*)nullptr, "x\r\ny"})
                result += readable(zubremote_writemessage(gensym("tell"), count, atoms, flags,
                                                          content ? 4 : 0, content)) +
                          "\n";
    // Here the pointer is given even for length 0, and length 1 is shorter than the string, so it
    // shows whether the length decides.
    for (const long length : {0, 1})
        result +=
            readable(zubremote_writemessage(gensym("tell"), 0, nullptr, 0, length, "xy")) + "\n";
    const std::string selector(3000, 's');
    const std::string lines[] = {
        "remote message tell\r\n",
        "remote message tell \r\n",
        "remote flags 5 message tell 1 two \"3 4\" 5.\r\n",
        "remote content-length 4 message tell\r\nx\r\ny and more",
        "remote content-length 4 message tell\r\nx",
        "remote content-length 1 message tell\r\nxy",
        "remote flags 1 content-length 2 message tell 1\r\nab",
        "remote content-length -4 message tell\r\nabcd",
        "noise remote message tell 1\r\n",
        "remote flags 1\r\n",
        "remote tell\r\n",
        "message tell\r\n",
        "remote message " + selector + " 1\r\n",
        "",
    };
    // Content has to be put together from single bytes when "most" is 1, and can come in one read
    // when it is 1000. Both results are written down, so a difference between them shows.
    for (const std::string& line : lines)
        for (const long most : {1, 1000}) {
            // A fresh copy each time, since reading eats it. What remains afterwards shows whether
            // the reader took more than its message.
            std::string bytes = line;
            given* const connection = connection_with(bytes, most);
            remotemessage message;
            const long code = zubremote_doreadmessage(connection, message);
            std::string name = message.selector ? message.selector->name : "nothing";
            // Keeps the 3000 letter selector out of the stored text, but its length still shows if
            // it was cut.
            if (name.size() > 100)
                name = std::to_string(name.size()) + " letters";
            result += "read " + readable(line.substr(0, 100)) + "\n  " + std::to_string(code) +
                      " " + name + " (" + describe(message.atoms) + "), flags " +
                      std::to_string(message.flags) + ", content " +
                      std::to_string(message.contentlength) + " \"" + readable(message.content) +
                      "\", left \"" + readable(bytes) + "\"\n";
            object_free(connection);
        }
    expect_stored("tests/system/remote/lines.txt", result);

    // More than is read at once.
    std::string content;
    // The letters repeat every 23 bytes, which doesn't divide 1000 or 70000, so a block that is
    // lost, doubled or put in the wrong place changes the text.
    for (int i = 0; i < 150'000; ++i)
        content += char('a' + i % 23);
    // At 70000 a read, the content needs at least three reads, the last one short; at 1000 it
    // needs at least 150. Either way "rest" must stay behind.
    for (const long most : {70'000, 1'000}) {
        std::string bytes = "remote content-length 150000 message tell\r\n" + content + "rest";
        given* const connection = connection_with(bytes, most);
        remotemessage message;
        EXPECT_EQ(zubremote_doreadmessage(connection, message), 0);
        EXPECT_TRUE(message.content == content);
        EXPECT_EQ(bytes, "rest");
        object_free(connection);
    }
    std::string written;
    // Five bytes fit in one write. Of six, the first five go out and the short count is taken as a
    // failure, with no second try for the "6", so both calls leave "12345".
    given* const connection = connection_with(written, 5);
    EXPECT_EQ(zubremote_sendbytes(connection, "12345"), 0);
    EXPECT_EQ(zubremote_sendbytes(connection, "123456"), -1); // it broke off
    EXPECT_EQ(written, "1234512345");
    object_free(connection);
}

TEST_F(RemoteLines, AreLoggedWhenSomebodyWantsIt) {
    // The old log function is kept and put back below. The checks in between don't leave the test
    // when they fail, so it is restored then too.
    const auto log = std::exchange(g_system_log, [](const char* text) { s_log += text; });
    s_log.clear();
    remote_trace("quiet %d\n", 1);
    // Writing a message is enough to log it; nothing has to be sent.
    zubremote_writemessage(gensym("quiet"), 0, nullptr, 0, 0, nullptr);
    EXPECT_EQ(s_log, "");
    g_zubremote_cpost_enable = 1;
    remote_trace("loud %d\n", 1);
    zubremote_writemessage(gensym("loud"), 0, nullptr, 0, 0, nullptr);
    g_zubremote_cpost_enable = 0;
    g_system_log = log;
    std::string texts;
    // What stands between "ZUB (" and "): " is cut off, so the comparison doesn't depend on it.
    for (const std::string& line : lines_of(s_log)) {
        EXPECT_TRUE(line.starts_with("ZUB (")) << line;
        texts += line.substr(line.find("): ") + 3) + "\n";
    }
    EXPECT_EQ(texts, "loud 1\nzubremote_sendmessage: (main thread) [remote message loud]\n");
}

// What goes out for each call, and what comes back for each answer.
TEST_F(RemoteLines, AskForEverythingTheClientCalls) {
    const OwnPorts ports;
    ListeningSocket listening;
    ASSERT_TRUE(listening.listen((int)ports.first));
    const std::string url = "zubremote://127.0.0.1:" + std::to_string(ports.first);
    std::string result;
    // Answers one request while the call runs.
    const auto with_answer = [&](const std::string& answer, long content, const auto& call) {
        std::string heard;
        std::thread other([&] {
            const int s = listening.accept();
            char c;
            // One byte at a time, so that content behind the line isn't swallowed with it.
            while (!heard.ends_with("\r\n") && read(s, &c, 1) == 1)
                heard += c;
            for (long i = 0; i < content && read(s, &c, 1) == 1; ++i)
                heard += c;
            // Answers with content bring their own "message" word, as that has to come after the
            // length: "content-length 3 message ..." only gets "remote " in front. An empty answer
            // sends nothing and just closes the connection.
            const std::string begin = answer.starts_with("content") ? "remote " : "remote message ";
            const std::string line = answer.empty() ? "" : begin + answer + "\r\n";
            EXPECT_EQ(write(s, line.data(), line.size()), (ssize_t)line.size());
            close(s);
        });
        const std::string told = call();
        // The other thread writes "heard", so it may be read only after this.
        other.join();
        result += readable(heard) + "\n  " + (answer.empty() ? "no answer" : readable(answer)) +
                  ": " + told + "\n";
    };
    const atom arguments[] = {long_atom(1), symbol_atom("two")};
    const auto found = [](remoteobject* x) {
        const std::string text = x ? "object " + std::to_string(x->id) : "none";
        if (x) {
            // With an id, freeing would send a request, and nobody is accepting at this point.
            x->id = 0; // it needn't be freed there
            object_free(x);
        }
        return text;
    };
    const char* const where = url.c_str();
    // A good answer, then one each with id 0, an error code, no id, the wrong selector and no
    // answer at all.
    for (const char* answer :
         {"object_get_response 0 7", "object_get_response 0 0", "object_get_response -1 7",
          "object_get_response 0", "object_free_response 0 7", ""})
        with_answer(answer, 0,
                    [&] { return found(remote_object_get(where, gensym("a name"), 0, nullptr)); });
    // Five bytes are awaited after the line although the content has three, so what follows the
    // content is heard too.
    with_answer("object_get_response 0 8", 5,
                [&] { return found(remote_object_get_flags(where, gensym("name"), 1, 3, "abc")); });
    with_answer("object_new_typed_response 0 9", 0, [&] {
        return found(remote_object_new_typed(where, gensym("nobox"), gensym("thing"), 2, arguments,
                                             0, nullptr));
    });
    with_answer("object_new_typed_response 0 9", 0, [&] {
        return found(remote_object_new_typed_flags(where, gensym("nobox"), gensym("thing"), 0,
                                                   nullptr, 1, 0, nullptr));
    });
    // Makes sure the class exists before its objects are counted, since one answer below names it.
    counted::class_of();
    const long alive = counted::alive;
    remoteobject* x = nullptr;
    with_answer("object_get_response 0 5", 0, [&] {
        x = remote_object_get(where, gensym("name"), 0, nullptr);
        return std::string(x ? "kept" : "none");
    });
    ASSERT_TRUE(x);
    for (const char* answer :
         {"object_method_typed_response 0 2.5", "object_method_typed_response 0",
          "object_method_typed_response -4 1", "object_free_response 0 1",
          // Objects that came by value: nobody knows their class, or what to make of the bytes.
          "content-length 3 message object_method_typed_response 0 nosuchclass\r\nabc",
          "content-length 3 message object_method_typed_response 0 remoteobject\r\nabc",
          "content-length 3 message object_method_typed_response 0 counted\r\nabc",
          "content-length 3 message object_method_typed_response 5 \"\"\r\nabc", ""})
        with_answer(answer, 0, [&] {
            // The 77 shows in the result if the call leaves the value alone, while a cleared type
            // shows as "nothing".
            atom value = long_atom(77);
            const long code =
                remote_object_method_typed(x, gensym("add"), 2, arguments, &value, 0, nullptr);
            return std::to_string(code) + " " + (value.type ? describe({value}) : "nothing");
        });
    // Whatever was made of the bytes for "counted" must be gone again.
    EXPECT_EQ(counted::alive, alive);
    // The result may be null when the caller doesn't want it.
    with_answer("object_method_typed_response 0 2.5", 0, [&] {
        return std::to_string(
            remote_object_method_typed_flags(x, gensym("add"), 0, nullptr, nullptr, 1, 0, nullptr));
    });
    for (const char* answer :
         {"object_attr_setvalueof_response 0", "object_attr_setvalueof_response -2", ""})
        with_answer(answer, 0, [&] {
            return std::to_string(
                remote_object_attr_setvalueof(x, gensym("volume"), 2, arguments, 0, nullptr));
        });
    for (const char* answer :
         {"object_attr_getvalueof_response 0 1 two", "object_attr_getvalueof_response 0",
          "object_attr_getvalueof_response -2 1", ""})
        with_answer(answer, 0, [&] {
            // Both start with values that would show if left alone. The pointer must be replaced
            // on failure too, because it is freed below and "arguments" lies on the stack.
            long count = 77;
            atom* values = (atom*)arguments;
            const long code =
                remote_object_attr_getvalueof(x, gensym("volume"), &count, &values, 0, nullptr);
            const std::string text = std::to_string(code) + " (" + describe(count, values) + ")";
            sysmem_freeptr(values);
            return text;
        });
    // Refused before anything is sent: no thread is there to answer.
    EXPECT_EQ(remote_object_attr_setvalueof(x, nullptr, 0, nullptr, 0, nullptr), -1);
    // Still has its id 5, so freeing it asks the other side to free its object, and that request
    // needs an answer.
    with_answer("object_free_response 0", 0, [&] {
        object_free(x);
        return "freed"s;
    });
    with_answer("object_get_response 0 6", 0, [&] {
        x = remote_object_get(where, gensym("name"), 0, nullptr);
        return std::string(x ? "kept" : "none");
    });
    // Sets the id to 0, so the free that follows needs no server, unlike the one above.
    object_method(x, gensym("detach"));
    EXPECT_EQ(x->id, 0); // it stays there
    object_free(x);
    expect_stored("tests/system/remote/calls.txt", result);

    // From here on nobody listens, so a connection can't be made and the call has to come back
    // with null.
    listening.close();
    EXPECT_EQ(remote_object_get(where, gensym("name"), 0, nullptr), nullptr);
    atom value;
    long count = 0;
    atom* values = nullptr;
    // Without an object the result is still cleared, so a caller can look at its type after a
    // failure.
    EXPECT_EQ(remote_object_method_typed(nullptr, gensym("add"), 0, nullptr, &value, 0, nullptr),
              -1);
    EXPECT_EQ(value.type, 0);
    EXPECT_EQ(remote_object_attr_setvalueof(nullptr, gensym("a"), 0, nullptr, 0, nullptr), -1);
    EXPECT_EQ(remote_object_attr_getvalueof(nullptr, gensym("a"), &count, &values, 0, nullptr), -1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
