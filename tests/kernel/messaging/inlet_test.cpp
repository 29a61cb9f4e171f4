/*
 * Exercises inlets and proxies by sending through real outlets and comparing two logs: heard() for
 * what receivers got and posted() for complaints. Reading a log also empties it, so an expectation
 * covers just what happened since the last read. Inlets keeps the receivers it makes in a list and
 * frees them in TearDown; Proxies adds owners with two proxies, deletes the proxies first and then
 * lets Inlets free the owners. Callbacks set with receiver_react run in the middle of a delivery,
 * which is how the tests delete, nest and overlap messages.
 */
#include "tests/support/kernel.h"
#include "tests/support/receiver.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/connection.h"
#include "zub/inlet.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <atomic>
#include <thread>
#include <vector>

class Inlets : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        // Drops what an earlier test left in the log.
        heard();
    }

    void TearDown() override {
        for (receiver* x : made)
            freeobject(x);
        KernelTest::TearDown();
    }

    receiver* make(const char* name, Understands what = Understands::everything) {
        made.push_back(receiver_new(name, what));
        return made.back();
    }

    void free_now(receiver* x) {
        // Taken out of the list first, or TearDown would free it a second time.
        std::erase(made, x);
        freeobject(x);
    }

    std::vector<receiver*> made;
};

TEST_F(Inlets, CallTheirNumberedMethod) {
    receiver* x = make("x", Understands::numbers);
    inlet* in9 = intin(x, 9);
    inlet* ft2 = floatin(x, 2);
    // 0 and 10 lie just past the ends of the accepted range, so both calls give null and post a
    // line.
    EXPECT_EQ(intin(x, 0), nullptr);
    EXPECT_EQ(floatin(x, 10), nullptr);
    EXPECT_EQ(posted(), "- external object error:\ninlet 0 out of range\n"
                        "- external object error:\ninlet 10 out of range");
    outlet* out = outlet_new(make("sender"), nullptr);
    outlet_add(out, in9);
    // An int inlet cuts a float toward zero, so 2.9 gives 2 and -2.9 gives -2. 1e300 doesn't fit a
    // long and is expected as the smallest one.
    outlet_float(out, 2.9);
    outlet_float(out, -2.9);
    outlet_float(out, 1e300);
    outlet_int(out, 4);
    EXPECT_EQ(heard(), "x: in9 2\nx: in9 -2\nx: in9 -9223372036854775808\nx: in9 4");
    outlet_rm(out, in9);
    outlet_add(out, ft2);
    outlet_int(out, 3);
    outlet_float(out, 1.5);
    EXPECT_EQ(heard(), "x: ft2 3\nx: ft2 1.5");
}

TEST_F(Inlets, ComplainAboutOtherMessages) {
    receiver* x = make("x", Understands::numbers);
    inlet* in = intin(x, 1);
    inlet* bang = inlet4(x, x, "bang", "int");
    atom one[1];
    atom_setlong(one, 1);
    // For bang, int and float the line ends in the type the inlet wants; a list is named without
    // it, and a selector such as go isn't named at all.
    const struct {
        inlet* target;
        const char* selector;
        long count;
        const char* line;
    } cases[] = {
        {in, "bang", 0, "inlet: bang: wrong message int"},
        {bang, "int", 1, "inlet: int: wrong message or type bang"},
        {bang, "float", 1, "inlet: float: wrong message or type bang"},
        {in, "list", 1, "inlet: list: wrong message or type"},
        {in, "go", 1, "inlet: wrong message or type"},
    };
    for (const auto& c : cases) {
        typedmess(c.target, gensym(c.selector), c.count, one);
        EXPECT_EQ(posted(), c.line);
    }
    // A refused message must not reach x either.
    EXPECT_EQ(heard(), "");
}

