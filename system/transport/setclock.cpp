// "setclock": a time base by name, on which others set kernel clocks. Its time is set or advanced
// by messages, runs as a multiple of real time, or moves on between the numbers that come.
//
// Its clocks hang on it by their own links, which the mutex of the scheduler's clocks guards. All
// else is guarded by the region in which the scheduler runs its clocks, as their functions run
// here.

#include "zub/setclock.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "system/clock.h"
#include "system/transport/transport.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/holdshared.h"
#include "zub/inlet.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

namespace {

enum { PASS = 1, ADD = 2, EXT = 4, INTERP = 5, MUL = 6, SMPTE = 7, NONE = 0 };

// A run through the clocks that are due. One of them may free the setclock.
struct run {
    bool gone;
    run* outer;
};

struct Region {
    Region() { critical_enter(nullptr); }
    ~Region() { critical_exit(nullptr); }
};

} // namespace

struct setclock {
    object ob;
    struct clock* tick;
    struct clock* scheduled; // sorted by time; equal times in the order in which they were set
    symbol* name;
    long mode;
    std::atomic<double> time;
    double lastupdate;
    double multiplier;
    double interval;
    double step;
    double position;
    double increment;
    double base;
    symbol* host;     // whose time the tick follows; null: the scheduler's
    setclock* next;   // of all
    setclock* master; // of the same name, which acts for this one
    symbol* modename;
    run* runs;
    bool kept;  // an edit may make it anew: its clocks wait for that
    bool typed; // just now: its text says how fast it goes
    bool held;  // an edit makes it anew: its patcher, which begins, sets nothing
};

namespace {
struct Waiting {
    struct clock* clocks;
    double time;
    bool fresh; // the edit goes on, and may make the next one of that name
};
} // namespace

static messlist* s_class;
static setclock* s_first;

// Clocks of setclocks that an edit took away, by the setclock's name, until it comes back. Never
// destroyed: the clocks hang on it.
static std::map<symbol*, Waiting>& s_waiting = *new std::map<symbol*, Waiting>;

static bool is_periodic(const setclock* x) {
    return x->mode >= EXT;
}

static setclock* master_of(setclock* x) {
    while (x->master)
        x = x->master;
    return x;
}

setclock* setclock_find(symbol* name) {
    const Region region;
    for (setclock* x = s_first; x; x = x->next)
        if (name && name->thing == x)
            return x;
    return nullptr;
}

// Clocks on it.

void setclock_fdelay(setclock* x, struct clock* c, double delay) {
    if (x)
        clock_insertinto(&x->scheduled, c, x->time + (std::isnan(delay) ? 0 : delay));
    else
        clock_fdelay(c, delay);
}

void setclock_delay(setclock* x, struct clock* c, long delay) {
    setclock_fdelay(x, c, (double)delay);
}

void setclock_unset(setclock*, struct clock* c) {
    clock_unset(c);
}

double setclock_fgettime(setclock* x) {
    if (!x || x->mode == INTERP || x->mode == NONE)
        return clock_returntime();
    return x->mode == EXT || x->mode == SMPTE ? 0 : x->time.load();
}

void setclock_getftime(setclock* x, double* time) {
    *time = setclock_fgettime(x);
}

long setclock_gettime(setclock* x) {
    return (long)setclock_fgettime(x);
}

// The first clock when it is due. It may be freed as soon as it is out of the list.
static bool take_due(setclock* x, double until, dueclock* due, double* time) {
    systhread_mutex* const mutex = scheduler_get_clock_mutex(nullptr);
    systhread_mutex_lock(mutex);
    struct clock* const c = x->scheduled;
    const bool found = c && c->time <= until;
    if (found) {
        x->scheduled = c->next;
        *time = c->time;
        *due = {c->owner, c->function};
        if (c->mainthread) {
            qelem_set(c->mainthread);
            *due = {nullptr, nullptr};
        }
        __atomic_store_n(&c->list, (struct clock**)nullptr, __ATOMIC_RELEASE);
    }
    systhread_mutex_unlock(mutex);
    return found;
}

// Each function sees the time of its own clock. False when one of them freed the setclock.
static bool run_due(setclock* x, double until) {
    constexpr long most = 10000; // at one time: clocks without a delay leave the rest for later
    run here{false, x->runs};
    x->runs = &here;
    const double before = x->time;
    double time = 0, last = 0;
    dueclock due;
    for (long i = 0; i < most && take_due(x, until, &due, &time); ++i) {
        if (time != std::exchange(last, time))
            i = 0;
        x->time = time;
        dueclock_run(&due);
        if (here.gone)
            return false;
    }
    x->time = before;
    x->runs = here.outer;
    return true;
}

// The time goes on.

