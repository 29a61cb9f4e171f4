/*
 * Checks the object registry through its public calls: names and name spaces, counted
 * registrations, clients attached to servers, notifications, subscriptions, and what happens with
 * several threads or too little memory. The tests make things, register them with enter and look
 * them up with find, then let go of them by unregistering, releasing or freeing. What the things
 * hear collects in g_heard, and a thing can also run a function of the test through on_notify.
 * Both g_heard and the count of living things are global, so the fixture clears the one and notes
 * the other before each test. A final alive() of 0 shows that no registration or reference was
 * left over.
 */
#include "kernel/attributes/registry.h"
#include "tests/kernel/attributes/thing.h"
#include "tests/support/failing.h"
#include "tests/support/kernel.h"
#include "tests/support/stored.h"
#include "zub/hashtab.h"
#include "zub/registry.h"
#include "zub/sysmem.h"

#include <malloc.h>
#include <map>
#include <regex>
#include <thread>

class Registry : public KernelTest {
protected:
    // The first call of thing_class makes and registers the class, so this is done before the
    // test's own work. The count of living things is noted and not reset, so that things left by
    // an earlier test do not disturb this one.
    void SetUp() override {
        KernelTest::SetUp();
        thing_class();
        g_heard.clear();
        alive_before = g_things_alive;
    }
    int alive() { return g_things_alive - alive_before; }
    int alive_before = 0;
};

TEST_F(Registry, CountsTheRegistrationsOfAnObject) {
    thing* a = thing_new();
    EXPECT_EQ(enter("x", a), a);
    EXPECT_EQ(enter("x", a), a);
    EXPECT_EQ(find("x"), a);

    // KERR_GENERIC means here that a registration is left, not that the call went wrong. Two were
    // made: the first call leaves one, the second leaves none and gives up the name. A further
    // call on an object without registrations still answers KERR_NONE.
    EXPECT_EQ(object_unregister(a), KERR_GENERIC);
    EXPECT_EQ(find("x"), a);
    EXPECT_EQ(object_unregister(a), KERR_NONE);
    EXPECT_EQ(find("x"), nullptr);
    EXPECT_EQ(object_unregister(a), KERR_NONE);

    // Releasing and freeing drop registrations, too, and the last one frees.
    enter("x", a);
    enter("x", a);
    // Two registrations and this retain make three uses. The release and the first object_free
    // take one each, so the name still finds the object; the second object_free takes the last one
    // and ends it.
    object_retain(a);
    object_release(a);
    object_free(a);
    EXPECT_EQ(find("x"), a);
    EXPECT_EQ(alive(), 1);
    object_free(a);
    EXPECT_EQ(find("x"), nullptr);
    EXPECT_EQ(alive(), 0);
}

TEST_F(Registry, GivesBackTheHolderOfATakenName) {
    thing* a = thing_new();
    enter("x", a);
    // The newcomer has the class of the holder, so it is freed and the caller gets the holder with
    // one more use. The caller must go on with the result, not with what it passed in.
    EXPECT_EQ(enter("x", thing_new()), a);
    EXPECT_EQ(alive(), 1);
    // With a different class the holder cannot stand in for the newcomer: the answer is nullptr.
    // The newcomer is freed all the same, as alive() still counts only one thing.
    EXPECT_EQ(enter("x", thing_new(other_thing_class())), nullptr);
    EXPECT_EQ(alive(), 1);

    EXPECT_EQ(object_unregister(a),
              KERR_GENERIC); // two references: a's own and the one of the loser
    EXPECT_EQ(object_unregister(a), KERR_NONE);
    object_free(a);
    EXPECT_EQ(alive(), 0);
}

