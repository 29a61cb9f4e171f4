/*
 * Checks how clocks get run as time passes: by the timer thread in overdrive, by the main thread
 * after a wake-up call, or by an audio engine that has taken over the time. The fixture starts the
 * system time and counts the wake-up calls, and its tear-down stops the thread and clears
 * overdrive. Tests choose the mode with g_zub_preempt and the takeover record, set clocks, and
 * wait for marks that the clock functions leave in atomics or statics. Further tests feed MIDI
 * packets through replaced upcalls and check what makes the scheduler stop.
 */
#include "kernel/upcalls.h"
#include "system/timerthread.h"
#include "tests/support/nothreads.h"
#include "tests/support/scheduler.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/systhread.h"
#include "zub/timerthread.h"

#include <atomic>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <malloc.h>
#include <sched.h>
#include <string>
#include <sys/prctl.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// Counts the wake-up calls to the main thread. The hook is a plain function pointer and can't
// capture, so the count lives here.
std::atomic<int> s_triggers;

// Asks about once a millisecond, so 5000 turns are at least 5 seconds. `done` is asked once more
// at the end and must bear that. A timeout fails the test but doesn't leave it.
void wait_until(const std::function<bool()>& done, int turns = 5000) {
    for (int i = 0; i < turns && !done(); ++i)
        systhread_sleep(1);
    EXPECT_TRUE(done());
}

} // namespace

class TimerThread : public SchedulerTest {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        start_system_time();
        s_triggers = 0;
        sched_set_triggerschedpollmethod([] { ++s_triggers; });
    }
    void TearDown() override {
        // The thread goes first, so that it no longer runs clocks while the mode and the hook are
        // reset.
        systimer_stop();
        g_zub_preempt = 0;
        sched_set_triggerschedpollmethod(nullptr);
        // Passes the gap between the fixture's time and the system time, and 1 more, before the
        // base class cleans up.
        pass_time(systimer_gettime() - now() + 1);
        SchedulerTest::TearDown();
    }
};

TEST_F(TimerThread, RunsClocksInOverdriveAndElseWakesTheMainThread) {
    // Shared with the timer thread. The clock function writes the plain fields first and raises
    // the atomic `fired` last, so a test that has seen the new count may read them.
    struct seen {
        std::atomic<int> fired{0};
        bool timer = false;
        int policy = -1, priority = -1, slack = -1;
        double late = -1;
        double due = 0;
    } x;
    struct clock* timer = clock_new(
        &x, (method) + [](seen* x) {
            x->timer = systhread_istimerthread() && !systhread_ismainthread();
            x->late = systimer_gettime() - x->due;
            // On Linux the 0 in both calls means the calling thread, here the one that runs the
            // clock.
            sched_param param{};
            sched_getparam(0, &param);
            x->priority = param.sched_priority;
            x->policy = sched_getscheduler(0);
            x->slack = prctl(PR_GET_TIMERSLACK);
            ++x->fired;
        });
    g_zub_preempt = 1;
    systimer_start();
    for (int i = 1; i <= 5; ++i) {
        x.due = systimer_gettime() + 3;
        clock_fset(timer, x.due);
        wait_until([&] { return x.fired == i; });
        EXPECT_TRUE(x.timer);
        // Without the right to real-time scheduling the thread keeps the ordinary policy, and
        // there is nothing more to check. The extra flag keeps children of the thread from
        // inheriting the priority.
        if (x.policy != SCHED_OTHER) { // where the system lets it go first
            EXPECT_EQ(x.policy, SCHED_FIFO | SCHED_RESET_ON_FORK);
            EXPECT_EQ(x.priority, 5);
        }
        EXPECT_GE(x.late, 0);
        EXPECT_LE(x.slack, 1); // nanoseconds
    }
    clock_fset(timer, 0); // long past: at once, not when the thread next looks by itself
    wait_until([&] { return x.fired == 6; }, 2500);
    // Back to 5, so that the part without overdrive has to raise it to 6 again.
    x.fired = 5;
    EXPECT_EQ(s_triggers, 0);
    systimer_stop();

    // Without overdrive the thread only calls the hook. The clock stays waiting until this thread,
    // as the main one, polls, which is why `fired` is still 5 before and 6 after.
    g_zub_preempt = 0;
    systimer_start();
    clock_fdelay(timer, 3);
    wait_until([&] { return s_triggers > 0; });
    EXPECT_EQ(x.fired, 5);
    sched_poll(1);
    EXPECT_EQ(x.fired, 6);
    EXPECT_FALSE(x.timer);
    systimer_stop();
    freeobject(timer);
}

