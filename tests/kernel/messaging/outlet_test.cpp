/*
 * Checks how messages travel through outlets, from a sender object that owns them to the receivers
 * connected to them. A test wires up receivers, sends something and compares the text that heard()
 * returns, while complaints from the kernel come back through posted(). Reading either one also
 * empties it, so a check sees just what happened since the last read, and stray text has to be
 * read away before the next check. Much of the code is about connections, senders and probes that
 * vanish while a send is still running, so reactions run by a receiver do the destroying.
 */
#include "tests/support/kernel.h"
#include "tests/support/receiver.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/connection.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <atomic>
#include <chrono>
#include <map>
#include <thread>

class Outlets : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        // Drops whatever an earlier test left in the log, so that the first check starts from
        // nothing.
        heard();
        sender = receiver_new("sender");
        out = outlet_new(sender, nullptr);
    }

    void TearDown() override {
        // Null when a test has had its sender freed by a receiver; freeing it here again would be
        // a double free.
        if (sender)
            freeobject(sender);
        // Whatever a test puts into this map is freed here, so a receiver freed earlier has to be
        // erased from it first.
        for (auto& [name, x] : receivers)
            freeobject(x);
        KernelTest::TearDown();
    }

    // Receivers named a, b, c... connected in this order.
    void connect(const std::string& names) {
        for (char name : names) {
            // Looking up a new name inserts a null pointer, which the next line takes as the sign
            // to create the receiver. A known name is reused, so the same receivers can be
            // connected to another outlet.
            receiver*& x = receivers[name];
            if (!x)
                x = receiver_new(std::string(1, name));
            EXPECT_EQ(outlet_add(out, x), 0);
        }
    }

    void free_receiver(char name) {
        // Works on the outlet that out points to at this moment, so that one must still be alive
        // and hold the connection.
        outlet_rm(out, receivers[name]);
        freeobject(receivers[name]);
        // Without this, TearDown would free the receiver a second time, and connect() would reuse
        // a dead pointer instead of making a new one.
        receivers.erase(name);
    }

    receiver* sender;
    outlet* out;
    std::map<char, receiver*> receivers;
};

