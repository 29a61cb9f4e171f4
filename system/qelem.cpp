/*
 * Keeps two lists of functions to call later, the main queue under a wordlock and the low-priority
 * queue under a critical region. Setting an element links it and asks for a pass only if its list
 * was empty; a pass that leaves something behind asks for the next one itself, so waiting work
 * isn't forgotten. Passes take an element out under the lock and call its function without it, so
 * a function may set, unset or free elements. Elements carry their own links and are in a list at
 * most once. sysqelem_init has to run before the low-priority queue is used, as it makes the
 * region.
 */
#include "system/qelem.h"

#include "kernel/checks.h"
#include "kernel/containers/wordlock.h"
#include "system/smallclass.h"
#include "system/timerthread.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/obex.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <atomic>
#include <ctime>
#include <mutex>
#include <vector>

namespace {

wordlock s_lock; // guards the main queue
qelem* s_first;
qelem** s_last = &s_first; // where the next element goes

std::atomic<void (*)()> s_wakeup{nullptr};
std::atomic<long (*)()> s_shouldstop{nullptr};
std::atomic<void*> s_disabled{nullptr};
std::atomic<bool> s_stopasked{false};
std::atomic<long> s_throttle{100};
std::atomic<long> s_longestturn{0}; // milliseconds; 0 has no end
bool s_running;                     // read and written by the main thread only

smallclass& qelem_class() {
    static smallclass made("", nullptr, sizeof(qelem));
    return made;
}

// Exact under the lock, since link and unlink change the flag there. Without the lock it is only a
// hint.
bool is_set(qelem* q) {
    return __atomic_load_n(&q->set, __ATOMIC_RELAXED) != 0;
}

// `place` is the address of the pointer that shall point to the element, so one function serves
// both ends: &s_first puts it in front, s_last puts it at the end. With A alone in the queue,
// s_last is &A.next; linking B there sets A.next to B and moves s_last to &B.next.
void link(qelem* q, qelem** place) {
    needs_lock(s_lock);
    q->place = place;
    q->next = *place;
    *place = q;
    if (q->next != nullptr)
        q->next->place = &q->next;
    else
        s_last = &q->next;
    __atomic_store_n(&q->set, 1, __ATOMIC_RELAXED);
}

// Clears the flag with an exchange: see qelem_set.
void unlink(qelem* q) {
    needs_lock(s_lock);
    *q->place = q->next;
    // `place` makes a search needless. If the element was the last, s_last steps back to what
    // pointed to it, which is &s_first once the queue is empty.
    if (q->next != nullptr)
        q->next->place = q->place;
    else
        s_last = q->place;
    q->next = nullptr;
    // Reads the value that a setter's fetch_add left, so the function called next sees what that
    // setter wrote. A setter that comes later finds 0 and queues the element again.
    __atomic_exchange_n(&q->set, 0, __ATOMIC_SEQ_CST);
}

// A few milliseconds more or less don't matter, and this is asked after each element.
long coarse_milliseconds() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    return now.tv_sec * 1000 + now.tv_nsec / 1'000'000;
}

// How many elements wait, counted up to `limit`.
long count_elements(long limit) {
    // The limit bounds how long the lock is held for the walk. A limit of 0 or less gives 0.
    needs_lock(s_lock);
    long count = 0;
    for (const qelem* q = s_first; q != nullptr && count < limit; q = q->next)
        ++count;
    return count;
}

} // namespace

// The limit is copied once, so a change during the turn counts from the next one. With 20
// milliseconds at clock time 5000 the end is 5020, and isover is true from then on.
mainturn::mainturn() : end(s_longestturn) {
    if (end != 0)
        end += coarse_milliseconds();
}

bool mainturn::isover() const {
    return end != 0 && coarse_milliseconds() >= end;
}

void sched_setlongestturn(long milliseconds) {
    s_longestturn = milliseconds;
}

// Writes the header, the owner and the function only. `set` must be 0 already, or qelem_set would
// take the element for queued and never link it.
void qelem_init(qelem* q, void* owner, method fn) {
    qelem_class().fill_header(&q->ob);
    q->owner = owner;
    q->function = fn;
}

