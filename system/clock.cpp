/*
 * Calls functions at set times: a clock is linked into the ordered list of a scheduler, and
 * scheduler_run takes off those that are due and calls them. A chained scheduler has its clocks in
 * the list of the global one, under that one's mutex; serving() and hold_clocks find the right
 * one. The mutex guards the links and the index, but is released while a clock's function runs.
 * `list` says whether a clock is set, and clearing it comes last, since the clock may be gone
 * right after. Where two mutexes are needed, the global one is locked last.
 */
#include "system/clock.h"

#include "kernel/checks.h"
#include "kernel/object/class.h"
#include "kernel/object/obex.h"
#include "system/clockindex.h"
#include "system/smallclass.h"
#include "system/systhread.h"
#include "system/timerthread.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/obex.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"

#include <cmath>
#include <new>

scheduler* g_scheduler = nullptr;

namespace {

zubclass* s_scheduler_class;
std::atomic<long> s_schedulers{0}; // the global one included
std::atomic<long> s_chained{0};    // without the global one
// The most clocks that one scheduler_run takes; with 100 due at the value given here, 60 stay in
// the list for the next run.
std::atomic<long> s_pollthrottle{40};
std::atomic<double> s_slop{25};
__attribute__((tls_model("initial-exec"))) thread_local scheduler* t_current = nullptr;

smallclass& clock_class() {
    static smallclass made(
        "clock",
        (method) +
            [](struct clock* c) {
                // First, because the scheduler may set the element as long as the clock is in its
                // list.
                clock_unset(c);
                if (c->mainthread != nullptr)
                    qelem_free(c->mainthread);
            },
        sizeof(struct clock));
    return made;
}

// Whose list and mutex serve the scheduler.
scheduler* serving(scheduler* s) {
    return s == nullptr || s->chained ? g_scheduler : s;
}

// Holds the mutex of the scheduler that serves `s`, also when that changes at the last moment.
struct hold_clocks {
    explicit hold_clocks(scheduler* s) : server(serving(s)) {
        server->mutex->lock();
        // scheduler_chaintoglobal changes `chained` with both mutexes held. Once serving() gives
        // the same answer under the lock, it stays so until the release; otherwise the clocks have
        // moved to another list with its own mutex.
        while (server != serving(s)) {
            server->mutex->unlock();
            server = serving(s);
            server->mutex->lock();
        }
    }
    ~hold_clocks() { server->mutex->unlock(); }
    scheduler* server;
};

// Lists of somebody else's are guarded by the global scheduler's mutex, also for clocks that
// another scheduler serves. The caller holds that one's: always this one last.
struct hold_others {
    explicit hold_others(scheduler* held) : other(held == g_scheduler ? nullptr : g_scheduler) {
        if (other != nullptr)
            other->mutex->lock();
    }
    ~hold_others() {
        if (other != nullptr)
            other->mutex->unlock();
    }
    scheduler* other;
};

struct clock** list_of(const struct clock* c) {
    return __atomic_load_n(&c->list, __ATOMIC_ACQUIRE);
}

// Once the list is null, the clock may be freed on another thread: touch it no more.
void set_list(struct clock* c, struct clock** list) {
    __atomic_store_n(&c->list, list, __ATOMIC_RELEASE);
}

// `place` is the address of the pointer that leads to the clock, the list's head or the `next` of
// the one before, so nothing has to be searched. `list` stays set; clearing it is left to the
// caller.
void unlink_clock(scheduler* s, struct clock* c) {
    needs_lock(*s->mutex);
    s->index->remove(c);
    *c->place = c->next;
    if (c->next != nullptr)
        c->next->place = c->place;
}

// Behind clocks of the same key: a note-off must not overtake the note-on set before it.
void link_clock(scheduler* s, struct clock* c, double key, double time) {
    needs_lock(*s->mutex);
    // What has no place in the order is due soon, not now: set again each time, it would hold up
    // all others.
    c->key = std::isnan(key) ? s->time + 1 : key;
    c->time = std::isnan(time) ? s->time + 1 : time;
    // To put B between A and C, the index gives the address of A's next; B's next becomes C, C's
    // place becomes the address of B's next, and A's next becomes B.
    c->place = s->index->add(&s->clocks, c);
    c->next = *c->place;
    if (c->next != nullptr)
        c->next->place = &c->next;
    *c->place = c;
    // remove_from_list compares this with `list` to tell a scheduler's list from one given to
    // clock_insertinto.
    c->home = &s->clocks;
    set_list(c, &s->clocks);
}

// Unlinks the clocks that `chosen` accepts, and returns them in their order, still marked as set.
template <class Test> struct clock* take_clocks(scheduler* server, Test chosen) {
    needs_lock(*server->mutex);
    struct clock* taken = nullptr;
    struct clock** last = &taken;
    for (struct clock *c = server->clocks, *next; c != nullptr; c = next) {
        next = c->next;
        if (!chosen(c))
            continue;
        unlink_clock(server, c);
        c->next = nullptr;
        *last = c;
        last = &c->next;
    }
    return taken;
}

// Moves on before the caller gets the clock, which may be freed once its list is cleared.
struct clock* take_first(struct clock** taken) {
    struct clock* c = *taken;
    if (c != nullptr)
        *taken = c->next;
    return c;
}

// `s` serves the clock.
void remove_from_list(scheduler* s, struct clock* c) {
    needs_lock(*s->mutex);
    struct clock** list = list_of(c);
    if (list != nullptr && list == c->home) {
        if (list == &s->clocks)
            unlink_clock(s, c);
    } else if (list != nullptr) {
        // Somebody else's list, which has no index. The clock may have become due by now.
        const hold_others hold(s);
        list = list_of(c);
        while (list != nullptr && *list != nullptr && *list != c)
            list = &(*list)->next;
        if (list != nullptr && *list == c)
            *list = c->next;
    }
    set_list(c, nullptr);
}

void insert_clock(struct clock* c, double t, double offset) {
    hold_clocks hold(c->sched);
    scheduler* const s = hold.server;
    remove_from_list(s, c);
    const bool alone = s->clocks == nullptr;
    const double first = alone ? 0 : s->clocks->key;
    // The key decides the order, and the time is kept beside it. With t 100 and offset 5, the
    // clock is sorted at 105 and its time is 100.
    link_clock(s, c, t + offset, t);
    // Lets scheduler_resume tell clocks set before the pause from those set during it.
    c->generation = s->generation;
    // Only a new first clock matters to the timer. With a first key of 50, setting one for 80
    // gives no signal, setting one for 20 does.
    if (s == g_scheduler && (alone || s->clocks->key != first))
        systimer_signal();
}

double current_time(scheduler* s) {
    double t = 0;
    scheduler_gettime(s, &t);
    return t;
}

// The context's object was the clock, which stands in for its owner.
void run_on_main_thread(struct clock* c) {
    // Read first, as the function may free the clock. The element was made with the clock as its
    // argument, so the owner is put into the context here.
    void* const owner = c->owner;
    if (eventcontext* context = eventcontext_get(); context != nullptr && context->object == c)
        context->object = owner;
    reinterpret_cast<void (*)(void*)>(c->function)(owner);
}

} // namespace