TEST_F(Inlets, ShareAListTheObjectLast) {
    receiver* x = make("x", Understands::numbers);
    intin(x, 2);
    floatin(x, 1);
    outlet* out = outlet_new(make("sender"), nullptr);
    outlet_add(out, x);
    atom atoms[4];
    atom_setlong(&atoms[0], 1);
    atom_setfloat(&atoms[1], 2.5);
    atom_setsym(&atoms[2], gensym("foo"));
    atom_setlong(&atoms[3], 4);
    // The object takes atom 0 and its inlets take the next ones from the left, but the object is
    // served last. In 1 2.5 foo 4, ft1 gets 2.5, in2 gets nothing from the symbol, 4 has no inlet
    // left, and then x gets int 1.
    outlet_list(out, nullptr, 4, atoms);
    EXPECT_EQ(heard(), "x: ft1 2.5\nx: int 1");
    atom_setfloat(&atoms[0], 0.5);
    atom_setlong(&atoms[2], 3);
    outlet_list(out, nullptr, 4, atoms);
    EXPECT_EQ(heard(), "x: ft1 2.5\nx: in2 3\nx: float 0.5");
    atom_setsym(&atoms[0], gensym("foo"));
    // A lone symbol and an empty list are both dropped without a complaint.
    outlet_list(out, nullptr, 1, atoms);
    outlet_list(out, nullptr, 0, atoms);
    EXPECT_EQ(heard() + posted(), "");
}

TEST_F(Inlets, ShareAListThoughAnAtomFreesOthers) {
    atom atoms[4];
    for (long i = 0; i < 4; ++i)
        atom_setlong(&atoms[i], i);
    receiver* x = make("x", Understands::numbers);
    intin(x, 3);
    inlet* second = intin(x, 2);
    intin(x, 1);
    outlet* out = outlet_new(make("sender"), nullptr);
    outlet_add(out, x);
    // Runs while in1 is being served. second is set to null before the delete, so the later
    // messages of this list don't delete it again. With in2 gone, in3 moves up one place and gets
    // 2 instead of 3.
    receiver_react(x, [&] {
        if (second)
            inlet_delete(std::exchange(second, nullptr));
    });
    outlet_list(out, nullptr, 4, atoms);
    EXPECT_EQ(heard(), "x: in1 1\nx: in3 2\nx: int 0");

    // Freeing x in the middle of a list has to end the delivery, so nothing follows in1. The cord
    // goes first so that out, which belongs to the sender, keeps no pointer to x.
    receiver_react(x, [&] {
        outlet_rm(out, x);
        free_now(x);
    });
    outlet_list(out, nullptr, 4, atoms);
    EXPECT_EQ(heard() + posted(), "x: in1 1");
}

// The extension hangs on the first inlet, or on a container when there is none.
TEST_F(Inlets, KeepTheObjectsExtension) {
    receiver* x = make("x", Understands::numbers);
    symbol* key = gensym("kept");
    // The object itself counts as inlet 0, so without further inlets the count is 1, and index
    // count is the first that gives null.
    auto expect_kept = [&](long count) {
        long value = 0;
        EXPECT_EQ(object_obex_lookuplong(x, key, &value), 0);
        EXPECT_EQ(value, 42);
        EXPECT_EQ(inlet_count(x), count);
        EXPECT_EQ(inlet_nth(x, 0), x);
        EXPECT_EQ(inlet_nth(x, count), nullptr);
    };
    object_obex_storelong(x, key, 42);
    expect_kept(1);
    inlet* second = intin(x, 2);
    expect_kept(2);
    // Made after in2 but placed before it, as the order array below expects.
    inlet* first = intin(x, 1);
    inlet* third = inlet_append(x, x, nullptr, nullptr);
    inlet* between = inlet_insert_after(x, x, nullptr, nullptr, first);
    inlet* order[] = {first, between, second, third};
    for (long i = 0; i < 4; ++i)
        EXPECT_EQ(inlet_nth(x, i + 1), order[i]);
    // Deletes from the left, so each round removes the inlet that carries the extension and the
    // stored 42 has to move on. The count falls from 5 to 2, and the last delete leaves the object
    // without inlets.
    for (long i = 0; i < 4; ++i) {
        expect_kept(5 - i);
        inlet_delete(order[i]);
    }
    expect_kept(1);
    inlet_append(x, x, nullptr, nullptr);
    expect_kept(2);
    EXPECT_EQ(posted(), "");
}

