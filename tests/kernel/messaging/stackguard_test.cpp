#include "kernel/upcalls.h"
#include "tests/support/kernel.h"
#include "tests/support/receiver.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <cstdlib>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

// The least of a patcher: it can disable its outlets, and shows one message that can be dismissed.
struct small_patcher {
    object ob;
    char disabled;
    char has_view;
    // The object to be told when the message is dismissed; null while no message is shown.
    void* listener;
};

static const char overflow[] =
    "stack overflow -- outlets are disabled until this message is cleared";

// Two receivers that send what they get to each other, in a patcher.
class StackGuard : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        // The table is global, so the original is kept and put back in TearDown.
        upcalls = g_upcalls;
        // These lambdas have no captures and so fit into plain function pointers; what they need
        // has to come from the patcher passed to them.
        g_upcalls.jpatcher_get_toppatcher = [](void* x) { return x; };
        g_upcalls.jpatcher_get_outletsdisabled = [](void* x) {
            return ((small_patcher*)x)->disabled;
        };
        g_upcalls.jpatcher_set_outletsdisabled = [](void* x, char on) -> int {
            return ((small_patcher*)x)->disabled = on;
        };
        // The text is posted in any case, but the listener is kept only with a view, since without
        // one nobody could dismiss the message.
        g_upcalls.jpatcher_error_obtrusive_owner = [](void* x, void* owner, const char* text,
                                                      void* listener) {
            error("%s", text);
            if (((small_patcher*)x)->has_view)
                ((small_patcher*)x)->listener = listener;
        };
        g_upcalls.jpatcher_get_obtrusiveerror = [](void* x, long index, void**, void**,
                                                   void** owner, void**, void**, void**, void**) {
            // There is at most one message, so any index but 0 ends the enumeration, as does a
            // missing listener.
            if (index || !((small_patcher*)x)->listener)
                return -1;
            *owner = ((small_patcher*)x)->listener;
            return 0;
        };
        static zubclass* c = [] {
            zubclass* made =
                class_new("jpatcher", nullptr, nullptr, sizeof(small_patcher), nullptr, 0);
            class_register(gensym("stackguardtest"), made);
            return made;
        }();
        patcher = (small_patcher*)object_alloc(c);
        patcher->has_view = 1;
        for (int i = 0; i < 2; ++i) {
            box[i] = receiver_new("box");
            out[i] = outlet_new(box[i], "bang");
            // Ties each receiver to the patcher it sits in, which is otherwise unconnected to it.
            object_obex_storeflags(box[i], common_sym(hash_P), patcher, KFLAG_REF);
        }
        // One cord only, so a bang from box 0 ends at box 1. The way back is added by
        // close_loop().
        outlet_add(out[0], box[1]);
        heard();
    }

    void TearDown() override {
        // A message still shown would leave the outlets disabled and a listener waiting, so it is
        // dismissed while the patcher is alive.
        if (patcher)
            dismiss();
        for (receiver* x : box)
            if (x)
                freeobject(x);
        if (patcher)
            freeobject(patcher);
        g_upcalls = upcalls;
        KernelTest::TearDown();
    }

    void close_loop() {
        // The cord stays when open_loop() takes the reactions away, so a second call tries to add
        // it again; what that posts is read away in expect_recovery().
        outlet_add(out[1], box[0]);
        receiver_react(box[0], [this] { bounce(0); });
        receiver_react(box[1], [this] { bounce(1); });
    }

    void bounce(int i) {
        // Counts the nested sends. At the bottom the send returns 0, which is counted once, and
        // the recursion unwinds from there.
        ++depth;
        if (!outlet_bang(out[i]))
            ++dropped;
    }

    void open_loop() {
        for (receiver* x : box)
            receiver_react(x, nullptr);
    }

    void dismiss() {
        // The listener is taken out before it is called, so the message already counts as gone
        // during the call, and a second dismissal does nothing.
        if (void* listener = std::exchange(patcher->listener, nullptr))
            object_method(listener, gensym("errordismissed"));
    }

    // Runs into the overflow from here, then checks that the message brings the outlets back.
    void expect_overflow() {
        close_loop();
        depth = dropped = 0;
        outlet_bang(out[0]);
        EXPECT_GT(depth, 100);
        // One refusal is enough: the sends above it have already begun and return normally.
        EXPECT_EQ(dropped, 1);
        // Without the reactions a bang no longer loops, so the sends that follow test the disabled
        // state and nothing else.
        open_loop();
        EXPECT_EQ(patcher->disabled, 1);
        EXPECT_EQ(outlet_bang(out[0]), 0);
    }

    void expect_recovery() {
        // Clears older lines, so that the overflow text is known to come from the deferred call.
        posted();
        sched_dequeue();
        EXPECT_EQ(posted(), overflow);
        heard();
        // Showing the message doesn't enable the outlets again; dismissing it does.
        EXPECT_EQ(outlet_bang(out[0]), 0);
        dismiss();
        EXPECT_EQ(patcher->disabled, 0);
        EXPECT_EQ(outlet_bang(out[0]), 1);
        EXPECT_EQ(heard(), "box: bang");
        sched_dequeue();
        EXPECT_EQ(posted(), ""); // once
    }

    kernel_upcalls upcalls;
    small_patcher* patcher;
    receiver* box[2];
    outlet* out[2];
    long depth = 0;
    long dropped = 0;
};