qelem* qelem_new(void* owner, method fn) {
    // Done once, with the first element: the function is then found through its symbol.
    [[maybe_unused]] static void* const bound = gensym("qelem_setowner")->thing =
        (void*)qelem_setowner;
    auto* q = static_cast<qelem*>(qelem_class().make());
    if (q == nullptr)
        return nullptr;
    q->owner = owner;
    q->function = fn;
    return q;
}

void qelem_set(qelem* q) {
    // Set already: the function has yet to run. Adding nothing orders what the caller wrote before
    // this against the moment when the main thread clears the flag, just before it calls.
    if (is_set(q) && __atomic_fetch_add(&q->set, 0, __ATOMIC_SEQ_CST) != 0)
        return;
    bool was_empty = false;
    {
        std::lock_guard hold(s_lock);
        // Another thread may have linked the element between the first look and the lock.
        if (is_set(q))
            return;
        was_empty = s_first == nullptr;
        link(q, s_last);
    }
    // Called without the lock, so the wakeup function may use the queue itself.
    if (was_empty)
        sched_triggerscheddequeue();
}

void qelem_front(qelem* q) {
    bool was_empty = false;
    {
        std::lock_guard hold(s_lock);
        // Read before the unlinking below. An element that was alone and merely moves has had its
        // wakeup already.
        was_empty = s_first == nullptr;
        if (is_set(q))
            unlink(q);
        link(q, &s_first);
    }
    if (was_empty)
        sched_triggerscheddequeue();
}

// Doesn't wait for a function that sched_dequeue has already taken out; that call still happens.
void qelem_unset(qelem* q) {
    std::lock_guard hold(s_lock);
    if (is_set(q))
        unlink(q);
}

void qelem_free(qelem* q) {
    if (q == nullptr)
        return;
    // Must come first, or the queue would keep a pointer to freed memory.
    qelem_unset(q);
    q->ob.magic = 0;
    freeraw(q, &qelem_class().type);
}

void qelem_setowner(qelem* q, void* object) {
    // This isn't the owner that the function gets. sched_purgeqelems compares it to find the
    // elements to take out for an object.
    q->purgeowner = object;
    if (is_full_object(object))
        object_obex_needsqueuepurge_set(object, 1);
}

// The idle calls use the main queue too, with no lower priority.
void qelem_idleset(qelem* q) {
    qelem_set(q);
}

void qelem_idlefront(qelem* q) {
    qelem_front(q);
}

void qelem_idleunset(qelem* q) {
    qelem_unset(q);
}

void qelem_idlefree(qelem* q) {
    qelem_free(q);
}

void sched_set_triggerscheddequeuemethod(void (*fn)(void)) {
    s_wakeup = fn;
}

void sched_triggerscheddequeue(void) {
    if (void (*const wakeup)() = s_wakeup)
        wakeup();
}

static bool should_stop() {
    long (*const shouldstop)() = s_shouldstop;
    return shouldstop != nullptr && shouldstop();
}

void sched_notestop() {
    if (should_stop())
        s_stopasked = true;
}

void sched_dequeue(void) {
    // Asks again instead of just returning, because setters don't trigger while elements wait.
    // Once the queue is enabled, a later pass finds them.
    if (s_disabled != nullptr) {
        sched_triggerscheddequeue();
        return;
    }
    // A noted stop is used up here, and the function isn't asked again in that case.
    if (s_stopasked.exchange(false) || should_stop())
        sched_stop();
    const bool outer = s_running; // an element's function may run an event loop
    s_running = true;
    long count = 0;
    {
        std::lock_guard hold(s_lock);
        // Fixed at the start, so elements that set themselves again can't keep the pass going.
        // With a throttle of 100 and 250 waiting, at most 100 run and the rest wait for the pass
        // asked for below.
        count = count_elements(s_throttle);
    }
    for (const mainturn turn; count > 0 && !turn.isover(); --count) {
        void* owner;
        method function;
        {
            std::lock_guard hold(s_lock);
            qelem* q = s_first;
            // A function may have unset others, or run an event loop whose own pass emptied the
            // queue.
            if (q == nullptr)
                break;
            unlink(q);
            // Copied under the lock: from here on the element isn't touched, so its function or
            // another thread may free it.
            owner = q->owner;
            function = q->function;
        }
        eventcontext_begin(EVENTCONTEXT_QUEUE, EVENTVARIANT_NONE, nullptr, owner);
        reinterpret_cast<void (*)(void*)>(function)(owner);
        eventcontext_end();
    }
    s_running = outer;
    bool more;
    {
        std::lock_guard hold(s_lock);
        more = s_first != nullptr;
    }
    if (more)
        sched_triggerscheddequeue();
}