TEST_F(Inlets, KnowTheOutletsConnectedToThem) {
    receiver* x = make("x", Understands::numbers);
    inlet* in = intin(x, 1);
    outlet* a = outlet_new(make("a"), nullptr);
    outlet* b = outlet_new(make("b"), nullptr);
    outlet_add(a, in);
    outlet_add(b, in);
    ASSERT_NE(in->back_connections, nullptr);
    // The newest cord is at the head, so b comes before a. function holds the outlet and target
    // the outlet's own connection record.
    EXPECT_EQ((void*)in->back_connections->function, b);
    EXPECT_EQ(in->back_connections->target, b->connections);
    outlet_rm(b, in);
    EXPECT_EQ((void*)in->back_connections->function, a);
    // The cord from b is already gone, so this second disconnect finds nothing and is reported.
    inlet_notify(in, b, nullptr);
    EXPECT_EQ(posted(), "disconnect: not in inlet\ninlet:\n \noutlet");
    inlet_delete(in); // a forgets it
    EXPECT_EQ(a->connections, nullptr);
}

// An object with two proxies that reports which inlet each message came through.
class Proxies : public Inlets {
protected:
    // proxy[0] stands for inlet 1 and proxy[1] for inlet 2. Both are given the address of
    // x->inlet, which holds the number while a message is delivered.
    struct Owner {
        receiver* x;
        outlet* out;
        void* proxy[2];
    };

    Owner make_owner(const char* name) {
        Owner o = {make(name), nullptr, {}};
        o.out = outlet_new(o.x, nullptr);
        o.proxy[1] = proxy_new(o.x, 2, &o.x->inlet);
        o.proxy[0] = proxy_new(o.x, 1, &o.x->inlet);
        proxies.insert(proxies.end(), {o.proxy[0], o.proxy[1]});
        return o;
    }

    void TearDown() override {
        for (void* x : proxies)
            proxy_delete(x);
        Inlets::TearDown();
    }

    // Returns the outlet so that a call can stand inside an initializer.
    static outlet* cord(outlet* from, void* proxy) {
        outlet_add(from, proxy_getinletptr(proxy));
        return from;
    }

    std::vector<void*> proxies;
};

TEST_F(Proxies, TellTheInletInNestedSends) {
    Owner a = make_owner("a"), b = make_owner("b");
    outlet* start = cord(outlet_new(make("sender"), nullptr), a.proxy[1]);
    cord(a.out, b.proxy[0]);
    outlet_add(b.out, a.x);
    std::string seen;
    int depth = 0;
    // The first send enters a at inlet 2 (a2). a sends to inlet 1 of b, where b reads 1 and a
    // reads 0 (b10). b sends straight to a (a0), which returns at once because depth is no longer
    // 0. Back in b the number is still 1 (b1), and back in a both ways of asking give 2 (a22).
    receiver_react(a.x, [&] {
        seen += "a" + std::to_string(proxy_getinlet(a.x));
        if (depth++)
            return;
        outlet_int(a.out, 1);
        seen += "a" + std::to_string(proxy_getinlet(a.x)) + std::to_string(a.x->inlet);
    });
    receiver_react(b.x, [&] {
        seen += "b" + std::to_string(proxy_getinlet(b.x)) + std::to_string(proxy_getinlet(a.x));
        outlet_int(b.out, 2);
        seen += "b" + std::to_string(proxy_getinlet(b.x));
    });
    outlet_int(start, 0);
    EXPECT_EQ(seen, "a2b10a0b1a22");
    EXPECT_EQ(proxy_getinlet(a.x), 0);
    EXPECT_EQ(a.x->inlet, 0);

    a.x->inlet = 7; // whatever the object kept there comes back
    seen.clear();
    // depth is still 2 from the first send, so a returns after its first note and sends nothing
    // on.
    outlet_int(start, 0);
    EXPECT_EQ(seen, "a2");
    EXPECT_EQ(a.x->inlet, 7);
    a.x->inlet = 0;

    // Straight back into its own left inlet.
    outlet_rm(a.out, proxy_getinletptr(b.proxy[0]));
    outlet_add(a.out, a.x);
    seen.clear();
    depth = 0;
    outlet_int(start, 0);
    EXPECT_EQ(seen, "a2a0a22");
}