TEST_F(Registry, MovesAnObjectOrCopiesItWhenOthersUseIt) {
    thing* a = thing_new();
    a->count = 7;
    enter("x", a);
    // With a single registration nobody else depends on the old name, so the object itself moves
    // from x to y.
    EXPECT_EQ(enter("y", a), a);
    EXPECT_EQ(find("x"), nullptr);
    EXPECT_EQ(find("y"), a);

    enter("y", a); // a second user
    // Now y has two uses, and moving the object would take the name from the other user. One use
    // goes over to a copy made by the class's newcopy method, which carries count along, so a and
    // copy end with one use each.
    auto* copy = (thing*)enter("z", a);
    ASSERT_NE(copy, a);
    EXPECT_EQ(copy->count, 7);
    EXPECT_EQ(find("y"), a);
    EXPECT_EQ(find("z"), copy);

    // The first user keeps the object also when the new name belongs to something else.
    enter("y", a);
    thing* other = thing_new(other_thing_class());
    enter("taken", other);
    // The failed call gives up one of the two uses of a. The other keeps y, which is why one
    // object_free for each of the three objects below is enough.
    EXPECT_EQ(enter("taken", a), nullptr);
    EXPECT_EQ(find("y"), a);
    for (void* x : {(void*)a, (void*)copy, (void*)other})
        object_free(x);
    EXPECT_EQ(alive(), 0);
}

TEST_F(Registry, RefusesWhatCannotBeRegistered) {
    thing* a = thing_new();
    enter("x", a);
    // The third argument is the name space. A registered object cannot change to another one, so
    // the call answers nullptr, posts a message and leaves the object usable.
    EXPECT_EQ(enter("x", a, "box"), nullptr);
    EXPECT_EQ(posted(),
              "object_register: object already registered in nobox, cannot reregister in box");
    EXPECT_EQ(enter("", a), a); // the empty name unregisters
    EXPECT_EQ(find("x"), nullptr);
    // A name in the form of a single symbol is turned down in another way: the object comes back
    // as if all were well, but only a message is posted and nothing is registered, as the search
    // by pointer below shows.
    EXPECT_EQ(enter("obj:nobox:x", a), a);
    EXPECT_EQ(posted(), "object_register: trying to register object using single symbol registered "
                        "object syntax obj:nobox:x");
    symbol* name;
    // The search fails for an object without a registration and still sets name to nullptr.
    // Callers may rely on that, as this one does with a variable it never initialised.
    EXPECT_EQ(object_findregisteredbyptr(nullptr, &name, a), KERR_GENERIC);
    EXPECT_EQ(name, nullptr);
    object_free(a);
}

TEST_F(Registry, FindsObjectsByASingleSymbol) {
    thing* a = thing_new();
    symbol *nobox = gensym("nobox"), *x = gensym("x:y");
    // The single symbol is given out only for a name that is in use, so there is none before the
    // registration.
    EXPECT_EQ(reg_object_singlesym(nobox, x), nullptr);
    enter("x:y", a);
    symbol* single = reg_object_singlesym(nobox, x);
    // A name may hold colons itself. Only the first colon after the name space divides, so
    // obj:nobox:x:y stands for x:y in nobox.
    ASSERT_EQ(single, gensym("obj:nobox:x:y"));
    EXPECT_EQ(object_findregistered(nobox, single), a);
    EXPECT_EQ(posted(), "");
    // The name space inside the single symbol must agree with the one asked for. The object is not
    // handed out from the wrong one, and a message tells where it is.
    EXPECT_EQ(object_findregistered(gensym("box"), single), nullptr);
    EXPECT_EQ(posted(), "object_findregistered: looking for single sym registered object "
                        "obj:nobox:x:y in namespace:box, but found in nobox");

    symbol *space, *name;
    // These lack the name, have an empty name, have an empty name space, name something that is
    // not registered, or lack the prefix. Each failure must also set both results to nullptr,
    // since the variables start without a value.
    for (const char* text : {"obj:nobox", "obj:nobox:", "obj::x:y", "obj:box:x:y", "x:y"}) {
        SCOPED_TRACE(text);
        EXPECT_EQ(reg_object_singlesym_split(gensym(text), &space, &name), KERR_GENERIC);
        EXPECT_EQ(space, nullptr);
        EXPECT_EQ(name, nullptr);
    }
    object_free(a);
}