struct clock* clock_new(void* owner, method fn) {
    return clock_new_withscheduler(owner, fn, scheduler_fromobject(owner));
}

struct clock* clock_new_withscheduler(void* owner, method fn, scheduler* s) {
    auto* c = static_cast<struct clock*>(clock_class().make());
    if (c == nullptr)
        return nullptr;
    c->owner = owner;
    c->function = fn;
    c->sched = s;
    if (is_full_object(owner))
        clock_setowner(c, owner);
    return c;
}

// For a clock in the caller's memory. `list` and `mainthread` aren't set here and have to be null
// already: setting the clock reads the first, running it the second.
void clock_init(struct clock* c, void* owner, method fn, scheduler* s) {
    clock_class().fill_header(&c->ob);
    c->owner = owner;
    c->function = fn;
    c->sched = s;
}

void clock_set(struct clock* c, long t) {
    insert_clock(c, static_cast<double>(t), 0);
}

void clock_fset(struct clock* c, double t) {
    insert_clock(c, t, 0);
}

void clock_insert(struct clock* c, double t) {
    insert_clock(c, t, 0);
}

void clock_fset2(struct clock* c, double t, double offset) {
    insert_clock(c, t, offset);
}

void clock_delay(struct clock* c, long delay) {
    // Less than 0 counts as now here, whereas clock_fdelay takes a negative delay as it is: -5
    // gives a time 5 before the present.
    clock_fdelay2(c, delay < 0 ? 0 : static_cast<double>(delay), 0);
}

