// Calls that are made later: on the main thread, or by the scheduler after a delay.
#include "system/clock.h"
#include "system/qelem.h"
#include "system/smallclass.h"
#include "zub/eventcontext.h"
#include "zub/lockfreequeue.h"
#include "zub/obex.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <algorithm>
#include <cstddef>
#include <mutex>
#include <new>

namespace {

// What to call. The arguments stand behind the record that holds the call.
struct pendingcall {
    // May be null: the function is then called with a null first argument.
    void* receiver;
    method function;
    symbol* selector;
    int16_t argc;
};

long invoke(const pendingcall& call, atom* argv) {
    // Whole words: counts are read as they were declared by each function.
    using function = long (*)(void*, symbol*, long, atom*);
    return reinterpret_cast<function>(call.function)(call.receiver, call.selector, call.argc,
                                                     call.argc > 0 ? argv : nullptr);
}

// Asked when the call is due, not when it is made: the receiver may have gone bad in between, and
// then the call is dropped.
bool can_receive(const pendingcall& call) {
    return call.function != nullptr &&
           (call.receiver == nullptr || !object_isnogood(call.receiver));
}

// A context that names the record of a call goes on to name the receiver.
void name_receiver(const void* record, void* receiver) {
    // A context that names something else is left alone. Called with null before a record is
    // freed, this keeps the context from naming freed memory; once the receiver has been named, it
    // no longer matches and changes nothing.
    if (eventcontext* context = eventcontext_get(); context != nullptr && context->object == record)
        context->object = receiver;
}

// Counts travel in 16 bits.
bool fits(void* receiver, symbol* selector, long argc) {
    // 32767 atoms pass, 32768 are refused with an error. Negative counts pass too; `make_record`
    // turns them into 0.
    if (argc <= INT16_MAX)
        return true;
    object_error(receiver, "%s: can't delay a message of %ld atoms",
                 selector == nullptr ? "" : selector->name, argc);
    return false;
}

// Makes a record with room for the arguments behind it.
template <class Record>
Record* make_record(void* receiver, method fn, symbol* selector, long argc, const atom* argv) {
    if (!fits(receiver, selector, argc))
        return nullptr;
    // Without `argv` there are no arguments, whatever `argc` says.
    const long count = argv == nullptr ? 0 : std::max(argc, 0L);
    auto* record = static_cast<Record*>(getbytes16(sizeof(Record) + count * sizeof(atom)));
    if (record == nullptr)
        return nullptr;
    new (record) Record{};
    // `argc` has to be the count that the memory was sized for, since `free_record` works out the
    // size from it again. With three arguments, both use sizeof(Record) plus three atoms.
    record->call = {receiver, fn, selector, static_cast<int16_t>(count)};
    std::copy_n(argv, count, reinterpret_cast<atom*>(record + 1));
    return record;
}

// No destructor runs, and `call.argc` must not have changed since `make_record`.
template <class Record> void free_record(Record* record) {
    freebytes16(record, sizeof(Record) + record->call.argc * sizeof(atom));
}

template <class Record> atom* arguments(Record* record) {
    return reinterpret_cast<atom*>(record + 1);
}

// Deferred calls. The record begins with an object header, for the event context names it.

struct deferredcall {
    qelem element; // its header is the record's
    // A record waits either by its element or by this item, depending on which function queued it.
    sysqitem item;
    pendingcall call;
};
// `defer_free` casts the element's address to the record's.
static_assert(offsetof(deferredcall, element) == 0);
// The arguments begin right at the record's end and must be aligned there.
static_assert(sizeof(deferredcall) % alignof(atom) == 0);

// Ends the record whether or not the call was made. The arguments lie inside it, so the receiver's
// function has to copy what it wants to keep.
void run_deferred(deferredcall* record) {
    if (can_receive(record->call)) {
        name_receiver(record, record->call.receiver);
        invoke(record->call, arguments(record));
    }
    name_receiver(record, nullptr);
    free_record(record);
}

deferredcall* make_deferred(void* receiver, method fn, symbol* selector, long argc,
                            const atom* argv) {
    auto* record = make_record<deferredcall>(receiver, fn, selector, argc, argv);
    if (record != nullptr)
        qelem_init(&record->element, record, (method)run_deferred);
    return record;
}

} // namespace