// While the other one is gone, real time goes on.
static void schedule_tick(setclock* x, double delay) {
    setclock_fdelay(x->host ? setclock_find(x->host) : nullptr, x->tick, delay);
}

static void update(setclock* x, double t) {
    switch (x->mode) {
    case EXT:
    case SMPTE: {
        const double leap = t - x->time;
        if (leap < -500 || leap > 500) {
            systhread_mutex* const mutex = scheduler_get_clock_mutex(nullptr);
            systhread_mutex_lock(mutex);
            for (struct clock* c = x->scheduled; c; c = c->next)
                c->time = leap;
            systhread_mutex_unlock(mutex);
        }
        x->time = t;
        break;
    }
    case INTERP:
        x->position += x->step;
        x->time = std::min(x->base + x->increment - 1, x->position);
        break;
    case MUL:
        x->time = x->time + x->step;
        x->lastupdate = t;
        break;
    case PASS:
        x->time = t;
        break;
    }
}

static void setclock_tick(setclock* x) {
    const Region region;
    update(x, setclock_fgettime(x));
    if (run_due(x, x->time) && is_periodic(x))
        schedule_tick(x, x->interval);
}

static void setclock_holdshared(setclock* x, long held) {
    const setclock* const master = master_of(x);
    const bool fresh = master == x || (master->mode == MUL && master->multiplier == 1);
    x->held = held == 4 ? !fresh : held != 0;
}

// Once its time is no number, nothing makes it one again.
static void setclock_float(setclock* x, double number) {
    if (!std::isfinite(number) || shared_isheld(&x->held))
        return;
    const Region region;
    x = master_of(x);
    switch (x->mode) {
    case PASS:
        x->time = number;
        setclock_tick(x);
        break;
    case ADD:
        x->time = x->time + number;
        setclock_tick(x);
        break;
    case INTERP: {
        x->time = x->base + x->increment - 1;
        if (!run_due(x, x->time))
            return;
        x->time = x->time + 1;
        x->increment = number;
        const double now = clock_returntime(), gap = now - x->lastupdate;
        x->step = x->increment * x->interval / (gap > 0 ? gap : 1);
        x->position = x->base = x->time;
        x->lastupdate = now;
        schedule_tick(x, 0);
        break;
    }
    case MUL:
        if (number != 0) {
            x->step = x->interval / number;
            x->position = 0;
            x->multiplier = number;
        }
        schedule_tick(x, 0);
        break;
    }
}

static void setclock_int(setclock* x, long number) {
    setclock_float(x, (double)number);
}

static void setclock_ft1(setclock* x, double interval) {
    if (!std::isfinite(interval) || shared_isheld(&x->held))
        return;
    const Region region;
    x = master_of(x);
    x->interval = std::clamp(interval, 0.001, 50000.0);
    if (x->mode != MUL)
        return;
    if (x->multiplier == 0)
        x->multiplier = 1;
    x->step = x->interval / x->multiplier;
    x->position = 0;
}

static void setclock_set(setclock* x, double time) {
    if (!std::isfinite(time) || shared_isheld(&x->held))
        return;
    const Region region;
    x = master_of(x);
    x->time = x->mode == PASS || x->mode == ADD ? time : x->time + time;
    setclock_tick(x);
}

static void setclock_reset(setclock* x, double time) {
    if (!std::isfinite(time) || shared_isheld(&x->held))
        return;
    const Region region;
    x = master_of(x);
    if (x->mode != INTERP)
        return;
    x->time = time;
    x->base = x->position = time;
    x->lastupdate = clock_returntime();
}

static void setclock_bang(setclock* x) {
    const setclock* const master = master_of(x);
    if (master->mode != NONE)
        outlet_float(x->ob.outlets, master->time);
}

// Another time base for the tick, or the scheduler's.
static void setclock_clock(setclock* x, symbol* name) {
    if (shared_isheld(&x->held))
        return;
    const Region region;
    x = master_of(x);
    if (x->mode == NONE)
        return;
    const bool named = name && name != ps_;
    if (named && !setclock_find(name)) {
        object_error(x, "%s not a setclock", name->name);
        return;
    }
    x->host = named ? name : nullptr;
    if (is_periodic(x)) {
        clock_unset(x->tick);
        schedule_tick(x, 0);
    }
}

static void setclock_dblclick(setclock* x) {
    const Region region;
    post("setclock %s at %.4f:", x->name->name, x->time.load());
    struct line {
        double time;
        unsigned long function;
        const char* owner;
    };
    std::vector<line> lines;
    systhread_mutex* const mutex = scheduler_get_clock_mutex(nullptr);
    systhread_mutex_lock(mutex);
    for (const struct clock* c = x->scheduled; c; c = c->next)
        lines.push_back({c->time, (unsigned long)c->function,
                         object_isnogood(c->owner) ? "" : object_classname(c->owner)->name});
    systhread_mutex_unlock(mutex);
    long place = 0;
    for (const line& l : lines)
        post(" %ld time %.4f fun %lx owner %s", place++, l.time, l.function, l.owner);
}

