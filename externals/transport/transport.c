// transport: starts, stops, reads and sets a transport, which the musical times of other objects
// follow.
//
// 1 and 0 start and stop it. "tempo" takes beats a minute, "timesig" 6 8 a time signature,
// "position" a time in any unit. A bang sends all of them. When it starts or stops, 1 or 0 is sent.
#include "zub.h"

#include <stdatomic.h>
#include <stdbool.h>

enum { OUT_POSITION, OUT_TEMPO, OUT_TIMESIG, OUT_RUNNING, OUT_TICKS, OUTLETS };

typedef struct transport {
    object ob;
    outlet* outlets[OUTLETS];
    itm* time;
    qelem* changed;
    bool held; // an edit makes it: its patcher, which begins, sets nothing
    struct {   // by its patcher, which opened while others played: for when it starts the time
        double tempo, ticks;
        long numerator, denominator;
        bool placed;
    } told;
} transport;

static zubclass* transport_class;
static atomic_bool transport_anytold; // ever: see above

// The patcher opens, and others have played since before then.
static bool transport_waits(transport* x) {
    uint64_t opening = patcher_opensbeside(x);
    bool waits = opening && itm_ranbefore(x->time, opening);
    if (waits)
        transport_anytold = true;
    return waits;
}

// What its patcher says now holds, not what another object of it was told before.
static void transport_forget(transport* x, const char* what) {
    if (transport_anytold)
        object_notify(x->time, gensym(what), object_top_patcher(x));
}

static void transport_tempo(transport* x, double tempo) {
    if (shared_isheld(&x->held))
        return;
    transport_forget(x, "newtempo");
    bool waits = transport_waits(x);
    x->told.tempo = waits ? tempo : 0;
    if (!waits)
        object_attr_setfloat(x->time, gensym("tempo"), tempo);
}

static void transport_timesig(transport* x, long numerator, long denominator) {
    if (shared_isheld(&x->held))
        return;
    if (numerator <= 0 || denominator <= 0) {
        object_error(x, "timesig: two numbers above 0 are needed");
        return;
    }
    transport_forget(x, "newtimesig");
    bool waits = transport_waits(x);
    x->told.numerator = waits ? numerator : 0;
    x->told.denominator = denominator;
    if (!waits)
        itm_settimesignature(x->time, numerator, denominator);
}

static void transport_position(transport* x, symbol* selector, long argc, atom* argv) {
    double ticks, ms;
    symbol* unit;
    itm_barbeatunits record;
    char filled;
    if (shared_isheld(&x->held))
        return;
    if (itm_parse(x->time, argc, argv, TIME_POSITION | TIME_TICKSONLY | TIME_POSITIVE, &ticks, &ms,
                  &unit, &record, &filled)) {
        object_error(x, "position: that is no time");
        return;
    }
    if (itm_isunitfixed(unit))
        ticks = itm_mstoticks(x->time, ms);
    transport_forget(x, "newposition");
    x->told.placed = transport_waits(x);
    x->told.ticks = ticks;
    if (!x->told.placed)
        itm_seek(x->time, itm_getticks(x->time), ticks);
}

// Its patcher starts the time, by whichever object or button.
static void transport_begin(transport* x) {
    if (x->told.tempo)
        transport_tempo(x, x->told.tempo);
    if (x->told.numerator)
        transport_timesig(x, x->told.numerator, x->told.denominator);
    if (x->told.placed)
        itm_seek(x->time, itm_getticks(x->time), x->told.ticks);
    x->told.placed = false;
}

// A patcher that opens stops no time that others follow.
static void transport_int(transport* x, long on) {
    if (shared_isheld(&x->held))
        return;
    if (on)
        itm_resumefor(x->time, object_top_patcher(x));
    else if (!eventcontext_isloading())
        itm_pause(x->time);
}

static void transport_float(transport* x, double on) {
    transport_int(x, on != 0);
}

// From right to left.
static void transport_bang(transport* x) {
    double ticks = itm_getticks(x->time), units;
    long bar, beat;
    itm_tickstobarbeatunits(x->time, ticks, &bar, &beat, &units, 1);
    atom position[3], signature[2];
    atom_setlong(position, bar);
    atom_setlong(position + 1, beat);
    atom_setfloat(position + 2, units);
    long numerator, denominator;
    itm_gettimesignature(x->time, &numerator, &denominator);
    atom_setlong(signature, numerator);
    atom_setlong(signature + 1, denominator);
    double tempo = itm_gettempo(x->time);
    long running = itm_getstate(x->time) != 0;

    outlet_send sends;
    outlet_sends_begin(&sends, x->outlets[0]);
    outlet_float(x->outlets[OUT_TICKS], ticks);
    if (sends.from)
        outlet_int(x->outlets[OUT_RUNNING], running);
    if (sends.from)
        outlet_list(x->outlets[OUT_TIMESIG], NULL, 2, signature);
    if (sends.from)
        outlet_float(x->outlets[OUT_TEMPO], tempo);
    if (sends.from)
        outlet_list(x->outlets[OUT_POSITION], NULL, 3, position);
    outlet_sends_end(&sends);
}

