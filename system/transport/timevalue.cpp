// Times that belong to an object's attribute, and call the object.

#include "system/transport/timevalue.h"

#include "kernel/object/symbol_literal.h"
#include "system/transport/transport.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/setclock.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <tuple>

// Keeps the times that belong to an owner's attributes, each as ticks, which follow the transport,
// or as ms. A new value goes through time_setvalue and time_store to itm_parse, and then on to the
// clocks of a permanent value and to the listening attribute. Scheduling picks one of two clocks
// by the unit. A timeinterface, stored with the owner, finds the values by attribute and names the
// transport they share. Changes of tempo and time signature arrive through time_notify.
// timevalue_initclass has to run before a value is made, as it sets the two classes.
static zubclass* s_class;
static zubclass* s_interface_class;

// The owner's side.

timeinterface* timeinterface_get(void* owner, bool make) {
    void* found = nullptr;
    object_obex_lookup(owner, common_sym(time), &found);
    if (found || !make)
        return (timeinterface*)found;
    auto* const i = (timeinterface*)object_alloc(s_interface_class);
    if (!i)
        return nullptr;
    i->values = new (std::nothrow) std::unordered_map<symbol*, timevalue*>;
    i->transport = itm_getfromarg(owner, ps_);
    itm_reference(i->transport);
    // On failure object_free runs timeinterface_free, which gives back what was made so far,
    // including the reference to the transport.
    if (!i->values || !i->transport || object_obex_store(owner, common_sym(time), i)) {
        object_free(i);
        return nullptr;
    }
    return i;
}

static void timeinterface_free(timeinterface* i) {
    delete i->values;
    i->values = nullptr;
    itm_dereference(i->transport);
}

timevalue* time_getnamed(void* owner, symbol* attribute) {
    const timeinterface* const i = timeinterface_get(owner, false);
    if (!i)
        return nullptr;
    const auto found = i->values->find(attribute);
    return found == i->values->end() ? nullptr : found->second;
}

itm* time_getitm(timevalue* t) {
    // An owner without an interface goes by the global transport.
    const timeinterface* const i = t ? timeinterface_get(t->owner, false) : nullptr;
    return i ? i->transport : itm_getglobal();
}

// Reading.

long time_isfixedunit(timevalue* t) {
    return t ? t->flags & TIME_ISFIXED : 0;
}

static bool is_barbeatunits(const timevalue* t) {
    return t->unit == "bbu"_sym || t->unit == "bars.beats.units"_sym;
}

double time_getticks(timevalue* t) {
    if (!t)
        return 0;
    itm* const x = time_getitm(t);
    const Hold hold(x);
    // Bars are worked out anew when asked for, as their length in ticks follows the signature:
    // with 480 ticks to a beat, one bar is 1920 in 4/4 and 1440 in 3/4.
    if (t->ticks != 0 && is_barbeatunits(t))
        itm_barbeatunitstoticks(x, t->record.bars, t->record.beats, (double)t->record.units,
                                &t->ticks, t->flags & TIME_POSITION);
    return t->ticks;
}

double time_getms(timevalue* t) {
    if (!t)
        return 0;
    itm* const x = time_getitm(t);
    const Hold hold(x);
    if (!time_isfixedunit(t))
        return itm_tickstoms(x, time_getticks(t));
    // The number of samples is what stays: 48000 of them are 1000 ms at 48000 a second and 500 ms
    // at 96000.
    if (t->unit == "samples"_sym)
        t->ms = itm_sampstoms(x, t->samples);
    return t->ms;
}

void time_getphase(timevalue* t, double* phase, double* slope, double* position) {
    if (phase)
        *phase = 0;
    if (!t || time_isfixedunit(t))
        return;
    itm* const x = time_getitm(t);
    const double ticks = time_getticks(t), now = itm_getticks(x);
    if (position)
        *position = now;
    // Tick 600 in a period of 480 is 120 ticks in, a phase of 0.25.
    if (phase && ticks != 0)
        *phase = std::fmod(now, ticks) / ticks;
    // Phase per sample, as 1 / 24000 for a period of 24000 samples; 0 while the transport stands.
    if (slope)
        *slope = ticks != 0 && itm_getstate(x) ? 1 / itm_tickstosamps(x, ticks) : 0;
}