TEST_F(TimerThread, MayBeStoppedByTheClockThatItRuns) {
    static std::atomic<int> fired;
    fired = 0;
    struct clock* const timer = clock_new(
        nullptr, (method) + [](void*) {
            // Runs on the very thread that is to stop. A thread can't wait for its own end, so
            // this call has to return first, and the next round may start a new thread while the
            // old one is still leaving.
            systimer_stop();
            ++fired;
        });
    // Reads words until the one after "VmSize:", which is in kilobytes; the shift by 10 makes
    // megabytes.
    const auto room = [] { // in megabytes, with the threads' stacks
        std::string word;
        for (std::ifstream file("/proc/self/status"); file >> word;)
            if (word == "VmSize:" && file >> word)
                break;
        return atol(word.c_str()) >> 10;
    };
    g_zub_preempt = 1;
    mallopt(M_ARENA_MAX, 1); // else two threads at a time may take 64 MB more
    [[maybe_unused]] const long before = room();
    // Shows that ended threads give back their stacks: if each round left one of, say, 8 MB, 25
    // rounds would take 200 MB and break the limit of 120.
    for (int i = 1; i <= 25; ++i) {
        systimer_start();
        clock_delay(timer, 0);
        wait_until([&] { return fired == i; });
    }
#ifndef __SANITIZE_THREAD__ // which takes room of its own
    EXPECT_LT(room() - before, 120);
#endif
    freeobject(timer);
}

TEST_F(TimerThread, SaysThatItCannotStart) {
    {
        // Refuses threads only within this block; the later start is meant to work.
        const NoThreads refused;
        systimer_start();
    }
    // 11 is EAGAIN on Linux, which the system gives when it can't provide another thread.
    EXPECT_EQ(posted(), "mactimer thread could not be created: 11");
    systimer_stop();
    // Intervals below 1 are raised to 1.
    systimer_setinterval(0.5);
    EXPECT_EQ(systimer_getinterval(), 1);
    systimer_setinterval(7);
    EXPECT_EQ(systimer_getinterval(), 7);
    systimer_start(); // which keeps that
    EXPECT_EQ(systimer_getinterval(), 7);
    // The interval outlasts the test, so it is put back for those that follow.
    systimer_setinterval(1);
}

TEST_F(TimerThread, StopsWhileTheRegionOfTheClocksIsHeld) {
    // As start-up and the overdrive command do.
    struct clock* timer = clock_new(
        nullptr, (method) + [](void*) {});
    g_zub_preempt = 1;
    systimer_start();
    // The timer thread needs the global region to run a clock, so it can't get on while this
    // thread holds it.
    critical_enter(nullptr);
    clock_delay(timer, 0);
    systhread_sleep(5);
    EXPECT_TRUE(clock_isset_nolock(timer)); // nobody else may run it
    // Must return although the region is held here: waiting for a thread that itself waits for the
    // region would never end. The clock stays set, and the next start runs it.
    systimer_stop();
    critical_exit(nullptr);
    systimer_start();
    wait_until([&] { return !clock_isset_nolock(timer); });
    systimer_stop();
    freeobject(timer);
}

TEST_F(TimerThread, EndsAClockFunctionBeforeItsOwnerIsFreed) {
    // The functions below can't capture, so everything they share with the test is static.
    static std::atomic<bool> running, ended;
    static bool early;
    static void* owner;
    static struct clock* timer;
    running = ended = early = false;
    // Its free function notes whether the owner went away while the clock function was still at
    // work.
    static zubclass* const type = class_new(
        "testclockowner", nullptr, (method) + [](object*) { early = !ended; }, sizeof(object),
        nullptr, 0);
    owner = object_alloc(type);
    timer = clock_new(
        owner, (method) + [](void*) {
            ended = false;
            running = true;
            // Long enough for the test to call freeobject while this function is still running.
            systhread_sleep(20);
            // Sets the clock again while its owner is being freed. After that it must be unset all
            // the same, or it would later run for an owner that is gone.
            clock_delay(timer, 1); // as a metronome does
            ended = true;
        });
    g_zub_preempt = 1;
    systimer_start();
    clock_delay(timer, 0);
    // Frees the owner only once the clock function has begun; otherwise the clock might just be
    // dropped and nothing would be tested.
    wait_until([] { return running.load(); });
    freeobject(owner);
    EXPECT_FALSE(early);
    EXPECT_FALSE(clock_isset_nolock(timer));
    freeobject(timer);
}

