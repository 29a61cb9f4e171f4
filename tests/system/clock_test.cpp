/*
 * Sets clocks, moves the time on with pass_time or scheduler_run, and checks which functions ran,
 * in what order, and what time they saw. Many tests use notes, which append their names to the
 * fixture's log as they fire, so that a string such as "cbae" records the order. Set clocks wait
 * in linked lists, and pending counts those on the global scheduler. Tests that change an upcall,
 * the poll throttle or the stopped state put it back, as these outlive a single test.
 */
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "system/clock.h"
#include "tests/support/scheduler.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/timerthread.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <string>
#include <utility>
#include <vector>

namespace {

// Notes its name, and the time that it sees, when its clock fires.
struct note {
    std::string* log;
    std::string name;
    struct clock* timer = nullptr;
    double seen = 0;

    note(std::string* log, std::string name)
        : log(log), name(std::move(name)), timer(clock_new(this, (method)fire)) {}
    // The clock was given this address to call back with, so a note must stay where it is. A copy
    // would also free the same timer twice.
    note(note&&) = delete;
    // The timer may be null here, as one test frees it early and leaves null in its place.
    ~note() { freeobject(timer); }

    static void fire(note* self) {
        *self->log += self->name;
        clock_getftime(&self->seen);
    }
};

// Walks the list itself, so a clock that was linked in twice would count twice or never let the
// walk end.
long pending() {
    long count = 0;
    for (const struct clock* c = *scheduler_getclkset(nullptr); c != nullptr; c = c->next)
        ++count;
    return count;
}

} // namespace

class Clocks : public SchedulerTest {
protected:
    std::string log;
};

TEST_F(Clocks, FireInOrderOfTimeThenOfSetting) {
    note a(&log, "a"), b(&log, "b"), c(&log, "c"), d(&log, "d"), e(&log, "e");
    // The last argument is an offset that sorts e behind clocks of the same time, even though it
    // is set first here.
    clock_fdelay2(e.timer, 10, 1);
    clock_fset(a.timer, now() + 10);
    clock_fset(b.timer, now() + 10);
    clock_fset(c.timer, now() + 5);
    clock_fset(d.timer, now() + 500);
    clock_fset(a.timer, now() + 10); // again: now behind b
    clock_fset(e.timer, now() + 10);
    clock_fset2(e.timer, now() + 10, 1);
    // Eight calls for five clocks: setting a clock again moves it instead of adding a second
    // entry.
    EXPECT_EQ(pending(), 5);
    pass_time(11);
    // c is due at 5, the others at 10. Of these b comes first because a was set again after it,
    // and e is last by its offset.
    EXPECT_EQ(log, "cbae");
    EXPECT_TRUE(clock_isset_nolock(d.timer));
    // d still had time left until 500. Once unset, it must stay silent although 1000 more pass.
    clock_unset(d.timer);
    pass_time(1000);
    EXPECT_EQ(log, "cbae");
}

// Keeps a sorted vector beside the scheduler's list, makes the same random changes to both and
// compares them. No time is passed in between, so no clock leaves the list by firing.
TEST_F(Clocks, StaySortedWhateverIsSetAndUnset) {
    // The fixed seed gives the same sequence on each run, so a failure can be repeated.
    std::mt19937 random(7);
    std::vector<struct clock*> clocks(500);
    for (struct clock*& c : clocks)
        c = clock_new(
            nullptr, (method) + [](void*) {});
    std::vector<std::pair<double, struct clock*>> expected;
    for (int turn = 0; turn < 20000; ++turn) {
        struct clock* c = clocks[random() % clocks.size()];
        // The old entry goes first in either case, since a clock that is set again must not remain
        // at its former place.
        std::erase_if(expected, [&](const auto& each) { return each.second == c; });
        if (random() % 3 == 0) {
            clock_unset(c);
        } else {
            // With 500 clocks and just 50 different delays, many share a time, which tests the
            // order among equals.
            const double t = now() + 1 + random() % 50;
            clock_fset(c, t);
            // upper_bound finds the place behind equal times, so whichever was set first stays in
            // front. lower_bound would turn that around.
            const auto behind =
                std::upper_bound(expected.begin(), expected.end(), t,
                                 [](double t, auto& each) { return t < each.first; });
            expected.insert(behind, {t, c});
        }
        if (turn % 100 == 0) {
            struct clock* at = *scheduler_getclkset(nullptr);
            for (const auto& each : expected) {
                // Has to be an ASSERT: if the list is too short, at is null and the next line
                // would read through it.
                ASSERT_EQ(at, each.second);
                at = at->next;
            }
            // The list must also end here, or a clock that was unset is still in it.
            ASSERT_EQ(at, nullptr);
        }
    }
    for (struct clock* c : clocks)
        freeobject(c);
}

