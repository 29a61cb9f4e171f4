/*
 * Tests tasks that four threads carry out in two steps, the work and then its completion. Most
 * tests first fill all the threads with occupy, so that whatever is added next has to wait; then
 * they cancel, purge or join it, and let the threads go on through s_goon. The two counters tell
 * which steps ran, and heard() which messages came. Requests are named by pointers that are still
 * used after they are over, when join answers -1.
 */
#include "system/backgroundtask.h"
#include "tests/support/atoms.h"
#include "tests/support/blockedthread.h"
#include "tests/support/kept.h"
#include "tests/support/kernel.h"
#include "tests/support/nothreads.h"
#include "tests/support/receiver.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <atomic>
#include <pthread.h>
#include <semaphore>
#include <unistd.h>

namespace {
std::atomic<int> s_done, s_completed;
// These count, since go_on releases four at once, one for each thread.
std::counting_semaphore<64> s_begun(0), s_goon(0);

// Leaves s_done alone, so after occupy that counter speaks just of the tasks a test added itself.
void* wait_inside(void*, void*, backgroundtask*) {
    s_begun.release();
    s_goon.acquire();
    return nullptr;
}
void* count_done(void*, void*, backgroundtask*) {
    ++s_done;
    return nullptr;
}
void* count_completed(void*, void*, backgroundtask*) {
    ++s_completed;
    return nullptr;
}

class BackgroundTask : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        backgroundtask_init();
        // The counters are static and would otherwise bring along what an earlier test counted.
        s_done = s_completed = 0;
    }
    // All four threads work until go_on is called.
    void occupy() {
        for (auto*& each : busy) {
            ASSERT_EQ(backgroundtask_execute(nullptr, nullptr, (method)wait_inside,
                                             (method)count_completed, &each, nullptr),
                      0);
            // Waits until a thread is inside before the next task is given, so after the loop none
            // of the four is free.
            s_begun.acquire();
        }
    }
    void go_on() {
        s_goon.release(4);
        // Returning after the joins means that the completions have run too, not just the work.
        for (auto* each : busy)
            backgroundtask_join(each);
    }
    // Adds a task that counts both its steps. Behind occupy it stays in the queue, and its pointer
    // serves to ask for it.
    backgroundtask* add(void* object = nullptr) {
        backgroundtask* request = nullptr;
        EXPECT_EQ(backgroundtask_execute(object, nullptr, (method)count_done,
                                         (method)count_completed, &request, nullptr),
                  0);
        return request;
    }
    // One for each thread, so this number, the one in go_on and the number of threads must stay
    // the same.
    backgroundtask* busy[4] = {};
};
} // namespace

TEST_F(BackgroundTask, CancelsWhatWaitsAndWaitsForWhatRuns) {
    occupy();
    backgroundtask* const waiting = add();
    // 0 says that the task was withdrawn before it began. For one that is already running the
    // answer is 1, as for busy[0] below.
    EXPECT_EQ(backgroundtask_cancel(waiting), 0);
    EXPECT_EQ(backgroundtask_cancel(waiting), 1); // it is no longer known
    EXPECT_EQ(backgroundtask_join(waiting), -1);
    // In a thread of its own, for busy[0] can't end before go_on, which this thread has yet to
    // call.
    BlockedThread later([&] {
        EXPECT_EQ(backgroundtask_cancel(busy[0]), 1);
        EXPECT_GE(s_completed, 1); // the completion belongs to the request
    });
    go_on();
    later.join();
    // The cancelled task did not run, though all the threads became free.
    EXPECT_EQ(s_done, 0);
    EXPECT_EQ(backgroundtask_join(busy[1]), -1); // over long ago
}

