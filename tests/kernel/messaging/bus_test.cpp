/*
 * Sends messages through a named bus to receivers on two schedulers that the tests run by hand,
 * and checks who heard what, in which order, and when completion functions ran. The main thread
 * reaches receivers at once, while a thread that belongs to one scheduler leaves messages for the
 * other, where they wait until it runs. The log of what was heard is shared and emptied by reading
 * it, so each check sees what came since the one before. Receivers that join are remembered by the
 * fixture, which takes them off the bus before it frees them.
 */
#include "tests/support/kernel.h"
#include "tests/support/receiver.h"
#include "zub/atom.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <atomic>
#include <thread>
#include <vector>

// Two schedulers of their own, run by hand, and a bus with receivers on them.
class Buses : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        // Reading empties the log, so nothing from an earlier test is left in it.
        heard();
        through_initclass();
        bus = through_new(name);
        ASSERT_NE(bus, nullptr);
        for (scheduler*& s : scheds)
            s = scheduler_new();
    }

    void TearDown() override {
        // Receivers leave before they are freed, and the schedulers they were added under go last.
        for (auto& [x, sched] : joined) {
            through_rm(bus, sched, x);
            freeobject(x);
        }
        through_detach(bus);
        // The fixture was the last user, so the symbol must be unbound again.
        EXPECT_EQ(name->thing, nullptr);
        for (scheduler* s : scheds)
            freeobject(s);
        KernelTest::TearDown();
    }

    receiver* join(const char* who, scheduler* sched) {
        receiver* x = receiver_new(who);
        while (through_add(bus, sched, x)) // busy: somebody sends
            std::this_thread::yield();
        joined.push_back({x, sched});
        return x;
    }

    // Takes the receiver off the bus and out of the list, so that TearDown doesn't free it a
    // second time. The pointer is dead afterwards; a receiver that isn't in the list is ignored.
    void leave(receiver* x) {
        for (size_t i = 0; i < joined.size(); ++i) {
            if (joined[i].first != x)
                continue;
            through_rm(bus, joined[i].second, x);
            freeobject(x);
            joined.erase(joined.begin() + i);
            return;
        }
    }

    // Everything that waits.
    static void run(scheduler* sched) { scheduler_run(sched, 1e12); }

    // As a clock of this scheduler would.
    void send_from(scheduler* sched, std::function<void()> send) {
        // Joining at once makes the call synchronous: what the function captures by reference
        // stays alive, and its messages are sent before the next check.
        std::thread([&] {
            scheduler_set(sched);
            send();
            scheduler_set(nullptr);
        }).join();
    }

    symbol* name = gensym("test bus");
    through* bus;
    scheduler* scheds[2];
    std::vector<std::pair<receiver*, scheduler*>> joined;
    int completed = 0;
};

// No scheduler runs here, yet all four hear each message. Under one scheduler the latest to join
// hears first, hence c before b.
TEST_F(Buses, ReachEveryReceiverAtOnceFromTheMainThread) {
    join("anywhere", nullptr);
    join("a", scheds[0]);
    join("b", scheds[1]);
    join("c", scheds[1]);
    atom atoms[2];
    atom_setlong(&atoms[0], 1);
    atom_setlong(&atoms[1], 2);
    const struct {
        std::function<void()> send;
        const char* message;
    } cases[] = {
        {[&] { through_bang(bus); }, "bang"},
        {[&] { through_int(bus, 3); }, "int 3"},
        {[&] { through_float(bus, 1.5); }, "float 1.5"},
        {[&] { through_list(bus, gensym("list"), 2, atoms); }, "list 1 2"},
        {[&] { through_anything(bus, gensym("go"), 1, atoms); }, "go 1"},
    };
    for (const auto& c : cases) {
        c.send();
        std::string m = c.message;
        EXPECT_EQ(heard(), "anywhere: " + m + "\na: " + m + "\nc: " + m + "\nb: " + m);
    }
}