TEST_F(TimerThread, LetsOthersInHoweverLateItsClocksAre) {
    static struct clock* timer;
    static std::atomic<long> fired;
    fired = 0;
    timer = clock_new(
        nullptr, (method) + [](void*) {
            ++fired;
            const double start = systimer_gettime();
            // Keeps the thread busy for 0.05 ms, and the clock is then due again at once, so the
            // timer thread never catches up.
            while (systimer_gettime() < start + 0.05) {
            }
            clock_delay(timer, 0);
        });
    g_zub_preempt = 1;
    systimer_start();
    clock_delay(timer, 0);
    wait_until([] { return fired > 0; });
    // Each entry waits for a few polls of 40 clocks, not for as long as the clocks keep the thread.
    const long before = fired;
    for (int i = 0; i < 20; ++i) {
        critical_enter(nullptr);
        critical_exit(nullptr);
        systhread_sleep(2);
    }
    // 20 entries with 40 clocks each, times 50 to spare, make 40000 runs. At 0.05 ms or more each,
    // that is at least 2 seconds of work.
    EXPECT_LT(fired - before, 20 * 40 * 50);
    clock_unset(timer);
    systimer_stop();
    freeobject(timer);
}

TEST_F(TimerThread, ShowsNobodyATimeThatIsStillToCome) {
    // After the rest the poll has about 5 ms to catch up with, during which the other thread may
    // look at the time.
    const auto poll_after_a_rest = [] {
        systhread_sleep(5);
        double now = systimer_gettime();
        sched_takepoll(1, &now);
    };
    poll_after_a_rest();
    std::atomic<bool> done{false};
    long early = 0;
    std::thread other([&] {
        while (!done) {
            // The order matters: the scheduler's time is read first and the system time after it.
            // The other way round, time passing between the two would look like an error.
            const double t = clock_returntime();
            early += t > systimer_gettime();
        }
    });
    for (int i = 0; i < 50; ++i)
        poll_after_a_rest();
    done = true;
    other.join();
    // A plain long is enough, as it is read only after the join.
    EXPECT_EQ(early, 0);
}

TEST_F(TimerThread, SurvivesClocksThatComeAndGoOnAllThreads) {
    static std::atomic<long> fired;
    fired = 0;
    g_zub_preempt = 1;
    systimer_start();
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([] {
            for (int i = 0; i < 3000; ++i) {
                struct clock* c = clock_new(
                    nullptr, (method) + [](void*) { ++fired; });
                // Delays go from 0 to 0.3 ms, so some clocks are due at once, while this thread
                // may already be freeing them. Every third is unset first, the others are freed as
                // they are.
                clock_fdelay(c, i % 4 * 0.1);
                if (i % 3 == 0)
                    clock_unset(c);
                freeobject(c);
            }
        });
    for (auto& each : threads)
        each.join();
    // Set after all the others are freed. It shows that the queue still works after 12000 clocks,
    // and no freed clock may come and raise the -1 again.
    struct clock* last = clock_new(
        nullptr, (method) + [](void*) { fired = -1; });
    clock_delay(last, 1);
    wait_until([] { return fired == -1; });
    systimer_stop();
    freeobject(last);
}

TEST_F(TimerThread, PublishesItsServicesToTheAudioEngine) {
    // The record is found by its symbol alone, which is how the engine gets at it.
    auto* record = static_cast<takeover*>(gensym("__takeover")->thing);
    ASSERT_NE(record, nullptr);
    EXPECT_EQ(record->preempt, &g_zub_preempt);
    g_zub_preempt = 1;
    systimer_start();
    // Returns the new state, also when it is asked for a second time.
    EXPECT_EQ(record->settakeover(1), 1);
    EXPECT_EQ(record->settakeover(1), 1);
    static double seen;
    struct clock* timer = clock_new(
        nullptr, (method) + [](void*) { clock_getftime(&seen); });
    clock_fset(timer, record->time + 50);
    systhread_sleep(2);
    EXPECT_TRUE(clock_isset_nolock(timer)); // the engine drives the time now
    // Moves the time 60 ahead with the clock due at 50, that is 10 before the new time. The clock
    // must see its own due time and not the end of the step.
    record->time += 60;
    const double due = record->time - 10;
    record->takeaction();
    EXPECT_EQ(seen, due);
    EXPECT_EQ(record->settakeover(0), 0);
    // When the engine gives the time back, the system time goes on from there and doesn't fall
    // behind it.
    EXPECT_GE(systimer_gettime(), record->time);
    freeobject(timer);
}