void clock_fdelay(struct clock* c, double delay) {
    clock_fdelay2(c, delay, 0);
}

void clock_fdelay2(struct clock* c, double delay, double offset) {
    // The audio engine drives the time of clocks without a scheduler while it has taken over.
    const double now = c->sched == nullptr && sched_istakenover() ? systimer_gettakeovertime()
                                                                  : current_time(c->sched);
    insert_clock(c, now + delay, offset);
}

void clock_insertinto(struct clock** list, struct clock* c, double t) {
    if (c->mainthread != nullptr)
        qelem_unset(c->mainthread);
    hold_clocks hold(c->sched);
    remove_from_list(hold.server, c);
    const hold_others others(hold.server);
    c->time = t;
    struct clock** place = list;
    // Behind those of the same time: into 10, 20, 30 a second 20 goes before the 30. Such a list
    // has no index, so it is walked.
    while (*place != nullptr && (*place)->time <= t)
        place = &(*place)->next;
    c->next = *place;
    *place = c;
    set_list(c, list);
}

void clock_unset(struct clock* c) {
    // Clearing the list is the scheduler's last touch, so a clock that isn't set needs no mutex.
    if (list_of(c) != nullptr) {
        hold_clocks hold(c->sched);
        remove_from_list(hold.server, c);
    }
    // The clock may have come due already, and its element may still wait for the main thread.
    if (c->mainthread != nullptr)
        qelem_unset(c->mainthread);
}

long clock_isset_nolock(struct clock* c) {
    return list_of(c) != nullptr;
}

void clock_setowner(struct clock* c, void* object) {
    // Only for purging: the function still gets the owner that the clock was made with.
    c->purgeowner = object;
    if (is_full_object(object))
        object_obex_needsschedpurge_set(object, 1);
    if (c->mainthread != nullptr)
        qelem_setowner(c->mainthread, object);
}

void clock_set_mainthread(struct clock* c, long flag) {
    if ((flag != 0) == (c->mainthread != nullptr))
        return;
    // The element is made before the mutex is taken and the old one freed after it; only the swap
    // happens in between. If none can be made, the clock goes on without one.
    qelem* other = nullptr;
    if (flag != 0 && (other = qelem_new(c, (method)run_on_main_thread)) != nullptr)
        qelem_setowner(other, c->purgeowner);
    {
        hold_clocks hold(c->sched); // the scheduler may be setting the element
        std::swap(c->mainthread, other);
    }
    qelem_free(other);
}

void clock_execute(struct clock* c) {
    if (c->mainthread != nullptr) {
        qelem_set(c->mainthread);
        return;
    }
    // Copied, so that the function may free the clock.
    const dueclock due = {c->owner, c->function};
    dueclock_run(&due);
}

void dueclock_run(const dueclock* due) {
    if (due->function == nullptr)
        return;
    eventcontext_begin(EVENTCONTEXT_SCHEDULER, EVENTVARIANT_NONE, nullptr, due->owner);
    reinterpret_cast<void (*)(void*)>(due->function)(due->owner);
    eventcontext_end();
}

void clock_getftime(double* t) {
    scheduler_gettime(scheduler_get(), t);
}

void clock_getftime_nocache(double* t) {
    scheduler_gettime_nocache(scheduler_get(), t);
}

double clock_returntime(void) {
    return current_time(scheduler_get());
}

void object_getftime(void* object, double* t) {
    scheduler_gettime(scheduler_fromobject(object), t);
}

// Schedulers.

static scheduler* make_scheduler() {
    auto* s = static_cast<scheduler*>(object_alloc(s_scheduler_class));
    if (s == nullptr)
        return nullptr;
    systhread_mutex_new(&s->mutex, SYSTHREAD_MUTEX_NORMAL);
    critical_new(&s->timer);
    s->index = new (std::nothrow) clockindex;
    ++s_schedulers;
    return s;
}