// Setting.

void time_telllistener(timevalue* t) {
    if (t->listened)
        object_attr_setfloat(t->owner, t->listened, time_getms(t));
}

// After the value has changed.
static void reschedule(timevalue* t) {
    if (!(t->flags & TIME_PERMANENT) || !t->clock)
        return;
    if (t->flags & TIME_ASKOWNER && !object_method(t->owner, "canschedule"_sym, t->attribute))
        return;
    time_schedule(t, nullptr);
}

static bool is_less(itm* x, double ticks, double ms, symbol* unit, double otherticks,
                    double otherms, symbol* otherunit) {
    // Compares in the kind of the first unit: against a least value of 600 ms at tempo 120, ticks
    // are held to 576.
    const bool fixed = itm_isunitfixed(unit), otherfixed = itm_isunitfixed(otherunit);
    if (fixed)
        return ms < (otherfixed ? otherms : itm_tickstoms(x, otherticks));
    return ticks < (otherfixed ? itm_mstoticks(x, otherms) : otherticks);
}

void time_countanew(timevalue* t) {
    const Hold hold(time_getitm(t));
    // next is a time in ms or in ticks, and means nothing once the kind has changed. At 0 it no
    // longer holds back the next call.
    t->next = 0;
    // A call that waited is put on the clock of the new kind instead of being lost.
    if (t->pending)
        time_now(t, nullptr);
}

long time_store(timevalue* t, long argc, const atom* argv) {
    itm* const x = time_getitm(t);
    // Read into locals, so that a value that is refused leaves the old one whole.
    double ticks, ms;
    symbol* unit = nullptr;
    itm_barbeatunits record;
    char filled;
    if (itm_parse(x, argc, argv, t->flags, &ticks, &ms, &unit, &record, &filled) ||
        std::isnan(ticks) || std::isnan(ms))
        return KERR_GENERIC;
    // The least value is read again each time, since tempo and signature may have changed its
    // length. A value equal to it passes.
    if (t->flags & TIME_POSITIVE && t->minimum) {
        double leastticks, leastms;
        symbol* leastunit = nullptr;
        itm_barbeatunits ignored;
        char ignoredfilled;
        if (itm_parse(x, (long)t->minimum->size(), t->minimum->data(), t->flags, &leastticks,
                      &leastms, &leastunit, &ignored, &ignoredfilled) ||
            is_less(x, ticks, ms, unit, leastticks, leastms, leastunit))
            return KERR_GENERIC;
    }
    bool kindchanged;
    {
        const Hold hold(x);
        kindchanged = !(t->flags & TIME_ISFIXED) != !itm_isunitfixed(unit);
        t->ticks = ticks;
        t->ms = ms;
        t->unit = unit;
        if (filled)
            t->record = record;
        t->flags &= ~(TIME_ISFIXED | TIME_HASRECORD);
        if (itm_isunitfixed(unit))
            t->flags |= TIME_ISFIXED;
        if (filled)
            t->flags |= TIME_HASRECORD;
        // Kept for time_getms, which works out ms again at the present sampling rate.
        if (unit == "samples"_sym)
            t->samples = itm_mstosamps(x, ms);
        // After the new unit and flag, because time_now chooses the clock by them.
        if (kindchanged)
            time_countanew(t);
    }
    reschedule(t);
    if (kindchanged)
        object_method(t->owner, "unitchanged"_sym, t);
    time_telllistener(t);
    return KERR_NONE;
}

void time_setvalue(timevalue* t, symbol* selector, long argc, const atom* argv) {
    if (!t || !timeinterface_get(t->owner, false))
        return;
    std::vector<atom> all;
    // A message such as 4n arrives as the selector itself, so it becomes the first atom; with it,
    // 63 more make 64.
    if (selector && selector != ps_list) {
        all.resize(1);
        atom_setsym(all.data(), selector);
        argc = std::min(argc, 63l);
    }
    if (argv && argc > 0)
        all.insert(all.end(), argv, argv + argc);
    if (!time_store(t, (long)all.size(), all.data()) && t->attribute)
        object_attr_touch(t->owner, t->attribute);
}

