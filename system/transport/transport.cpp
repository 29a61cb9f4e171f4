// Transports by name: their clock sources, tempo, position and running state.

#include "system/transport/transport.h"

#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <vector>

// Keeps the named transports and the clock sources that drive them, and answers for each transport
// where it is, how fast it goes and whether it runs. A position isn't counted up: a line holds one
// moment, its ticks and a rate, and readers reckon on from there, so a change of tempo, position
// or running state sets a new line. Reads go through the function pointers of the current source;
// changes come through the attributes, itm_seek, resume and pause, or a source's notifications,
// and end mostly in set_line and itm_seek. itm_initclass has to run before the rest, since it
// makes the classes, the internal source and the global transport.
double g_itm_resolution = 480;

static zubclass* s_class;
static zubclass* s_source_class;
static itm* s_global;
static itm_clocksource* s_internal;

// By name, the oldest first. Guarded by the global region, as the sources.
static std::unordered_map<symbol*, std::vector<itm*>>& groups() {
    // Allocated once and never destroyed, so it can still be used while static objects are being
    // destroyed at exit.
    static auto& all = *new std::unordered_map<symbol*, std::vector<itm*>>;
    return all;
}

static std::unordered_map<symbol*, itm_clocksource*>& sources() {
    static auto& all = *new std::unordered_map<symbol*, itm_clocksource*>;
    return all;
}

namespace {
// The region must allow the same thread to enter twice: itm_getnamed holds it while itm_new takes
// it again to enter the new transport.
struct HoldNames {
    HoldNames() { critical_enter(nullptr); }
    ~HoldNames() { critical_exit(nullptr); }
};
} // namespace

// The time line.

void Timeline::set(const values& v) {
    // The version is odd while the three fields change, for instance 4, then 5, then 6. As the
    // fields are stored with release, a reader that sees a new field also sees at least the odd
    // version, and so drops its mixed copy. The counter is read and raised in separate steps,
    // which is why only one thread may write at a time.
    const uint32_t before = version.load(std::memory_order_relaxed);
    version.store(before + 1, std::memory_order_relaxed);
    time.store(v.time, std::memory_order_release);
    ticks.store(v.ticks, std::memory_order_release);
    rate.store(v.rate, std::memory_order_release);
    version.store(before + 2, std::memory_order_release);
}

// Copies the fields without a lock and tries again until the version was even and the same before
// and after. A copy begun at version 4 and ended at 6 is thrown away, though both are even.
Timeline::values Timeline::get() const {
    for (int turns = 0;; ++turns) {
        const uint32_t before = version.load(std::memory_order_acquire);
        const values v{time.load(std::memory_order_acquire), ticks.load(std::memory_order_acquire),
                       rate.load(std::memory_order_acquire)};
        if (!(before & 1) && version.load(std::memory_order_acquire) == before)
            return v;
        if (turns > 100)
            systhread_sleep(-20); // whoever writes may wait for this processor
    }
}

double itm_schedulertime(itm* x) {
    double t = 0;
    scheduler_gettime(x->state->sched, &t);
    return t;
}

// Clock sources.

static void internal_getticks(itm_clocksource*, itm* x, double* ticks) {
    // Reckons from the line: set at 960 ticks with a rate of 0.96, it gives 960 + 500 * 0.96 =
    // 1440 after 500 ms.
    const transport& t = *x->state;
    const Timeline::values line = t.line.get();
    *ticks = line.ticks;
    // While stopped, the line's ticks are the position itself, and the time that passes doesn't
    // count.
    if (!t.running.load(std::memory_order_acquire))
        return;
    // While a clock runs, its own position is the answer, so that a clock served late still reads
    // the tick it was set for.
    const double logical = t.logical.load(std::memory_order_relaxed);
    *ticks = logical != 0 ? logical : line.ticks + (itm_schedulertime(x) - line.time) * line.rate;
}

static long internal_getstate(itm_clocksource*, itm* x) {
    return x->state->running;
}

static void internal_gettempo(itm_clocksource*, itm* x, double* tempo) {
    *tempo = x->state->tempo;
}

static void internal_gettimesignature(itm_clocksource*, itm* x, long* numerator,
                                      long* denominator) {
    *numerator = x->state->numerator;
    *denominator = x->state->denominator;
}

