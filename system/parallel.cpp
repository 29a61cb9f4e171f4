// Runs the shares of a job on the threads of a pool.
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/sysparallel.h"
#include "zub/systhread.h"
#include "zub/timerthread.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <linux/futex.h>
#include <mutex>
#include <new>
#include <sched.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>
#include <utility>

static zubclass* s_taskclass;
static zubclass* s_workerclass;

// The kernel compares the word with `value` before it sleeps and returns at once if they differ,
// so a change made between the caller's read and this call is not missed. It can also return
// early, on a signal for instance, so callers read the word again in a loop.
static void sleep_while(std::atomic<uint32_t>& word, uint32_t value, uint32_t bits) {
    syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, value, nullptr, nullptr, bits);
}

static void wake(std::atomic<uint32_t>& word, uint32_t bits) {
    syscall(SYS_futex, &word, FUTEX_WAKE_BITSET_PRIVATE, INT_MAX, nullptr, nullptr, bits);
}

namespace {
// The thread belongs to the slot for as long as the pool lives. `share` is a letterbox of one
// place: the caller of an execution puts a worker in, and the thread takes it out with an
// exchange, so a share runs once.
struct slot {
    systhread* thread = nullptr; // since the first share that it got
    std::atomic<sysparallel_worker*> share = nullptr;
    sysparallel_pool* pool = nullptr;
};
} // namespace

// One call of the system wakes all threads of an execution, as they sleep on one word.
struct sysparallel_pool {
    std::mutex lock; // guards `claimed`
    bool claimed = false;

    std::atomic<uint32_t> round = 0;   // one higher for each execution
    std::atomic<uint32_t> running = 0; // shares on threads, with `awaited` once the caller sleeps
    std::atomic<bool> ending = false;
    slot slots[SYSPARALLEL_MAX_WORKERS];

    // This bit lies above the count in `running`, which stays below SYSPARALLEL_MAX_WORKERS
    // because the caller keeps one share for itself.
    static constexpr uint32_t awaited = 0x80000000;

    sysparallel_pool() {
        for (slot& each : slots)
            each.pool = this;
    }
    ~sysparallel_pool() {
        ending = true;
        ++round;
        wake(round, ~0u);
        // Slots get a thread only when an execution first needs them, so those never used are
        // passed over.
        for (slot& each : slots)
            if (each.thread)
                systhread_join(each.thread, nullptr);
    }

    // Doesn't wait. A busy pool gives false, and sysparallel_task_execute then returns -1 with no
    // share run; this also meets a share that executes a task on its own pool.
    bool claim() {
        std::lock_guard hold(lock);
        return !std::exchange(claimed, true);
    }
    void release() {
        std::lock_guard hold(lock);
        claimed = false;
    }
};

// Threads that sleep on `round` share these bits when there are more than 32.
static uint32_t wakebit(long index) {
    // Indexes 1 and 33 both give 2, so waking one may wake the other too. That one finds no share
    // in its slot and sleeps again.
    return 1u << index % 32;
}

// How the first task of high priority was run, for the threads of all of them.
static int s_policy = -1;
static sched_param s_policyparam;

// Must run on the thread that executes the task, before the pool makes threads, since the policy
// it reads is the calling thread's. If reading fails, `s_policy` stays -1 and apply_priority
// leaves the threads as they are.
static void keep_policy() {
    static std::once_flag once;
    std::call_once(once, [] {
        // The flag may be part of the answer and would spoil the comparisons below. Masking it
        // leaves the sign bit, so a failure of -1 is still negative.
        int policy = sched_getscheduler(0) & ~SCHED_RESET_ON_FORK;
        if (sched_getparam(0, &s_policyparam) || policy < 0) {
            post("get_threadpolicy() time constraint failed. %d", errno);
            return;
        }
        if (policy != SCHED_FIFO && policy != SCHED_RR) {
            policy = SCHED_FIFO;
            s_policyparam.sched_priority = 5; // as the timer thread
        }
        s_policy = policy;
    });
}

// A thread calls this on itself. With SCHED_RESET_ON_FORK, threads that it starts in turn don't
// inherit the real-time policy, and `told` keeps a refusal from being posted by one thread after
// another.
static void apply_priority(uint8_t priority) {
    if (priority & SYSPARALLEL_PRIORITY_HIGH) {
        static std::atomic<bool> told = false;
        if (s_policy >= 0 &&
            sched_setscheduler(0, s_policy | SCHED_RESET_ON_FORK, &s_policyparam) &&
            !told.exchange(true))
            post("set_threadpolicy() time constraint failed. %d", errno);
    } else if (priority & SYSPARALLEL_PRIORITY_MEDIUM) {
        systhread_setpriority(systhread_self(), 15);
    }
}