TEST_F(StackGuard, EndsALoopOfCordsOnTheMainThread) {
    expect_overflow();
    expect_recovery();
    expect_overflow(); // and again
    expect_recovery();
}

static void on_thread(std::function<void()> work) {
    systhread* thread = nullptr;
    // Passing the address of a local is fine here because the thread is joined before this
    // function returns.
    systhread_create((method) + [](std::function<void()>* f) { (*f)(); }, &work, 0, 0, 0, &thread);
    unsigned int result;
    systhread_join(thread, &result);
}

TEST_F(StackGuard, EndsALoopOfCordsOnAnotherThread) {
    on_thread([this] { expect_overflow(); });
    // Runs on the main thread although the overflow happened on the other one.
    expect_recovery();
}

__attribute__((noinline)) static void deep_in_the_stack(char* above, std::function<void()>& work) {
    // Each call uses up at least 16 KB of stack. The volatile writes before and after the
    // recursion keep the array in place and keep the call from being turned into a jump.
    [[maybe_unused]] volatile char room[16384];
    room[0] = 0;
    if (__builtin_frame_address(0) > above)
        deep_in_the_stack(above, work);
    else
        work();
    room[1] = 0;
}

TEST_F(StackGuard, HoldsWhenTheFirstSendStartsDeepInTheStack) {
    on_thread([this] {
        std::function<void()> work = [this] {
            close_loop();
            EXPECT_EQ(outlet_bang(out[0]), 1);
            open_loop();
        };
        // The stack grows downwards from its high end, so this begins the work when no more than
        // 64 KB are left. The guard then has to hold although the first send has little room to
        // start with.
        deep_in_the_stack((char*)systhread_getstackbase() + 65536, work);
        EXPECT_EQ(patcher->disabled, 1);
    });
    expect_recovery();
}

// A program whose stack the system reports as unlimited.
TEST_F(StackGuard, HoldsWithAnUnlimitedStack) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer needs a limited stack";
#endif
    rlimit limit;
    getrlimit(RLIMIT_STACK, &limit);
    if (limit.rlim_cur == RLIM_INFINITY)
        GTEST_SKIP() << "this is that program";
    // A process without privileges can raise its soft limit only as far as the hard one.
    if (limit.rlim_max != RLIM_INFINITY)
        GTEST_SKIP() << "the stack can't be unlimited here";
    pid_t child = fork();
    if (!child) {
        limit.rlim_cur = RLIM_INFINITY;
        // The limit survives exec, and the new program's stack is laid out under it, which is why
        // the tests are started afresh instead of being run in the fork.
        setrlimit(RLIMIT_STACK, &limit);
        setenv("ASAN_OPTIONS", "detect_leaks=0", 1); // which gets lost in such a program's memory
        execl("/proc/self/exe", "tests", "--gtest_filter=StackGuard.EndsALoopOfCords*", nullptr);
        // Reached only if exec fails. The nonzero status then fails the check in the parent, and
        // _exit skips the cleanup that belongs to the parent.
        _exit(127);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST_F(StackGuard, GoesOnOnceTheLineIsPostedWhenNobodyCanDismissIt) {
    patcher->has_view = 0;
    expect_overflow();
    posted();
    sched_dequeue();
    EXPECT_EQ(posted(), overflow);
    // With no view there is nothing to dismiss, so posting the line is enough to enable the
    // outlets again.
    EXPECT_EQ(patcher->disabled, 0);
    EXPECT_EQ(outlet_bang(out[0]), 1);
}

TEST_F(StackGuard, ForgetsWhoIsFreedMeanwhile) {
    // The object that overflowed, before the outermost send returns.
    close_loop();
    receiver_react(box[0], [this] {
        bounce(0);
        // The first level to unwind in box 0 frees both receivers. The exchange leaves null
        // behind, so the levels above find nothing to free.
        if (receiver* x = std::exchange(box[1], nullptr)) {
            outlet_rm(out[0], x);
            freeobject(x);
        }
        if (receiver* x = std::exchange(box[0], nullptr))
            freeobject(x);
    });
    outlet_bang(out[0]);
    // The object that overflowed is gone by the time the outermost send returns, so nothing gets
    // disabled on its behalf.
    EXPECT_EQ(patcher->disabled, 0);
    sched_dequeue();

    // The patcher, before the message is shown.
    TearDown();
    // Calling the two by hand gives the next part a fresh patcher and fresh receivers within the
    // same test.
    SetUp();
    expect_overflow();
    for (receiver*& x : box)
        freeobject(std::exchange(x, nullptr));
    freeobject(std::exchange(patcher, nullptr));
    posted();
    sched_dequeue();
    // The deferred message finds its patcher gone and has to drop out silently.
    EXPECT_EQ(posted(), "");

    // Nothing is left that would hold up others.
    TearDown();
    SetUp();
    // The flag alone doesn't stop a send when no overflow is pending. A refusal here would mean
    // that the freed patcher had left some state behind.
    patcher->disabled = 1;
    EXPECT_EQ(outlet_bang(out[0]), 1);
    patcher->disabled = 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