TEST_F(BackgroundTask, RunsBothStepsInsideAContextOfTheObject) {
    // Static, because a lambda without captures is needed to get a plain function pointer.
    static eventcontext seen;
    static char thread[16];
    const auto look = [](void*, void*, backgroundtask*) -> void* {
        // Copied, since the context ends with the task and a pointer to it would be of no use
        // afterwards.
        seen = *eventcontext_get();
        pthread_getname_np(pthread_self(), thread, sizeof thread);
        return nullptr;
    };
    backgroundtask* request = nullptr;
    int object = 0;
    for (int i = 0; i < 9; ++i) { // more than there are threads: each context ends with its task
        // Two casts: the lambda first becomes a pointer to a function of its own signature, and
        // that becomes a method.
        ASSERT_EQ(backgroundtask_execute(&object, nullptr,
                                         (method)(void* (*)(void*, void*, backgroundtask*))look,
                                         (method)count_completed, &request, nullptr),
                  0);
        backgroundtask_join(request);
        EXPECT_EQ(seen.eventclass, EVENTCONTEXT_BACKGROUND);
        EXPECT_EQ(seen.object, &object);
        // Nothing lies beneath: the task that ran on this thread before has left no context.
        EXPECT_EQ(seen.previous, nullptr);
        EXPECT_STREQ(thread, "backgroundtask");
    }
    EXPECT_EQ(s_completed, 9);
}

TEST_F(BackgroundTask, SendsMessagesAndForgetsThoseOfAnObjectThatGoes) {
    receiver* const worker = receiver_new("worker");
    receiver* const listener = receiver_new("listener");
    const atom number = long_atom(7), name = symbol_atom("ready");
    backgroundtask* request = nullptr;
    const auto send = [&] {
        ASSERT_EQ(backgroundtask_execute_method(worker, gensym("work"), 1, &number, listener,
                                                gensym("done"), 1, &name, &request, nullptr),
                  0);
    };
    send();
    backgroundtask_join(request);
    EXPECT_EQ(heard(), "worker: work 7\nlistener: done ready");
    // Once a listener without a message, once a message without a listener. In both cases the work
    // is done and nothing is sent afterwards.
    for (const auto& [object, selector] :
         {std::pair(listener, (symbol*)nullptr), {(receiver*)nullptr, gensym("done")}}) {
        ASSERT_EQ(backgroundtask_execute_method(worker, gensym("work"), 0, nullptr, object,
                                                selector, 0, nullptr, &request, nullptr),
                  0);
        backgroundtask_join(request);
        EXPECT_EQ(heard(), "worker: work"); // nobody wants to know when
    }
    // Fills the memory of past requests before anything is measured. Otherwise its growth would
    // count as something that the tasks keep.
    for (int i = 0; i < 1100; ++i) // as many as it remembers
        backgroundtask_join(add());
    s_done = 0;
    EXPECT_FALSE(keeps_something([&] {
        send();
        backgroundtask_join(request);
        heard();
    }));

    occupy();
    send();
    // Belongs to the worker, as the message before it does, but doesn't name the listener. It so
    // shows that the purge picks out just what has to do with the listener.
    backgroundtask* const other = add(worker);
    backgroundtask_purge_object(listener); // only the message names it
    // State 0 means that the request was dropped, though its work was for another object than the
    // one purged.
    EXPECT_EQ(request->state, 0);
    EXPECT_EQ(other->state, 1); // still waits
    go_on();
    backgroundtask_join(other);
    // Neither the work nor the answer was sent. The single s_done comes from "other".
    EXPECT_EQ(heard(), "");
    EXPECT_EQ(s_done, 1);
    object_free(worker);
    object_free(listener);
}