TEST_F(Outlets, DeliverToTheNewestConnectionFirst) {
    connect("abc");
    atom atoms[3];
    atom_setlong(&atoms[0], 1);
    atom_setfloat(&atoms[1], 2.5);
    atom_setsym(&atoms[2], gensym("x"));
    // The type in the first column is the one the outlet is created with. It doesn't convert: 1.5
    // sent through an "int" outlet arrives as "float 1.5". For outlet_atoms the content picks the
    // message: three atoms starting with a number make a list, the single 2.5 a float, and the
    // single symbol x a message named x.
    const struct {
        const char* type;
        std::function<long()> send;
        const char* message;
    } cases[] = {
        {nullptr, [&] { return outlet_bang(out); }, "bang"},
        {"bang", [&] { return outlet_bang(out); }, "bang"},
        {nullptr, [&] { return outlet_int(out, 7); }, "int 7"},
        {"int", [&] { return outlet_int(out, 7); }, "int 7"},
        {"int", [&] { return outlet_float(out, 1.5); }, "float 1.5"},
        {"float", [&] { return outlet_float(out, 1.5); }, "float 1.5"},
        {nullptr, [&] { return outlet_list(out, nullptr, 3, atoms); }, "list 1 2.5 x"},
        {nullptr, [&] { return outlet_anything(out, gensym("list"), 3, atoms); }, "list 1 2.5 x"},
        {nullptr, [&] { return outlet_anything(out, gensym("go"), 1, atoms + 2); }, "go x"},
        {nullptr, [&] { return outlet_atoms(out, 3, atoms); }, "list 1 2.5 x"},
        {nullptr, [&] { return outlet_atoms(out, 1, atoms + 1); }, "float 2.5"},
        {nullptr, [&] { return outlet_atoms(out, 1, atoms + 2); }, "x"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        outlet* typed = outlet_new(sender, c.type);
        for (char name : std::string("abc"))
            outlet_add(typed, receivers[name]);
        // The lambdas send through the member out, so the typed outlet has to take its place
        // during the call. Swapping back before the checks leaves typed pointing to the outlet
        // that is to be freed.
        std::swap(out, typed);
        EXPECT_EQ(c.send(), 1);
        std::swap(out, typed);
        std::string m = c.message;
        // The connections were made in the order a, b, c, so the newest one, c, hears the message
        // first.
        EXPECT_EQ(heard(), "c: " + m + "\nb: " + m + "\na: " + m);
        freeobject(typed);
    }
    EXPECT_EQ(posted(), "");
}

TEST_F(Outlets, GoOnWhenAReceiverBreaksConnections) {
    // Delivery runs d, c, b, a, and c does the breaking. With "b" the next in line disappears and
    // a must still be reached; with "ba" nobody is left after c; with "cba" c frees itself before
    // the others, in the middle of its own reaction.
    const struct {
        const char* broken;
        const char* served;
    } cases[] = {
        {"c", "c: bang\nb: bang\na: bang"}, // its own
        {"b", "c: bang\na: bang"},          // the next one
        {"ba", "c: bang"},
        {"cba", "c: bang"},
        {"d", "c: bang\nb: bang\na: bang"}, // served before
    };
    for (const char* type : {(const char*)nullptr, "bang"}) {
        for (const auto& c : cases) {
            SCOPED_TRACE(c.broken);
            // A fresh outlet for each case, next to the one from SetUp, which stays untouched and
            // is picked up again at the end.
            out = outlet_new(sender, type);
            // Recreates the receivers that the previous case freed and reuses the others, always
            // in the same order of connection.
            connect("abcd");
            receiver_react(receivers['c'], [&] {
                for (char name : std::string(c.broken))
                    free_receiver(name);
            });
            EXPECT_EQ(outlet_bang(out), 1);
            EXPECT_EQ(heard(), "d: bang\n" + std::string(c.served));
            outlet_bang(out); // what is left of the list still holds together
            freeobject(out);
            // Discards what the second bang delivered, which differs from case to case.
            heard();
            // A c that survived still holds a reaction that refers to this loop's variable, so it
            // must go before the variable does.
            if (receivers.count('c'))
                receiver_react(receivers['c'], nullptr);
        }
    }
    // The last outlet made in the loop has been freed, so out would dangle. The one from SetUp is
    // the only outlet the sender has left.
    out = outlet_nth(sender, 0);
}

// The send reaches c, then b, whose reaction frees the sender and with it the ground under the
// running loop. The oldest connection, a, gets nothing, yet the send still reports 1.
TEST_F(Outlets, StopWhenAReceiverFreesTheSender) {
    connect("abc");
    receiver_react(receivers['b'], [&] {
        freeobject(sender);
        // Tells TearDown that there is no sender left to free.
        sender = nullptr;
    });
    EXPECT_EQ(outlet_int(out, 1), 1);
    EXPECT_EQ(heard(), "c: int 1\nb: int 1");
}

TEST_F(Outlets, SurviveWhenTheOnlyReceiverFreesEverything) {
    for (const char* type : {(const char*)nullptr, "int"}) {
        for (bool inside : {false, true}) { // another send
            SCOPED_TRACE(inside);
            // Frees the sender from SetUp or, in later rounds, the one that the previous reaction
            // put in its place.
            freeobject(sender);
            sender = receiver_new("sender");
            out = outlet_new(sender, type);
            // The reaction erases a from the map each time, so this makes a new receiver in every
            // round.
            connect("a");
            receiver_react(receivers['a'], [&] {
                // Has to come before the sender is freed, because it disconnects through out.
                free_receiver('a');
                freeobject(sender);
                sender = receiver_new("another"); // in the memory that became free
            });
            if (inside) {
                receiver* first = receiver_new("first");
                outlet* start = outlet_new(first, nullptr);
                // An outlet can itself be a target. The send from start therefore runs the send of
                // out inside it, and both have to unwind after out's sender is gone.
                outlet_add(start, out);
                EXPECT_EQ(outlet_int(start, 1), 1);
                freeobject(first);
            } else {
                EXPECT_EQ(outlet_int(out, 1), 1);
            }
            EXPECT_EQ(heard(), "a: int 1");
        }
    }
    // The sender that out was made for is gone, so the pointer must not be followed any more.
    out = nullptr;
}

TEST_F(Outlets, CanBeConnectedOnceToEachTarget) {
    connect("a");
    // Asking whether a connection is possible stays silent, while trying to make it a second time
    // posts a line. The two also answer in opposite senses: outlet_canadd gives 0 for no,
    // outlet_add gives 0 for success.
    EXPECT_EQ(outlet_canadd(out, receivers['a']), 0);
    EXPECT_EQ(posted(), "");
    EXPECT_EQ(outlet_add(out, receivers['a']), 1);
    EXPECT_EQ(posted(), "outlet_add: already in table");
    outlet_rm(out, receivers['a']);
    // The first removal succeeds without a word; the one line checked below comes from this
    // repetition.
    outlet_rm(out, receivers['a']);
    EXPECT_EQ(posted(), "outlet_rm: wasn't in table");
    // A missing target and a source that isn't an outlet are both refused with 1, and the two
    // calls together leave a single line.
    EXPECT_EQ(outlet_add(out, nullptr), 1);
    EXPECT_EQ(outlet_add(sender, receivers['a']), 1);
    EXPECT_EQ(posted(), "chainapply");
}

TEST_F(Outlets, RefuseTargetsThatDontTakeTheirType) {
    // Goes into the map so that TearDown frees it; the inlet is made on it and gets no cleanup of
    // its own here.
    receiver* x = receivers['x'] = receiver_new("x", Understands::numbers);
    inlet* in = intin(x, 2);
    // Both targets take numbers and lists but no bang, so the "bang" outlet is the one refused,
    // whether it aims at the object or at its inlet.
    const struct {
        const char* type;
        void* target;
        bool accepted;
    } cases[] = {
        {nullptr, x, true},  {"int", x, true},    {"list", x, true},  {"bang", x, false},
        {nullptr, in, true}, {"float", in, true}, {"list", in, true}, {"bang", in, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type ? c.type : "none");
        outlet* typed = outlet_new(sender, c.type);
        EXPECT_EQ(outlet_canadd(typed, c.target), c.accepted);
        EXPECT_EQ(posted(), "");
        // The result is 1 for a refusal, hence the negation.
        EXPECT_EQ(outlet_add(typed, c.target), !c.accepted);
        // A refusal by the object itself stays silent; the explanation is posted only when the
        // target is the inlet.
        EXPECT_EQ(posted(), c.accepted || c.target == x
                                ? ""
                                : "can't connect (everything) to (numbers)\n"
                                  "(doesn't match \"bang\")");
        freeobject(typed);
    }
}

TEST_F(Outlets, ComplainWhenATargetLacksTheMethod) {
    // An outlet without a type accepts this receiver although it knows floats alone, so the
    // mismatch shows up only when something is sent.
    outlet_add(out, receivers['f'] = receiver_new("f", Understands::floats));
    // Still 1: the result says that the outlet sent, not that the target understood.
    EXPECT_EQ(outlet_int(out, 1), 1);
    EXPECT_EQ(posted(), "doesn't understand \"int\"");
    outlet_bang(out);
    EXPECT_EQ(posted(), "doesn't understand \"bang\"");
    outlet_anything(out, gensym("go"), 0, nullptr);
    EXPECT_EQ(posted(), "doesn't understand \"go\"");
    // Called directly, a missing message name and a missing receiver each get a line of their own
    // instead of a crash.
    nomess(receivers['f'], nullptr);
    nomess(nullptr, gensym("go"));
    EXPECT_EQ(posted(), "bad message\nbad receiver");
    EXPECT_EQ(heard(), "");
}

TEST_F(Outlets, AreSilentWhileDisabled) {
    connect("a");
    outlet_enable(out, 0);
    // A result of 0 means that nothing was sent, and a null outlet gives the same answer.
    EXPECT_EQ(outlet_bang(out), 0);
    EXPECT_EQ(outlet_int(nullptr, 1), 0);
    EXPECT_EQ(heard(), "");
    outlet_enable(out, 1);
    EXPECT_EQ(outlet_bang(out), 1);
    EXPECT_EQ(heard(), "a: bang");
}

TEST_F(Outlets, KeepTheirOrderAndAnswerQueries) {
    // outlet_new puts an outlet in front of the existing ones, so this one comes before out
    // although it is younger. Appending goes to the end and inserting goes right behind the given
    // outlet, which gives first, second, out, last.
    outlet* first = outlet_new(sender, nullptr);
    outlet* last = outlet_append(sender, nullptr, nullptr);
    outlet* second = outlet_insert_after(sender, nullptr, nullptr, first);
    // The null at the end stands for index 4, one past the last of the four outlets.
    outlet* expected[] = {first, second, out, last, nullptr};
    for (long i = 0; i < 5; ++i)
        EXPECT_EQ(outlet_nth(sender, i), expected[i]) << i;
    EXPECT_EQ(outlet_count(sender), 4);

    // The newest connection leads the list, so b is the first target and a has order 1. An object
    // that isn't connected has order -1.
    connect("ab");
    EXPECT_EQ(outlet_get(out), receivers['b']);
    EXPECT_EQ(outlet_getorder(out, receivers['a']), 1);
    EXPECT_EQ(outlet_getorder(out, sender), -1);
    EXPECT_EQ(outlet_hasmultipleconnections(out), 1);
    EXPECT_EQ(outlet_connected(out, receivers['a']), 1);
    EXPECT_EQ(outlet_connected(out, sender), 0);
    receiver* x = receivers['x'] = receiver_new("x", Understands::numbers);
    inlet* in = intin(x, 1);
    outlet_add(last, in);
    // The cord ends at an inlet of x, and x itself counts as connected too.
    EXPECT_EQ(outlet_connected(last, x), 1);
    EXPECT_EQ(outlet_hasmultipleconnections(last), 0);
}

TEST_F(Outlets, PassOnWhatTheyAreSent) {
    connect("a");
    outlet* before = outlet_new(sender, "int");
    // An "int" outlet feeds an untyped one, which hands the message on to its own receivers.
    EXPECT_EQ(outlet_add(before, out), 0);
    outlet_int(before, 5);
    EXPECT_EQ(heard(), "a: int 5");
}

TEST_F(Outlets, TellWhoeverIsPatchedThroughASubpatcherOnce) {
    // An outlet chained to an inlet asks the outlets connected to that inlet.
    static int told;
    // Static because the method below is a lambda without captures, which is what allows it to
    // become a plain function pointer. It is reset here so that a repeated run starts from zero.
    told = 0;
    zubclass* c = class_new("wants_userconnect", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addmethod(
        c, (method) + [](void*, outlet*) { ++told; }, "userconnect", ATYPE_CANT, 0);
    void* outside = object_alloc(c);
    outlet* from = outlet_new(outside, nullptr);
    inlet* in = inlet4(sender, out, nullptr, nullptr);
    inlet_chain(in);
    outlet_add(from, in);
    // Makes a cycle: asking who is connected to the inlet leads back to out itself. The
    // notification must end anyway and still count the outside object once.
    outlet_add(out, in); // the subpatcher feeds itself
    outlet_notify(out);
    EXPECT_EQ(told, 1);
    inlet_delete(in); // also out of the chain
    outlet_notify(out);
    EXPECT_EQ(told, 1);
    freeobject(outside);
}

// Monitors.

struct monitor {
    // Stands first so that a pointer to the whole struct can also be used as a pointer to the
    // object.
    object ob;
    std::string* seen;
};

TEST_F(Outlets, TellAMonitorBeforeTheyDeliver) {
    zubclass* c = class_new("test_monitor", nullptr, nullptr, sizeof(monitor), nullptr, 0);
    // Writes the selector and the number of atoms, so a bang gives "bang0 " and a list of two
    // gives "list2 ".
    class_addmethod(
        c,
        (method) + [](monitor* x, symbol* selector, long argc,
                      atom* argv) { *x->seen += selector->name + std::to_string(argc) + " "; },
        "monitor", ATYPE_CANT, 0);
    monitor* m = (monitor*)object_alloc(c);
    std::string seen;
    m->seen = &seen;
    connect("ab");
    symbol* key = gensym("monitor");
    EXPECT_EQ(outlet_addmonitor(out, m, receivers['a'], key, DLL_BREAK), 0);
    // The same monitor is added twice under the same key and target with different flags. Both
    // calls succeed, but the check further down finds one entry per message, not two.
    EXPECT_EQ(outlet_addmonitor(out, m, receivers['a'], key, DLL_MONITOR), 0);
    outlet_bang(out);
    outlet_int(out, 3);
    atom two[2] = {};
    atom_setlong(&two[0], 1);
    atom_setlong(&two[1], 2);
    outlet_list(out, nullptr, 2, two);
    EXPECT_EQ(seen, "bang0 int1 list2 ");
    outlet_removemonitor(out, receivers['a'], key, DLL_MONITOR);
    outlet_bang(out);
    EXPECT_EQ(seen, "bang0 int1 list2 ");
    outlet_addmonitor(out, m, receivers['a'], key, DLL_MONITOR);
    free_receiver('a'); // the monitor stays
    // Freeing the watched receiver must not take the monitor along; the test still owns it and
    // frees it itself.
    EXPECT_EQ(object_isnogood(m), 0);
    freeobject(m);
}

// The last message.

TEST_F(Outlets, CacheTheLastMessage) {
    // Caching is switched on for the whole process, so the test turns it off again at its end.
    g_outlet_cache = 1;
    connect("a");
    outlet* unconnected = outlet_new(sender, nullptr);
    outlet_bang(unconnected);
    // A send without any connection isn't counted as a message.
    EXPECT_EQ(unconnected->message_count, 0u);
    atom atoms[15];
    for (int i = 0; i < 15; ++i)
        atom_setlong(&atoms[i], i);
    // At most 10 atoms are kept, so 15 sent leave 10. The sizes go down and up again, which would
    // show atoms or counts left over from a longer message before.
    const struct {
        short sent;
        long kept;
    } cases[] = {{15, 10}, {1, 1}, {3, 3}, {10, 10}, {0, 0}, {2, 2}};
    uint64_t messages = 0;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.sent);
        outlet_anything(out, gensym("go"), c.sent, atoms);
        ++messages;

        symbol* selector = nullptr;
        long count = 0;
        // A null pointer asks for a newly allocated copy, which the caller has to release with
        // sysmem_freeptr.
        atom* copy = nullptr;
        uint64_t counter = 0;
        // The result is nonzero only when the message was cut: true for 15 atoms, false for
        // exactly 10.
        EXPECT_EQ(outlet_cache_getdata(out, &selector, &count, &copy, &counter) != 0, c.sent > 10);
        EXPECT_EQ(selector, gensym("go"));
        EXPECT_EQ(count, c.kept);
        EXPECT_EQ(counter, messages);
        for (long i = 0; i < count; ++i)
            EXPECT_EQ(copy[i].value.as_long, i);
        sysmem_freeptr(copy);

        atom own[5];
        copy = own;
        // With a buffer of the caller's own, count goes in as its capacity and comes out as the
        // number of atoms delivered: 10 kept atoms give 5, 3 give 3. The counter may be left out.
        count = 5;
        outlet_cache_getdata(out, &selector, &count, &copy, nullptr);
        EXPECT_EQ(count, std::min(c.kept, 5L));
    }
    outlet_cache_clear(out);
    // Starts as something other than null, so the check below proves that the call really
    // overwrites it.
    symbol* selector = gensym("x");
    long count = 0;
    atom* copy = nullptr;
    outlet_cache_getdata(out, &selector, &count, &copy, nullptr);
    EXPECT_EQ(selector, nullptr);
    EXPECT_EQ(count, 0);
    g_outlet_cache = 0;
}

