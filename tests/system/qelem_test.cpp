/*
 * Puts elements, deferred calls, clocks and spawned tasks into the scheduler's queues and checks
 * when, in what order and how often they run. A test queues something, then serves the ordinary
 * queue with sched_dequeue, the low-priority one with sysqelem_dequeue or the clocks with
 * pass_time, and often compares a log string to which the calls append. Two callbacks installed
 * before each test count how often the queues ask to be served; they serve nothing themselves, so
 * the test decides when a pass happens.
 */
#include "system/qelem.h"
#include "tests/support/kept.h"
#include "tests/support/scheduler.h"
#include "zub/clock.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

namespace {

std::string s_log;
// Atomic, as elements are also set from other threads, where the callbacks may then run.
std::atomic<int> s_wakeups;

// Logs its name when its element runs, then does what the test put into then. It cannot be copied,
// because the element was made with the address of this entry and a copy would share and free the
// same element.
struct entry {
    std::string name;
    qelem* element = qelem_new(this, (method)run);
    std::function<void()> then;

    explicit entry(std::string name) : name(std::move(name)) {}
    entry(const entry&) = delete;
    ~entry() { qelem_free(element); }

    static void run(entry* x) {
        s_log += x->name;
        // Calling an empty std::function throws, so entries without a follow-up have to be told
        // apart.
        if (x->then)
            x->then();
    }
};

} // namespace

class Queues : public SchedulerTest {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        s_log.clear();
        s_wakeups = 0;
        sched_set_triggerscheddequeuemethod([] { ++s_wakeups; });
        sysqelem_set_triggersysqelemdequeuemethod([] { ++s_wakeups; });
    }
    void TearDown() override {
        sched_set_triggerscheddequeuemethod(nullptr);
        sysqelem_set_triggersysqelemdequeuemethod(nullptr);
        SchedulerTest::TearDown();
    }
};

TEST_F(Queues, RunAFewElementsInEachPassAndAskForTheNext) {
    std::vector<std::unique_ptr<entry>> entries;
    for (char name : {'a', 'b', 'c', 'd', 'e'})
        entries.push_back(std::make_unique<entry>(std::string(1, name)));
    for (auto& each : entries)
        qelem_set(each->element);
    EXPECT_EQ(s_wakeups, 1);
    long before = 0;
    // Now a pass runs at most two elements. The first two passes leave something behind and raise
    // the wake-ups to 2 and 3; the third empties the queue and asks for nothing more.
    sched_setqueuethrottle(2, &before);
    const struct {
        const char* log;
        int wakeups;
    } passes[] = {{"ab", 2}, {"abcd", 3}, {"abcde", 3}, {"abcde", 3}};
    for (const auto& pass : passes) {
        sched_dequeue();
        EXPECT_EQ(s_log, pass.log);
        EXPECT_EQ(s_wakeups, pass.wakeups);
    }
    // Puts the old throttle back, and gets the one it replaces, 2, as the result.
    EXPECT_EQ(sched_setqueuethrottle(before, nullptr), 2);
}

TEST_F(Queues, LeaveRoomForEventsWhenElementsTakeLong) {
    entry slow("s"), next("n");
    slow.then = [] { std::this_thread::sleep_for(std::chrono::milliseconds(30)); };
    qelem_set(slow.element);
    qelem_set(next.element);
    // The first element sleeps for 30 ms and uses up its turn, so the pass ends before the second
    // and asks to be called again. That is the second wake-up; the first came from setting the
    // elements.
    sched_setlongestturn(1);
    sched_dequeue();
    EXPECT_EQ(s_log, "s");
    EXPECT_EQ(s_wakeups, 2);
    sched_setlongestturn(0);
    sched_dequeue();
    EXPECT_EQ(s_log, "sn");

    // So do clocks that the main thread runs.
    entry first("1"), second("2");
    first.then = slow.then;
    struct clock* const clocks[] = {clock_new(&first, (method)entry::run),
                                    clock_new(&second, (method)entry::run)};
    // Both clocks are due within the coming pass_time(2), so it is the limit, not the time, that
    // holds the second one back.
    for (struct clock* const each : clocks)
        clock_fset(each, now() + 1);
    sched_setlongestturn(1);
    pass_time(2);
    EXPECT_EQ(s_log, "sn1");
    sched_setlongestturn(0);
    pass_time(1);
    EXPECT_EQ(s_log, "sn12");
    // The clocks point to entries on the stack, so they have to go before the entries do.
    for (struct clock* const each : clocks)
        freeobject(each);
}