TEST_F(BackgroundTask, IsOverForAnObjectWhenAllItsRequestsAre) {
    int object = 0, other = 0;
    occupy();
    add(&object);
    add(&other);
    add(&object);
    // Waits in a thread of its own, since the tasks can't begin before go_on below.
    BlockedThread waits([&] {
        backgroundtask_join_object(&object);
        // At least 2, not exactly: the task of "other" may or may not be over by then.
        EXPECT_GE(s_done, 2);
    });
    go_on();
    waits.join();
    backgroundtask_join_object(&other);
    EXPECT_EQ(s_done, 3);

    // A task that asks for its own object doesn't wait for itself.
    backgroundtask* request = nullptr;
    // Asks from inside the task about the object that the task itself belongs to. If it counted
    // itself, the join would never return and the test would hang.
    const auto ask = [](void* x, void*, backgroundtask*) -> void* {
        backgroundtask_join_object(x);
        backgroundtask_purge_object(x);
        ++s_done;
        return nullptr;
    };
    ASSERT_EQ(backgroundtask_execute(&object, nullptr,
                                     (method)(void* (*)(void*, void*, backgroundtask*))ask, nullptr,
                                     &request, nullptr),
              0);
    backgroundtask_join(request);
    // Three from before and this one.
    EXPECT_EQ(s_done, 4);

    for (int i = 0; i < 1500; ++i) // more than it remembers
        add(&object);
    backgroundtask_join_object(&object);
    // 4 + 1500: none of them was lost, though there were more than are remembered.
    EXPECT_EQ(s_done, 1504);
    EXPECT_EQ(backgroundtask_join(request), -1);
}

TEST_F(BackgroundTask, SaysThatThereAreNoThreads) {
    // SetUp has already begun the threads. They must end first, so that the init below has to
    // start them and is refused.
    backgroundtask_terminate();
    {
        const NoThreads refused;
        backgroundtask_init();
    }
    std::string expected;
    // One message for each of the four threads, with line breaks between them and none in front.
    for (int i = 0; i < 4; ++i)
        expected += std::string(i ? "\n" : "") + "backgroundtask thread could not be created: 11";
    EXPECT_EQ(posted(), expected);
    backgroundtask* const waiting = add();
    // No thread could take the task, so it still waits and is dropped here: state 0, and its work
    // was not done.
    backgroundtask_terminate();
    EXPECT_EQ(waiting->state, 0);
    EXPECT_EQ(s_done, 0);
    // A later init must work as usual again, after the refused one and after the end.
    backgroundtask_init();
    backgroundtask_join(add());
    EXPECT_EQ(s_done, 1);
}

// Those that run end, those that wait never begin.
TEST_F(BackgroundTask, TakesNothingWhileTheProgramEnds) {
    occupy();
    backgroundtask* const waiting = add();
    receiver* const worker = receiver_new("worker");
    backgroundtask* message = nullptr;
    ASSERT_EQ(backgroundtask_execute_method(worker, gensym("work"), 0, nullptr, nullptr, nullptr, 0,
                                            nullptr, &message, nullptr),
              0);
    // A join that began before the end gets 0 when its request is dropped. One that comes
    // afterwards gets -1, as the loop below shows.
    BlockedThread joiner([&] { EXPECT_EQ(backgroundtask_join(waiting), 0); });
    // Its end needs the four running tasks to finish, which they can't before the next line.
    // Called in this thread it would wait forever.
    BlockedThread end(backgroundtask_terminate);
    s_goon.release(4);
    end.join();
    joiner.join();
    EXPECT_EQ(s_done, 0);
    // The tasks that were running got both their steps. The waiting one got neither.
    EXPECT_EQ(s_completed, 4);
    EXPECT_EQ(heard(), "");
    for (backgroundtask* const each : {waiting, message}) {
        EXPECT_EQ(each->state, 0);
        EXPECT_EQ(backgroundtask_join(each), -1);
    }
    // The message for the worker was dropped, so nothing is left that the purge could wait for.
    backgroundtask_purge_object(worker); // which doesn't wait for it
    object_free(worker);
    backgroundtask_init();
    backgroundtask_join(add());
    EXPECT_EQ(s_done, 1);
    // The four of occupy and the one just added.
    EXPECT_EQ(s_completed, 5);
}

// Nothing starts when the program has ended without any task.
TEST(BackgroundTaskDeathTest, DoesNotBeginAtTheEnd) {
    // The child starts the program anew and runs this test alone. As it is a plain TEST, no SetUp
    // calls backgroundtask_init before.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto end = [] {
        backgroundtask_terminate();
        _exit(backgroundtask_execute(nullptr, nullptr, (method)count_done, nullptr, nullptr,
                                     nullptr) == -1
                  ? 0
                  : 1);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