static void scheduler_free(scheduler* s) {
    if (t_current == s)
        t_current = nullptr;
    {
        hold_clocks hold(s);
        // Chosen by scheduler, since a chained one shares the list with others' clocks. Those
        // taken outlive it, and can be set again at the global one.
        struct clock* taken = take_clocks(hold.server, [&](auto* c) { return c->sched == s; });
        while (struct clock* c = take_first(&taken)) {
            c->sched = g_scheduler;
            set_list(c, nullptr);
        }
    }
    if (s->chained)
        --s_chained;
    --s_schedulers;
    delete s->index;
    critical_free(s->timer);
    systhread_mutex_free(s->mutex);
}

static void* chaintoglobal_set(scheduler* s, void*, long count, atom* atoms) {
    // Through the function and not just into the field: the clocks have to move along with the
    // flag.
    if (count > 0 && atoms != nullptr)
        scheduler_chaintoglobal(s, atom_getlong(atoms) != 0);
    return nullptr;
}

void scheduler_init(void) {
    if (g_scheduler != nullptr)
        return;
    s_scheduler_class =
        class_new("scheduler", nullptr, (method)scheduler_free, sizeof(scheduler), nullptr, 0);
    class_addattr(s_scheduler_class, attr_offset_new("owner", gensym("object"), 0, nullptr, nullptr,
                                                     offsetof(scheduler, owner)));
    class_addattr(s_scheduler_class,
                  attr_offset_new("chaintoglobal", gensym("long"), 0, nullptr,
                                  (method)chaintoglobal_set, offsetof(scheduler, chained)));
    class_register(gensym("nobox"), s_scheduler_class);
    gensym("clock_setowner")->thing = (void*)clock_setowner;
    scheduler* s = make_scheduler();
    if (s == nullptr)
        return;
    // Set without counting, as s_chained leaves the global scheduler out.
    s->chained = 1;
    critical_setglobal(s->timer);
    g_scheduler = s;
}

scheduler* scheduler_new(void) {
    return make_scheduler();
}

scheduler* scheduler_get(void) {
    return t_current != nullptr ? t_current : g_scheduler;
}

scheduler* scheduler_set(scheduler* s) {
    scheduler* before = scheduler_get();
    t_current = s;
    return before;
}

scheduler* scheduler_getglobal(void) {
    return g_scheduler;
}

scheduler* scheduler_fromobject(void* x) {
    if (!is_full_object(x))
        return g_scheduler;
    const mobex* extension = obex_record(obex_of(x));
    if (extension == nullptr)
        return g_scheduler;
    if (extension->scheduler != nullptr)
        return static_cast<scheduler*>(extension->scheduler);
    if (!is_full_object(extension->patcher))
        return g_scheduler;
    const mobex* patcher = obex_record(obex_of(extension->patcher));
    if (patcher == nullptr || patcher->scheduler == nullptr)
        return g_scheduler;
    object_obex_storeflags(x, ps_hash_S, patcher->scheduler, KFLAG_REF);
    return static_cast<scheduler*>(patcher->scheduler);
}

void scheduler_chaintoglobal(scheduler* s, long flag) {
    if (s == nullptr || s == g_scheduler || !flag == !s->chained)
        return;
    // Both mutexes, so that nobody meets a clock on its way.
    systhread_mutex_lock(s->mutex);
    systhread_mutex_lock(g_scheduler->mutex);
    // Before `chained` changes, because serving() depends on it.
    scheduler* const from = serving(s);
    scheduler* const to = flag ? g_scheduler : s;
    struct clock* taken = take_clocks(from, [&](auto* c) { return c->sched == s; });
    s->chained = flag != 0;
    s_chained += flag ? 1 : -1;
    while (struct clock* c = take_first(&taken))
        link_clock(to, c, c->time, c->time);
    systimer_signal();
    systhread_mutex_unlock(g_scheduler->mutex);
    systhread_mutex_unlock(s->mutex);
}