TEST_F(Buses, CrossToAnotherSchedulerThroughItsClockInOrder) {
    join("a", scheds[0]);
    join("b", scheds[1]);
    // Messages carry the sender's time, 15. The other scheduler is still at 10, so running it to
    // 14 delivers nothing.
    scheduler_settime(scheds[0], 15);
    scheduler_settime(scheds[1], 10);
    send_from(scheds[0], [&] {
        through_int(bus, 1);
        through_int(bus, 2);
        atom three;
        atom_setlong(&three, 3);
        through_scheduler_sendit_extended(
            bus, scheds[0], nullptr, 0, gensym("int"), 1, &three,
            [](void* count) { ++*(int*)count; }, &completed);
        // This flag drops the message for receivers that would have to wait: a hears 4 but b
        // doesn't.
        through_scheduler_int(bus, scheds[0], nullptr, THROUGH_NODEFER, 4);
    });
    EXPECT_EQ(heard(), "a: int 1\na: int 2\na: int 3\na: int 4");
    EXPECT_EQ(completed, 0);
    scheduler_run(scheds[1], 14);
    EXPECT_EQ(heard(), "");
    run(scheds[1]);
    EXPECT_EQ(heard(), "b: int 1\nb: int 2\nb: int 3");
    EXPECT_EQ(completed, 1);

    // Chained to the global scheduler, both run on one thread.
    for (scheduler* s : scheds)
        scheduler_chaintoglobal(s, 1);
    // Now b hears the message without its scheduler being run.
    send_from(scheds[0], [&] { through_int(bus, 5); });
    EXPECT_EQ(heard(), "a: int 5\nb: int 5");
}

TEST_F(Buses, CallTheCompletionFunctionOnceAfterTheLastDelivery) {
    auto complete = [](void* count) { ++*(int*)count; };
    // Resets the count first, so that 1 means exactly one completion for this message.
    auto send = [&](scheduler* from) {
        completed = 0;
        through_scheduler_sendit_extended(bus, from, nullptr, 0, gensym("bang"), 0, nullptr,
                                          complete, &completed);
    };
    send(nullptr); // no receivers
    EXPECT_EQ(completed, 1);
    receiver* a = join("a", scheds[0]);
    join("b", scheds[1]);
    send(nullptr);
    EXPECT_EQ(completed, 1);

    // No receiver belongs to this scheduler, so both a and b have to wait and completion needs
    // both runs.
    scheduler* third = scheduler_new();
    std::thread([&] { send(third); }).join();
    EXPECT_EQ(completed, 0);
    run(scheds[0]);
    EXPECT_EQ(completed, 0);
    run(scheds[1]);
    EXPECT_EQ(completed, 1);

    // Only b is served here; the message still waits for a, which keeps the count at 0.
    std::thread([&] { send(third); }).join();
    run(scheds[1]);
    EXPECT_EQ(completed, 0);
    leave(a); // the message has nobody left to reach
    EXPECT_EQ(completed, 1);
    freeobject(third);
}

TEST_F(Buses, LetTheLastReceiverLeaveFromInsideItsMessage) {
    receiver* a = join("a", scheds[0]);
    // The reaction frees the receiver while the bus is still delivering to it, so the bus may not
    // touch it or its peer afterwards.
    receiver_react(a, [&] { leave(a); });
    through_bang(bus);
    EXPECT_EQ(heard(), "a: bang");
    EXPECT_EQ(through_findpeer(bus, scheds[0]), nullptr);

    receiver* b = join("b", scheds[1]);
    receiver_react(b, [&] { leave(b); });
    // Both messages are waiting when b leaves during the first, so the second must find nobody.
    send_from(scheds[0], [&] {
        through_int(bus, 1);
        through_int(bus, 2);
    });
    run(scheds[1]);
    EXPECT_EQ(heard(), "b: int 1");
    EXPECT_EQ(through_findpeer(bus, scheds[1]), nullptr);
}