// The clock's function tries the scheduler's mutex, sets another clock and frees its own, each of
// which could block or break the list if the scheduler held its lock during the call.
TEST_F(Clocks, MayFreeThemselvesAndSetOthersWithoutADeadlock) {
    struct self {
        struct clock* timer;
        struct clock* other;
        bool locked;
    } x = {};
    x.other = clock_new(
        nullptr, (method) + [](void*) {});
    x.timer = clock_new(
        &x, (method) + [](self* x) {
            systhread_mutex* mutex = scheduler_get_clock_mutex(nullptr);
            // A nonzero result means that the mutex could not be taken, so somebody held it while
            // the function ran.
            x->locked = systhread_mutex_trylock(mutex) != 0;
            // Gives the mutex back before the calls below, which may need it.
            if (!x->locked)
                systhread_mutex_unlock(mutex);
            clock_fdelay(x->other, 5);
            freeobject(x->timer);
            x->timer = nullptr;
        });
    // A delay below zero counts as due at once, so passing 1 is enough.
    clock_delay(x.timer, -5);
    pass_time(1);
    EXPECT_EQ(x.timer, nullptr);
    EXPECT_FALSE(x.locked);
    EXPECT_TRUE(clock_isset_nolock(x.other));
    freeobject(x.other);
}

// A clock that is less than 25 late sees the time it was set for, as if it had been punctual. From
// 25 on it sees the real one: 24 late gives due, 25 late gives now().
TEST_F(Clocks, SeeTheirOwnTimeUnlessTheyAreTooLate) {
    note x(&log, "x");
    for (const double late : {0.0, 24.0, 25.0, 200.0}) {
        SCOPED_TRACE(late);
        const double due = now() + 10;
        clock_fset(x.timer, due);
        pass_time(10 + late);
        // The machine may have rested, too.
        EXPECT_GE(now() - due, late);
        // Works with the lateness that really came about instead of late, because a pause of the
        // machine can push 24 over the limit.
        EXPECT_EQ(x.seen, now() - due < 25 ? due : now());
    }
}

TEST_F(Clocks, LeaveWhatIsOverTheThrottleForTheNextPoll) {
    long before = 0;
    // Lets three clocks run in one poll and keeps the former limit in before, for the end of the
    // test.
    sched_setpollthrottle(3, &before);
    std::vector<std::unique_ptr<note>> notes;
    for (int i = 0; i < 5; ++i) {
        notes.push_back(std::make_unique<note>(&log, std::to_string(i)));
        clock_delay(notes.back()->timer, 0);
    }
    pass_time(5);
    EXPECT_EQ(log, "012");
    // No time passes, but there is another poll, which takes the two clocks left over, in their
    // order.
    pass_time(0);
    EXPECT_EQ(log, "01234");
    // Returns the limit that it replaces, hence 3.
    EXPECT_EQ(sched_setpollthrottle(before, nullptr), 3);
}

// As after a division by zero.
TEST_F(Clocks, LeaveOthersTheirTurnWhenTheirTimeIsNoNumber) {
    // Static because a lambda that becomes a plain function pointer can't capture anything.
    static struct clock* restless;
    restless = clock_new(
        nullptr, (method) + [](void*) { clock_fdelay(restless, NAN); });
    note other(&log, "other");
    // Comparisons such as less-than are false for NAN, so it has no natural place in a sorted
    // list. The function sets the same delay again whenever it fires, and a poll that kept running
    // it would never reach the other clock.
    clock_fdelay(restless, NAN);
    clock_fdelay(other.timer, 10);
    for (int i = 0; i < 20; ++i)
        pass_time(1);
    EXPECT_EQ(log, "other");
    freeobject(restless);
}