static void setclock_assist(setclock*, void*, long kind, long index, char* text) {
    strncpy_zero(text,
                 kind == ASSIST_OUTLET ? " Current Time of Clock (bang Message)"
                 : index               ? " Time Update Interval"
                                       : " Time Values or Adjustments",
                 512);
}

// Going on.

static void move_clocks(struct clock** from, struct clock** to) {
    while (struct clock* const c = *from)
        clock_insertinto(to, c, c->time);
}

// They wait as long as before.
static void change_time(Waiting& waiting, double time) {
    systhread_mutex* const mutex = scheduler_get_clock_mutex(nullptr);
    systhread_mutex_lock(mutex);
    for (struct clock* c = waiting.clocks; c; c = c->next)
        c->time += time - waiting.time;
    systhread_mutex_unlock(mutex);
    waiting.time = time;
}

// `progress` is there when undo brings the setclock back, also later.
static void take_waiting(setclock* x, _dictionary* progress) {
    const auto found = s_waiting.find(x->name);
    if (found == s_waiting.end() || !(progress || found->second.fresh))
        return;
    Waiting& waiting = found->second;
    double time = waiting.time;
    if (!waiting.fresh) // another one of that name may have come and gone since
        dictionary_getfloat(progress, "time"_sym, &time);
    change_time(waiting, time);
    x->time = x->base = x->position = time;
    move_clocks(&waiting.clocks, &x->scheduled);
    s_waiting.erase(found);
}

// Real time is left for those that ran on the one of that name.
static void go_on_without(const symbol* name) {
    for (setclock* x = s_first; x; x = x->next)
        if (x->host == name && is_periodic(x))
            schedule_tick(x, 0);
}

static void end_edit(void*, symbol* name) {
    const Region region;
    const auto found = s_waiting.find(name);
    if (found != s_waiting.end() && std::exchange(found->second.fresh, false))
        go_on_without(name); // until undo brings it back
}

static void drop_clocks(struct clock** list) {
    systhread_mutex* const mutex = scheduler_get_clock_mutex(nullptr);
    systhread_mutex_lock(mutex);
    while (struct clock* const c = *list) {
        *list = c->next;
        __atomic_store_n(&c->list, (struct clock**)nullptr, __ATOMIC_RELEASE);
    }
    systhread_mutex_unlock(mutex);
}

// Between two numbers it is on its way to where the next one finds it.
static double time_to_leave(const setclock* x) {
    return x->mode == INTERP ? x->base + x->increment : x->time.load();
}

static void leave_waiting(setclock* x) {
    Waiting& waiting = s_waiting[x->name];
    change_time(waiting, time_to_leave(x)); // undo may still bring back an earlier one
    waiting.fresh = true;
    move_clocks(&x->scheduled, &waiting.clocks);
    defer_low(nullptr, (method)end_edit, x->name, 0, nullptr);
}

static void forget_edit(setclock* x) {
    const Region region;
    x->kept = x->typed = false;
}

static void setclock_appendprogress(setclock* x, _dictionary* d) {
    const Region region;
    x->kept = true;
    defer_low(x, (method)forget_edit, nullptr, 0, nullptr); // the edit may leave it where it is
    const setclock* const master = master_of(x);
    dictionary_appendfloat(d, "interval"_sym, master->interval);
    dictionary_appendfloat(d, "multiplier"_sym, master->multiplier);
    dictionary_appendfloat(d, "time"_sym, time_to_leave(master));
    if (master->host)
        dictionary_appendsym(d, "host"_sym, master->host);
}

static void setclock_takeprogress(setclock* x, _dictionary* d) {
    const Region region; // the old one may still be there, and acts for this one until it goes
    dictionary_getfloat(d, "interval"_sym, &x->interval);
    dictionary_getfloat(d, "multiplier"_sym, &x->multiplier);
    dictionary_getsym(d, "host"_sym, &x->host);
    x->step = x->interval / x->multiplier;
    if (x->master)
        return;
    take_waiting(x, d);
    if (x->tick && x->tick->list)
        schedule_tick(x, 0);
}

// Life.

