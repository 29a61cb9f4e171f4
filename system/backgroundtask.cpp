/*
 * Runs tasks on up to four threads of its own and lets callers cancel them or wait for their end.
 * A request moves from `pending` to `running` to `over` under one mutex: backgroundtask_execute
 * queues it, run_requests calls its task and completion with the mutex released, and put_away
 * retires it. Method calls go the same way, wrapped in a methodcall. The first request starts the
 * threads; after backgroundtask_terminate new ones are refused until backgroundtask_init starts
 * threads again.
 */
#include "system/backgroundtask.h"

#include "zub/eventcontext.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

enum { DONE = 0, PENDING = 1, RUNNING = 2 };

namespace {
// Belongs to the request whose argument it is, and put_away deletes it. The atoms are copies, so
// the caller's arrays may go as soon as backgroundtask_execute_method returns.
struct methodcall {
    void* object;
    symbol* selector;
    std::vector<atom> arguments;
    void* completionobject;
    symbol* completionselector;
    std::vector<atom> completionarguments;
};

struct service {
    std::mutex lock; // guards the members below
    std::condition_variable work;
    std::condition_variable changed; // something is over
    std::deque<backgroundtask*> pending;
    std::vector<backgroundtask*> running;
    // A request that is over keeps its address for a while: it would name a new one otherwise.
    std::deque<backgroundtask*> over;
    std::vector<systhread*> threads;
    bool started = false;
    bool ending = false;
};
} // namespace

static service& background() {
    static auto* const x = new service;
    return *x;
}

static thread_local backgroundtask* t_current; // which a thread of the service is running

static void run_method(void*, methodcall* call, backgroundtask*) {
    atom result = {};
    object_method_typed(call->object, call->selector, long(call->arguments.size()),
                        call->arguments.data(), &result);
}

static void complete_method(void*, methodcall* call, backgroundtask*) {
    atom result = {};
    if (call->completionobject && call->completionselector)
        object_method_typed(call->completionobject, call->completionselector,
                            long(call->completionarguments.size()),
                            call->completionarguments.data(), &result);
}

// The task tells the type of the argument: only backgroundtask_execute_method passes run_method,
// and it passes a methodcall with it.
static bool is_methodcall(const backgroundtask* x) {
    return x->task == (method)run_method;
}

// A method call also concerns the object that gets its completion, so purging that object drops
// the call or waits for it.
static bool concerns(const backgroundtask* x, const void* object) {
    const auto* const call = is_methodcall(x) ? (methodcall*)x->argument : nullptr;
    return x->object == object || (call && call->completionobject == object);
}

// With the mutex held. The 1001st request that ends deletes the oldest one.
static void put_away(service& s, backgroundtask* x) {
    if (is_methodcall(x))
        delete (methodcall*)x->argument;
    x->state = DONE;
    s.over.push_back(x);
    if (s.over.size() > 1000) {
        delete s.over.front();
        s.over.pop_front();
    }
}

static void* run_requests(void*) {
    systhread_set_name("backgroundtask");
    service& s = background();
    std::unique_lock hold(s.lock);
    for (;;) {
        s.work.wait(hold, [&] { return s.ending || !s.pending.empty(); });
        // Looked at before `pending`: what is still queued at the end never runs, and
        // backgroundtask_terminate puts it away.
        if (s.ending)
            return nullptr;
        backgroundtask* const x = s.pending.front();
        s.pending.pop_front();
        s.running.push_back(x);
        x->state = RUNNING;
        hold.unlock();

        t_current = x;
        eventcontext_begin(EVENTCONTEXT_BACKGROUND, EVENTVARIANT_NONE, nullptr, x->object);
        x->task(x->object, x->argument, x);
        // Before the completion, which may already look at the state. Whoever reads DONE with
        // acquire order also sees what the task wrote. Joining callers still wait until the
        // completion is over, since the request stays in `running`.
        __atomic_store_n(&x->state, int32_t(DONE), __ATOMIC_RELEASE);
        if (x->completion)
            x->completion(x->object, x->argument, x);
        eventcontext_end();
        t_current = nullptr;

        hold.lock();
        std::erase(s.running, x);
        put_away(s, x);
        s.changed.notify_all();
    }
}

// With the mutex held, so the new threads wait until the caller is finished. If one can't be
// created, the others do the work.
static void start(service& s) {
    s.started = true;
    s.ending = false;
    for (int i = 0; i < 4; ++i) {
        systhread* thread;
        if (const long failed = systhread_create((method)run_requests, nullptr, 0, 0, 0, &thread))
            error("backgroundtask thread could not be created: %d", int(failed));
        else
            s.threads.push_back(thread);
    }
}

