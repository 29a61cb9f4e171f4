// How automation and modulation become values of the owner: in ramps, no faster than it wants them,
// and on the main thread if it asks for that.
#include "kernel/object/class.h"
#include "kernel/object/watch.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "system/clock.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <mutex>

// Ramps.

void param_ramp_set(param_ramp* r, double target, double time, double milliseconds) {
    const std::lock_guard hold(r->lock);
    // The way is measured from the present value, so a new target set in the middle of a ramp goes
    // on from there without a jump.
    const double way = target - r->value;
    r->target = target;
    r->remaining = milliseconds > 0 ? milliseconds : 0;
    // A step per millisecond: from 0 to 10 in 100 ms gives 0.1. Without a time it is the whole
    // way, and then serves only to show param_ramp_advance that something is left to do. A target
    // equal to the value gives 0, which means no ramp.
    r->increment = r->remaining > 0 ? way / r->remaining : way;
    r->lasttime = time;
}

void param_ramp_jump(param_ramp* r, double value) {
    const std::lock_guard hold(r->lock);
    r->value = r->target = value;
    // An increment of 0 marks the ramp as finished, so param_ramp_advance will report no change.
    r->increment = 0;
    r->remaining = 0;
}

bool param_ramp_advance(param_ramp* r, double now) {
    // Lets an idle ramp return without taking the lock. The test is repeated under the lock
    // because another thread may have ended the ramp in between.
    if (r->increment == 0)
        return false;
    const std::lock_guard hold(r->lock);
    if (r->increment == 0)
        return false;
    if (r->remaining > 0) {
        // Time past the end of the ramp is cut off. With 0.1 per ms and 100 ms remaining, 30 ms
        // move the value by 3 and leave 70.
        const double passed = std::min(now - r->lasttime, r->remaining);
        // No time passed, or a clock reading before the last one, leaves the ramp untouched.
        if (!(passed > 0))
            return false;
        r->remaining -= passed;
        r->lasttime = now;
        if (r->remaining > 0) {
            r->value = r->value + r->increment * passed;
            return true;
        }
    }
    // The end is set from the target and not added up, so rounding in the steps cannot leave the
    // value beside it. Ramps without a time come straight here.
    r->value = r->target;
    r->increment = 0;
    r->remaining = 0;
    r->lasttime = now;
    return true;
}

// Timers that know what to do when they fire. The first byte says whether the owner is told, the
// second whether the value comes from the host.

using timer_callback = void (*)(param_object* p, const int8_t* data);

struct dataclock {
    object ob;
    param_object* parameter;
    timer_callback callback;
    int8_t data[2];
    struct clock* clock;
};

struct dataqelem {
    object ob;
    param_object* parameter;
    timer_callback callback;
    int8_t data[2];
    qelem* element;
};

static zubclass* s_dataclock_class;
static zubclass* s_dataqelem_class;

static void param_dataclock_cfn(dataclock* x) {
    x->callback(x->parameter, x->data);
}

// A null scheduler gives a clock made by plain clock_new.
dataclock* param_dataclock_new_withscheduler(param_object* p, timer_callback callback,
                                             scheduler* s) {
    auto* const x = (dataclock*)object_alloc(s_dataclock_class);
    if (!x)
        return nullptr;
    x->parameter = p;
    x->callback = callback;
    x->clock = s ? clock_new_withscheduler(x, (method)param_dataclock_cfn, s)
                 : clock_new(x, (method)param_dataclock_cfn);
    return x;
}

dataclock* param_dataclock_new(param_object* p, timer_callback callback) {
    return param_dataclock_new_withscheduler(p, callback, nullptr);
}

// The clock holds x as its argument, so it has to go along with x.
static void param_dataclock_free(dataclock* x) {
    if (x->clock)
        freeobject(x->clock);
}

static void param_dataqelem_qfn(dataqelem* x) {
    x->callback(x->parameter, x->data);
}

dataqelem* param_dataqelem_new(param_object* p, timer_callback callback) {
    auto* const x = (dataqelem*)object_alloc(s_dataqelem_class);
    if (!x)
        return nullptr;
    x->parameter = p;
    x->callback = callback;
    x->element = qelem_new(x, (method)param_dataqelem_qfn);
    return x;
}

static void param_dataqelem_free(dataqelem* x) {
    qelem_free(x->element);
}

// Must have run before the first timer is made, since both constructors allocate from these
// classes. Later calls do nothing.
void param_datatimers_init() {
    if (s_dataclock_class)
        return;
    s_dataclock_class =
        class_new("dataclock", (method)param_dataclock_new, (method)param_dataclock_free,
                  sizeof(dataclock), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_dataclock_class);
    s_dataqelem_class =
        class_new("dataqelem", (method)param_dataqelem_new, (method)param_dataqelem_free,
                  sizeof(dataqelem), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_dataqelem_class);
}

