/*
 * Drives a MainThreadEventHandler with a real JUCE message loop and checks when queue elements,
 * sysqelem objects and clocks get their turn. The fixture leads the three trigger hooks of the
 * scheduler to one pump; a test then asks for work, turns the loop until a condition holds and
 * compares the times that the runs noted. The hooks find the pump through a global pointer, so
 * they have to be cleared before it dies. One test puts the application object in the pump's
 * place, and a last one, without the fixture, checks which files a command line names.
 */
#include "app/MainThreadEventHandler.h"
#include "app/ZubApplication.h"
#include "app/applicationobject.h"
#include "app/zubobject.h"
#include "kernel/messaging/debugger.h"
#include "tests/support/scheduler.h"
#include "tests/ui/support/display.h"
#include "ui/dialogs/QuestionWindow.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <atomic>
#include <functional>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// The lambdas that serve as hooks capture nothing, so they find the fixture's pump here.
MainThreadEventHandler* s_pump;

// Notes when it runs.
struct runs {
    std::vector<double> times;
    std::function<void()> then;
    static void run(runs* x, void*) {
        // Noted before then is called, so a loop nested inside then already counts this run.
        x->times.push_back(systimer_gettime());
        if (x->then)
            x->then();
    }
};

} // namespace

class Pump : public SchedulerTest {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        // Both queues are emptied before the hooks are set, so older work doesn't count as work of
        // this pump.
        sched_dequeue();
        sysqelem_dequeue();
        start_system_time();
        s_pump = &pump;
        sched_set_triggerscheddequeuemethod([] { s_pump->triggerSchedDequeue(); });
        sysqelem_set_triggersysqelemdequeuemethod([] { s_pump->triggerSysqelemDequeue(); });
        sched_set_triggerschedpollmethod([] { s_pump->triggerSchedPoll(); });
        element = qelem_new(&queued, (method)runs::run);
        low = object_new(gensym("nobox"), gensym("sysqelem"), &lagging, (method)runs::run);
        timer = clock_new(&fired, (method)runs::run);
    }
    void TearDown() override {
        // The timer stops and the hooks go before the objects are freed; the pump is a member and
        // dies only after this method.
        systimer_stop();
        sched_set_triggerscheddequeuemethod(nullptr);
        sysqelem_set_triggersysqelemdequeuemethod(nullptr);
        sched_set_triggerschedpollmethod(nullptr);
        qelem_free(element);
        freeobject(low);
        freeobject(timer);
        // Asks for the gap between the two clocks and 1 ms more: with system time 500 and now()
        // 120 that is 381.
        pass_time(systimer_gettime() - now() + 1);
        SchedulerTest::TearDown();
    }

    // Runs the event loop until the condition holds; fails after some seconds.
    static void loop_until(const std::function<bool()>& done) {
        // Each turn dispatches for about 1 ms. The condition is asked again after the last turn,
        // so it must be one that can be asked repeatedly.
        for (int i = 0; i < 5000 && !done(); ++i)
            juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
        EXPECT_TRUE(done());
    }

    // Compares neighbours only, so it passes with fewer than two runs; the callers wait for enough
    // of them first.
    static void expect_spacing(const runs& x, double milliseconds) {
        for (size_t i = 1; i < x.times.size(); ++i)
            EXPECT_GE(x.times[i] - x.times[i - 1], milliseconds);
    }

    // Declared before the pump, so that JUCE is there when the pump is built and still there when
    // it is destroyed.
    juce::ScopedJuceInitialiser_GUI juce;
    MainThreadEventHandler pump;
    runs queued, lagging, fired;
    qelem* element = nullptr;
    void* low = nullptr;
    struct clock* timer = nullptr;
};

TEST_F(Pump, FoldsManyTriggersIntoOneRun) {
    elsewhere([&] {
        for (int i = 0; i < 1000; ++i) {
            qelem_set(element);
            pump.triggerSchedDequeue();
        }
    });
    loop_until([&] { return !queued.times.empty(); });
    // Another 20 ms, in which a surplus run would show up.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(20);
    EXPECT_EQ(queued.times.size(), 1u);
}

TEST_F(Pump, SpacesEachKindOfWorkByItsOwnPeriod) {
    // Everything always asks for the next run.
    queued.then = [&] { qelem_set(element); };
    lagging.then = [&] { object_method(low, gensym("set")); };
    fired.then = [&] { clock_fset(timer, systimer_gettime() + 0.01); }; // for the next poll
    systimer_start();
    // The first request of each kind; from here on each run makes the next one.
    queued.then();
    lagging.then();
    fired.then();
    loop_until([&] { return lagging.times.size() >= 5; });
    // Breaks the three chains. A request that was made before this still leads to one more run,
    // which then asks for nothing.
    queued.then = lagging.then = fired.then = nullptr;
    expect_spacing(queued, 1);
    expect_spacing(fired, 1);
    // This bound is 0.7 ms below the 33 ms after which such an element is due.
    expect_spacing(lagging, 32.3);
    // The short periods didn't wait for the long one.
    EXPECT_GT(queued.times.size(), 2 * lagging.times.size());
    // With 5 slow runs, more than 10 of each fast kind are needed.
    EXPECT_GT(fired.times.size(), 2 * lagging.times.size());
    // The last run of the clock may have set it once more; the test ends only when that is over.
    loop_until([&] { return !clock_isset_nolock(timer); });
}