// The function tells a deferred call from other queue elements, so no other element may use
// `run_deferred`.
bool defer_owns(const qelem* q) {
    return q->function == (method)run_deferred;
}

// Drops the call without making it. Only for elements that `defer_owns` accepts.
void defer_free(qelem* q) {
    free_record(reinterpret_cast<deferredcall*>(q));
}

static void run_deferred_sys(void* owner, sysqitem*) {
    run_deferred(static_cast<deferredcall*>(owner));
}

bool defer_owns_sys(const sysqitem* item) {
    return item->run == run_deferred_sys;
}

// The item doesn't stand at the record's beginning, so its owner pointer leads there instead of a
// cast.
void defer_free_sys(sysqitem* item) {
    free_record(static_cast<deferredcall*>(item->owner));
}

// On the main thread the call is made before this returns, with the caller's own arguments, and
// the result is null. So null doesn't mean that the call failed. On other threads the arguments
// are copied and the call is queued.
void* defer(void* receiver, method fn, symbol* selector, long argc, const atom* argv) {
    if (!systhread_ismainthread())
        return defer_low(receiver, fn, selector, argc, argv);
    if (fits(receiver, selector, argc))
        invoke({receiver, fn, selector, static_cast<int16_t>(argc)}, const_cast<atom*>(argv));
    return nullptr;
}

void* defer_medium(void* receiver, method fn, symbol* selector, long argc, const atom* argv) {
    return defer(receiver, fn, selector, argc, argv);
}

void* defer_low(void* receiver, method fn, symbol* selector, long argc, const atom* argv) {
    deferredcall* record = make_deferred(receiver, fn, selector, argc, argv);
    if (record == nullptr)
        return nullptr;
    qelem_setowner(&record->element, receiver);
    // Comes last: once queued, the record may be run and freed by the main thread at any moment.
    qelem_set(&record->element);
    // By now this may point to a record that is gone, so callers must not read through it.
    return record;
}

// Queues even on the main thread, where `defer` would call at once.
void* defer_front(void* receiver, method fn, symbol* selector, long argc, const atom* argv) {
    deferredcall* record = make_deferred(receiver, fn, selector, argc, argv);
    if (record == nullptr)
        return nullptr;
    qelem_setowner(&record->element, receiver);
    qelem_front(&record->element);
    return record;
}

void* defer_sys_low(void* receiver, method fn, symbol* selector, long argc, const atom* argv) {
    deferredcall* record = make_deferred(receiver, fn, selector, argc, argv);
    if (record == nullptr)
        return nullptr;
    if (is_full_object(receiver))
        object_obex_needsqueuepurge_set(receiver, 1);
    // The item has two owners: the record, which `run_deferred_sys` and `defer_free_sys` need, and
    // the receiver, by which the item can be purged. Both have to be in place before the item is
    // set.
    record->item.owner = record;
    record->item.run = run_deferred_sys;
    record->item.purgeowner = receiver;
    sysqitem_set(&record->item);
    return record;
}

// Scheduled calls.

namespace {

struct scheduledcall {
    struct clock timer; // its header is the record's
    pendingcall call;
    int64_t deferred; // to the main thread when the time has come
};
// `schedule_free` casts the clock's address to the record's.
static_assert(offsetof(scheduledcall, timer) == 0);
static_assert(sizeof(scheduledcall) % alignof(atom) == 0);

void run_scheduled(scheduledcall* record) {
    const pendingcall& call = record->call;
    if (can_receive(call)) {
        name_receiver(record, call.receiver);
        // Off the main thread, `defer` copies the arguments into a record of its own, so this one
        // can be freed below although the call is still to come. That record asks `can_receive`
        // again.
        if (record->deferred)
            defer(call.receiver, call.function, call.selector, call.argc, arguments(record));
        else
            invoke(call, arguments(record));
    }
    name_receiver(record, nullptr);
    // Frees the clock too, whose function is running right now. Nothing may touch the clock after
    // this.
    free_record(record);
}

void* schedule_call(void* receiver, method fn, double delay, symbol* selector, long argc,
                    const atom* argv, bool deferred) {
    auto* record = make_record<scheduledcall>(receiver, fn, selector, argc, argv);
    if (record == nullptr)
        return nullptr;
    record->deferred = deferred;
    clock_init(&record->timer, record, (method)run_scheduled, scheduler_fromobject(receiver));
    clock_setowner(&record->timer, receiver);
    // Starts the clock, and so comes after everything that `run_scheduled` reads. The clock may
    // fire on another thread and free the record before this function returns.
    clock_fdelay(&record->timer, delay);
    return record;
}

} // namespace

