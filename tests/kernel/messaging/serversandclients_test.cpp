/*
 * Checks how servers and clients find each other under a shared name. Objects of one class play
 * both parts; what they are told is appended to one string in the order it happens, and take()
 * reads and empties it. An entry such as "a+s " means that a heard of the new server s, "-" stands
 * for a server that goes and "!" for a message it sends. A reaction common to the four objects
 * lets a test change connections while the clients are being told.
 */
#include "tests/support/kernel.h"
#include "zub/class.h"
#include "zub/connection.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <functional>
#include <string>

struct client {
    object ob;
    // The list of clients runs through this field of the objects themselves, so an object must
    // leave the list before it is freed.
    client* next;
    char name;
    std::string* heard;
    std::function<void(client*)>* react;
};

// Gives the next client and, through link, the address of the field that holds it, so that the
// caller can relink the list without knowing this struct.
static void* next_client(client* x, client*** link) {
    *link = &x->next;
    return x->next;
}

// The servers in these tests are clients by type as well, which makes the cast to read their name
// valid. The entry is written before the reaction runs, so anything the reaction causes comes
// after it.
static void tell(client* x, const char* what, void* server, void* argument) {
    *x->heard += x->name + std::string(what) + (server ? ((client*)server)->name : '-') + " ";
    if (*x->react)
        (*x->react)(x);
}

class NamedConnections : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        static zubclass* made = [] {
            zubclass* c =
                class_new("connection_client", nullptr, nullptr, sizeof(client), nullptr, 0);
            class_addmethod(
                c, (method) + [](client* x, void* s, void* a) { tell(x, "+", s, a); }, "newserver",
                ATYPE_CANT, 0);
            class_addmethod(
                c, (method) + [](client* x, void* s, void* a) { tell(x, "-", s, a); }, "freeserver",
                ATYPE_CANT, 0);
            class_addmethod(
                c, (method) + [](client* x, void* s, void* a) { tell(x, "!", s, a); }, "hello",
                ATYPE_CANT, 0);
            return c;
        }();
        for (char name : std::string("abcs")) {
            client* x = at(name) = (client*)object_alloc(made);
            x->name = name;
            x->heard = &heard;
            // Points to the member of the fixture, so assigning react changes the behaviour of the
            // four objects at once.
            x->react = &react;
        }
    }

    void TearDown() override {
        for (char name : std::string("abcs")) {
            // Done for objects that never joined, too. Leaving comes before freeing because the
            // list would otherwise run through freed memory.
            connection_delete(at(name), key);
            freeobject(at(name));
        }
        KernelTest::TearDown();
    }

    client*& at(char name) { return all[name == 's' ? 3 : name - 'a']; }

    void* join(char name) {
        // Returns the current server, or null when there is none yet; a client joining early hears
        // of the server later by message.
        return connection_client(at(name), key, gensym("connection_client"), (method)next_client);
    }

    std::string take() { return std::exchange(heard, {}); }

    client* all[4];
    std::string heard;
    std::function<void(client*)> react;
    symbol* key = gensym("meeting point");
};

TEST_F(NamedConnections, TellClientsAboutServers) {
    EXPECT_EQ(join('a'), nullptr);
    EXPECT_EQ(join('b'), nullptr);
    // Joining twice must not enter b twice, which would show as a second "b+s " below.
    EXPECT_EQ(join('b'), nullptr); // again
    connection_server(at('s'), key);
    EXPECT_EQ(take(), "a+s b+s ");
    EXPECT_EQ(join('c'), at('s'));
    connection_send(at('s'), key, gensym("hello"), nullptr);
    EXPECT_EQ(take(), "a!s b!s c!s ");
    // A client can't send in the server's name, so nobody hears this.
    connection_send(at('a'), key, gensym("hello"), nullptr); // no server
    EXPECT_EQ(take(), "");
    connection_delete(at('c'), key);
    // Takes over while s is still the server. The clients are first told that s goes and then that
    // c comes, in two separate rounds.
    connection_server(at('c'), key);
    EXPECT_EQ(take(), "a-s b-s a+c b+c ");
    connection_delete(at('c'), key);
    EXPECT_EQ(take(), "a-c b-c ");
}