// Made at first use, by whichever thread comes first.
template <class Timer, class Make> static Timer* made_once(Timer*& place, Make make) {
    // Acquire pairs with the release in the exchange below, so a thread that sees the pointer also
    // sees the finished timer.
    Timer* known = __atomic_load_n(&place, __ATOMIC_ACQUIRE);
    if (known)
        return known;
    Timer* const made = make();
    // When another thread was first, the exchange fails and writes that thread's timer into known;
    // ours is freed and theirs returned. A failed make leaves the place empty, so the next call
    // tries again.
    if (!made || __atomic_compare_exchange_n(&place, &known, made, false, __ATOMIC_ACQ_REL,
                                             __ATOMIC_ACQUIRE))
        return made;
    object_free(made);
    return known;
}

// Delayed output.

static void param_object_do_defer_qelem(param_object* p, const int8_t* data) {
    double now;
    object_getftime(p, &now);
    // The state lasts until the function returns, so it covers the output in
    // param_object_tick_finish.
    const SettingState state(p, data[1] ? SETTING_AUTOMATION : SETTING_ORDINARY, data[0] != 0);
    param_object_tick_finish(p, now);
}

static void param_object_defer_qfn(param_object* p, const int8_t* data) {
    param_object_do_defer_qelem(p, data);
}

void param_object_defer_set(param_object* p, const int8_t* data) {
    dataqelem* const later =
        made_once(p->deferqueue, [p] { return param_dataqelem_new(p, param_object_defer_qfn); });
    if (!later)
        return;
    // The bytes are stored before the qelem is set. Setting it again before it has run still gives
    // one run, which then uses the latest bytes.
    for (int i = 0; i < 2; ++i)
        __atomic_store_n(&later->data[i], data[i], __ATOMIC_RELAXED);
    qelem_set(later->element);
}

// Fires from the clock. A parameter that asks for deferral is passed on to its qelem; otherwise
// the output happens here, on the clock's thread.
static void param_object_speedlim_cfn(param_object* p, const int8_t* data) {
    if (p->defer)
        param_object_defer_set(p, data);
    else
        param_object_do_defer_qelem(p, data);
}

void param_object_output_after(param_object* p, double delay, const int8_t* data) {
    // The scheduler is chosen once, when the clock is first made: that of the hub's owner, or of
    // the parameter itself if it has no hub.
    dataclock* const timer = made_once(p->speedclock, [p] {
        return param_dataclock_new_withscheduler(
            p, param_object_speedlim_cfn,
            scheduler_fromobject(p->hub ? (void*)p->hub->data->owner : (void*)p));
    });
    if (!timer)
        return;
    for (int i = 0; i < 2; ++i)
        __atomic_store_n(&timer->data[i], data[i], __ATOMIC_RELAXED);
    // Setting a clock that is already waiting replaces its delay, so one output is pending at
    // most.
    clock_fdelay(timer->clock, delay);
}

void param_object_cancel_output(param_object* p) {
    // A clock not made yet needs no cancelling, and none is made for it. The qelem is not touched.
    if (dataclock* const timer = __atomic_load_n(&p->speedclock, __ATOMIC_ACQUIRE))
        clock_unset(timer->clock);
}

void param_object_freetimers(param_object* p) {
    // The clock goes first, because its firing can set the qelem and even make a new one through
    // param_object_defer_set.
    if (p->speedclock)
        object_free(std::exchange(p->speedclock, nullptr));
    if (p->deferqueue)
        object_free(std::exchange(p->deferqueue, nullptr));
}

// Followers, and the host.

static long tell_followers(param_object* p, symbol* message, void* record) {
    // Without followers no notification is sent, and the answer is no error.
    return p->clients ? object_notify(p, message, record) : (long)KERR_NONE;
}

long param_object_automate(param_object* p, void* record) {
    return tell_followers(p, param_sym(param_automate), record);
}

long param_object_modulate(param_object* p, void* record) {
    return tell_followers(p, param_sym(param_modulate), record);
}

static void param_object_rondo_gesture_begin_qfn(param_object* p) {
    // The device is asked for again here, since this call may run later than the one that deferred
    // it.
    if (void* const device = param_object_get_plugdevice(p))
        object_method(device, "begingesture"_sym);
}

void param_object_rondo_gesture_begin(param_object* p) {
    // The lookup was already made and found no device, so it is not repeated.
    if (p->devicecached && !p->plugdevice)
        return;
    if (!param_plugdevice_is_Rondo(param_object_get_plugdevice(p)))
        return;
    // The gesture message goes to the device from the main thread, whichever thread the gesture
    // began on.
    defer(p, (method)param_object_rondo_gesture_begin_qfn, nullptr, 0, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