// The keys are up again when the queue comes to look.
TEST_F(Queues, StopTheClocksAfterAShortPressToo) {
    static long held;
    sched_set_schedshouldstopmethod([] { return held; });
    held = 1;
    // The stop is requested while held is 1, but held is 0 again when the queue is served. The
    // request itself has to be remembered, and it takes effect in sched_dequeue, not here.
    sched_notestop();
    held = 0;
    EXPECT_FALSE(sched_isstopped());
    sched_dequeue();
    EXPECT_TRUE(sched_isstopped());
    sched_restart();
    sched_dequeue();
    EXPECT_FALSE(sched_isstopped());
    sched_set_schedshouldstopmethod(nullptr);
}

TEST_F(Queues, RunAnElementOnceHoweverOftenItWasSet) {
    entry a("a"), b("b"), front("f");
    std::vector<std::thread> threads;
    // Three threads set one element before the pass, and the log still gets a single a.
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([&] { qelem_set(a.element); });
    for (auto& each : threads)
        each.join();
    // The queue grows from a to a b, then f a b, and moving b to the front gives b f a, the order
    // in the log.
    qelem_set(b.element);
    qelem_front(front.element);
    qelem_front(b.element); // moves it
    // An element set while it runs waits for the next pass. Otherwise this one would keep the
    // first pass going forever.
    a.then = [&] { qelem_set(a.element); };
    sched_dequeue();
    EXPECT_EQ(s_log, "bfa");
    a.then = nullptr;
    sched_dequeue();
    EXPECT_EQ(s_log, "bfaa");
    qelem_set(a.element);
    qelem_unset(a.element);
    sched_dequeue();
    EXPECT_EQ(s_log, "bfaa");
}

TEST_F(Queues, TakeOldPlugInsIdleElementsForOrdinaryOnes) {
    entry a("a"), b("b"), c("c");
    qelem_idleset(a.element);
    qelem_idleset(b.element);
    qelem_idlefront(c.element);
    // Appending a and b, putting c in front and taking a out leaves c and b, in the same queue
    // that sched_dequeue serves.
    qelem_idleunset(a.element);
    sched_printqueue();
    char expected[100];
    // With 64-bit addresses this needs at most 39 characters, well within the 100.
    snprintf(expected, sizeof expected, "0: %lx\n1: %lx", (unsigned long)c.element,
             (unsigned long)b.element);
    EXPECT_EQ(posted(), expected);
    sched_dequeue();
    EXPECT_EQ(s_log, "cb");
}

TEST_F(Queues, LoseNothingThatAnotherThreadWroteBeforeSetting) {
    struct counter {
        std::atomic<long> written{0};
        long seen = 0;
        qelem* element = nullptr;
    } x;
    // Relaxed access orders nothing between the threads by itself, so what the element sees
    // depends on qelem_set and the queue. The plus turns the lambda into a plain function pointer,
    // which can be cast to method.
    x.element = qelem_new(
        &x, (method) + [](counter* x) { x->seen = x->written.load(std::memory_order_relaxed); });
    constexpr long last = 200000;
    std::thread writer([&] {
        for (long i = 1; i <= last; ++i) {
            x.written.store(i, std::memory_order_relaxed);
            qelem_set(x.element);
        }
    });
    while (x.written < last)
        sched_dequeue();
    writer.join();
    // The loop can end when the last number is visible but the set after it has not happened yet.
    // After the join it has, and this pass has to deliver 200000.
    sched_dequeue();
    EXPECT_EQ(x.seen, last);
    qelem_free(x.element);
}