TEST_F(Registry, NumbersTakenNames) {
    // Names hold at most 255 bytes here. To make room for "[1]", the 255 letters of full are cut
    // to 252. The same cut in accented would keep the first byte of the two-byte letter at 251 and
    // lose the second, so that name is cut to 251 and ends up 254 bytes long.
    const std::string full(255, 'm'), accented = std::string(251, 'n') + "\xC3\xA4nn";
    const struct {
        std::string asked, used;
    } cases[] = {
        {"n", "n"},           {"n", "n[1]"},
        {"n", "n[2]"},        {"n[1]", "n[3]"},
        {full, full},         {full, std::string(252, 'm') + "[1]"},
        {accented, accented}, {accented, std::string(251, 'n') + "[1]"}, // cut between characters
    };
    std::vector<thing*> things;
    for (const auto& c : cases) {
        things.push_back(thing_new());
        // The things stay registered until the end, as each case depends on the names taken before
        // it. Asking for n[1] when n, n[1] and n[2] are taken gives n[3]: the old number is
        // replaced, not extended to n[1][1].
        symbol* used =
            object_register_unique(gensym("numbered"), gensym(c.asked.c_str()), things.back());
        EXPECT_EQ(used->name, c.used);
        EXPECT_EQ(find(c.used.c_str(), "numbered"), things.back());
    }
    for (thing* x : things)
        object_free(x);
}

TEST_F(Registry, ReusesUniqueNamesLateAndLeaksNothing) {
    // Registers a thing without a name, so that the registry makes one up, and returns that name
    // after the thing is gone. The symbol outlives the object, which lets the caller compare names
    // between rounds.
    const auto round = [] {
        thing* a = thing_new();
        object_register(nullptr, nullptr, a);
        symbol* name;
        object_findregisteredbyptr(nullptr, &name, a);
        object_free(a);
        return name;
    };
    EXPECT_TRUE(symbol_is_unique(round()));
    // Each of these misses the form by a little, such as eight digits, ten digits, a letter at the
    // end or another first letter.
    for (const char* text : {"u12345678", "u1234567890", "u12345678x", "v123456789", ""})
        EXPECT_FALSE(symbol_is_unique(gensym(text))) << text;

    std::map<symbol*, int> last;
    for (int i = 0; i < 100000; ++i) {
        // emplace leaves an existing entry alone, so place->second is still the round in which the
        // name was last used. A name may come back only after at least 10000 other rounds, so that
        // whoever still holds an old name does not soon meet a new object under it.
        const auto [place, fresh] = last.emplace(round(), i);
        ASSERT_TRUE(fresh || i - place->second >= 10001) << i;
        place->second = i;
    }
    // Without any reuse there would be 100000 different names, and the symbol table would grow
    // with every round.
    EXPECT_LT(last.size(), 20000u);
    EXPECT_EQ(alive(), 0);
    // Measured after the first 100000 rounds, when the names to be reused already exist. The
    // second loop may add less than one byte per round, so even one small block lost each time
    // would show.
    const size_t used = mallinfo2().uordblks;
    for (int i = 0; i < 100000; ++i)
        round();
    EXPECT_LT(mallinfo2().uordblks, used + 100000);
}