// On its scheduler or the global one.
TEST_F(Clocks, EndWithTheirOwner) {
    // Tries three combinations of owner and clock scheduler. Freeing the owner must take its
    // clocks off whichever list they are on, while the clock objects themselves stay valid until
    // they are freed below.
    static bool fired;
    for (const bool ownowner : {false, true})
        for (const bool ownclock : {false, true}) {
            if (ownclock && !ownowner)
                continue; // on a third one they are its own to free
            SCOPED_TRACE(testing::Message() << ownowner << ownclock);
            scheduler* const own = scheduler_new();
            void* const owner = new_receiver();
            // Stored as a reference, since the test frees the scheduler itself at the end.
            if (ownowner)
                object_obex_storeflags(owner, "#S"_sym, (object*)own, KFLAG_REF);
            fired = false;
            // Two clocks, so that taking off the first one is not enough.
            struct clock* clocks[2];
            for (struct clock*& c : clocks) {
                c = clock_new_withscheduler(
                    owner, (method) + [](void*) { fired = true; }, ownclock ? own : nullptr);
                clock_delay(c, 5);
            }
            freeobject(owner);
            EXPECT_EQ(*scheduler_getclkset(own), nullptr);
            EXPECT_EQ(pending(), 0);
            // Both schedulers run well past the 5 at which the clocks were due, so one that was
            // left behind would show.
            scheduler_run(own, 1e9);
            pass_time(10);
            EXPECT_FALSE(fired);
            for (struct clock* c : clocks)
                freeobject(c);
            freeobject(own);
        }
}

TEST_F(Clocks, LeaveTheListsOfOthers) {
    note a(&log, "a"), b(&log, "b");
    // Links a and b by hand into a list whose head is this variable. Each clock's list field
    // points to the head, which is how it can be taken out without asking a scheduler.
    struct clock* list = a.timer; // as an object keeps clocks on a time of its own
    a.timer->next = b.timer;
    a.timer->list = b.timer->list = &list;
    clock_unset(b.timer);
    EXPECT_EQ(a.timer->next, nullptr);
    clock_delay(a.timer, 1);
    // Setting a took it off the private list before it went to the scheduler's, so the head is
    // null again.
    EXPECT_EQ(list, nullptr);
    pass_time(2);
    EXPECT_EQ(log, "a");
}

TEST_F(Clocks, RunOnTheMainThreadWhenToldTo) {
    note x(&log, "x");
    clock_set_mainthread(x.timer, 1);
    // When its time comes, the clock is merely queued, and sched_dequeue makes the call. In the
    // first round it is unset between the two and must not run; in the second it does.
    for (const bool cancelled : {true, false}) {
        clock_delay(x.timer, 0);
        pass_time(1);
        EXPECT_EQ(log, "");
        if (cancelled)
            clock_unset(x.timer);
        sched_dequeue();
    }
    EXPECT_EQ(log, "x");

    void* purger = new_receiver(); // may go while the main thread has yet to call
    // The queued call belongs to an owner that is freed before the queue is emptied, so it has to
    // be dropped and the log stays at one "x".
    clock_setowner(x.timer, purger);
    clock_delay(x.timer, 0);
    pass_time(1);
    freeobject(purger);
    sched_dequeue();
    EXPECT_EQ(log, "x");
}

TEST_F(Clocks, CountFromTheGlobalTimeWithoutAScheduler) {
    note x(&log, "x");
    // Takes away the scheduler that clock_new gave it; the delay of 50 must still be kept.
    x.timer->sched = nullptr;
    clock_delay(x.timer, 50);
    pass_time(1);
    EXPECT_EQ(log, "");
    pass_time(50);
    EXPECT_EQ(log, "x");
}

// Whoever set one believes that it will fire: a button waits for it to go dark.
TEST_F(Clocks, WaitWhileTheSchedulerIsStopped) {
    // Static, as the upcall below is a plain function that can't capture.
    static std::vector<std::string> alerts;
    alerts.clear();
    const auto before = g_upcalls.ouchstring;
    g_upcalls.ouchstring = [](const char* text) { alerts.push_back(text); };
    {
        note soon(&log, "s"), late(&log, "l"), unset(&log, "u"), freed(&log, "f"), set(&log, "m");
        for (note* each : {&soon, &unset, &freed})
            clock_delay(each->timer, 5);
        clock_delay(late.timer, 300);
        sched_stop();
        sched_stop();
        // The second stop finds the scheduler stopped already and raises no second alert.
        EXPECT_EQ(alerts, std::vector<std::string>{"Choose Resume to restart the scheduler."});
        clock_delay(set.timer, 5); // meanwhile
        clock_unset(unset.timer);
        // Leaves null behind, so that the note's destructor doesn't free the clock again.
        freeobject(std::exchange(freed.timer, nullptr));
        pass_time(10);
        EXPECT_EQ(log, "");
        scheduler_shiftserved(g_scheduler, 5000); // somebody sets the time
        systimer_settime(systimer_gettime() + 5000);
        systimer_settime(systimer_gettime() + 1000);
        sched_restart();
        pass_time(500);
        // m was set with 5 during the stop and comes within the first 500. The two set before it
        // wait 1000 longer, as much as the last change of the system time: s comes between 500 and
        // 1100, l between 1100 and 1400.
        EXPECT_EQ(log, "m");
        pass_time(600);
        EXPECT_EQ(log, "ms");
        pass_time(300);
        EXPECT_EQ(log, "msl");
        sched_restart(); // without a stop
        clock_delay(soon.timer, 5);
        pass_time(10);
        EXPECT_EQ(log, "msls");
    }
    // The notes are gone by now, since their block has ended.
    g_upcalls.ouchstring = before;
}