void time_listen(timevalue* t, symbol* attribute) {
    if (!t || !attribute)
        return;
    t->listened = attribute;
    // time_new_custom has attached the value to the global transport already; another one has to
    // be attached here for its tempo changes to reach time_notify.
    if (itm* const x = time_getitm(t); x != itm_getglobal())
        object_attach_byptr(t, x);
    time_telllistener(t);
}

// Scheduling.

double time_calcquantize(timevalue* t, itm* x, timevalue* quantize) {
    const double grid = quantize ? time_getticks(quantize) : 0, ticks = time_getticks(t);
    if (grid == 0 || !x)
        return ticks;
    const double target = itm_getticks(x) + ticks;
    double line = std::trunc(target / grid);
    const double over = target / grid - line;
    // Where the grid is wider than the wait, the line below might already have passed, so a
    // remainder goes up.
    if (over > 0.49 || (grid > ticks && over > 0))
        ++line;
    const double difference = line * grid - target;
    return ticks + difference < 0 ? ticks - difference : ticks + difference;
}

// Without TIME_CLOCKS nothing can call the owner later.
static bool has_clocks(const timevalue* t) {
    return t && t->clock;
}

// Its ticks are a place in the music, not a time from now: no grid moves it.
static bool is_place(const timevalue* t) {
    return t->flags & TIME_PERMANENT && t->flags & TIME_POSITION;
}

static void at_position(timevalue* t, itm* x, double ticks, timevalue* quantize) {
    clock_unset(t->clock); // of an earlier value in ms
    if (is_place(t))
        itmclock_set(t->positioned, x, nullptr, ticks);
    else
        itmclock_delay(t->positioned, x, nullptr, quantize ? (long)time_getticks(quantize) : 0,
                       ticks);
}

static void after(timevalue* t, double ms) {
    itmclock_unset(t->positioned); // of an earlier value in ticks
    setclock* const base = t->setclock == ps_ ? nullptr : setclock_find(t->setclock);
    setclock_fdelay(base, t->clock, ms);
}

void time_schedule(timevalue* t, timevalue* quantize) {
    if (!has_clocks(t))
        return;
    itm* const x = time_getitm(t);
    const Hold hold(x);
    if (time_isfixedunit(t))
        after(t, time_getms(t));
    else
        at_position(t, x,
                    quantize && !is_place(t) ? time_calcquantize(t, x, quantize) : time_getticks(t),
                    quantize);
}

void time_now(timevalue* t, timevalue* quantize) {
    if (!has_clocks(t))
        return;
    itm* const x = time_getitm(t);
    const Hold hold(x);
    if (time_isfixedunit(t)) {
        after(t, 0);
        return;
    }
    const double grid = quantize && !is_place(t) ? time_getticks(quantize) : 0;
    at_position(t, x, grid > 0 ? itm_nextunit(x, grid) : 0, quantize);
}

// Of both kinds: the unit may have changed since.
void time_stop(timevalue* t) {
    if (!has_clocks(t))
        return;
    clock_unset(t->clock);
    itmclock_unset(t->positioned);
}

static void call_owner(timevalue* t, double period) {
    // The function is stored without its parameters; the cast below is what an owner's function
    // has to match when TIME_LIMITED routes its calls through here.
    if (!t->function)
        return;
    ((void (*)(void*, long, timevalue*, double))t->function)(t->reportedowner, t->defer, t, period);
}