TEST_F(Pump, LetsNoClockWaitBehindARedraw) {
    object_method(low, gensym("set"));
    // This first run starts the period that the next request has to wait out.
    loop_until([&] { return !lagging.times.empty(); });
    object_method(low, gensym("set")); // due in 33 ms
    juce::MessageManager::getInstance()->runDispatchLoopUntil(3);
    qelem_set(element);
    loop_until([&] { return lagging.times.size() == 2; });
    ASSERT_EQ(queued.times.size(), 1u);
    // The element was set later than the slow one but has to run earlier, inside the period that
    // the slow one waits out.
    EXPECT_LT(queued.times[0], lagging.times[1]);
}

TEST_F(Pump, GoesOnAtAnyInterval) {
    // An hour. Both runs still have to come within the few seconds that loop_until waits.
    pump.setInterval(3600000);
    // Here runs is the expected count, first 1 and then 2, and hides the struct of that name.
    for (const size_t runs : {1, 2}) {
        qelem_set(element);
        loop_until([&] { return queued.times.size() == runs; });
    }
}

TEST_F(Pump, GoesOnWhenSystemTimeIsSetBack) {
    const auto run_all = [&] {
        queued.times.clear();
        lagging.times.clear();
        fired.times.clear();
        qelem_set(element);
        object_method(low, gensym("set"));
        clock_fset(timer, systimer_gettime());
        loop_until([&] {
            return !queued.times.empty() && !lagging.times.empty() && !fired.times.empty();
        });
    };
    systimer_start();
    // The first round runs an hour ahead. Times remembered from it lie in the future once the
    // clock is set back, and a pump that waited for them would stand still for an hour.
    systimer_settime(systimer_gettime() + 3600000);
    run_all();
    systimer_settime(systimer_gettime() - 3600000);
    run_all();
}

TEST_F(Pump, ServesTheLoopOfADialogOpenedFromAQueueElement) {
    systimer_start();
    runs inner;
    qelem* other = qelem_new(&inner, (method)runs::run);
    // This run keeps the main thread in a loop of its own, so the three pieces of work that it
    // asks for can only be served from within that loop.
    queued.then = [&] {
        qelem_set(other);
        object_method(low, gensym("set"));
        clock_delay(timer, 1);
        loop_until(
            [&] { return !inner.times.empty() && !lagging.times.empty() && !fired.times.empty(); });
    };
    qelem_set(element);
    loop_until([&] { return !queued.times.empty(); });
    EXPECT_EQ(inner.times.size(), 1u);
    queued.then = nullptr;
    qelem_set(element); // and afterwards
    loop_until([&] { return queued.times.size() == 2; });
    // The element points to inner, a local variable, so it has to go before the test returns.
    qelem_free(other);
}

TEST_F(Pump, ServesWhatWaitsBehindAnElementThatAsks) {
    if (!runs_on_display())
        return;
    runs next, lastlow;
    qelem* const other = qelem_new(&next, (method)runs::run);
    void* const otherlow =
        object_new(gensym("nobox"), gensym("sysqelem"), &lastlow, (method)runs::run);
    // Opens a question from inside a running element. Only an element that waits behind it closes
    // the window with 2; if none gets its turn, the timer closes it with 1 after 3 seconds, so the
    // test fails instead of hanging.
    const auto ask = [&] {
        QuestionWindow window("Go on?", "", nullptr);
        const auto close = [&] { window.exitModalState(2); };
        next.then = lastlow.then = close;
        // The timer can outlast the window, which is local to this call; the SafePointer is null
        // by then.
        juce::Timer::callAfterDelay(3000, [open = juce::Component::SafePointer(&window)] {
            if (open)
                open->exitModalState(1);
        });
        EXPECT_EQ(window.runModalLoop(), 2);
        // Both functions refer to locals of this call and must not outlive it.
        next.then = lastlow.then = nullptr;
    };
    queued.then = lagging.then = ask;
    qelem_set(element);
    // Set second, so it still waits while the run of the first one shows the question.
    qelem_set(other);
    loop_until([&] { return !next.times.empty(); });
    object_method(low, gensym("set"));
    object_method(otherlow, gensym("set"));
    loop_until([&] { return !lastlow.times.empty(); });
    qelem_free(other);
    freeobject(otherlow);
}