static void internal_getsr(itm_clocksource*, itm*, double* samples) {
    // Without an engine the value stays as the caller set it; itm_getsr passes 0 and then falls
    // back to 44100.
    if (void* const engine = "dsp"_sym->thing)
        object_method(engine, "getsr"_sym, samples);
}

// Until somebody brings the source to life.

static void zero_getticks(itm_clocksource*, itm*, double* ticks) {
    *ticks = 0;
}

static long zero_getstate(itm_clocksource*, itm*) {
    return 0;
}

static void zero_gettempo(itm_clocksource*, itm*, double* tempo) {
    *tempo = 127;
}

static void zero_gettimesignature(itm_clocksource*, itm*, long* numerator, long* denominator) {
    *numerator = *denominator = 4;
}

// Finds a source or makes one under this name. A new one gets working functions at once, so a
// transport may be put on a source before anybody has filled it in: it then stands still at 0 with
// tempo 127 in 4/4. Search and entry happen in one hold, so that two threads can't make the same
// name twice.
itm_clocksource* itm_clocksource_getnamed(symbol* name, long create) {
    const HoldNames hold;
    const auto found = sources().find(name);
    if (found != sources().end())
        return found->second;
    auto* const made = create ? (itm_clocksource*)object_alloc(s_source_class) : nullptr;
    if (!made)
        return nullptr;
    made->name = name;
    made->getticks = zero_getticks;
    made->getstate = zero_getstate;
    made->gettempo = zero_gettempo;
    made->gettimesignature = zero_gettimesignature;
    made->getsr = internal_getsr;
    object_register("nobox"_sym, symbol_unique(), made);
    return sources()[name] = made;
}

// The array comes from sysmem_newptr and isn't kept here. The count grows only with the names
// written, so it stays 0 when the allocation fails.
void itm_getclocksources(long* count, symbol*** names) {
    const HoldNames hold;
    *names = (symbol**)sysmem_newptr(sources().size() * sizeof(symbol*));
    *count = 0;
    for (const auto& each : sources())
        if (*names)
            (*names)[(*count)++] = each.first;
}

bool itm_isinternal(itm* x) {
    // Told by the function rather than by the name, so it holds for the source that itm_initclass
    // has fitted with internal_getticks.
    return x->state->source.load()->getticks == internal_getticks;
}

// Reading.

symbol* itm_getname(itm* x) {
    if (!x)
        return ps_;
    return x->state->name;
}

long itm_getstate(itm* x) {
    if (!x)
        return 0;
    itm_clocksource* const source = x->state->source;
    return source->getstate(source, x);
}

long itm_ranbefore(itm* x, uint64_t serial) {
    // start() notes the last event's number when the transport begins to run. With 41 noted, the
    // answer is true for event 42 and false for 41.
    return itm_getstate(x) && x->state->began < serial;
}

// The calling thread runs one of its clocks.
static bool is_inside(const itm* x) {
    // Event contexts nest, so the clock may have been entered several levels further out.
    for (const eventcontext* c = eventcontext_get(); c; c = c->previous)
        if (c->eventclass == EVENTCONTEXT_TRANSPORT && c->object == x)
            return true;
    return false;
}

// Within one of the transport's own clocks the clock's position comes first, whatever the source
// would say. Other threads ask the source.
double itm_getticks(itm* x) {
    if (!x)
        return 0;
    const double logical = x->state->logical.load(std::memory_order_relaxed);
    if (logical != 0 && is_inside(x))
        return logical;
    itm_clocksource* const source = x->state->source;
    double ticks = 0;
    source->getticks(source, x, &ticks);
    return ticks;
}

double itm_gettempo(itm* x) {
    if (!x)
        return 0;
    itm_clocksource* const source = x->state->source;
    double tempo = 0;
    source->gettempo(source, x, &tempo);
    // The comparison also turns NaN into 120, so set_line gets a usable tempo even from a source
    // that gives none.
    return tempo > 0 ? tempo : 120;
}

double itm_getsr(itm* x) {
    if (!x)
        return 0;
    itm_clocksource* const source = x->state->source;
    double samples = 0;
    source->getsr(source, x, &samples);
    return samples > 0 ? samples : 44100;
}

double itm_gettime() {
    return clock_returntime();
}

void itm_setresolution(double ticks) {
    // Lines that are already set keep the rate reckoned from the old resolution until the next
    // set_line.
    if (ticks > 0)
        g_itm_resolution = ticks;
}

double itm_getresolution() {
    return g_itm_resolution;
}