TEST_F(Registry, TellsClientsWhileTheNameStillFindsTheObject) {
    thing *server = thing_new(), *client = thing_new();
    enter("server", server);
    EXPECT_EQ(object_attach(gensym("nobox"), gensym("server"), client), server);
    EXPECT_EQ(object_attach_byptr(client, server), KERR_NONE); // once is enough
    object_notify(server, gensym("hello"), nullptr);
    EXPECT_EQ(g_heard, std::vector<std::string>{"hello server"});

    g_heard.clear();
    void* found = nullptr;
    // Looks the server up from within the "free" message, to show that clients can still reach it
    // by name at that moment.
    std::function<void(symbol*)> look = [&](symbol* message) {
        if (message == gensym("free"))
            found = find("server");
    };
    client->on_notify = &look;
    EXPECT_EQ(object_unregister(server), KERR_NONE);
    EXPECT_EQ(found, server);
    EXPECT_EQ(g_heard, std::vector<std::string>{"free server"});

    // Unregistering has also detached the client, so this message reaches nobody and g_heard keeps
    // its single entry.
    object_notify(server, gensym("hello"), nullptr);
    EXPECT_EQ(g_heard.size(), 1u);
    // Only a registered object can be a server. A failed attach must leave no trace in the client,
    // which the server_count below confirms.
    EXPECT_EQ(object_attach_byptr(client, server), KERR_GENERIC);
    EXPECT_EQ(posted(), "object_attach_byptr: test_thing is not registered. trying to attach "
                        "test_thing");
    EXPECT_EQ(object_mobex_get(client)->server_count, 0);
    object_free(client);
    object_free(server);
}

TEST_F(Registry, KeepsAnObjectThatAClientRegistersAgain) {
    thing *server = thing_new(), *client = thing_new();
    enter("server", server);
    object_attach_byptr(client, server);
    // Clears on_notify first, so that later messages do not register the server again and keep it
    // alive for good. Only the pointer is cleared; the function that is running belongs to the
    // test.
    std::function<void(symbol*)> keep = [&](symbol* message) {
        client->on_notify = nullptr;
        enter("server", server);
    };
    client->on_notify = &keep;
    // The client's new registration comes in before the server is taken apart, so this free gives
    // up one use and the object lives on with the other. Both things still count as alive, and the
    // next object_free really ends the server.
    object_free(server); // "willfree" is the first message
    EXPECT_EQ(find("server"), server);
    EXPECT_EQ(alive(), 2);
    object_free(server);
    EXPECT_EQ(find("server"), nullptr);
    object_free(client);
    EXPECT_EQ(alive(), 0);
}

TEST_F(Registry, KeepsTheServersOfAClientInStep) {
    thing* client = thing_new();
    std::vector<thing*> servers;
    for (int i = 0; i < 3; ++i) {
        servers.push_back(thing_new());
        // Registers the server and attaches the client in one call, as a plain attach refuses a
        // server that is not registered.
        EXPECT_EQ(object_attach_byptr_register(client, servers[i], gensym("nobox")), KERR_NONE);
    }
    EXPECT_EQ(object_mobex_get(client)->server_count, 3);
    EXPECT_EQ(object_detach_byptr(client, servers[1]), KERR_NONE);
    EXPECT_EQ(object_detach_byptr(client, servers[1]), KERR_NONE); // not attached any more
    EXPECT_EQ(object_mobex_get(client)->server_count, 2);
    object_free(servers[0]);
    EXPECT_EQ(object_mobex_get(client)->server_count, 1);
    // Of three servers one was detached and one freed. When a single one is left, the field
    // servers is that server itself, so server_count must be known before the field is read.
    EXPECT_EQ(object_mobex_get(client)->servers, servers[2]);

    // A freed client is forgotten by its servers.
    object_attach_byptr(client, servers[2]);
    object_free(client);
    // The server must drop its last client together with the flag. If it kept the pointer, the
    // notification below would go to freed memory.
    EXPECT_FALSE(object_mobex_get(servers[2])->flags & MOBEX_HASCLIENTS);
    object_notify(servers[2], gensym("hello"), nullptr);
    object_free(servers[1]);
    object_free(servers[2]);
    EXPECT_EQ(alive(), 0);
}