static void* run_slot(slot* x) {
    sysparallel_pool* const pool = x->pool;
    systhread_set_name("zub worker");
    bool first = true;
    while (!pool->ending) {
        // Read before the share is looked for. sysparallel_task_execute stores the shares first
        // and raises `round` after, so a thread that sees the new round also finds its share, and
        // one that saw the old round can't fall asleep on it.
        const uint32_t round = pool->round;
        if (sysparallel_worker* const share = x->share.exchange(nullptr)) {
            // Priority is set once, from the first share. Later shares run with it even if their
            // task has another one.
            if (std::exchange(first, false))
                apply_priority(share->task->priority);
            sysparallel_worker_execute(share);
            // With three shares left and the caller asleep, `running` goes from 0x80000003 down to
            // 0x80000000, and the thread that reaches this wakes the caller. If the caller isn't
            // asleep the count ends at 0 and no system call is made.
            if (--pool->running == sysparallel_pool::awaited)
                wake(pool->running, ~0u);
        } else {
            sleep_while(pool->round, round, wakebit(x - pool->slots));
        }
    }
    return nullptr;
}

// A task gets a pool of its own if its priority has a bit of 0xa0 or is exactly high or exactly
// medium; the others share one pool. Null means that there was no memory for an own pool.
static sysparallel_pool* pool_for(sysparallel_task* x) {
    const uint8_t p = x->priority;
    const bool on_request = p & 0xa0;
    if (p == SYSPARALLEL_PRIORITY_HIGH || (on_request && p & SYSPARALLEL_PRIORITY_HIGH))
        keep_policy();
    if (on_request || p == SYSPARALLEL_PRIORITY_HIGH || p == SYSPARALLEL_PRIORITY_MEDIUM) {
        // Two threads that execute the same task at once must not make two pools. They get the
        // same one here, and claim() then lets one of them through.
        static std::mutex making;
        std::lock_guard hold(making);
        if (!x->pool)
            x->pool = new (std::nothrow) sysparallel_pool;
        return x->pool;
    }
    static auto* const shared = new sysparallel_pool; // its threads never end
    return shared;
}

// The caller takes part: with four active workers, workers 0 to 2 go to threads of the pool and
// worker 3 runs here. A single worker needs no pool. Returns when all shares are done, or -1 if
// the pool can't be had.
long sysparallel_task_execute(sysparallel_task* x) {
    const long last = x->active - 1;
    sysparallel_pool* const pool = last > 0 ? pool_for(x) : nullptr;
    if (last > 0 && (!pool || !pool->claim()))
        return -1;
    if (x->benchmark)
        x->begintime = systimer_gettime();
    long begun = 0; // shares on threads of the pool; the caller runs the rest itself
    if (pool) {
        for (; begun < last; ++begun) {
            slot& each = pool->slots[begun];
            // A new thread may start at once; it finds no share and sleeps until the round
            // changes. If the second thread of three can't be made, `begun` stays 1 and the caller
            // runs workers 1, 2 and 3 one after another.
            if (!each.thread && systhread_create((method)run_slot, &each, 0, 0, 0, &each.thread)) {
                each.thread = nullptr;
                break;
            }
        }
        // Has to be set before the first share is handed out: a thread that is awake can take and
        // finish its share before the round is raised, and its decrement must find the full count.
        pool->running = uint32_t(begun);
        uint32_t bits = 0;
        for (long i = 0; i < begun; ++i) {
            pool->slots[i].share = x->workers[i];
            bits |= wakebit(i);
        }
        ++pool->round;
        wake(pool->round, bits);
    }
    for (long i = begun; i <= last; ++i)
        sysparallel_worker_execute(x->workers[i]);
    if (pool) {
        uint32_t left = pool->running;
        for (int turn = 0; left && turn < 200; ++turn) { // most often they are done at once
            __builtin_ia32_pause();
            left = pool->running;
        }
        // The last share may end just before the bit is set. Then `left` holds the bit alone, the
        // loop below doesn't run and nobody sleeps without a wake to come. The bit stays until the
        // next execution overwrites `running`.
        if (left)
            left = pool->running |= sysparallel_pool::awaited;
        while (left & ~sysparallel_pool::awaited) {
            sleep_while(pool->running, left, ~0u);
            left = pool->running;
        }
        // Only now are the slots and `running` unused, so another execution may fill them.
        pool->release();
    }
    if (x->benchmark)
        x->endtime = systimer_gettime();
    return 0;
}

// Only sets the flag. A share that runs goes on until its procedure returns.
long sysparallel_task_cancel(sysparallel_task* x) {
    __atomic_store_n(&x->cancelled, 1, __ATOMIC_RELAXED);
    return 0;
}

long sysparallel_task_workercount(sysparallel_task* x, long count) {
    // Zero means all workers, and the sign is dropped: of 4 created, 0 gives 4, -2 gives 2 and 8
    // gives 4. The result is never 0, so an execution has at least one share.
    x->active = count == 0 ? x->created : std::min<uint64_t>(std::abs(count), x->created);
    return 0;
}

long sysparallel_task_workerproc(sysparallel_task* x, method procedure) {
    x->procedure = procedure;
    for (long i = 0; i < x->created; ++i)
        x->workers[i]->procedure = procedure;
    return 0;
}