void time_schedule_limit(timevalue* t, timevalue* quantize) {
    if (!has_clocks(t))
        return;
    itm* const x = time_getitm(t);
    const Hold hold(x);
    // Spaces the calls by a period. With 100 ms, a request at 0 calls at once, one at 30 waits 70,
    // one at 60 finds that call pending and adds nothing, and at 100 the waiting call comes.
    if (t->pending)
        return;
    const bool fixed = time_isfixedunit(t);
    double now = 0, period;
    if (fixed) {
        object_getftime(t, &now);
        period = time_getms(t);
    } else {
        now = itm_getticks(x);
        period = quantize ? time_calcquantize(t, x, quantize) : time_getticks(t);
        t->quantize = quantize;
        // next can lie more than a period ahead when the transport was set back; without this the
        // owner would wait until the old place came round again.
        if (t->next > now + period)
            t->next = now;
    }
    if (now < t->next) {
        t->pending = true;
        if (fixed)
            after(t, t->next - now);
        else
            itmclock_delay(t->positioned, x, nullptr, quantize ? (long)time_getticks(quantize) : 0,
                           t->next - now);
        return;
    }
    // Set before the call, as the owner's function may ask again or free the value.
    t->next = now + period;
    call_owner(t, fixed ? 0 : period);
}

void time_tick(timevalue* t) {
    if (!t)
        return;
    const bool waited = t->pending;
    // Cleared before the owner is called, so that it can ask for another call from inside this
    // one.
    t->pending = false;
    // A call that time_schedule_limit put off sets the next limit from the moment it comes.
    if (waited) {
        itm* const x = time_getitm(t);
        const Hold hold(x);
        double now = 0;
        if (time_isfixedunit(t)) {
            object_getftime(t, &now);
            t->next = now + time_getms(t);
        } else {
            t->next = itm_getticks(x) +
                      (t->quantize ? time_calcquantize(t, x, t->quantize) : time_getticks(t));
        }
    }
    call_owner(t, 0); // which may free the value
}

static setclock* setclock_of(const timevalue* t) {
    return t->setclock == ps_ ? nullptr : setclock_find(t->setclock);
}

static double time_of_clock(const timevalue* t) {
    double now = 0;
    // Has to be the clock that t->clock runs by, or the differences taken by time_setclock and
    // append_call mean nothing.
    if (setclock* const base = setclock_of(t))
        return (double)setclock_gettime(base);
    object_getftime(t->owner, &now);
    return now;
}

void time_setclock(timevalue* t, symbol* name) {
    if (!has_clocks(t))
        return;
    const Hold hold(time_getitm(t));
    // Read, like the unset below, while t->setclock still holds the old name; -1 means that
    // nothing was waiting.
    const double remaining = clock_isset_nolock(t->clock) ? t->clock->time - time_of_clock(t) : -1;
    setclock_unset(setclock_of(t), t->clock);
    t->setclock = name ? name : ps_;
    if (remaining >= 0)
        after(t, remaining);
}

// Going on, when an edit makes the owner anew. The call comes when it would have come; one that is
// past, as the owner was gone for a while, comes whole periods later: what repeats keeps its beat.

static void append_call(_dictionary* d, const char* key, double next, double now) {
    // Both the time of the call and the wait are kept, since until_call takes whichever is
    // shorter.
    atom call[2];
    atom_setfloat(call, next);
    atom_setfloat(call + 1, next - now);
    dictionary_appendatoms(d, gensym(key), 2, call);
}

static void time_appendprogress(timevalue* t, _dictionary* d) {
    itm_keep(time_getitm(t));
    const auto append = [=](symbol* attribute) {
        long count = 0;
        atom* value = nullptr;
        if (attribute && !object_attr_getvalueof(t->owner, attribute, &count, &value))
            dictionary_appendatoms(d, attribute, count, value);
        sysmem_freeptr(value);
    };
    append(t->attribute);
    if (object_attr_get(t->owner, "transport"_sym))
        append("transport"_sym);
    if (!t->clock)
        return;
    const Hold hold(time_getitm(t));
    if (t->setclock != ps_)
        dictionary_appendsym(d, "setclock"_sym, t->setclock);
    if (clock_isset_nolock(t->clock))
        append_call(d, "nexttime", t->clock->time, time_of_clock(t));
    else if (itm* const x = t->positioned->transport)
        append_call(d, "nextticks", t->positioned->ticks, itm_getticks(x));
}