long sched_idledequeue(void) {
    // Runs nothing, and tells whether fewer than ten elements were counted.
    std::lock_guard hold(s_lock);
    return count_elements(s_throttle) < 10;
}

long sched_isinqueue(void) {
    // The thread is checked first, which keeps other threads from reading `s_running`, a plain
    // bool.
    return systhread_ismainthread() && s_running;
}

long sched_setqueuethrottle(long n, long* old) {
    const long before = s_throttle;
    if (old != nullptr)
        *old = before;
    // -1 leaves the throttle as it is, for callers that only want to read it.
    if (n != -1)
        s_throttle = n;
    return before;
}

void* sched_disablequeue(void* value) {
    // Any value but null holds the queue. The old one is returned so that a caller can put it
    // back.
    return s_disabled.exchange(value);
}

void sched_set_schedshouldstopmethod(long (*fn)(void)) {
    s_shouldstop = fn;
}

void sched_printqueue(void) {
    std::vector<const qelem*> waiting;
    {
        std::lock_guard hold(s_lock);
        for (const qelem* q = s_first; q != nullptr; q = q->next)
            waiting.push_back(q);
    }
    long i = 0;
    // Only the addresses are posted, without the lock. Elements may be gone by now and must not be
    // read.
    for (const qelem* q : waiting)
        post("%ld: %lx", i++, reinterpret_cast<unsigned long>(q));
}

// The low-priority queue.

struct sysqelem {
    object ob;
    sysqitem item;
    method function;
};

namespace {

critical_region* s_sysregion; // guards the low-priority list; made by sysqelem_init
sysqitem* s_sysfirst;
sysqitem** s_syslast = &s_sysfirst;
std::atomic<void (*)()> s_syswakeup{nullptr};
std::atomic<long> s_systhrottle{1000};
std::atomic<double> s_flushrate{33.333333};
double s_lastpass;
uint64_t s_passes;
zubclass* s_sysqelem_class;

struct hold_sysqueue {
    hold_sysqueue() { critical_enter(s_sysregion); }
    ~hold_sysqueue() { critical_exit(s_sysregion); }
};

void trigger_sysqueue() {
    if (void (*const wakeup)() = s_syswakeup)
        wakeup();
}

sysqelem* sysqelem_new(void* owner, method fn) {
    auto* q = static_cast<sysqelem*>(object_alloc(s_sysqelem_class));
    if (q == nullptr)
        return nullptr;
    q->function = fn;
    q->item.owner = owner;
    // The queue knows only the item, so this steps back from it to the record around it. Unlike in
    // the main queue, the function gets the element as a second argument.
    q->item.run = [](void* owner, sysqitem* item) {
        auto* element =
            reinterpret_cast<sysqelem*>(reinterpret_cast<char*>(item) - offsetof(sysqelem, item));
        reinterpret_cast<void (*)(void*, void*)>(element->function)(owner, element);
    };
    return q;
}

} // namespace

void sysqelem_init(void) {
    // Further calls are fine: the region and the class are made once, and only the registering is
    // tried again.
    if (s_sysqelem_class == nullptr) {
        critical_new(&s_sysregion);
        zubclass* c = class_new("sysqelem", (method)sysqelem_new, (method)sysqelem_unset,
                                sizeof(sysqelem), nullptr, ATYPE_CANT, 0);
        class_addmethod(c, (method)sysqelem_set, "set", ATYPE_CANT, 0);
        class_addmethod(c, (method)sysqelem_unset, "unset", ATYPE_CANT, 0);
        s_sysqelem_class = c;
    }
    // The program's first call comes before classes can have names.
    if (class_findbyname(gensym("nobox"), gensym("sysqelem")) == nullptr)
        class_register(gensym("nobox"), s_sysqelem_class);
}

void sysqitem_set(sysqitem* item) {
    bool was_empty;
    {
        hold_sysqueue hold;
        if (item->set)
            return;
        was_empty = s_sysfirst == nullptr;
        item->set = 1;
        item->next = nullptr;
        item->place = s_syslast;
        *s_syslast = item;
        s_syslast = &item->next;
    }
    if (was_empty)
        trigger_sysqueue();
}