TEST_F(Proxies, TellTheInletOnTwoThreadsAtOnce) {
    Owner a = make_owner("a");
    outlet* out[2] = {cord(outlet_new(make("s"), nullptr), a.proxy[0]),
                      cord(outlet_new(make("t"), nullptr), a.proxy[1])};
    std::atomic<int> inside = 0;
    std::atomic<int> right = 0;
    // One copy per thread: both threads run the same callback, and each has to compare with the
    // inlet it sent to.
    static thread_local long expected;
    receiver_react(a.x, [&] {
        ++inside;
        // Holds each thread until the other is inside too, so a number kept in one shared place
        // would be wrong for one of them. If the two deliveries ran one after the other, this loop
        // would not end.
        while (inside < 2) // both are in the message now
            std::this_thread::yield();
        right += proxy_getinlet(a.x) == expected;
    });
    auto send = [&](int i) {
        expected = i + 1;
        outlet_int(out[i], 0);
    };
    std::thread other(send, 1);
    send(0);
    other.join();
    EXPECT_EQ(right, 2);
}

TEST_F(Proxies, PassEveryMessageOn) {
    Owner a = make_owner("a");
    outlet* out = cord(outlet_new(make("sender"), nullptr), a.proxy[0]);
    atom atoms[2];
    atom_setlong(&atoms[0], 1);
    atom_setlong(&atoms[1], 2);
    outlet_bang(out);
    outlet_int(out, 3);
    outlet_float(out, 4.5);
    outlet_list(out, nullptr, 2, atoms);
    outlet_anything(out, gensym("go"), 1, atoms);
    EXPECT_EQ(heard(), "a: bang\na: int 3\na: float 4.5\na: list 1 2\na: go 1");

    receiver* f = make("f", Understands::floats);
    // This proxy gets no address for its inlet number and still has to deliver.
    void* proxy = proxy_new(f, 1, nullptr);
    proxies.push_back(proxy);
    outlet_add(out, proxy_getinletptr(proxy));
    outlet_rm(out, proxy_getinletptr(a.proxy[0]));
    outlet_int(out, 3);
    EXPECT_EQ(posted(), "floats doesn't understand \"int\"");
    // A cord into a proxy is checked beforehand: with this owner a list outlet may connect and a
    // bang outlet may not.
    EXPECT_EQ(outlet_canadd(outlet_new(f, "list"), proxy_getinletptr(proxy)), 1);
    EXPECT_EQ(outlet_canadd(outlet_new(f, "bang"), proxy_getinletptr(proxy)), 0);
}

TEST_F(Proxies, LeaveAnOwnerAloneThatWasFreedByTheMessage) {
    Owner a = make_owner("a");
    outlet* out = cord(outlet_new(make("sender"), nullptr), a.proxy[0]);
    bool only_proxy = true;
    // Deletes the very proxy that is delivering the message. The list is cleared so that TearDown
    // doesn't delete the proxies again.
    receiver_react(a.x, [&] {
        for (void* x : proxies)
            proxy_delete(x);
        proxies.clear();
        if (!only_proxy)
            free_now(a.x);
    });
    // In this round the owner outlives its proxies, so its inlet field has to be back at 0. In the
    // next one the owner is freed too: nothing may be written back to it, and the test can't read
    // it, so the emptied list serves as proof that the callback ran.
    outlet_int(out, 1);
    EXPECT_EQ(a.x->inlet, 0);
    only_proxy = false;
    a.proxy[0] = proxy_append(a.x, 1, &a.x->inlet);
    proxies.push_back(a.proxy[0]);
    cord(out, a.proxy[0]);
    outlet_int(out, 1);
    EXPECT_EQ(proxies.size(), 0u);
}

TEST_F(Proxies, CanMoveToAnotherInlet) {
    Owner a = make_owner("a");
    inlet* old = (inlet*)proxy_getinletptr(a.proxy[0]);
    inlet* in = inlet_append(a.x, a.x, nullptr, nullptr);
    EXPECT_EQ(proxy_setinletptr(a.proxy[0], in), old);
    EXPECT_EQ(old->receiver, a.x);
    EXPECT_EQ(in->receiver, a.proxy[0]);
    // The proxy serves the new inlet now, so the old one is left to the caller to delete.
    inlet_delete(old);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