TEST_F(Registry, TellsTheObjectItselfThenItsClientsThenItsBox) {
    // This class has no free method and its object comes straight from object_alloc, so it is not
    // part of the count of living things and the test does not check alive().
    zubclass* c = class_new("test_boxed", nullptr, nullptr, sizeof(thing), nullptr, 0);
    class_addmethod(c, (method)thing_notify, "notify", ATYPE_CANT, 0);
    c->flags |= CLASS_FLAG_BOX;
    auto* x = (thing*)object_alloc(c);
    thing *box = thing_new(), *client = thing_new(), *box_client = thing_new();
    symbol *nobox = gensym("nobox"), *me = gensym("me");
    // The box of an object is what its extension holds under "#B". It is registered below as well,
    // because its client could not be attached otherwise.
    object_obex_store(x, gensym("#B"), box);
    enter("me", x);
    enter("my box", box);
    // An object may be its own client. That alone makes it hear its own notifications, and the
    // detach further down ends it without touching the other clients.
    EXPECT_EQ(object_attach(nobox, me, x), x);
    object_attach(nobox, me, client);
    object_attach_byptr(box_client, box);

    std::string order;
    std::function<void(symbol*)> own = [&](symbol*) { order += "itself "; };
    std::function<void(symbol*)> clients = [&](symbol*) { order += "client "; };
    std::function<void(symbol*)> boxes = [&](symbol*) { order += "box's client "; };
    x->on_notify = &own;
    client->on_notify = &clients;
    box_client->on_notify = &boxes;
    object_notify(x, gensym("hello"), nullptr);
    EXPECT_EQ(order, "itself client box's client ");
    EXPECT_EQ(object_detach(nobox, me, x), KERR_NONE);
    order.clear();
    object_notify(x, gensym("hello"), nullptr);
    EXPECT_EQ(order, "client box's client ");
    for (thing* each : {client, box_client, x, box})
        object_free(each);
}

TEST_F(Registry, ServesSubscriptionsAtEveryRegistration) {
    symbol *nobox = gensym("nobox"), *later = gensym("later");
    thing *client = thing_new(), *picky = thing_new();
    // Nothing has the name yet, so there is no server to return, but the subscription is kept for
    // later. The third argument limits it to servers of one class; nullptr takes any class.
    EXPECT_EQ(object_subscribe(nobox, later, nullptr, client), nullptr);
    EXPECT_EQ(object_subscribe(nobox, later, gensym("test_other_thing"), picky), nullptr);

    // Two rounds show that a subscription is not used up by the first server. Only client hears of
    // these servers, as picky waits for the other class.
    for (int i = 0; i < 2; ++i) {
        g_heard.clear();
        thing* server = thing_new();
        enter("later", server);
        EXPECT_EQ(g_heard, std::vector<std::string>{"subscribe_attach later"});
        EXPECT_EQ(object_mobex_get(client)->servers, server);
        object_free(server);
        EXPECT_EQ(g_heard.back(), "free later");
    }

    thing* server = thing_new(other_thing_class());
    enter("later", server);
    EXPECT_EQ(object_mobex_get(picky)->servers, server);
    // Who comes late is attached at once, and only the newcomer hears of it.
    thing* latecomer = thing_new();
    g_heard.clear();
    // The name is taken already, so the server comes back at once. Subscribing a second time gives
    // nullptr and neither attaches nor tells again.
    EXPECT_EQ(object_subscribe(nobox, later, nullptr, latecomer), server);
    EXPECT_EQ(object_subscribe(nobox, later, nullptr, latecomer), nullptr);
    EXPECT_EQ(g_heard, std::vector<std::string>{"subscribe_attach later"});

    for (thing* x : {client, picky, latecomer}) {
        // Ending a subscription also detaches the client from the server it was attached to. The
        // second call finds no subscription and answers KERR_GENERIC.
        EXPECT_EQ(object_unsubscribe(nobox, later, nullptr, x), KERR_NONE);
        EXPECT_EQ(object_unsubscribe(nobox, later, nullptr, x), KERR_GENERIC);
        EXPECT_EQ(object_mobex_get(x)->server_count, 0);
        object_free(x);
    }
    object_free(server);
    EXPECT_EQ(alive(), 0);
}