TEST_F(Buses, LastUntilTheLastUserLeaves) {
    // The bus now has two users, so one detach leaves it bound to its name.
    EXPECT_EQ(through_new(name), bus);
    through_detach(bus);
    EXPECT_EQ(name->thing, bus);

    receiver* x = receiver_new("x");
    symbol* taken = gensym("taken by another");
    // A symbol bound to something that isn't a bus is refused with a posted line. The binding is
    // undone before x is freed, or the symbol would keep a dangling pointer.
    taken->thing = x;
    EXPECT_EQ(through_new(taken), nullptr);
    EXPECT_EQ(posted(), "taken by another: already exists");
    taken->thing = nullptr;
    freeobject(x);

    atom* data = through_newdata(bus, 2);
    long count = 0;
    EXPECT_EQ(through_getdata(bus, &count), data);
    EXPECT_EQ(count, 2);

    // A receiver that is the bus's last user.
    symbol* other = gensym("short-lived");
    through* short_lived = through_new(other);
    receiver* r = receiver_new("r");
    through_add(short_lived, nullptr, r);
    // Both the receiver and the last user go while through_bang is still running on this bus. The
    // receiver itself is freed after the call returns.
    receiver_react(r, [&] {
        through_rm(short_lived, nullptr, r);
        through_detach(short_lived);
    });
    through_bang(short_lived);
    EXPECT_EQ(other->thing, nullptr);
    freeobject(r);
}

// Both schedulers send to each other on threads of their own, while receivers come and go.
TEST_F(Buses, BearReceiversThatComeAndGo) {
    // The counter is atomic because the main thread reads it while a scheduler's thread increases
    // it.
    struct sender {
        through* bus;
        struct clock* timer;
        std::atomic<long>* completed;
        std::atomic<long> sent;
    };
    std::atomic<long> completed_all = 0;
    std::atomic<bool> done = false;
    sender senders[2];
    std::vector<std::thread> threads;
    // Each tick sends one bang, counts it and sets the clock again, which keeps messages flowing
    // until the threads stop. The plus turns the lambda into a plain function pointer, which the
    // cast to method needs.
    auto send = +[](sender* x) {
        through_scheduler_sendit_extended(
            x->bus, scheduler_get(), nullptr, 0, gensym("bang"), 0, nullptr,
            [](void* count) { ++*(std::atomic<long>*)count; }, x->completed);
        ++x->sent;
        clock_fdelay(x->timer, 1);
    };
    for (int i = 0; i < 2; ++i) {
        senders[i].bus = bus;
        senders[i].completed = &completed_all;
        senders[i].timer = clock_new_withscheduler(&senders[i], (method)send, scheds[i]);
        clock_fdelay(senders[i].timer, 0);
        // The index is captured by value because the loop changes it while the thread runs.
        threads.emplace_back([&, i] {
            scheduler_set(scheds[i]);
            for (double now = 0; !done; scheduler_run(scheds[i], now + 1))
                scheduler_gettime(scheds[i], &now);
        });
    }
    // Goes on until each sender has sent 10 times. The two indices pass through all four pairs of
    // schedulers: 0 0, 1 0, 0 1, 1 1.
    for (int i = 0; i < 200 || senders[0].sent < 10 || senders[1].sent < 10; ++i) {
        receiver* x = join("x", scheds[i % 2]);
        receiver* y = join("y", scheds[i / 2 % 2]);
        leave(x);
        leave(y);
        sched_dequeue();
    }
    // Clocks tick on these threads, so they have to end before the clocks are freed.
    done = true;
    for (std::thread& t : threads)
        t.join();
    for (sender& s : senders)
        freeobject(s.timer);
    sched_dequeue(); // peers that were left for the main thread
    EXPECT_EQ(through_findpeer(bus, scheds[0]), nullptr);
    EXPECT_EQ(through_findpeer(bus, scheds[1]), nullptr);
    // A message completes once even if its receivers left before it arrived.
    EXPECT_EQ(completed_all, senders[0].sent + senders[1].sent);
    heard();
}

TEST_F(Buses, TellTheHandler) {
    // Static, so that the lambda can reach it without a capture and still become a method.
    static std::string told;
    told.clear();
    zubclass* c = class_new("send_handler", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addmethod(
        c,
        (method) +
            [](void*, symbol* name, symbol* selector, long argc, atom* argv) {
                told += name->name + std::string(" ") + selector->name + std::to_string(argc);
            },
        "handlesend", ATYPE_CANT, 0);
    void* handler = object_alloc(c);
    through_scheduler_int(bus, nullptr, handler, 0, 7);
    // The 1 is the number of atoms, not the value 7 that was sent.
    EXPECT_EQ(told, "test bus int1");
    freeobject(handler);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