// Takes at most one clock, the first. When the main thread is to run it, the result is true as
// well, with a null function in `due` that dueclock_run passes over.
bool scheduler_take_due(scheduler* s, double now, double slop, bool bykey, bool audio,
                        dueclock* due) {
    hold_clocks hold(s);
    struct clock* c = s->clocks;
    if (c == nullptr || (bykey ? c->key : c->time) > now)
        return false;
    // With a slop of 25 and the scheduler's time at 1000, a clock for 990 sees 990, one for 900
    // sees `now`. A function that sets its clock again with a delay then counts from when it was
    // due, and small delays don't add up.
    const double seen = s->time - c->key < slop ? c->time : now;
    s->settime(seen);
    if (audio)
        s->audiotime = seen;
    unlink_clock(s, c);
    // purge_clocks reads this to learn whether a function of this owner may still be running.
    s->lastowner.store(c->purgeowner, std::memory_order_relaxed);
    if (c->mainthread != nullptr) {
        qelem_set(c->mainthread);
        *due = {nullptr, nullptr};
    } else {
        *due = {c->owner, c->function};
    }
    set_list(c, nullptr);
    return true;
}

void scheduler_run(scheduler* s, double until) {
    if (s == nullptr)
        return;
    const long throttle = s_pollthrottle;
    const double slop = s_slop;
    const bool audio = systhread_isaudiothread();
    const double audiotime = s->audiotime;
    if (sched_isstopped())
        return;
    s->runstart = systimer_gettime();
    systhread_timerstacksetup();
    critical_region* const region = scheduler_get_timer_critical(s);
    // Doesn't wait for another thread that runs these clocks or purges them.
    if (critical_tryenter(region) != 0)
        return;
    scheduler* const current = t_current;
    t_current = s;
    dueclock due;
    for (long i = 0; i < throttle && !sched_isstopped() &&
                     scheduler_take_due(s, until, slop, false, audio, &due);
         ++i)
        dueclock_run(&due);
    s->settime(until);
    // scheduler_take_due put the times of the clocks here, for scheduler_gettime on the audio
    // thread; now the value from before the run returns.
    if (audio)
        s->audiotime = audiotime;
    critical_exit(region);
    t_current = current;
}

void* scheduler_getowner(scheduler* s) {
    return s->owner;
}

void scheduler_settime(scheduler* s, double t) {
    if (s != nullptr) {
        s->settime(t);
        return;
    }
    takeover_time() = t;
    g_scheduler->settime(t);
}

void scheduler_gettime(scheduler* s, double* t) {
    if (systhread_isaudiothread())
        *t = serving(s)->audiotime;
    else
        scheduler_gettime_nocache(s, t);
}

void scheduler_gettime_nocache(scheduler* s, double* t) {
    if (s == nullptr)
        s = g_scheduler;
    scheduler* const server = serving(s);
    // Here the time is the one that was set, by scheduler_take_due among others, and doesn't
    // follow the system's timer.
    if (sched_isinpoll() || s->pluginhost) {
        if (s->time == 0)
            s->settime(g_scheduler->time);
        *t = server->time;
        return;
    }
    const double moved = time_moved(); // first: it follows the time
    const double now = systimer_gettime() + server->ahead;
    // Somebody has moved the time: reports start again from the present, even if that is earlier
    // than the last one.
    if (s->moved != moved) {
        s->lastreported = now;
        s->moved = moved;
    }
    double reported = s->lastreported;
    // In steps, and never back: another thread may report a later time meanwhile. Unless somebody
    // has set the time, or clocks would wait until it is as late again.
    constexpr double setback = 5000; // a busy machine may hold a thread up for less
    // After a report of 10000, 10001 still gives 10000 and 10003 gives 10003; 9000 gives 10000,
    // but 4000 is taken, being more than 5000 back. A failed exchange puts the other thread's
    // value into `reported`, and the test is made again.
    while (now > reported + 2 || now < reported - setback)
        if (s->lastreported.compare_exchange_weak(reported, now))
            reported = now;
    *t = reported;
}

void scheduler_setaudioschedulertime(scheduler* s, double t) {
    if (s != nullptr)
        serving(s)->audiotime = t;
}

void scheduler_getaudioschedulertime(scheduler* s, double* t) {
    const double time = serving(s)->audiotime;
    if (time != 0)
        *t = time;
    else
        scheduler_gettime(s, t);
}