// Moving on.

// The position and the time from which it is reckoned now, at the tempo of now.
static void set_line(itm* x, double ticks) {
    needs_transport(x);
    // Beats per minute become ticks per millisecond: 120 * 480 / 60000 = 0.96.
    x->state->line.set({itm_schedulertime(x), ticks, itm_gettempo(x) * g_itm_resolution / 60000});
}

// Moves the line's starting point to now without moving the position.
static void resync(itm* x) {
    needs_transport(x);
    set_line(x, itm_getticks(x));
}

void itm_sync(itm* x) {
    if (!x)
        return;
    const Hold hold(x);
    resync(x);
}

// Sets the tempo without a jump: the position is read first and becomes the start of a line at the
// new rate. Refused values only post an error and still return KERR_NONE.
static long settempo(itm* x, void*, long count, atom* atoms) {
    const double tempo = count > 0 ? atom_getfloat(atoms) : 0;
    // Written as a negation so that NaN is refused too.
    if (!(tempo > 0)) {
        error("cannot set master clock tempo negative or zero");
        return KERR_NONE;
    }
    constexpr double highest = 1e6; // beyond, positions soon lose their ticks for good
    if (tempo > highest) {
        error("cannot set master clock tempo above %.0f", highest);
        return KERR_NONE;
    }
    const Hold hold(x);
    transport& t = *x->state;
    t.untouched = false;
    if (tempo == t.lasttempo)
        return KERR_NONE;
    const double ticks = itm_getticks(x); // at the old rate
    // With another source the tempo is that source's affair, and set_line asks it through
    // itm_gettempo. t.tempo keeps the internal value for when the transport returns to the
    // internal source.
    if (itm_isinternal(x))
        t.tempo = tempo;
    set_line(x, ticks);
    // The milliseconds left until a clock's position depend on the rate, so the waiting clocks are
    // poked again.
    if (itm_getstate(x))
        itm_repoke(x);
    t.lasttempo = tempo;
    return KERR_NONE;
}

// Moves the position and brings everything that hangs on it along: line, permanent clocks, bar
// origin and waiting clocks. Equal old and new ticks are no empty call; start() uses this to open
// a new stretch.
void itm_seek(itm* x, double oldticks, double newticks) {
    if (!x)
        return;
    if (!std::isfinite(newticks)) // nothing would lead back from there
        return;
    const Hold hold(x);
    transport& t = *x->state;
    t.untouched = false;
    set_line(x, newticks);
    t.permstart = newticks;
    // A new number marks the positions from here on as not yet passed, so that permanent clocks
    // which ran in the old stretch can run there again.
    t.stretch = itm_newstretch();
    // A clock's function that seeks would otherwise go on reading its old position from
    // itm_getticks. A seek to 0 stores the value for "none", and reads then go to the source.
    if (is_inside(x))
        t.logical = newticks;
    // Bars can't be counted from an origin that lies ahead. With the origin at 3840, a seek to 960
    // puts it back to tick 0, bar 1, beat 1, and a pending signature change is dropped with it.
    if (t.origin.ticks > newticks) {
        t.origin = {};
        t.signaturechanged = false;
    } else if (std::exchange(t.signaturechanged, false)) {
        // The flag was taken by the exchange, so one signature change moves the origin once, not
        // again at later seeks.
        itm_settimesigorigin(x, oldticks, newticks);
        if (oldticks > newticks)
            itm_updatepermtimesignature(x);
    }
    itm_moveclocks(x, oldticks, newticks);
    if (itm_getstate(x)) {
        itm_repoke(x);
        // A walk through the due clocks may be under way, and its positions no longer hold after
        // the seek; this ends it.
        t.sought = itm_getstate(x);
    }
}

static void start(itm* x) {
    {
        const Hold hold(x);
        // Must come before running is set. The line may date from long ago: after a pause of 10 s
        // at 0.96 ticks per millisecond, the position would otherwise leap by 9600 ticks.
        resync(x);
        // Only the step from stopped to running notes a new beginning; a second start leaves it as
        // it was.
        if (!x->state->running.exchange(1))
            x->state->began = eventcontext_lastserial();
        const double ticks = itm_getticks(x);
        itm_seek(x, ticks, ticks);
    }
    // Sent after the block has let go of the transport, so that listeners don't run inside its
    // region; the same goes for stop().
    object_notify(x, "start"_sym, nullptr);
}