TEST_F(Registry, ForgetsTheSubscriptionsOfAFreedClient) {
    symbol *nobox = gensym("nobox"), *other = gensym("other_names");
    thing *client = thing_new(), *stays = thing_new();
    for (symbol* space : {nobox, other})
        for (const char* name : {"first", "second"})
            object_subscribe(space, gensym(name), nullptr, client);
    // A second subscriber to the same name shows that freeing client takes out only its own entry.
    // Of the two registrations below, only the one of "second" is heard, and only by stays.
    object_subscribe(nobox, gensym("second"), nullptr, stays);
    object_free(client);
    g_heard.clear();
    thing *first = thing_new(), *second = thing_new();
    enter("first", first);
    enter("second", second);
    EXPECT_EQ(g_heard, std::vector<std::string>{"subscribe_attach second"});
    for (thing* x : {stays, first, second})
        object_free(x);
    EXPECT_EQ(alive(), 0);
}

TEST_F(Registry, GivesOneNameToOneObjectWhenThreadsMeet) {
    constexpr int threads = 4, rounds = 2000;
    std::atomic<int> wrong = 0;
    std::vector<std::thread> running;
    for (int t = 0; t < threads; ++t)
        running.emplace_back([&] {
            // The three names are shared by all threads, so a thing often meets another thread's
            // thing. In that case mine is freed within enter, and only holder may be used
            // afterwards; the caller has one use of it and gives that back with object_release.
            for (int i = 0; i < rounds; ++i) {
                void* mine = thing_new();
                void* holder = enter(("meeting" + std::to_string(i % 3)).c_str(), mine);
                wrong += !holder || object_isnogood(holder);
                object_release(holder);
            }
        });
    for (auto& each : running)
        each.join();
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(alive(), 0);
    for (const char* name : {"meeting0", "meeting1", "meeting2"})
        EXPECT_EQ(find(name), nullptr);
}

TEST_F(Registry, OpensNameSpacesWhileAnotherThreadLooksIntoThem) {
    symbol* spaces[1000];
    for (int i = 0; i < 1000; ++i)
        spaces[i] = gensym(("space " + std::to_string(i)).c_str());
    // Waits for the object of each name space in turn while the main thread is still adding name
    // spaces. A lookup must therefore bear that the set of name spaces grows under it, and a space
    // that does not exist yet must simply give nullptr.
    std::thread looking([&] {
        for (symbol* space : spaces)
            while (!object_findregistered(space, gensym("x")))
                ;
    });
    std::vector<thing*> things;
    for (symbol* space : spaces) {
        things.push_back(thing_new());
        object_register(space, gensym("x"), things.back());
    }
    // The objects may be freed only after this. If one went before the other thread had seen it,
    // that thread would wait for it forever.
    looking.join();
    for (thing* x : things)
        object_free(x);
}

TEST_F(Registry, BearsChangesDuringANotification) {
    // The first client to hear takes away the second, then the server itself.
    thing *server = thing_new(), *first = thing_new(), *second = thing_new(), *third = thing_new();
    enter("server", server);
    for (thing* client : {first, second, third})
        object_attach_byptr(client, server);
    // Acts on "hello" only, as second can be freed just once and first may hear other messages.
    std::function<void(symbol*)> remove = [&](symbol* message) {
        if (message != gensym("hello"))
            return;
        object_free(second);
        thing* newcomer = thing_new();
        object_attach_byptr(newcomer, server);
        object_free(newcomer);
    };
    first->on_notify = &remove;
    object_notify(server, gensym("hello"), nullptr);
    // The two entries come from first and third: second was gone before its turn, and the newcomer
    // came and went during the notification.
    EXPECT_EQ(g_heard, (std::vector<std::string>{"hello server", "hello server"}));

    g_heard.clear();
    // Freeing the server sends messages to first as well, so without the test for "hello" the
    // function would free the server again from within. The notification must stop once its sender
    // is gone, which is why third does not hear "hello" and is no longer attached.
    std::function<void(symbol*)> free_server = [&](symbol* message) {
        if (message == gensym("hello"))
            object_free(server);
    };
    first->on_notify = &free_server;
    object_notify(server, gensym("hello"), nullptr);
    EXPECT_EQ(find("server"), nullptr);
    EXPECT_EQ(std::count(g_heard.begin(), g_heard.end(), "hello server"), 1);
    EXPECT_EQ(object_mobex_get(third)->server_count, 0);
    object_free(first);
    object_free(third);
    EXPECT_EQ(alive(), 0);
}

