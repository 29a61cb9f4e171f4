// metro: bangs again and again.
//
// 1 or a bang starts it (with a bang at once), 0 or "stop" stops it. The right inlet and the
// argument set the interval, in milliseconds or any other unit: "4n" follows the tempo, and rests
// while the transport does. "clock" NAME lets a setclock drive it.
#include "zub.h"

#include <stdatomic.h>
#include <stdbool.h>

typedef struct metro {
    object ob;
    outlet* out;
    void* right; // the right inlet
    long inlet;
    timevalue* interval;
    atomic_bool running;
} metro;

enum { METRO_STANDARD = 5 }; // milliseconds
enum { METRO_TIME = TIME_POSITIVE | TIME_TRANSPORT | TIME_CLOCKS };

static zubclass* metro_class;

static void metro_setinterval(metro* x, symbol* selector, long argc, atom* argv) {
    time_setvalue(x->interval, selector, argc, argv);
}

// The next bang is set first: what this one causes may stop the metro.
static void metro_tick(metro* x) {
    time_schedule(x->interval, NULL);
    if (x->running)
        outlet_bang(x->out);
    else // stopped on another thread, just before the clock was set
        time_stop(x->interval);
}

static void metro_start(metro* x) {
    x->running = true;
    if (time_isfixedunit(x->interval) || itm_getstate(time_getitm(x->interval)))
        metro_tick(x);
    else
        time_now(x->interval, NULL); // the first bang waits for the transport, too
}

static void metro_stop(metro* x) {
    x->running = false;
    time_stop(x->interval);
}

static void metro_number(metro* x, const atom* number) {
    if (proxy_getinlet(x))
        metro_setinterval(x, NULL, 1, (atom*)number);
    else if (atom_getfloat(number) != 0)
        metro_start(x);
    else
        metro_stop(x);
}

static void metro_int(metro* x, long number) {
    atom a;
    atom_setlong(&a, number);
    metro_number(x, &a);
}

static void metro_float(metro* x, double number) {
    atom a;
    atom_setfloat(&a, number);
    metro_number(x, &a);
}

static void metro_bang(metro* x) {
    if (!proxy_getinlet(x))
        metro_start(x);
}

static void metro_list(metro* x, symbol* selector, long argc, atom* argv) {
    if (proxy_getinlet(x))
        metro_setinterval(x, selector, argc, argv);
    else if (argc > 0)
        metro_number(x, argv);
}

// "4n" and the like.
static void metro_anything(metro* x, symbol* selector, long argc, atom* argv) {
    if (proxy_getinlet(x))
        metro_setinterval(x, selector, argc, argv);
    else
        object_error(x, "doesn't understand \"%s\"", selector->name);
}

// Another text in the box: it goes on.
static void metro_metro(metro* x, symbol* selector, long argc, atom* argv) {
    atom standard;
    atom_setlong(&standard, METRO_STANDARD);
    metro_setinterval(x, NULL, argc ? argc : 1, argc ? argv : &standard);
}

static void metro_clock(metro* x, symbol* name) {
    time_setclock(x->interval, name);
}

// The interval follows another transport now, or its unit is of the other kind.
static void metro_reschedule(metro* x, timevalue* interval) {
    if (x->running)
        time_schedule(interval, NULL);
}

// An edit makes it anew elsewhere: it goes on there, in time.
static void metro_appendprogress(metro* x, _dictionary* d) {
    object_method(x->interval, gensym("appendprogress"), d);
    dictionary_appendlong(d, gensym("running"), x->running);
}

static void metro_takeprogress(metro* x, _dictionary* d) {
    long running = 0;
    dictionary_getdeflong(d, gensym("running"), &running, 0);
    x->running = running != 0;
    object_method(x->interval, gensym("takeprogress"), d);
}

static void metro_assist(metro* x, void* box, long kind, long index, char* text) {
    const char* texts[] = {"1 Starts, 0 Stops", "Time Between Bangs"};
    strncpy_zero(text, kind == ASSIST_INLET ? texts[index != 0] : "Bang at Every Interval", 512);
}

static void metro_free(metro* x) {
    if (x->interval)
        object_free(x->interval);
    if (x->right)
        freeobject(x->right);
}

static void* metro_new(symbol* name, long argc, atom* argv) {
    metro* x = object_alloc(metro_class);
    if (!x)
        return NULL;
    x->right = proxy_new(x, 1, &x->inlet);
    x->out = bangout(x);
    x->interval = time_new(x, gensym("interval"), (method)metro_tick, METRO_TIME);
    if (!x->interval) {
        object_free(x);
        return NULL;
    }
    atom standard, least;
    atom_setlong(&standard, METRO_STANDARD);
    metro_setinterval(x, NULL, 1, &standard);
    atom_setlong(&least, 1);
    object_attr_setvalueof(x->interval, gensym("positiveminimum"), 1, &least);
    long count = attr_args_offset((short)argc, argv);
    if (count)
        metro_setinterval(x, NULL, count, argv);
    attr_args_process(x, (short)argc, argv);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("metro", (method)metro_new, (method)metro_free, sizeof(metro), NULL,
                            ATYPE_GIMME, 0);
    class_time_addattr(c, "interval", "Interval", METRO_TIME);
    class_addmethod(c, (method)metro_bang, "bang", 0);
    class_addmethod(c, (method)metro_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)metro_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)metro_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)metro_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)metro_stop, "stop", 0);
    class_addmethod(c, (method)metro_metro, "metro", ATYPE_GIMME, 0);
    class_addmethod(c, (method)metro_clock, "clock", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)metro_reschedule, "reschedule", ATYPE_CANT, 0);
    class_addmethod(c, (method)metro_reschedule, "unitchanged", ATYPE_CANT, 0);
    class_addmethod(c, (method)metro_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)metro_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)metro_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    c->flags |= CLASS_FLAG_RETYPEABLE;
    class_register(gensym("box"), c);
    metro_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