static bool sysqitem_unset(sysqitem* item) {
    // sysqelem_dequeue and sched_purgeqelems call this with the region held, so the region has to
    // let its own thread enter again.
    hold_sysqueue hold;
    if (!item->set)
        return false;
    *item->place = item->next;
    if (item->next != nullptr)
        item->next->place = item->place;
    else
        s_syslast = item->place;
    item->set = 0;
    return true;
}

void sysqelem_set(sysqelem* q) {
    sysqitem_set(&q->item);
}

long sysqelem_unset(sysqelem* q) {
    return sysqitem_unset(&q->item);
}

void sysqelem_dequeue(void) {
    const long throttle = s_systhrottle;
    const double rate = s_flushrate, now = systimer_gettime();
    // The clock went back, so the old time would hold passes up for too long.
    if (s_lastpass > now)
        s_lastpass = 0;
    // A negative rate is the least pause between passes: with -50, a pass 20 after the last one is
    // skipped and one 51 after it runs. Other rates skip nothing here. A skipped pass still asks
    // for another while items wait.
    const bool skip = rate < 0 && now - s_lastpass <= -rate;
    if (!skip) {
        // An element that sets itself again, as an animation does, waits for the next pass.
        const uint64_t pass = ++s_passes;
        for (long i = 0; i < throttle; ++i) {
            sysqitem* item;
            void* owner;
            void (*run)(void*, sysqitem*);
            {
                hold_sysqueue hold;
                item = s_sysfirst;
                // Items join at the end, so one that already ran in this pass marks the end of the
                // old ones. With A and B waiting and A setting itself again, the order becomes B,
                // A; B runs, and A stops the loop.
                if (item == nullptr || item->lastpass == pass)
                    break;
                sysqitem_unset(item);
                item->lastpass = pass;
                owner = item->owner;
                run = item->run;
            }
            eventcontext_begin(EVENTCONTEXT_SYSQUEUE, EVENTVARIANT_NONE, nullptr, owner);
            // The item is handed on after the region is left, so it must live until this call. It
            // isn't read afterwards, so `run` may free it.
            run(owner, item);
            eventcontext_end();
        }
        s_lastpass = systimer_gettime();
    }
    bool more;
    {
        hold_sysqueue hold;
        more = s_sysfirst != nullptr;
    }
    if (more)
        trigger_sysqueue();
}

void sched_triggerqueues() {
    sched_triggerscheddequeue();
    trigger_sysqueue();
}

long sysqelem_setthrottle(long n, long* old) {
    const long before = s_systhrottle;
    if (old != nullptr)
        *old = before;
    if (n != -1)
        s_systhrottle = n;
    return before;
}

void sysqelem_set_triggersysqelemdequeuemethod(void (*fn)(void)) {
    s_syswakeup = fn;
}

void sched_setflushrate(double milliseconds) {
    s_flushrate = milliseconds;
}

double sched_getflushrate(void) {
    return s_flushrate;
}

void sched_purgeqelems(void* object) {
    qelem* calls = nullptr; // are released without the lock
    {
        std::lock_guard hold(s_lock);
        for (qelem *q = s_first, *next; q != nullptr; q = next) {
            // Read first, because unlink clears `next` and the list of calls uses it again.
            next = q->next;
            if (q->purgeowner != object)
                continue;
            unlink(q);
            // Other elements are only taken out of the queue; they still belong to whoever made
            // them.
            if (defer_owns(q)) {
                q->next = calls;
                calls = q;
            }
        }
    }
    while (qelem* q = calls) {
        calls = q->next;
        defer_free(q);
    }
    sysqitem* syscalls = nullptr;
    {
        hold_sysqueue hold;
        for (sysqitem *item = s_sysfirst, *next; item != nullptr; item = next) {
            next = item->next;
            if (item->purgeowner != object)
                continue;
            sysqitem_unset(item);
            if (defer_owns_sys(item)) {
                item->next = syscalls;
                syscalls = item;
            }
        }
    }
    while (sysqitem* item = syscalls) {
        syscalls = item->next;
        defer_free_sys(item);
    }
    spawn_purge(object);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