// How long from now; -1: nothing waited. Where the clock or the transport has been set back, it is
// as long as it was.
static double until_call(_dictionary* d, symbol* key, double now, double period) {
    long count = 0;
    atom* call = nullptr;
    if (dictionary_getatoms(d, key, &count, &call) || count != 2)
        return -1;
    // A call saved for 5000 with 200 to go has 100 left at 4900. With the clock back at 0 it would
    // have 5000, so the saved 200 is taken.
    const double wait = std::min(atom_getfloat(call) - now, atom_getfloat(call + 1));
    // 250 past with a period of 100 leaves -50, so the call comes in 50. Without a period it comes
    // at once.
    return wait >= 0 ? wait : period > 0 ? period + std::fmod(wait, period) : 0;
}

static void time_takeprogress(timevalue* t, _dictionary* d) {
    // The transport goes first, as the reading and timing of the value depend on it.
    for (symbol* const attribute : {"transport"_sym, t->attribute}) {
        long count = 0;
        atom* value = nullptr;
        if (attribute && !dictionary_getatoms(d, attribute, &count, &value))
            object_attr_setvalueof(t->owner, attribute, count, value);
    }
    if (!t->clock)
        return;
    time_stop(t); // what opens with the owner may have started it
    itm* const x = time_getitm(t);
    const Hold hold(x);
    symbol* setclock = nullptr;
    // Before time_of_clock is asked, which goes by the name stored here.
    if (!dictionary_getsym(d, "setclock"_sym, &setclock))
        t->setclock = setclock;
    if (const double wait = until_call(d, "nexttime"_sym, time_of_clock(t), time_getms(t));
        wait >= 0)
        after(t, wait);
    else if (const double ticks = until_call(d, "nextticks"_sym, itm_getticks(x), time_getticks(t));
             ticks >= 0)
        itmclock_delay(t->positioned, x, nullptr, 0, ticks);
}

// Changes of the transport.

static bool is_past(timevalue* t, itm* x) {
    // Compared by bar, then beat, then units. The present place is asked for from 1, as the record
    // of a position is, and an equal place is not past.
    long bars, beats;
    double units;
    itm_tickstobarbeatunits(x, itm_getticks(x), &bars, &beats, &units, 1);
    return std::tuple(t->record.bars, t->record.beats, t->record.units) <
           std::tuple((int64_t)bars, (int64_t)beats, (int64_t)units);
}

void time_updatetimesignature(void* timevalue_) {
    auto* const t = (timevalue*)timevalue_;
    if (!(t->flags & TIME_HASRECORD))
        return;
    itm* const x = time_getitm(t);
    {
        const Hold hold(x);
        // A place gone by keeps its ticks and its clock as they are.
        if (t->flags & TIME_POSITION && is_past(t, x))
            return;
        itm_barbeatunitstoticks(x, t->record.bars, t->record.beats, (double)t->record.units,
                                &t->ticks, t->flags & TIME_POSITION);
        t->ms = itm_tickstoms(x, t->ticks);
    }
    time_telllistener(t);
    if (!time_isfixedunit(t))
        reschedule(t);
}

static void time_notify(timevalue* t, symbol*, symbol* message, void* sender, void* data) {
    // A value can be attached to the global transport and to its own; just its own counts.
    if (sender != time_getitm(t))
        return;
    if (message == common_sym(attr_modified) && data) {
        if (((_attr*)data)->name == common_sym(tempo))
            time_telllistener(t);
    } else if (message == common_sym(timesigchanged)) {
        time_updatetimesignature(t);
    }
}

// Life.

static void time_free(timevalue* t) {
    if (timeinterface* const i = timeinterface_get(t->owner, false); i && t->attribute) {
        const auto found = i->values->find(t->attribute);
        // A later value for the same attribute takes over the entry, and must stay in it.
        if (found != i->values->end() && found->second == t)
            i->values->erase(found);
    }
    object_free(t->positioned);
    if (t->clock)
        freeobject(t->clock);
    delete t->minimum;
}