TEST_F(Registry, ForgetsObjectsWithoutAnExtensionToo) {
    zubclass* c = class_new("test_tiny", nullptr, nullptr, sizeof(tinyobject), nullptr, 0);
    // Set before object_alloc, so that the object is made as a tiny one. It has no extension, yet
    // its registrations must be counted like those of other objects: two are made, and two calls
    // are needed to end them.
    c->tiny = 1;
    void* x = object_alloc(c);
    EXPECT_EQ(enter("tiny", x), x);
    EXPECT_EQ(enter("tiny", x), x);
    EXPECT_EQ(find("tiny"), x);
    EXPECT_EQ(object_unregister(x), KERR_GENERIC);
    EXPECT_EQ(object_unregister(x), KERR_NONE);
    EXPECT_EQ(find("tiny"), nullptr);
    enter("tiny", x);
    object_free(x);
    EXPECT_EQ(find("tiny"), nullptr);
}

TEST_F(Registry, LeavesNothingHalfMadeWhenMemoryRunsOut) {
    thing* client = thing_new();
    // The client gets its extension before allocations start to fail, because the steps below read
    // object_mobex_get(client) without checking it.
    object_obex_enforce(client);
    for_each_failing_allocation([&] {
        thing* server = thing_new();
        if (!server) {
            // thing_new has counted a thing that could not be made, so the count is put right here
            // for the check of alive() at the end.
            --g_things_alive;
            return;
        }
        void* entered = enter("scarce", server);
        EXPECT_TRUE(entered == server || !entered);
        EXPECT_EQ(find("scarce"), entered);
        // KERR_NONE is zero, so !attached is 1 after success and 0 otherwise. This is the number
        // of servers the client must have and also the number of messages it must hear; a
        // half-made link would break one of the two.
        const long attached = entered ? object_attach_byptr(client, server) : (long)KERR_GENERIC;
        EXPECT_EQ(object_mobex_get(client)->server_count, !attached);
        g_heard.clear();
        object_notify(server, gensym("hello"), nullptr);
        EXPECT_EQ(g_heard.size(), !attached);
        object_free(server);
        EXPECT_EQ(find("scarce"), nullptr);
        EXPECT_EQ(object_mobex_get(client)->server_count, 0);
    });
    object_free(client);
    EXPECT_EQ(alive(), 0);
}

// With "debug" switched on, the console tells what objects do with each other.
TEST_F(Registry, TellsThoseWhoDebug) {
    std::string all;
    // Adds a heading and what has been posted since the last call. Addresses differ from run to
    // run, so each is cut down to 0x before the text is compared with the stored one.
    const auto tell = [&](const char* what) {
        all += std::string(what) + "\n" +
               std::regex_replace(posted() + "\n", std::regex("0x[0-9a-f]+"), "0x");
    };
    // The switch is global and must be off again at the end, or the messages would also turn up in
    // the posts that later tests compare.
    g_zub_debug = 1;
    zubclass* const c = class_new("debugged", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_register(gensym("debugging"), c);
    tell("a class");
    thing *const server = thing_new(), *const client = thing_new();
    enter("debugged", server);
    enter("debugged", server);
    tell("registered twice");
    object_attach_byptr(client, server);
    object_attach_byptr(client, server);
    tell("attached twice");
    object_detach_byptr(client, server);
    object_detach_byptr(client, server);
    tell("detached twice");
    object_attach_byptr(client, server);
    object_free(client);
    tell("freed while it is attached");
    object_unregister(server);
    object_unregister(server);
    tell("unregistered twice");
    object_free(server);
    g_zub_debug = 0;
    expect_stored("tests/kernel/attributes/calls/debugging.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