bool schedule_owns(const struct clock* c) {
    return c->function == (method)run_scheduled;
}

// Only frees the memory: the clock has to be out of its list already.
void schedule_free(struct clock* c) {
    free_record(reinterpret_cast<scheduledcall*>(c));
}

void* schedule(void* receiver, method fn, long time, symbol* selector, long argc,
               const atom* argv) {
    return schedulef(receiver, fn, static_cast<double>(time), selector, argc, argv);
}

void* schedulef(void* receiver, method fn, double time, symbol* selector, long argc,
                const atom* argv) {
    // Turns a point in time into a delay. At time 1200, a call for 1500 waits 300, and one for
    // 1000 is due at once.
    const double delay = std::max(0.0, time - clock_returntime());
    return schedule_call(receiver, fn, delay, selector, argc, argv, false);
}

void* schedule_delay(void* receiver, method fn, long delay, symbol* selector, long argc,
                     const atom* argv) {
    return schedule_call(receiver, fn, static_cast<double>(delay), selector, argc, argv, false);
}

void* schedule_fdelay(void* receiver, method fn, double delay, symbol* selector, long argc,
                      const atom* argv) {
    return schedule_call(receiver, fn, delay, selector, argc, argv, false);
}

void* schedule_defer(void* receiver, method fn, long delay, symbol* selector, long argc,
                     const atom* argv) {
    return schedule_call(receiver, fn, static_cast<double>(delay), selector, argc, argv, true);
}

void* schedule_fdefer(void* receiver, method fn, double delay, symbol* selector, long argc,
                      const atom* argv) {
    return schedule_call(receiver, fn, delay, selector, argc, argv, true);
}

// Scheduled queues.

struct schedulequeue {
    tinyobject ob;
    void* owner;
    method function;
    struct clock* timer;
    lockfreequeue* values;
    critical_region* pushing; // the queue itself takes one producer only
};

namespace {

constexpr long queue_capacity = 32;

// Delivers 32 values at most in one go, so a producer that keeps pushing can't hold it here
// without end.
void deliver_values(schedulequeue* q) {
    void* value;
    for (long i = 0; i < queue_capacity && lockfreequeue_pop(q->values, &value) == 0; ++i)
        reinterpret_cast<void (*)(void*, void*)>(q->function)(q->owner, value);
}

void free_queue(schedulequeue* q) {
    if (q->timer != nullptr) {
        // A clock function that delivers right now ends first.
        critical_region* const region = scheduler_get_timer_critical(q->timer->sched);
        // Holding the region while the clock is unset keeps `deliver_values` from running on both
        // sides at once. Values still waiting go to the owner here, so it must outlive the queue.
        critical_enter(region);
        clock_unset(q->timer);
        deliver_values(q);
        critical_exit(region);
        freeobject(q->timer);
    }
    lockfreequeue_free(q->values);
    critical_free(q->pushing);
}

smallclass& queue_class() {
    static smallclass made("", (method)free_queue, sizeof(schedulequeue));
    return made;
}

} // namespace

schedulequeue* schedule_queue_new(void* owner, method fn) {
    auto* q = static_cast<schedulequeue*>(queue_class().make());
    if (q == nullptr)
        return nullptr;
    q->owner = owner;
    q->function = fn;
    q->values = lockfreequeue_new(queue_capacity, sizeof(void*));
    critical_new(&q->pushing);
    if (q->values != nullptr && q->pushing != nullptr)
        q->timer = clock_new_withscheduler(q, (method)deliver_values, scheduler_fromobject(owner));
    // One test for all three parts: without the values or the region no timer is made. It relies
    // on `timer` being null in a new object.
    if (q->timer == nullptr) {
        freeobject(q);
        return nullptr;
    }
    return q;
}

long schedule_queue(schedulequeue* q, void* value) {
    critical_enter(q->pushing);
    const long failed = lockfreequeue_push(q->values, &value);
    critical_exit(q->pushing);
    // The value was not taken and stays the caller's; the clock is not set for it.
    if (failed != 0)
        return -1;
    // Set after the push. The other way round, the clock could find the queue empty and leave the
    // value lying until the next push.
    clock_delay(q->timer, 0);
    return 0;
}