static void set_up(setclock* x) {
    static const struct {
        const char* name;
        long mode;
    } modes[] = {{"", PASS},         {"pass", PASS}, {"add", ADD},    {"ext", EXT},
                 {"interp", INTERP}, {"mul", MUL},   {"smpte", SMPTE}};
    x->master = nullptr;
    if (!x->tick)
        x->tick = clock_new(x, (method)setclock_tick);
    x->name->thing = x;
    const auto* const found = std::find_if(std::begin(modes), std::end(modes),
                                           [=](auto& m) { return gensym(m.name) == x->modename; });
    if (found == std::end(modes)) {
        error("setclock: no mode %s", x->modename->name);
        return;
    }
    x->mode = found->mode;
    if (x->mode == MUL) {
        x->time = x->lastupdate = clock_returntime();
        if (x->multiplier == 0)
            x->multiplier = 1;
        x->step = x->interval / x->multiplier;
    }
    // Before others set clocks on it.
    take_waiting(x, dictionary_in((_dictionary*)common_sym(hash_D)->thing, "progress"_sym));
    if (x->mode == EXT || x->mode == SMPTE || x->mode == MUL)
        schedule_tick(x, 0);
}

static bool has_shadow(const setclock* x) {
    const setclock* other = s_first;
    while (other && other->master != x)
        other = other->next;
    return other != nullptr;
}

// It goes on as fast as messages have let the former one go.
static void inherit(setclock* x, const setclock* former) {
    if (!x->typed && x->modename == former->modename) {
        x->interval = former->interval;
        x->multiplier = former->multiplier;
        x->host = former->host;
    }
    set_up(x);
}

static void setclock_free(setclock* x) {
    const Region region;
    for (run* r = x->runs; r; r = r->outer)
        r->gone = true;
    if ((x->kept || has_shadow(x)) && x->name && x->name->thing == x)
        leave_waiting(x); // the next one of that name takes the clocks and the time
    drop_clocks(&x->scheduled);
    if (x->tick)
        freeobject(x->tick);

    for (setclock** place = &s_first; *place; place = &(*place)->next)
        if (*place == x) {
            *place = x->next;
            break;
        }
    setclock* heir = nullptr;
    for (setclock* other = s_first; other; other = other->next) {
        if (other->master != x)
            continue;
        if (heir) {
            other->master = heir;
        } else {
            heir = other;
            inherit(heir, x);
        }
    }
    if (heir || !x->name || x->name->thing != x)
        return;
    x->name->thing = nullptr;
    if (!x->kept)
        go_on_without(x->name);
}

static void setclock_define() {
    c_new("setclock"_sym, (method)setclock_free, sizeof(setclock), 0, 0);
    c_addmess((method)setclock_int, ps_int, ATYPE_LONG, 0);
    c_addmess((method)setclock_float, ps_float, ATYPE_FLOAT, 0);
    c_addmess((method)setclock_ft1, ps_ft1, ATYPE_FLOAT, 0);
    c_addmess((method)setclock_set, ps_set, ATYPE_FLOAT, 0);
    c_addmess((method)setclock_bang, ps_bang, 0);
    c_addmess((method)setclock_clock, "clock"_sym, ATYPE_DEFSYM, 0);
    c_addmess((method)setclock_reset, "reset"_sym, ATYPE_DEFFLOAT, 0);
    c_addmess((method)setclock_dblclick, ps_dblclick, ATYPE_CANT, 0);
    c_addmess((method)setclock_delay, "delay"_sym, ATYPE_CANT, 0);
    c_addmess((method)setclock_fdelay, "fdelay"_sym, ATYPE_CANT, 0);
    c_addmess((method)setclock_unset, "unset"_sym, ATYPE_CANT, 0);
    c_addmess((method)setclock_assist, ps_assist, ATYPE_CANT, 0);
    c_addmess((method)setclock_appendprogress, "appendprogress"_sym, ATYPE_CANT, 0);
    c_addmess((method)setclock_takeprogress, "takeprogress"_sym, ATYPE_CANT, 0);
    c_addmess((method)setclock_holdshared, "holdshared"_sym, ATYPE_CANT, 0);
}

void* setclock_new(symbol*, long count, atom* atoms) {
    if (count < 1 || atoms->type != ATYPE_SYM) {
        object_error(common_sym(hash_B)->thing, "setclock: bad arguments");
        return nullptr;
    }
    auto* const x = (setclock*)box_obj_new(&s_class, setclock_define);
    if (!x)
        return nullptr;
    x->name = atoms->value.as_sym;
    x->modename = count > 1 && atoms[1].type == ATYPE_SYM ? atoms[1].value.as_sym : ps_;
    x->multiplier = count > 2 ? atom_getfloat(atoms + 2) : 1;
    if (x->multiplier == 0)
        x->multiplier = 1;
    x->interval = 5;
    floatin(x, 1);
    floatout(x);
    const Region region;
    if ("__newobj_old_object__"_sym->thing) { // of the box whose text was typed anew
        x->typed = true;
        defer_low(x, (method)forget_edit, nullptr, 0, nullptr);
    }
    setclock* const master = setclock_find(x->name);
    if (x->name->thing && !master) {
        error("%s in use", x->name->name);
        return x;
    }
    if (master)
        x->master = master;
    else
        set_up(x);
    x->next = s_first;
    s_first = x;
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