static void stop(itm* x) {
    {
        const Hold hold(x);
        // Must come while the transport still runs, as it writes the position reached into the
        // line. Once running is 0, only the line's ticks are read, and the way since the last line
        // would be lost.
        resync(x);
        x->state->running = 0;
        clock_unset(x->state->tick);
    }
    object_notify(x, "stop"_sym, nullptr);
}

void itm_resume(itm* x) {
    if (!x)
        return;
    // With any other source this does nothing: the state is the source's to change, and it reaches
    // start() or stop() through itm_notify.
    if (itm_isinternal(x))
        start(x);
}

void itm_resumefor(itm* x, void* document) {
    // Sent only when the transport stood still, and before it starts.
    if (x && !itm_getstate(x))
        object_notify(x, "begins"_sym, document);
    itm_resume(x);
}

void itm_pause(itm* x) {
    if (!x)
        return;
    if (itm_isinternal(x))
        stop(x);
}

// What clock sources tell.
static void itm_notify(itm* x, symbol*, symbol* message, void*, void* data) {
    // Only what is told on the transport's own scheduler counts.
    if (scheduler_get() != x->state->sched)
        return;
    const auto change_state = [=](void* state) { state ? start(x) : stop(x); };
    const auto change_signature = [=](const itm_timesignature* s) {
        itm_settimesignature_base(x, s->numerator, s->denominator, s->origin, s->bar);
    };
    // Handled before the test for null, because here the pointer itself is the state and null
    // means stop.
    if (message == "updatestate"_sym) {
        change_state(data);
    } else if (!data) {
        return;
    } else if (message == common_sym(tempo)) {
        // Goes through the attribute, so settempo's limits hold for sources as well.
        object_attr_setfloat(x, common_sym(tempo), *(double*)data);
    } else if (message == "seek"_sym) {
        itm_seek(x, ((double*)data)[0], ((double*)data)[1]);
    } else if (message == common_sym(timesigchanged)) {
        change_signature((itm_timesignature*)data);
    } else if (message == "notifymult"_sym) {
        // Several changes in one message; the flags tell which fields count. State and tempo come
        // before the seek, so the line that the seek sets already has the new rate.
        const auto* const all = (itm_notification*)data;
        if (all->flags & ITM_STATE)
            change_state(all->state);
        if (all->flags & ITM_TEMPO)
            object_attr_setfloat(x, common_sym(tempo), all->tempo);
        if (all->flags & ITM_SEEK)
            itm_seek(x, all->oldticks, all->newticks);
        if (all->flags & ITM_TIMESIGNATURE && all->timesignature)
            change_signature(all->timesignature);
    }
}

// Changes the driver of a transport. The order matters: old position from the old source, then the
// switch, then the tempo and position of the new one, with a seek from the one position to the
// other so that the clocks follow.
static void assign_source(itm* x, symbol* name) {
    transport& t = *x->state;
    if (!name || name == ps_ || name == "default"_sym)
        name = s_internal->name;
    itm_clocksource* const source = itm_clocksource_getnamed(name, 1);
    itm_clocksource* const before = t.source;
    if (!source || source == before)
        return;
    const double ticks = itm_getticks(x);
    // Attaching is what brings a source's notifications to itm_notify. The internal source is
    // never attached, so it must not be detached either.
    if (before && before != s_internal)
        object_detach_byptr(x, before);
    if (source != s_internal)
        object_attach_byptr(x, source);
    t.source = source;
    t.sourcename = name;
    object_attr_setfloat(x, common_sym(tempo), itm_gettempo(x));
    const Hold hold(x);
    double now = 0;
    source->getticks(source, x, &now);
    itm_seek(x, ticks, now);
}

// Attributes.

static long gettempo(itm* x, void*, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "d", itm_gettempo(x));
}

static long getsr(itm* x, void*, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "d", itm_getsr(x));
}

// Without a setter of its own, an attribute is written into the record.
static long refuse(itm*, void*, long, atom*) {
    // Given as the setter of read-only attributes; add_attribute passes offset 0, so a write
    // without a setter would land at the start of the object.
    return KERR_GENERIC;
}

static long getclocksource(itm* x, void*, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "s", x->state->sourcename);
}

static long setclocksource(itm* x, void*, long count, atom* atoms) {
    assign_source(x, count > 0 ? atom_getsym(atoms) : nullptr);
    return KERR_NONE;
}