// Spawned tasks.

struct spawntask {
    qelem element; // its header is the record's
    pendingcall call;
    method finaliser;
    // Null until the function first asks for a delay, then kept for later ones.
    struct clock* timer;
    spawntask* next; // of all tasks
    int64_t result;
    int16_t front;
    int16_t killed;
};
static_assert(offsetof(spawntask, element) == 0);
static_assert(sizeof(spawntask) % alignof(atom) == 0);

namespace {

std::mutex s_tasks_lock; // guards the list of tasks and their killed flags
spawntask* s_tasks;

// Also the function of a task's timer, which puts the task back into the queue when its delay is
// over.
void queue_task(spawntask* task) {
    if (task->front)
        qelem_front(&task->element);
    else
        qelem_set(&task->element);
}

void free_task(spawntask* task) {
    {
        std::lock_guard hold(s_tasks_lock);
        spawntask** place = &s_tasks;
        // The task has to be in the list: there is no test for its end.
        while (*place != task)
            place = &(*place)->next;
        *place = task->next;
    }
    if (task->timer != nullptr)
        freeobject(task->timer);
    // Gets the task itself, not the receiver, and runs however the task ended. The lock is
    // released by then, so it may call `spawn_new` or `spawn_kill`, which take it.
    if (task->finaliser != nullptr)
        reinterpret_cast<void (*)(void*, symbol*, long, atom*)>(task->finaliser)(
            task, task->call.selector, task->call.argc,
            task->call.argc > 0 ? arguments(task) : nullptr);
    name_receiver(task, nullptr);
    free_record(task);
}

// One turn of a task. The function's result decides what follows: below 0 ends it, 0 queues it
// again, and a greater number is the delay before the next turn.
void run_task(spawntask* task) {
    bool goes_on;
    {
        // Not held during the call, so the function can kill its own task. That takes effect at
        // the next turn.
        std::lock_guard hold(s_tasks_lock);
        goes_on = !task->killed;
    }
    if (!goes_on || !can_receive(task->call)) {
        free_task(task);
        return;
    }
    name_receiver(task, task->call.receiver);
    // Only the lower 32 bits count. A function declared to return int may leave anything in the
    // upper half, and its -1 could be read as 4294967295, a long delay instead of the end.
    const long result = static_cast<int32_t>(invoke(task->call, arguments(task)));
    if (result < 0) {
        free_task(task);
        return;
    }
    task->result = result;
    if (result == 0) {
        queue_task(task);
        return;
    }
    if (task->timer == nullptr)
        task->timer = clock_new_withscheduler(task, (method)queue_task, scheduler_getglobal());
    // Without a timer the task goes on at once rather than being lost.
    if (task->timer != nullptr)
        clock_delay(task->timer, result);
    else
        queue_task(task);
}

} // namespace

spawntask* spawn_new(void* receiver, method fn, method finaliser, symbol* selector, long argc,
                     const atom* argv, long front) {
    auto* task = make_record<spawntask>(receiver, fn, selector, argc, argv);
    if (task == nullptr)
        return nullptr;
    qelem_init(&task->element, task, (method)run_task);
    task->finaliser = finaliser;
    task->front = front != 0;
    if (is_full_object(receiver))
        object_obex_needsqueuepurge_set(receiver, 1);
    {
        // Entered before it is queued, because `free_task` expects to find it in the list.
        std::lock_guard hold(s_tasks_lock);
        task->next = s_tasks;
        s_tasks = task;
    }
    queue_task(task);
    return task;
}

// Only marks the task, which must not have ended yet. A task that waits for its timer stays until
// that fires.
void spawn_kill(spawntask* task) {
    std::lock_guard hold(s_tasks_lock);
    task->killed = 1;
}

// The tasks end at their next turn.
void spawn_purge(void* receiver) {
    // `free_task` takes the same lock, so tasks can't be freed from this loop.
    std::lock_guard hold(s_tasks_lock);
    for (spawntask* task = s_tasks; task != nullptr; task = task->next)
        if (task->call.receiver == receiver)
            task->killed = 1;
}

void defer_init(void) {
    sysqelem_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