void backgroundtask_init() {
    service& s = background();
    std::lock_guard hold(s.lock);
    if (!s.started || (s.ending && s.threads.empty()))
        start(s);
}

void backgroundtask_terminate() {
    service& s = background();
    std::unique_lock hold(s.lock);
    s.started = true; // too late for a first request
    s.ending = true;
    s.work.notify_all();
    // Taken out under the mutex, so that a second call joins none of them twice, and joined
    // without it, as a thread needs it to finish.
    const std::vector<systhread*> threads = std::exchange(s.threads, {});
    hold.unlock();
    for (systhread* each : threads)
        systhread_join(each, nullptr);
    hold.lock();
    // These were never called, nor their completions; putting them away releases those who join
    // them.
    for (backgroundtask* each : std::exchange(s.pending, {}))
        put_away(s, each);
    s.changed.notify_all();
}

long backgroundtask_execute(void* object, void* argument, method task, method completion,
                            backgroundtask** request, void* value) {
    service& s = background();
    std::lock_guard hold(s.lock);
    if (!s.started)
        start(s);
    if (s.ending || !task)
        return -1;
    auto* const x =
        new (std::nothrow) backgroundtask{value, PENDING, object, argument, task, completion};
    if (!x)
        return -1;
    // Before the mutex is released, so the caller's pointer is set when the task begins.
    if (request)
        *request = x;
    s.pending.push_back(x);
    s.work.notify_one();
    return 0;
}

long backgroundtask_execute_method(void* object, symbol* selector, long argc, const atom* argv,
                                   void* completionobject, symbol* completionselector,
                                   long completionargc, const atom* completionargv,
                                   backgroundtask** request, void* value) {
    auto call =
        std::make_unique<methodcall>(methodcall{object,
                                                selector,
                                                {argv, argv + argc},
                                                completionobject,
                                                completionselector,
                                                {completionargv, completionargv + completionargc}});
    const long failed = backgroundtask_execute(object, call.get(), (method)run_method,
                                               (method)complete_method, request, value);
    // The task may be over by now and the call deleted: release() only forgets the pointer and
    // doesn't touch what it points to.
    if (!failed)
        call.release(); // its request frees it
    return failed;
}

// The task that asks doesn't count, or it would wait for its own end.
static bool is_running(const service& s, const backgroundtask* x) {
    return std::ranges::count(s.running, x) && x != t_current;
}

static bool is_pending(const service& s, const backgroundtask* x) {
    return std::ranges::count(s.pending, x);
}

long backgroundtask_cancel(backgroundtask* request) {
    service& s = background();
    std::unique_lock hold(s.lock);
    if (!s.started)
        return 0;
    // Still queued: neither the task nor its completion gets called, and the result is 0. Once
    // started, it can't be stopped, so the call waits for its end and returns 1.
    if (is_pending(s, request)) {
        std::erase(s.pending, request);
        put_away(s, request);
        s.changed.notify_all(); // somebody may wait for it
        return 0;
    }
    s.changed.wait(hold, [&] { return !is_running(s, request); });
    return 1;
}

long backgroundtask_join(backgroundtask* request) {
    service& s = background();
    std::unique_lock hold(s.lock);
    const auto is_over = [&] { return !is_pending(s, request) && !is_running(s, request); };
    // Nothing to wait for, also when a task asks for itself.
    if (is_over())
        return -1;
    s.changed.wait(hold, is_over);
    return 0;
}

// Whether no other task concerns the object. A task that frees it doesn't wait for itself.
static bool is_over_for(const service& s, const void* object) {
    return std::ranges::none_of(s.pending, [&](auto* x) { return concerns(x, object); }) &&
           std::ranges::none_of(s.running,
                                [&](auto* x) { return x != t_current && concerns(x, object); });
}

void backgroundtask_purge_object(void* object) {
    service& s = background();
    std::unique_lock hold(s.lock);
    std::erase_if(s.pending, [&](backgroundtask* x) {
        const bool goes = concerns(x, object);
        if (goes)
            put_away(s, x);
        return goes;
    });
    s.changed.notify_all();
    // Looks at `pending` again too, because a task that is still running may queue another one for
    // the object.
    s.changed.wait(hold, [&] { return is_over_for(s, object); });
}

void backgroundtask_join_object(void* object) {
    service& s = background();
    std::unique_lock hold(s.lock);
    // Unlike purging, this lets queued tasks run first.
    s.changed.wait(hold, [&] { return is_over_for(s, object); });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