TEST_F(Queues, AreServedByTheEventLoopOfADialog) {
    entry dialog("d"), inner("i");
    // Serves the queue from inside a running element, as a dialog would. The inner element has to
    // run in the nested pass, and afterwards the outer pass still counts as being in the queue.
    dialog.then = [&] {
        qelem_set(inner.element);
        EXPECT_GT(s_wakeups, 1); // the loop of the dialog hears of it
        sched_dequeue();
        EXPECT_TRUE(sched_isinqueue());
    };
    qelem_set(dialog.element);
    sched_dequeue();
    EXPECT_EQ(s_log, "di");
    EXPECT_FALSE(sched_isinqueue());
}

TEST_F(Queues, WaitWhileTheyAreDisabled) {
    entry a("a");
    qelem_set(a.element);
    int reason = 0;
    // The call returns the reason that was in force before: none at first, then the address of
    // reason once nullptr enables the queue again.
    EXPECT_EQ(sched_disablequeue(&reason), nullptr);
    sched_dequeue();
    EXPECT_EQ(s_log, "");
    EXPECT_EQ(s_wakeups, 2); // try again later
    EXPECT_EQ(sched_disablequeue(nullptr), &reason);
    sched_dequeue();
    EXPECT_EQ(s_log, "a");
}

TEST_F(Queues, LetLowPriorityElementsLag) {
    static void* seen;
    void* const elements[] = {
        object_new(
            gensym("nobox"), gensym("sysqelem"), &s_log,
            (method) +
                [](std::string* log, void* element) {
                    *log += "a";
                    seen = element;
                }),
        object_new(
            gensym("nobox"), gensym("sysqelem"), &s_log,
            (method) +
                [](std::string* log, void* element) {
                    *log += "b";
                    // Setting itself while it runs does not prolong this pass, which ends at ab.
                    // It is queued once more, though, so the test has to unset it.
                    object_method(element, gensym("set")); // for the next pass
                }),
    };
    ASSERT_NE(elements[0], nullptr);
    for (void* each : elements)
        object_method(each, gensym("set"));
    object_method(elements[0], gensym("set"));
    sysqelem_dequeue();
    EXPECT_EQ(s_log, "ab");
    EXPECT_EQ(seen, elements[0]);
    object_method(elements[1], gensym("unset"));

    const double rate = sched_getflushrate();
    // At this rate the pass counts as too early: it runs nothing, leaves the element queued and
    // asks once to be tried again.
    sched_setflushrate(-1e9);
    object_method(elements[0], gensym("set"));
    s_wakeups = 0;
    sysqelem_dequeue(); // too early
    EXPECT_EQ(s_log, "ab");
    EXPECT_EQ(s_wakeups, 1);
    sched_setflushrate(rate);
    for (void* each : elements)
        freeobject(each); // also takes them out
    sysqelem_dequeue();
    EXPECT_EQ(s_log, "ab");
}

namespace {

// Writes a call as its name, a blank before each number and a semicolon, as in now 1 2; for two
// arguments. It reads the atoms as longs without looking at their type, so it needs long atoms.
void log_call(void* receiver, symbol* selector, short argc, atom* argv) {
    s_log += selector->name;
    for (short i = 0; i < argc; ++i)
        s_log += " " + std::to_string(argv[i].value.as_long);
    s_log += ";";
}

const atom s_numbers[] = {{ATYPE_LONG, {1}}, {ATYPE_LONG, {2}}};

} // namespace