TEST_F(Pump, HoldsMessagesBackWhileTheDebuggerTraces) {
    g_msg_debug_intraceloop = 1;
    qelem_set(element);
    object_method(low, gensym("set"));
    loop_until([&] { return !lagging.times.empty(); });
    // The slow element has shown that the loop is working; 10 ms more tell a held element from a
    // late one.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
    EXPECT_TRUE(queued.times.empty());
    g_msg_debug_intraceloop = 0;
    sched_triggerscheddequeue(); // as the debugger does when it is done
    loop_until([&] { return !queued.times.empty(); });
}

// Windows get their events through descriptors.
TEST_F(Pump, HearsEventsWhileMessagesNeverEnd) {
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    // heardafter is the number of messages that had run when the byte was read, and stays 0 if it
    // never was.
    int heardafter = 0, messages = 0;
    juce::LinuxEventLoop::registerFdCallback(pipe[0], [&](int from) {
        char byte;
        ASSERT_EQ(read(from, &byte, 1), 1);
        heardafter = messages;
    });
    // Each call posts the next until 1000 are counted, so there is always a message waiting. The
    // byte is written during the first.
    const std::function<void()> next = [&] {
        if (++messages == 1) {
            ASSERT_EQ(write(pipe[1], "", 1), 1);
        }
        if (messages < 1000)
            juce::MessageManager::callAsync(next);
    };
    next();
    for (int i = 0; i < 200; ++i) // more than wake the loop
        juce::MessageManager::callAsync([&] { ++messages; });
    loop_until([&] { return messages >= 1000; });
    EXPECT_GT(heardafter, 0);
    // More than half of the messages were still to come when the byte was heard.
    EXPECT_LT(heardafter, 500);
    // Unregistered before the descriptors are closed, so the loop doesn't watch a closed one.
    juce::LinuxEventLoop::unregisterFdCallback(pipe[0]);
    for (const int each : pipe)
        close(each);
}

TEST_F(Pump, RunsInsideTheKernelsApplicationObject) {
    m_obj_init();
    zubapplication_init();
    void* application = gensym("zubapplication")->thing;
    sched_set_triggerscheddequeuemethod(zubapplication_triggerscheddequeue);

    // One that a patcher or plug-in makes by its name takes nothing along.
    freeobject(object_new(gensym("nobox"), gensym("zubapplication")));
    EXPECT_EQ(gensym("zubapplication")->thing, application);

    // "quit" inside a nested loop ends that loop only.
    queued.then = [&] { object_method(application, gensym("quit"), 1); };
    // Set before "run", which returns only when the element's "quit" has ended the loop.
    qelem_set(element);
    object_method(application, gensym("run"));
    EXPECT_EQ(queued.times.size(), 1u);
    EXPECT_FALSE(juce::MessageManager::getInstance()->hasStopMessageBeenSent());

    // The spacing follows the attribute of the zub object.
    void* zub = gensym("zub")->thing;
    object_attr_setlong(zub, gensym("eventinterval"), 30);
    queued.times.clear();
    queued.then = [&] { qelem_set(element); };
    qelem_set(element);
    loop_until([&] { return queued.times.size() == 3; });
    expect_spacing(queued, 29);
    // The object is reached through a global symbol, so the 30 would carry over to later code.
    object_attr_setlong(zub, gensym("eventinterval"), 2);

    // In a process of its own: no event loop runs after that.
    queued.then = nullptr;
    const auto quit = [&] {
        object_method_typed(zub, gensym("quit"), 0, nullptr, nullptr);
        loop_until([] { return juce::MessageManager::getInstance()->hasStopMessageBeenSent(); });
        // Ends the child at once, without destructors. A failed expectation in it turns into exit
        // code 1, which the parent sees.
        _exit(HasFailure());
    };
    // This style starts the program afresh for the child; a mere fork would copy a process with
    // threads but keep only the calling one.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(quit(), testing::ExitedWithCode(0), "");
    freeobject(s_the_app);
    EXPECT_EQ(gensym("zubapplication")->thing, nullptr);
    zubapplication_triggerscheddequeue(); // the timer thread may still call
}

TEST(CommandLine, NamesFilesUntilTheRemoteControlPart) {
    const juce::String here = juce::File::getCurrentWorkingDirectory().getFullPathName() + "/";
    // An argument that begins with "-" is dropped alone, so the "value" after "-x" still counts as
    // a file. "/sms" and "qdv_12" end the list: "b" behind them isn't named, although
    // "/tmp/b.zubpat" with its slash is a file.
    const struct {
        juce::StringArray arguments, files;
    } cases[] = {
        {{}, {}},
        {{"a.zubpat", "/tmp/b.zubpat"}, {here + "a.zubpat", "/tmp/b.zubpat"}},
        {{"-x", "value", "-psn_0_123"}, {here + "value"}},
        {{" with blanks "}, {here + " with blanks "}},
        {{"a", "/sms", "8080", "b"}, {here + "a"}},
        {{"a", "qdv_12", "b"}, {here + "a"}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ZubApplication::filesOfCommandLine(c.arguments), c.files);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