struct probe {
    object ob;
    // Points to a function in the test, so one class serves probes with different behaviour, and
    // the function can be exchanged after the probe is made. It has to outlive the probe's last
    // call.
    std::function<void(symbol*, long, atom*)>* setdata;
};

static probe* probe_new(std::function<void(symbol*, long, atom*)>* setdata) {
    // Initialised on the first call, so the class is made once however many probes follow.
    static zubclass* const c = [] {
        zubclass* made = class_new("test_probe", nullptr, nullptr, sizeof(probe), nullptr, 0);
        class_addmethod(
            made,
            (method) +
                [](probe* x, symbol* s, long argc, atom* argv) { (*x->setdata)(s, argc, argv); },
            "setdata", ATYPE_CANT, 0);
        return made;
    }();
    probe* x = (probe*)object_alloc(c);
    x->setdata = setdata;
    return x;
}

TEST_F(Outlets, LetAProbeGoOnlyWhenNobodyCallsIt) {
    connect("a");
    g_outlet_cache = 1;
    // Written by the sending thread and read by this one, hence atomic.
    std::atomic<bool> inside = false, finished = false;
    std::function<void(symbol*, long, atom*)> setdata = [&](symbol* s, long argc, atom* argv) {
        EXPECT_EQ(s, gensym("int"));
        EXPECT_EQ(argc, 1);
        EXPECT_EQ(atom_getlong(argv), 5);
        inside = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(5)); // for the other thread to come
        finished = true;
    };
    probe* p = probe_new(&setdata);
    outlet_cache_setprobe(out, p);
    std::thread sender_thread([&] { outlet_int(out, 5); });
    // Waits until the call has really begun. Clearing the probe earlier could prevent the call,
    // and then finished would stay false.
    while (!inside)
        std::this_thread::yield();
    // Must not return while the other thread is inside the probe: the probe is freed two lines
    // further on, and finished is set at the very end of the call.
    outlet_cache_clearprobe(out, p);
    EXPECT_TRUE(finished);
    freeobject(p);
    sender_thread.join();

    // A probe may leave from inside its own call, and one that left stays away from its successor.
    setdata = [&](symbol*, long, atom*) { outlet_cache_clearprobe(out, p); };
    // The new function refers to the variable p, so it sees the probe assigned here and not the
    // freed one.
    p = probe_new(&setdata);
    outlet_cache_setprobe(out, p);
    // The probe removes itself in the middle of its own call. Waiting for that call to end would
    // wait for itself for ever.
    outlet_int(out, 6);
    EXPECT_EQ(out->probe, nullptr);
    outlet_cache_setprobe(out, sender);
    // p is no longer the probe of this outlet, so the call must leave the current one, sender, in
    // place.
    outlet_cache_clearprobe(out, p);
    EXPECT_EQ(out->probe, sender);
    outlet_cache_clearprobe(out, sender);
    freeobject(p);
    g_outlet_cache = 0;
}