TEST_F(Queues, DeferCallsToTheMainThread) {
    const auto call = (method)log_call;
    void* receiver = new_receiver();
    // On this thread defer makes the call at once, while defer_low queues it even here.
    defer(receiver, call, gensym("now"), 2, s_numbers);
    EXPECT_EQ(s_log, "now 1 2;");
    s_log.clear();
    defer_low(receiver, call, gensym("low"), 2, s_numbers);
    defer_sys_low(receiver, call, gensym("last"), 0, nullptr);
    elsewhere([&] {
        atom gone[] = {s_numbers[1]};
        defer(nullptr, call, gensym("other"), 1, gone);
        // Changed after deferring, yet the log has to show 2: the arguments are copied when the
        // call is queued.
        gone[0].value.as_long = 77;
        defer_front(receiver, call, gensym("first"), 0, nullptr);
    });
    EXPECT_EQ(s_log, "");
    sched_dequeue();
    // The call from defer_front comes first although it was queued last, and the one from
    // defer_sys_low waits for the other queue.
    EXPECT_EQ(s_log, "first;low 1 2;other 2;");
    sysqelem_dequeue();
    EXPECT_EQ(s_log, "first;low 1 2;other 2;last;");

    // Counts are 16 bits wide on their way.
    const std::vector<atom> many(40000, s_numbers[0]);
    EXPECT_EQ(defer_low(receiver, call, gensym("list"), 40000, many.data()), nullptr);
    EXPECT_NE(posted().find("40000"), std::string::npos);

    elsewhere([&] {
        // Taken as a format, the text would lose its percent sign, as "% d" is a conversion. It
        // has to arrive unchanged.
        post_sym(receiver, gensym("100% done"));
        error_sym(receiver, gensym("100% wrong"));
    });
    EXPECT_EQ(posted(), "");
    sched_dequeue();
    const std::string told = posted();
    EXPECT_NE(told.find("100% done"), std::string::npos) << told;
    EXPECT_NE(told.find("100% wrong"), std::string::npos) << told;
    freeobject(receiver);
}

TEST_F(Queues, ForgetCallsWhoseReceiverIsFreed) {
    const auto call = (method)log_call;
    static int finalised;
    // A static keeps its value when the test is repeated in one run, so it is set back here.
    finalised = 0;
    void* receiver = new_receiver();
    // Each kind is queued twice, so freeing the receiver has to drop more than the first match.
    for (int i = 0; i < 2; ++i) {
        defer_low(receiver, call, gensym("low"), 2, s_numbers);
        defer_low(receiver, call, gensym("idlepriority"), 2, s_numbers);
        defer_sys_low(receiver, call, gensym("sys"), 2, s_numbers);
        schedule_delay(receiver, call, 5, gensym("later"), 2, s_numbers);
        schedule_defer(receiver, call, 5, gensym("later"), 2, s_numbers);
        spawn_new(
            receiver, call, (method) + [](void*, symbol*, long, atom*) { ++finalised; },
            gensym("task"), 2, s_numbers, 0);
    }
    freeobject(receiver);
    pass_time(10);
    sched_dequeue();
    sysqelem_dequeue();
    EXPECT_EQ(s_log, "");
    // The tasks never run, but each still gets its final call, in which it could release what it
    // holds.
    EXPECT_EQ(finalised, 2);
}

TEST_F(Queues, KeepNothingOfWhatIsOver) {
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"an element",
         [] {
             qelem* const q = qelem_new(nullptr, (method)log_call);
             qelem_set(q);
             qelem_free(q);
         }},
        {"calls of a receiver that is freed",
         [] {
             void* const receiver = new_receiver();
             defer_low(receiver, (method)log_call, gensym("low"), 2, s_numbers);
             defer_sys_low(receiver, (method)log_call, gensym("sys"), 2, s_numbers);
             schedule_delay(receiver, (method)log_call, 5, gensym("later"), 2, s_numbers);
             freeobject(receiver);
         }},
        {"calls that were made",
         [&] {
             defer_low(nullptr, (method)log_call, gensym("low"), 2, s_numbers);
             defer_sys_low(nullptr, (method)log_call, gensym("sys"), 2, s_numbers);
             schedule_delay(nullptr, (method)log_call, 5, gensym("later"), 2, s_numbers);
             pass_time(10);
             sched_dequeue();
             sysqelem_dequeue();
             s_log.clear();
         }},
        {"tasks that go on, and one whose receiver is gone",
         [&] {
             void* const receiver = new_receiver();
             // Counts in its own argument, which has to last between turns: 2 becomes 3 and asks
             // for another turn after 5, then 4 ends the task with -1.
             const auto turn = [](void*, symbol*, long, atom* argv) -> long {
                 return ++argv->value.as_long == 3 ? 5 : -1;
             };
             spawn_new(nullptr, (method)(long (*)(void*, symbol*, long, atom*))turn, nullptr,
                       gensym("task"), 1, &s_numbers[1], 0);
             spawn_new(receiver, (method)(long (*)(void*, symbol*, long, atom*))turn, nullptr,
                       gensym("task"), 2, s_numbers, 0);
             freeobject(receiver);
             sched_dequeue();
             pass_time(10);
             sched_dequeue();
         }},
        {"a scheduler with its clocks",
         [] {
             scheduler* const s = scheduler_new();
             struct clock* const c = clock_new_withscheduler(nullptr, (method)log_call, s);
             clock_fdelay(c, 10);
             freeobject(c);
             freeobject(s);
         }},
    };
    // Reading the messages also clears them, so only the new report is searched. The difference of
    // the two numbers behind the heap's name is what is still held.
    const auto held_records = [this] { // which lie in a heap of their own
        posted();
        utils_report();
        long got = 0, freed = 0;
        const std::string told = posted(), heap = "_16mem: ";
        EXPECT_EQ(
            sscanf(told.c_str() + told.find(heap) + heap.size(), "gb %ld, fb %ld", &got, &freed),
            2);
        return got - freed;
    };
    for (const auto& [name, call] : calls) {
        SCOPED_TRACE(name);
        EXPECT_FALSE(keeps_something(call));
        // Measured after a first round, as that may create things that stay, such as symbols. Five
        // more rounds must add nothing.
        const long before = held_records();
        for (int i = 0; i < 5; ++i)
            call();
        EXPECT_EQ(held_records(), before);
    }
}