long sysparallel_task_data(sysparallel_task* x, void* data) {
    x->data = data;
    for (long i = 0; i < x->created; ++i)
        x->workers[i]->data = data;
    return 0;
}

void sysparallel_task_benchprint(sysparallel_task* x) {
    post("SYSPARALLEL BENCH");
    post("PROCESSOR COUNT: %d", int(sysparallel_processorcount()));
    post("WORKER COUNT: %d", int(x->active));
    post("TOTAL TASK TIME:  %f", x->endtime - x->begintime);
    double sum = 0;
    for (int i = 0; i < x->active; ++i) {
        const sysparallel_worker* const each = x->workers[i];
        if (!each) {
            post("error trying to print worker[%d]", i);
            continue;
        }
        post("WORKER[%d] TIME:  %f", i, each->endtime - each->begintime);
        sum += each->endtime - each->begintime;
    }
    post("AVERAGE WORKER TIME: %f", sum / x->active);
}

long sysparallel_worker_execute(sysparallel_worker* x) {
    // Copied, so that both times are taken or neither is, even if the attribute changes while the
    // procedure runs.
    const int8_t benchmark = x->task->benchmark;
    if (benchmark)
        x->begintime = systimer_gettime();
    x->procedure(x);
    if (benchmark)
        x->endtime = systimer_gettime();
    return 0;
}

long sysparallel_processorcount() {
    // The standard library answers 0 when it can't tell.
    return std::max(1u, std::thread::hardware_concurrency());
}

void sysparallel_task_free(sysparallel_task* x) {
    // Comes before the workers are freed, as the pool's destructor joins its threads. The shared
    // pool is never stored in `pool`, so it outlives the task.
    delete std::exchange(x->pool, nullptr);
    for (sysparallel_worker*& each : x->workers)
        object_free(std::exchange(each, nullptr));
}

void sysparallel_worker_free(sysparallel_worker*) {
}

static void make_classes() {
    zubclass* const task = class_new("sysparallel_task", nullptr, (method)sysparallel_task_free,
                                     sizeof(sysparallel_task), nullptr, ATYPE_NOTHING);
    class_addmessages(task, {{"workerproc", (method)sysparallel_task_workerproc},
                             {"data", (method)sysparallel_task_data},
                             {"execute", (method)sysparallel_task_execute},
                             {"cancel", (method)sysparallel_task_cancel}});
    const auto add = [](zubclass* c, const char* name, const char* type, long offset) {
        class_addattr(c, attr_offset_new(name, gensym(type), 0, nullptr, nullptr, offset));
    };
    add(task, "priority", "char", offsetof(sysparallel_task, priority));
    add(task, "benchmark", "char", offsetof(sysparallel_task, benchmark));
    add(task, "iteration", "long", offsetof(sysparallel_task, iteration));
    add(task, "begintime", "float64", offsetof(sysparallel_task, begintime));
    add(task, "endtime", "float64", offsetof(sysparallel_task, endtime));
    class_register("nobox"_sym, task);

    zubclass* const worker =
        class_new("sysparallel_worker", nullptr, (method)sysparallel_worker_free,
                  sizeof(sysparallel_worker), nullptr, ATYPE_NOTHING);
    class_addmessages(worker, {{"execute", (method)sysparallel_worker_execute}});
    add(worker, "id", "long", offsetof(sysparallel_worker, id));
    add(worker, "begintime", "float64", offsetof(sysparallel_worker, begintime));
    add(worker, "endtime", "float64", offsetof(sysparallel_worker, endtime));
    class_register("nobox"_sym, worker);
    // Set within the call_once of need_classes, which both constructors call before they allocate.
    s_taskclass = task;
    s_workerclass = worker;
}

static void need_classes() {
    static std::once_flag once;
    std::call_once(once, make_classes);
}

sysparallel_worker* sysparallel_worker_new(void* data, method procedure, sysparallel_task* task) {
    // Both are needed later: sysparallel_worker_execute calls the procedure and reads `benchmark`
    // from the task without checking either.
    if (!procedure || !task)
        return nullptr;
    need_classes();
    auto* const x = (sysparallel_worker*)object_alloc(s_workerclass);
    if (!x)
        return nullptr;
    x->data = data;
    x->procedure = procedure;
    x->task = task;
    return x;
}

sysparallel_task* sysparallel_task_new(void* data, method procedure, long count) {
    if (!procedure)
        return nullptr;
    need_classes();
    auto* const x = (sysparallel_task*)object_alloc(s_taskclass);
    if (!x)
        return nullptr;
    x->data = data;
    x->procedure = procedure;
    if (count <= 0)
        count = sysparallel_processorcount();
    x->active = x->created = std::min<long>(count, SYSPARALLEL_MAX_WORKERS);
    for (long i = 0; i < x->created; ++i) {
        x->workers[i] = sysparallel_worker_new(data, procedure, x);
        if (!x->workers[i]) {
            // The workers made so far go with the task, through sysparallel_task_free.
            object_free(x);
            return nullptr;
        }
        x->workers[i]->id = i;
    }
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