TEST_F(Outlets, GrabbedReceiversAnswerThroughTheGrabbersCords) {
    // grab has outlets 0 (answers) and 1 (to the receiver); the receiver has three of its own.
    receiver* grab = receivers['g'] = receiver_new("grab");
    // New outlets go to the front, so the one created first ends up as outlet 1 and answers
    // becomes outlet 0.
    outlet* through = outlet_new(grab, nullptr);
    outlet* answers = outlet_new(grab, nullptr);
    receiver* x = receivers['x'] = receiver_new("x");
    outlet* own[3];
    // Counts down for the same reason: own[0] is created last and so becomes the receiver's first
    // outlet.
    for (int i = 2; i >= 0; --i)
        own[i] = outlet_new(x, i ? nullptr : "int");
    receiver* asker = receivers['1'] = receiver_new("asker");
    receiver* other = receivers['2'] = receiver_new("other");
    receiver* late = receivers['3'] = receiver_new("late");
    outlet_add(through, x);
    outlet_add(answers, asker);
    outlet_add(own[0], other);
    outlet_add(own[1], other);

    receiver_react(x, [&] {
        // During the substituted message, outlet 0 speaks through answers, so asker hears the 1
        // instead of other. Outlet 1 keeps its own cord and reaches other.
        outlet_int(own[0], 1);
        outlet_int(own[1], 2);
        if (outlet_connected(own[1], late))
            return;
        // Changes of its own cords last.
        outlet_rm(own[0], other);
        outlet_add(own[0], late);
        outlet_add(own[1], late);
        // Still goes to asker although the cords have just changed; the new cord to late shows its
        // effect once the message is over, with the 4 sent below.
        outlet_int(own[0], 3);
    });
    EXPECT_EQ(outlet_substmess(through, answers, gensym("go"), 0, nullptr), 1);
    EXPECT_EQ(heard(), "x: go\nasker: int 1\nother: int 2\nasker: int 3");
    receiver_react(x, nullptr);
    outlet_int(own[0], 4);
    EXPECT_EQ(heard(), "late: int 4");
    // The outlet has its own type again, or still, after lending its place to the grabber's cords.
    EXPECT_EQ(own[0]->type, gensym("int"));
    // One that goes meanwhile gets nothing back: another one may have its place by then.
    outlet* next = nullptr;
    receiver_react(x, [&] {
        // Frees the borrowed outlet while the message is running and at once makes another, which
        // may land at the same address. Restoring the old type or cords there would corrupt a
        // stranger, so next must end up with neither.
        freeobject(own[0]);
        next = outlet_new(asker, nullptr);
    });
    outlet_substmess(through, answers, gensym("go"), 0, nullptr);
    EXPECT_EQ(next->type, nullptr);
    EXPECT_EQ(outlet_get(next), nullptr);
    EXPECT_EQ(heard(), "x: go");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