TEST_F(NamedConnections, KeepNoClientThatCannotLeave) {
    // Without a function to reach its link field, a client couldn't be unlinked later, so it isn't
    // kept, whether it comes before or after one that is.
    connection_client(at('a'), key, gensym("connection_client"), nullptr);
    join('b');
    connection_client(at('c'), key, gensym("connection_client"), nullptr);
    connection_server(at('s'), key);
    EXPECT_EQ(take(), "b+s ");
    connection_delete(at('b'), key);
    connection_send(at('s'), key, gensym("hello"), nullptr);
    EXPECT_EQ(take(), "");
}

TEST_F(NamedConnections, RefuseClientsOfOtherServers) {
    connection_server(at('s'), key);
    // The client expects a server of another class, so it gets -1 instead of the server and isn't
    // entered: the message below doesn't reach it.
    EXPECT_EQ(connection_client(at('a'), key, gensym("someone else"), (method)next_client),
              (void*)-1);
    connection_send(at('s'), key, gensym("hello"), nullptr);
    EXPECT_EQ(take(), "");
}

TEST_F(NamedConnections, BearClientsThatLeaveWhileTheyAreTold) {
    // The first to be told, a, removes the named ones from inside its reaction. With "b" the walk
    // must skip to c; with "abcs" even the server and a itself are gone, and it must stop.
    const struct {
        const char* leave;
        const char* heard;
    } cases[] = {{"a", "a!s b!s c!s "}, {"b", "a!s c!s "}, {"bc", "a!s "}, {"abcs", "a!s "}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.leave);
        // Cleared first, because the deletions below also tell clients, and the old reaction would
        // then run with a case that is over.
        react = nullptr;
        for (char name : std::string("abcs"))
            connection_delete(at(name), key);
        connection_server(at('s'), key);
        for (char name : std::string("abc"))
            join(name);
        // Throws away what the setup caused.
        take();
        react = [&](client* x) {
            if (x == at('a'))
                for (char name : std::string(c.leave))
                    connection_delete(at(name), key);
        };
        connection_send(at('s'), key, gensym("hello"), nullptr);
        EXPECT_EQ(take(), c.heard);
    }
}

TEST_F(NamedConnections, KeepAServerThatComesWhileTheLastOneGoes) {
    connection_server(at('s'), key);
    join('a');
    take();
    react = [&](client*) {
        react = nullptr;
        connection_server(at('c'), key);
    };
    connection_delete(at('s'), key);
    // The first "a-s" comes from the deletion. Its reaction makes c the server while s is still
    // registered, so a hears of the parting again and then of c.
    EXPECT_EQ(take(), "a-s a-s a+c ");
    // The outer deletion goes on after c has come, and must not remove it along with s.
    EXPECT_EQ(join('b'), at('c'));
}

TEST_F(NamedConnections, CutLongNamesAtWholeCharacters) {
    std::string stem(245, 'x');
    // Names count up to 246 bytes. The first pair differs at byte 247 and meets; the second
    // differs at byte 246 and doesn't. In the third, a character of two bytes would straddle the
    // limit, so it is dropped and both names shrink to the 245 bytes of the stem.
    const struct {
        std::string one, other;
        bool same;
    } cases[] = {
        {stem + "yz", stem + "y!", true},
        {stem + "y", stem + "z", false},
        {stem + "\xc3\xa4 1", stem + "\xc3\xb6 2", true}, // the character would be cut in half
    };
    for (const auto& c : cases) {
        connection_server(at('s'), gensym(c.one.c_str()));
        EXPECT_EQ(connection_client(at('a'), gensym(c.other.c_str()), gensym("connection_client"),
                                    (method)next_client),
                  c.same ? at('s') : nullptr);
        connection_delete(at('a'), gensym(c.other.c_str()));
        connection_delete(at('s'), gensym(c.one.c_str()));
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