// The outer clock passes 1000 from within its own function. The inner one, due at 500, must fire
// during that, while the one at 1500 has to wait.
TEST_F(Clocks, GoOnWhenAFunctionRunsAnEventLoop) {
    struct outer {
        Clocks* test;
        double after = 0;
    } x = {this};
    note inner(&log, "i"), late(&log, "l");
    struct clock* timer = clock_new(
        &x, (method) + [](outer* x) {
            x->test->pass_time(1000); // a dialog that stays open for a second
            clock_getftime(&x->after);
        });
    clock_delay(timer, 0);
    clock_delay(inner.timer, 500);
    clock_delay(late.timer, 1500);
    pass_time(1);
    EXPECT_EQ(log, "i");
    // After the nested loop the function sees the present time, no longer the one it was called
    // for.
    EXPECT_EQ(x.after, now());
    double time = 0;
    scheduler_gettime(nullptr, &time);
    EXPECT_GE(time, now()); // it didn't go back
    clock_unset(late.timer);
    freeobject(timer);
}

TEST_F(Clocks, ShowOthersATimeThatNeverGoesBack) {
    double last = 0;
    for (int i = 0; i < 2000; ++i) {
        const double t = clock_returntime();
        // A reading either repeats the last one exactly or is more than 2 ahead of it; a step of 1
        // would fail.
        EXPECT_TRUE(t == last || t > last + 2) << t - last;
        last = t;
    }
}

TEST_F(Clocks, MoveWithTheirScheduler) {
    scheduler* s = scheduler_new();
    scheduler_settime(s, 100);
    note a(&log, "a"), b(&log, "b"), other(&log, "o");
    for (note* each : {&a, &b}) {
        // The note made its clock on the global scheduler, so it is replaced by one on s.
        freeobject(each->timer);
        each->timer = clock_new_withscheduler(each, (method)note::fire, s);
    }
    clock_fset(b.timer, now() + 2000);
    clock_fset(a.timer, now() + 1000);
    clock_fset(other.timer, now() + 1500);
    EXPECT_EQ(pending(), 1);
    scheduler_chaintoglobal(s, 1);
    // Chaining puts the clocks of s into the global list: a and b join the one that was there.
    EXPECT_EQ(pending(), 3);
    pass_time(1600);
    EXPECT_EQ(log, "ao");
    scheduler_chaintoglobal(s, 0);
    // b is still waiting, but has gone back to the list of s.
    EXPECT_EQ(pending(), 0);
    clock_fset(a.timer, now() + 10000);
    // Reaches b, which is due about 400 from now, but not a at 10000.
    scheduler_run(s, now() + 5000);
    EXPECT_EQ(log, "aob");
    freeobject(s);
    // Freeing a scheduler unsets its clocks but leaves them to their notes, which free them
    // afterwards.
    EXPECT_FALSE(clock_isset_nolock(a.timer));
}

TEST_F(Clocks, RunByTheirNominalTimeOnASchedulerOfTheirOwn) {
    scheduler* s = scheduler_new();
    // In the second case the clock is 60 late before the run starts, so it sees 200, the end of
    // the run, instead of its own 100.
    const struct {
        double before, due, until, seen;
    } cases[] = {
        {100, 100, 110, 100}, // late by less than the slop: its own time
        {160, 100, 200, 200},
    };
    for (const auto& c : cases) {
        note x(&log, "x");
        freeobject(x.timer);
        x.timer = clock_new_withscheduler(&x, (method)note::fire, s);
        scheduler_settime(s, c.before);
        clock_fset(x.timer, c.due);
        elsewhere([&] { scheduler_run(s, c.until); });
        EXPECT_EQ(log, "x");
        EXPECT_EQ(x.seen, c.seen);
        log.clear();
    }
    note a(&log, "a"), b(&log, "b");
    for (note* each : {&a, &b}) {
        freeobject(each->timer);
        each->timer = clock_new_withscheduler(each, (method)note::fire, s);
    }
    clock_fset2(a.timer, 300, 1); // the offset only sorts
    clock_fset(b.timer, 300);
    scheduler_run(s, 300);
    // Both fire in a run that ends at 300, so the offset of 1 did not delay a; it put b in front
    // although b was set later.
    EXPECT_EQ(log, "ba");
    freeobject(s);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