template <class Test> static void shift_clocks(scheduler* s, double delta, Test chosen) {
    // Taken out first, since a clock that is linked again further on would be met twice. Key and
    // time move alike, so an offset stays: with a delta of 50, 105 and 100 become 155 and 150.
    struct clock* taken = take_clocks(s, chosen);
    while (struct clock* c = take_first(&taken))
        link_clock(s, c, c->key + delta, c->time + delta);
}

void scheduler_shift(scheduler* s, double delta) {
    hold_clocks hold(s);
    s->settime(s->time + delta);
    // A chained scheduler's clocks go by the global one's time, so they stay.
    if (s == hold.server)
        shift_clocks(s, delta, [&](auto* c) { return c->sched == s; });
}

void scheduler_shiftserved(scheduler* s, double delta) {
    hold_clocks hold(s);
    s->settime(s->time + delta);
    // Keeps a later scheduler_resume in step: after a pause at 1000 and a shift of 200, resuming
    // at 1500 adds only 300, together the 500 that the pause lasted.
    s->paused += delta;
    shift_clocks(s, delta, [](auto*) { return true; });
}

void scheduler_pause(scheduler* s) {
    hold_clocks hold(s);
    s->paused = systimer_gettime();
    ++s->generation;
}

void scheduler_resume(scheduler* s) {
    hold_clocks hold(s);
    // A clock for 1200, set before a pause from 1000 to 1500, moves to 1700. Those set during the
    // pause have the new generation and stay.
    shift_clocks(s, systimer_gettime() - s->paused,
                 [&](auto* c) { return c->generation != s->generation; });
}

// False when a clock function of the owner may still be running.
static bool purge_clocks(scheduler* s, void* owner) {
    struct clock* calls = nullptr; // are released without the mutex
    bool ended;
    {
        hold_clocks hold(s);
        struct clock* taken = take_clocks(hold.server, [&](auto* c) {
            return c->purgeowner == owner && (c->sched == nullptr ? g_scheduler : c->sched) == s;
        });
        while (struct clock* c = take_first(&taken)) {
            if (schedule_owns(c)) {
                c->next = calls;
                calls = c;
            }
            set_list(c, nullptr);
        }
        ended = hold.server->lastowner.load(std::memory_order_relaxed) != owner;
    }
    while (struct clock* c = take_first(&calls))
        schedule_free(c);
    return ended;
}

void scheduler_purgeclocks(scheduler* s, void* owner) {
    if (s == nullptr)
        s = g_scheduler;
    if (purge_clocks(s, owner))
        return;
    // The function may set clocks again before it ends.
    critical_region* const region = scheduler_get_timer_critical(s);
    // scheduler_run holds this region while it calls functions, so entering waits for the function
    // to end. The second purge then takes what it set.
    critical_enter(region);
    purge_clocks(s, owner);
    critical_exit(region);
}

// For a chained scheduler, this and the two functions below lead to the global one's, which its
// clocks use.
struct clock** scheduler_getclkset(scheduler* s) {
    return &serving(s)->clocks;
}

systhread_mutex* scheduler_get_clock_mutex(scheduler* s) {
    return serving(s)->mutex;
}

critical_region* scheduler_get_timer_critical(scheduler* s) {
    return serving(s)->timer;
}

void scheduler_is_run_by_pluginterface(scheduler* s) {
    s->pluginhost = 1;
}

long scheduler_any_threads_possible(void) {
    // One is taken off because s_schedulers counts the global one and s_chained doesn't. With two
    // others, both chained, 3 - 1 equals 2; with one of them unchained, 2 differs from 1.
    return g_zub_preempt || s_schedulers - 1 != s_chained;
}

long sched_setpollthrottle(long n, long* old) {
    const long before = s_pollthrottle;
    if (old != nullptr)
        *old = before;
    if (n != -1)
        s_pollthrottle = n;
    return before;
}

long sched_getpollthrottle(void) {
    return s_pollthrottle;
}

double sched_setslop(double* old, double milliseconds) {
    if (old != nullptr)
        *old = s_slop;
    if (milliseconds != -1)
        s_slop = milliseconds;
    return milliseconds;
}

double sched_getslop(void) {
    return s_slop;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