static long getexternalsync(itm* x, void*, long* count, atom** atoms) {
    // A bool would travel as an int through the variable arguments; the cast passes the full 64
    // bits.
    return atom_setformat(count, atoms, "x", (int64_t)!itm_isinternal(x));
}

static long getuntouched(itm* x, void*, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "x", (int64_t)x->state->untouched);
}

// Life.

static void itm_free(itm* x) {
    // Null when itm_new couldn't allocate the state and frees the bare object.
    if (!x->state)
        return;
    transport& t = *x->state;
    {
        // The name goes first, so that nobody can find the transport while it is being taken
        // apart. One that failed halfway through itm_new isn't in the group yet, and erasing it
        // changes nothing.
        const HoldNames hold;
        if (const auto group = groups().find(t.name); group != groups().end()) {
            std::erase(group->second, x);
            if (group->second.empty())
                groups().erase(group);
        }
    }
    if (t.source && t.source != s_internal)
        object_detach_byptr(x, t.source);
    {
        const Hold hold(x);
        itm_forgetclocks(x);
    }
    // Either may be null when itm_new gave up early.
    for (struct clock* c : {t.tick, t.permtick})
        if (c)
            freeobject(c);
    sysmem_freeptr(t.sync);
    delete x->state;
    x->state = nullptr;
}