// The system time follows it where both differ by more than a little.
TEST_F(TimerThread, FollowsTheTimeOfTheAudioEngine) {
    // A difference of 1e6 is over a threshold of 1000 and is followed in both directions; under
    // one of 1e8 the time stays. The tolerance of 1e5 is a tenth of the jump, so the two outcomes
    // can't be confused.
    const struct {
        double ahead, threshold;
        bool follows;
    } cases[] = {{1e6, 1000, true}, {-1e6, 1000, true}, {1e6, 1e8, false}, {-1e6, 1e8, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ahead);
        const double before = systimer_gettime();
        g_takeover.time = before + c.ahead;
        systimer_dosynctakeovertime(c.threshold);
        EXPECT_NEAR(systimer_gettime(), before + (c.follows ? c.ahead : 0), 1e5);
    }
    g_takeover.time = systimer_gettime() + 1e6;
    // Takes over the engine's time without being given a threshold.
    systimer_notifystartiovector();
    EXPECT_NEAR(systimer_gettime(), g_takeover.time, 1e5);
    // Later tests shouldn't find the time of this one in the shared record.
    g_takeover.time = 0;
}

// Whoever drives the time, somebody runs the clocks, also after overdrive was switched meanwhile.
TEST_F(TimerThread, RunsClocksWhoeverDrivesTheTime) {
    static std::atomic<const char*> ranby;
    static std::atomic<bool> engine;
    static takeover* record;
    record = static_cast<takeover*>(gensym("__takeover")->thing);
    struct clock* const timer = clock_new(
        nullptr, (method) + [](void*) {
            // Notes who runs the clock. `engine` is true only around takeaction, and so tells the
            // engine's call from a poll on the main thread.
            ranby = engine ? "engine" : systhread_istimerthread() ? "timer thread" : "main thread";
        });
    engine = false;
    systimer_start();
    double last = systimer_gettime();
    // Steps through the four mixes of takeover and overdrive in several orders, since what counts
    // is also which state was left. Without overdrive it is the main thread that runs the clocks,
    // even while the engine has the time.
    const struct {
        char taken, overdrive;
        const char* ranby;
    } steps[] = {
        {0, 0, "main thread"}, {0, 1, "timer thread"}, {1, 1, "engine"}, {0, 1, "timer thread"},
        {1, 1, "engine"},      {1, 0, "main thread"},  {1, 1, "engine"}, {1, 0, "main thread"},
        {0, 0, "main thread"}, {1, 0, "main thread"},  {1, 1, "engine"}, {0, 1, "timer thread"},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        record->settakeover(step.taken);
        // Takeover changes first, while the old overdrive setting still holds, so a step that
        // changes both also passes through a state in between.
        sched_preempt(g_zub_preempt, step.overdrive); // as the command does
        g_zub_preempt = step.overdrive;
        // Time must not run backwards over a switch. `last` was taken 2 ms early to leave some
        // play.
        EXPECT_GE(clock_returntime(), last);
        ranby = nullptr;
        s_triggers = 0;
        clock_fdelay(timer, 2);
        if (!strcmp(step.ranby, "engine")) {
            record->time += 700; // it may be far ahead
            engine = true;
            record->takeaction();
            engine = false;
            EXPECT_EQ(s_triggers, 0);
            last = record->time - 2;
        } else {
            // Either the timer thread has run the clock or it has called for the main thread. The
            // latter may happen only without overdrive, and then this thread does the main
            // thread's part and polls.
            wait_until([&] { return !clock_isset_nolock(timer) || s_triggers > 0; });
            EXPECT_EQ(s_triggers > 0, !step.overdrive);
            if (s_triggers > 0)
                sched_poll(1);
            last = systimer_gettime() - 2;
        }
        wait_until([] { return ranby != nullptr; });
        EXPECT_STREQ(ranby.load(), step.ranby);
    }
    freeobject(timer);
}