static void transport_sendrunning(transport* x) {
    outlet_int(x->outlets[OUT_RUNNING], itm_getstate(x->time) != 0);
}

static void transport_notify(transport* x, symbol* name, symbol* message, void* sender,
                             void* data) {
    if (sender != x->time)
        return;
    if (message == gensym("start") || message == gensym("stop"))
        qelem_set(x->changed);
    else if (data && data == object_top_patcher(x)) {
        if (message == gensym("begins"))
            transport_begin(x);
        else if (message == gensym("newtempo"))
            x->told.tempo = 0;
        else if (message == gensym("newtimesig"))
            x->told.numerator = 0;
        else if (message == gensym("newposition"))
            x->told.placed = false;
    }
}

// An edit may make this box anew, together with others that follow the transport. That stays
// meanwhile.
static void transport_appendprogress(transport* x, _dictionary* d) {
    itm_keep(x->time);
    long numerator, denominator;
    itm_gettimesignature(x->time, &numerator, &denominator);
    atom state[5];
    atom_setfloat(state, itm_gettempo(x->time));
    atom_setlong(state + 1, numerator);
    atom_setlong(state + 2, denominator);
    atom_setfloat(state + 3, itm_getticks(x->time));
    atom_setlong(state + 4, itm_getstate(x->time) != 0);
    dictionary_appendatoms(d, gensym("state"), 5, state);
}

static void transport_takeprogress(transport* x, _dictionary* d) {
    long count = 0;
    atom* state = NULL;
    if (x->time == itm_getglobal() || !object_attr_getchar(x->time, gensym("untouched")) ||
        dictionary_getatoms(d, gensym("state"), &count, &state) || count != 5)
        return; // it has stayed, as others have set it since; after undo it may be a new one
    transport_tempo(x, atom_getfloat(state));
    transport_timesig(x, atom_getlong(state + 1), atom_getlong(state + 2));
    itm_seek(x->time, 0, atom_getfloat(state + 3));
    if (atom_getlong(state + 4))
        itm_resume(x->time);
}

static void transport_holdshared(transport* x, long held) {
    x->held = held == 4 ? !object_attr_getchar(x->time, gensym("untouched")) : held != 0;
}

static void transport_assist(transport* x, void* box, long kind, long index, char* text) {
    const char* outlets[] = {"Bar, Beat and Units", "Tempo", "Time Signature", "1 While It Runs",
                             "Ticks"};
    strncpy_zero(text, kind == ASSIST_INLET ? "1 Starts, 0 Stops, Bang Sends All" : outlets[index],
                 512);
}

static void transport_free(transport* x) {
    if (x->time) {
        object_detach_byptr(x, x->time);
        itm_dereference(x->time);
    }
    if (x->changed)
        qelem_free(x->changed);
}

static void* transport_new(symbol* selector, long argc, atom* argv) {
    transport* x = object_alloc(transport_class);
    if (!x)
        return NULL;
    for (int i = OUTLETS; i-- > 0;)
        x->outlets[i] = outlet_new(x, NULL);
    symbol* name = gensym("");
    atom_arg_getsym(&name, 0, attr_args_offset((short)argc, argv), argv);
    x->changed = qelem_new(x, (method)transport_sendrunning);
    x->time = itm_getfromarg(x, name);
    if (!x->time || !x->changed) {
        object_free(x);
        return NULL;
    }
    itm_reference(x->time);
    object_attach_byptr(x, x->time);
    attr_args_process(x, (short)argc, argv);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("transport", (method)transport_new, (method)transport_free,
                            sizeof(transport), NULL, ATYPE_GIMME, 0);
    class_addmethod(c, (method)transport_bang, "bang", 0);
    class_addmethod(c, (method)transport_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)transport_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)transport_tempo, "tempo", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)transport_timesig, "timesig", ATYPE_LONG, ATYPE_LONG, 0);
    class_addmethod(c, (method)transport_position, "position", ATYPE_GIMME, 0);
    class_addmethod(c, (method)transport_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)transport_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)transport_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)transport_holdshared, "holdshared", ATYPE_CANT, 0);
    class_addmethod(c, (method)transport_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    transport_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