// Builds a transport step by step. On failure object_free leads to itm_free, which copes with a
// half-made one. The reference count starts at 0: the maker holds none unless it calls
// itm_reference.
itm* itm_new(symbol* name, scheduler* s, symbol* clocksource) {
    auto* const x = (itm*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->state = new (std::nothrow) transport;
    if (!x->state) {
        object_free(x);
        return nullptr;
    }
    transport& t = *x->state;
    t.name = name && name != ps_ ? name : "internal"_sym;
    t.sched = s ? s : scheduler_getglobal();
    object_obex_storeflags(x, "#S"_sym, t.sched, KFLAG_REF);
    t.tick = clock_new_withscheduler(x, (method)itm_tick, t.sched);
    t.permtick = clock_new_withscheduler(x, (method)itm_permtick, t.sched);
    t.source = s_internal;
    t.sourcename = s_internal->name;
    t.sync = itm_syncrecord_new(x);
    if (!t.tick || !t.permtick || !t.sync) {
        object_free(x);
        return nullptr;
    }
    if (clocksource && clocksource != ps_)
        if (itm_clocksource* const source = itm_clocksource_getnamed(clocksource, 1)) {
            // Set directly rather than by assign_source, since there is no earlier position to
            // carry over; attaching follows once the object is registered.
            t.source = source;
            t.sourcename = clocksource;
        }
    {
        const Hold hold(x);
        // After the source is chosen, because the rate comes from its tempo.
        set_line(x, 0);
    }
    {
        const HoldNames hold;
        // Entered only when clocks, source and line are in place, since from here on other threads
        // can find it by name.
        groups()[t.name].push_back(x);
    }
    object_register("nobox"_sym, symbol_unique(), x);
    if (t.source != s_internal)
        object_attach_byptr(x, t.source);
    return x;
}

itm* itm_getglobal() {
    return s_global;
}

// A transport is known by name and scheduler together, so one name can stand for several. An
// unnamed request takes the default name, and "internal" if that is unnamed too.
itm* itm_getnamed(symbol* name, scheduler* s, symbol* defaultname, long create) {
    const auto unnamed = [](symbol* n) { return !n || n == ps_ || n == "<default>"_sym; };
    if (!s)
        s = scheduler_getglobal();
    if (unnamed(name))
        name = unnamed(defaultname) ? "internal"_sym : defaultname;
    // Held across search and making, so that two threads asking for the same new name get one
    // transport.
    const HoldNames hold;
    if (const auto group = groups().find(name); group != groups().end())
        for (itm* x : group->second)
            if (x->state->sched == s)
                return x;
    // The default name also becomes the clock source, even when the transport itself has a name of
    // its own.
    return create ? itm_new(name, s, defaultname) : nullptr;
}

// Runs the work for each transport whose clocks share the region of the global scheduler. The
// names are held meanwhile, and a transport's region is taken inside them, in the same order as
// when itm_getnamed makes one.
template <class Work> static void each_onglobal(Work work) {
    const HoldNames hold;
    for (const auto& group : groups())
        for (itm* x : group.second)
            if (scheduler_get_timer_critical(x->state->sched) ==
                scheduler_get_timer_critical(nullptr))
                work(x);
}

void itm_goon() {
    each_onglobal(itm_skippast);
}

void itm_shifttime(double distance) {
    each_onglobal([=](itm* x) {
        const Hold hold(x);
        Timeline::values line = x->state->line.get();
        // The line moves along with the scheduler's time, so the position stays: a line from 1000
        // read at 1500 becomes one from 1200 read at 1700, still 500 ms apart.
        line.time += distance;
        x->state->line.set(line);
    });
}

// In a patcher that runs inside a plug-in host, the host's time counts.
itm* itm_getfromarg(void* x, symbol* name) {
    scheduler* s = x ? scheduler_fromobject(x) : nullptr;
    void* host = nullptr;
    if (void* const owner = s ? scheduler_getowner(s) : nullptr)
        object_obex_lookup(owner, "##pluginterface##"_sym, &host);
    // Without such a host the scheduler is dropped, and itm_getnamed takes the global one.
    if (!host || object_attr_getlong(host, "plugcontext"_sym) != 1)
        s = nullptr;
    symbol* source = nullptr;
    if (void* const patcher = patcher_around(x))
        object_obex_lookupsym(patcher, "##defaultclocksourcename##"_sym, &source);
    return itm_getnamed(name, s, source, 1);
}

void itm_reference(itm* x) {
    if (x)
        __atomic_add_fetch(&x->state->references, 1, __ATOMIC_RELAXED);
}

void itm_dereference(itm* x) {
    // Taking away needs the stronger order: whoever drops the last reference must see what the
    // other threads wrote before it frees the object.
    if (x && __atomic_sub_fetch(&x->state->references, 1, __ATOMIC_ACQ_REL) == 0)
        object_free(x);
}

// Keeps a transport alive until the deferred call has run. One that nobody refers to goes from 0
// to 1 and back to 0, and is freed then.
void itm_keep(itm* x) {
    if (!x)
        return;
    if (x == s_global)
        return; // which stays anyway
    itm_reference(x);
    defer_low(x, (method)itm_dereference, nullptr, 0, nullptr);
}

static void add_attribute(zubclass* c, const char* name, const char* type, long flags, method get,
                          method set) {
    class_addattr(c, attr_offset_new(name, gensym(type), flags, get, set, 0));
}

void itm_initclass() {
    if (s_class)
        return;
    s_source_class = class_new("itm_clocksource", nullptr, nullptr, sizeof(itm_clocksource),
                               nullptr, ATYPE_NOTHING);
    zubclass* const c =
        class_new("itm", (method)itm_new, (method)itm_free, sizeof(itm), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)itm_notify, "notify", ATYPE_CANT, 0);
    add_attribute(c, "tempo", "float64", 0, (method)gettempo, (method)settempo);
    add_attribute(c, "sr", "float64", 0, (method)getsr, (method)refuse);
    add_attribute(c, "clocksource", "symbol", 0, (method)getclocksource, (method)setclocksource);
    // Has neither getter nor setter, so it is read and written in the record at this offset.
    class_addattr(c, attr_offset_new("resetbarcount", "char"_sym, 0, nullptr, nullptr,
                                     offsetof(itm, resetbarcount)));
    add_attribute(c, "externalsync", "char", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET,
                  (method)getexternalsync, (method)refuse);
    add_attribute(c, "untouched", "char", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET,
                  (method)getuntouched, (method)refuse);
    class_register("nobox"_sym, c);
    s_class = c;
    itmclock_initclass();
    timevalue_initclass();

    // Made after the source class and before the first transport, because itm_new reads
    // s_internal. The functions set here replace the resting ones; getsr is already the right one.
    s_internal = itm_clocksource_getnamed("internal"_sym, 1);
    s_internal->getticks = internal_getticks;
    s_internal->getstate = internal_getstate;
    s_internal->gettempo = internal_gettempo;
    s_internal->gettimesignature = internal_gettimesignature;
    s_global = itm_new("internal"_sym, nullptr, nullptr);
    if (!s_global)
        return;
    "##plugsync_host##"_sym->thing = s_global->state->sync;
    // Nothing here gives these two back, so balanced calls of itm_dereference never bring the
    // global transport to 0.
    s_global->state->references += 2;
    g_upcalls.itm_getglobal = [] { return (void*)s_global; };
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