timevalue* time_new_custom(void* owner, symbol* attribute, method function, long flags,
                           void* reportedowner) {
    timeinterface* const i = timeinterface_get(owner, true);
    auto* const t = i ? (timevalue*)object_alloc(s_class) : nullptr;
    if (!t)
        return nullptr;
    t->owner = owner;
    t->reportedowner = reportedowner;
    t->function = function;
    t->flags = flags;
    t->unit = flags & TIME_TICKSONLY ? "ticks"_sym : "ms"_sym;
    // Keeps the flag in line with the unit set above: time_isfixedunit reads the flag, not the
    // unit.
    if (!(flags & TIME_TICKSONLY))
        t->flags |= TIME_ISFIXED;
    t->eventlist = t->setclock = ps_;
    t->attribute = attribute;
    if (attribute)
        (*i->values)[attribute] = t;
    object_attach_byptr(t, itm_getglobal());
    object_obex_storeflags(t, "#S"_sym, scheduler_fromobject(owner), KFLAG_REF);
    if (!(flags & TIME_CLOCKS))
        return t;
    // With TIME_LIMITED both clocks call time_tick, which notes the next limit and then calls the
    // owner; otherwise they call the owner's function directly.
    const bool limited = flags & TIME_LIMITED;
    void* const called = limited ? t : owner;
    const method call = limited ? (method)time_tick : function;
    t->clock = clock_new(called, call);
    t->positioned = itmclock_new(called, t, call, nullptr, flags & TIME_PERMANENT);
    if (!t->clock || !t->positioned) {
        // Runs time_free, which also takes the value out of the owner's map.
        object_free(t);
        return nullptr;
    }
    return t;
}

timevalue* time_new(void* owner, symbol* attribute, method function, long flags) {
    return time_new_custom(owner, attribute, function, flags, owner);
}

static void* time_getowner(timevalue* t) {
    return t->reportedowner;
}

// The least value.

static long getminimum(timevalue* t, void*, long* count, atom** atoms) {
    if (!count || !atoms)
        return KERR_GENERIC;
    atom zero;
    atom_setfloat(&zero, 0);
    const long size = t->minimum ? (long)t->minimum->size() : 1;
    char made;
    if (atom_alloc_array(size, count, atoms, &made))
        return KERR_OUT_OF_MEMORY;
    std::copy_n(t->minimum ? t->minimum->data() : &zero, size, *atoms);
    return KERR_NONE;
}

static long setminimum(timevalue* t, void*, long count, atom* atoms) {
    itm* const x = time_getitm(t);
    double ticks, ms;
    symbol* unit = nullptr;
    itm_barbeatunits record;
    char filled;
    if (!(t->flags & TIME_POSITIVE) || count < 1 || !x ||
        itm_parse(x, count, atoms, t->flags, &ticks, &ms, &unit, &record, &filled))
        return KERR_GENERIC;
    delete std::exchange(t->minimum, nullptr);
    // A least value of 0 leaves none set, as the old one is gone already. TIME_POSITIVE has raised
    // a negative one to 0.
    if ((itm_isunitfixed(unit) ? ms : ticks) <= 0)
        return KERR_NONE;
    // Kept as atoms, not as ticks or ms, because time_store reads them anew by the tempo and
    // signature of the moment.
    t->minimum = new std::vector<atom>(atoms, atoms + std::min(count, 64l));
    atom now[5];
    atom* value = now;
    long size = 5;
    if (!itm_format(x, t->flags, t->unit, &size, &value, t->ms, t->ticks))
        time_setvalue(t, nullptr, size, value);
    return KERR_NONE;
}

void timevalue_initclass() {
    s_interface_class = class_new("itm_interface", nullptr, (method)timeinterface_free,
                                  sizeof(timeinterface), nullptr, ATYPE_NOTHING);
    class_register("nobox"_sym, s_interface_class);
    zubclass* const c = class_new("time", (method)time_new, (method)time_free, sizeof(timevalue),
                                  nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)time_getowner, "getowner", ATYPE_CANT, 0);
    // Reached by name, through the attachments that time_new_custom and time_listen make with
    // object_attach_byptr.
    class_addmethod(c, (method)time_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)time_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)time_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addattr(c, attr_offset_array_new("positiveminimum", "atom"_sym, 64, 0, (method)getminimum,
                                           (method)setminimum, 0, 0));
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