TEST_F(Queues, ScheduleCallsByTimeAndDelay) {
    const auto call = (method)log_call;
    // Queued out of order, so the order in the log has to come from the times. schedulef takes a
    // moment, the delays count from now, and a time of 0 is due at the first chance.
    schedulef(nullptr, call, now() + 1000, gensym("third"), 0, nullptr);
    schedule_fdelay(nullptr, call, 10, gensym("first"), 2, s_numbers);
    schedule_delay(nullptr, call, 20, gensym("second"), 0, nullptr);
    schedule(nullptr, call, 0, gensym("atonce"), 0, nullptr);
    pass_time(5);
    EXPECT_EQ(s_log, "atonce;");
    pass_time(1100);
    EXPECT_EQ(s_log, "atonce;first 1 2;second;third;");
}

TEST_F(Queues, HandValuesToTheScheduler) {
    static std::vector<void*> values;
    values.clear();
    schedulequeue* q = schedule_queue_new(
        nullptr, (method) + [](void*, void* value) { values.push_back(value); });
    char places[33];
    // The queue holds 32 values; the 33rd is refused with -1 and must not be delivered.
    for (int i = 0; i < 33; ++i)
        EXPECT_EQ(schedule_queue(q, places + i), i < 32 ? 0 : -1);
    pass_time(5);
    ASSERT_EQ(values.size(), 32u);
    for (int i = 0; i < 32; ++i)
        EXPECT_EQ(values[i], places + i);

    // Several producers take turns.
    values.clear();
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < 1000; ++i)
                while (schedule_queue(q, places + i % 33) != 0)
                    std::this_thread::yield();
        });
    // Stops at 3980 of 4000. The 20 that can be missing fit into the queue of 32, so no producer
    // is stuck when it is joined, and some may be left for freeobject to deliver.
    while (values.size() < 4000 - 20)
        pass_time(3);
    for (auto& each : threads)
        each.join();
    freeobject(q); // delivers what is left
    EXPECT_EQ(values.size(), 4000u);
}

TEST_F(Queues, RepeatSpawnedTasksAsTheyAsk) {
    static int turns, finalised;
    turns = finalised = 0;
    spawn_new(
        nullptr,
        (method) + [](void*, symbol*, long, atom*) -> long {
            // The answer says when to go on: 0 in the next pass, 20 after that delay, -1 not at
            // all. So the third pass below finds nothing to do until time has passed.
            const long answers[] = {0, 20, -1};
            return answers[turns++];
        },
        (method) + [](void*, symbol*, long, atom*) { ++finalised; }, gensym("task"), 0, nullptr, 0);
    sched_dequeue();
    sched_dequeue();
    sched_dequeue();
    EXPECT_EQ(turns, 2);
    pass_time(30);
    sched_dequeue();
    EXPECT_EQ(turns, 3);
    EXPECT_EQ(finalised, 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