// At the end of the program the audio stops, and nothing starts the thread again.
TEST_F(TimerThread, StaysAwayWhenTheProgramEnds) {
    static long dspstate;
    // Runs in a process of its own, because it closes the scheduler for good. It reports by its
    // exit code, and _exit skips the usual cleaning up.
    const auto end = [] {
        zubclass* const c = class_new("dsp", nullptr, nullptr, sizeof(object), nullptr, 0);
        // Keeps the value that the audio state is set to. It starts at 1, so a 0 after sched_close
        // shows that the audio was switched off.
        const auto set = [](void*, void*, long, atom* value) {
            dspstate = atom_getlong(value);
            return 0l;
        };
        class_addattr(c, attr_offset_new("attr_dspstate", gensym("long"), 0, nullptr,
                                         (method)(long (*)(void*, void*, long, atom*))set, 0));
        gensym("dsp")->thing = object_alloc(c);
        dspstate = 1;
        // Looks for the thread by its name among all threads of the process, as the system lists
        // them.
        const auto runs = [] {
            for (const auto& each : std::filesystem::directory_iterator("/proc/self/task")) {
                std::string name;
                std::getline(std::ifstream(each.path() / "comm"), name);
                if (name == "zub timer")
                    return true;
            }
            return false;
        };
        g_zub_preempt = 1;
        systimer_start();
        // The thread must have been seen running, or its absence later would prove nothing.
        wait_until(runs);
        sched_close();
        bool good = !runs() && dspstate == 0;
        // Switching the takeover on and off would normally bring the timer thread back, but not
        // after the close.
        sched_set_takeover(1);
        sched_set_takeover(0);
        _exit(good && !runs() ? 0 : 1);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

TEST_F(TimerThread, LetsTheAudioEngineRestBetweenClocks) {
    auto* record = static_cast<takeover*>(gensym("__takeover")->thing);
    record->settakeover(1);
    struct clock* clocks[3];
    for (struct clock*& each : clocks)
        each = clock_new(
            nullptr, (method) + [](void*) {});
    const double due = record->time + 5000;
    clock_fset(clocks[0], due);
    static int woken;
    woken = 0;
    // Tells when the next clock is due and leaves a function to be called if an earlier one is
    // set. The engine may rest until then.
    EXPECT_EQ(record->getnext([] { ++woken; }), due);
    // Later than what the engine already waits for, so there is no reason to wake it.
    clock_fset(clocks[1], due + 1000);
    EXPECT_EQ(woken, 0);
    systhread_sleep(20); // it goes on while the engine rests
    clock_fdelay(clocks[2], 10);
    EXPECT_EQ(woken, 1);
    // The delay of 10 counts from when it was set, after 20 ms of sleep, so the clock is due at
    // least 30 after the record's time, which stood still.
    EXPECT_GE(record->getnext([] { ++woken; }), record->time + 30);
    record->settakeover(0);
    // Sooner than all before, but the engine no longer has the time, so it must not be woken.
    clock_fdelay(clocks[2], 5);
    EXPECT_EQ(woken, 1);
    for (struct clock* each : clocks)
        freeobject(each);
}

// MIDI input: the packets of a ring, and what the hooks get.
namespace {

struct packet {
    std::vector<uint8_t> bytes;
    double time;
};
std::deque<packet> s_packets;
std::vector<std::string> s_heard;
_midiportinfo s_port;

// Hands out the oldest packet, or -1 when there is none left. The packet is copied before it is
// taken from the queue, as a reference to it would not survive that.
long receive(midipacketheader* header, midipacketbuffer* buffer) {
    if (s_packets.empty())
        return -1;
    const packet p = s_packets.front();
    s_packets.pop_front();
    header->port = &s_port;
    header->length = static_cast<int64_t>(p.bytes.size());
    header->time = p.time;
    memcpy(buffer->bytes, p.bytes.data(), p.bytes.size());
    return 0;
}

} // namespace

TEST_F(TimerThread, DeliversMidiPacketsAtTheirTime) {
    // Copies all the hooks, so that one assignment at the end puts back those replaced here.
    const auto before = g_upcalls;
    g_upcalls.sysmidi_usingdriver = [] { return 1L; };
    g_upcalls.sysmidi_rcvpacket = receive;
    static double time;
    sched_set_midiin_sendinput_method(
        [](long kind, scheduler*, midiparse* parse, _midiportinfo*, const uint8_t*, long length) {
            s_heard.push_back("kind " + std::to_string(kind) + " length " + std::to_string(length));
            clock_getftime(&time);
            EXPECT_EQ(parse, &s_port.parse);
        });
    sched_set_stdin_sendinput_method(
        [](scheduler*, midiparse* parse, _midiportinfo*, const uint8_t* data) {
            s_heard.push_back(std::to_string(parse->kind) + " " + std::to_string(parse->channel) +
                              " " + std::to_string(data[0]));
        });
    s_port = {};
    // Added to the channel in the status byte: 0x93 has channel 3 and arrives as 19.
    s_port.offset = 16;
    const double start = now();
    // The kind is told by the upper half of the status byte: 0x93 gives 1, 0x80 gives 0 and 0xf0
    // gives 7. A system exclusive message without its closing 0xf7 leaves `insysex` at 1, so the
    // next packet, which starts with the data byte 2, is still taken as kind 7 and ends it.
    const struct {
        packet in;
        double seen; // after `start`; 0: when it was polled
        std::vector<std::string> heard;
        int64_t insysex;
    } cases[] = {
        {{{0x93, 60, 100}, start + 95}, 95, {"kind 2 length 3", "1 19 60"}, 0},
        {{{0xf8}, start + 96}, 96, {"kind 1 length 1"}, 0},
        {{{0x80, 60, 0}, start - 1500}, 0, {"kind 2 length 3", "0 16 60"}, 0}, // far too old
        {{{0xf0, 1, 0xf7}, start + 97}, 97, {"kind 2 length 3", "7 16 240", "kind 3 length 3"}, 0},
        {{{0xf0, 1}, start + 97}, 97, {"kind 2 length 2", "7 16 240", "kind 3 length 2"}, 1},
        {{{2, 0xf7}, start + 98}, 98, {"kind 2 length 2", "7 16 2", "kind 3 length 2"}, 0},
    };
    // Makes the times from 95 to 98 lie in the past already. The packets must still be delivered
    // with their own times and not with the time of the poll.
    pass_time(100);
    for (const auto& c : cases) {
        s_heard.clear();
        s_packets.push_back(c.in);
        pass_time(0);
        EXPECT_EQ(s_heard, c.heard);
        EXPECT_EQ(time, c.seen ? start + c.seen : now());
        EXPECT_EQ(s_port.parse.insysex, c.insysex);
    }
    sched_set_midiin_sendinput_method(nullptr);
    sched_set_stdin_sendinput_method(nullptr);
    g_upcalls = before;
}

TEST_F(TimerThread, StopsWhenTheCancelKeysAreHeldUnlessTheyAreIgnored) {
    // Without an earlier record, sched_ui_init has to make a new one.
    gensym("##suspend##")->thing = nullptr;
    sched_ui_init();
    const auto before = g_upcalls;
    EXPECT_FALSE(sched_shouldstop());
    g_upcalls.CmdPeriodDown = [] { return 1L; };
    EXPECT_TRUE(sched_shouldstop());
    // Must match the layout of the real record, since it is reached through the symbol and a cast.
    struct suspension { // as others know it
        void* word;
        int8_t ignorecancel, suspended;
    };
    auto* const record = (suspension*)gensym("##suspend##")->thing;
    ASSERT_NE(record, nullptr);
    // While this is set, the keys don't stop the scheduler.
    record->suspended = 1;
    EXPECT_FALSE(sched_shouldstop());
    record->suspended = 0;
    // Returns the former setting, so that a caller can put it back: 0 here, 1 below.
    EXPECT_EQ(sched_ignorecancel(1), 0);
    EXPECT_FALSE(sched_shouldstop());
    EXPECT_EQ(sched_ignorecancel(0), 1);
    // The preference has the same effect as ignoring the keys, though the record no longer asks
    // for it.
    g_upcalls.preferences_getlong = [](const char* name) {
        return static_cast<long>(!strcmp(name, "disableschedstop"));
    };
    EXPECT_FALSE(sched_shouldstop());
    g_upcalls = before;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
