// delay: a bang comes out later.
//
// A bang in the left inlet starts it over, and so does a time, which holds from now on; "stop"
// calls the waiting bang off. The right inlet and the argument set the time for the next bang, in
// milliseconds or any other unit: "4n" follows the tempo. "clock" NAME lets a setclock drive it.
#include "zub.h"

#include <stdatomic.h>
#include <stdbool.h>

typedef struct delay {
    object ob;
    outlet* out;
    void* right; // the right inlet
    long inlet;
    timevalue* time;
    atomic_bool follows; // a bang waits for a position of the transport
} delay;

enum { DELAY_TIME = TIME_POSITIVE | TIME_TRANSPORT | TIME_CLOCKS };

static zubclass* delay_class;

static void delay_bang(delay* x) {
    if (proxy_getinlet(x))
        return;
    x->follows = !time_isfixedunit(x->time);
    time_schedule(x->time, NULL);
}

static bool delay_istime(delay* x, long argc, const atom* argv) {
    double ticks, ms;
    symbol* unit;
    itm_barbeatunits record;
    char filled;
    return !itm_parse(time_getitm(x->time), argc, argv, DELAY_TIME, &ticks, &ms, &unit, &record,
                      &filled);
}

// Any time, in either inlet.
static void delay_list(delay* x, symbol* selector, long argc, atom* argv) {
    if (argc && !delay_istime(x, argc, argv)) {
        object_error(x, "that is no time");
        return;
    }
    time_setvalue(x->time, NULL, argc, argv);
    delay_bang(x);
}

// "4n" and the like.
static void delay_anything(delay* x, symbol* selector, long argc, atom* argv) {
    atom all[64];
    long count = 1;
    atom_setsym(all, selector);
    for (long i = 0; i < argc && count < 64; ++i)
        all[count++] = argv[i];
    delay_list(x, NULL, count, all);
}

static void delay_int(delay* x, long number) {
    atom a;
    atom_setlong(&a, number);
    delay_list(x, NULL, 1, &a);
}

static void delay_float(delay* x, double number) {
    atom a;
    atom_setfloat(&a, number);
    delay_list(x, NULL, 1, &a);
}

static void delay_stop(delay* x) {
    x->follows = false;
    time_stop(x->time);
}

static void delay_clock(delay* x, symbol* name) {
    time_setclock(x->time, name);
}

static void delay_tick(delay* x) {
    x->follows = false;
    outlet_bang(x->out);
}

// The time follows another transport now, from which the waiting bang must come.
static void delay_reschedule(delay* x, timevalue* time) {
    if (x->follows)
        time_schedule(time, NULL);
}

// An edit makes it anew elsewhere: a bang that waits comes in time.
static void delay_appendprogress(delay* x, _dictionary* d) {
    object_method(x->time, gensym("appendprogress"), d);
    dictionary_appendlong(d, gensym("follows"), x->follows);
}

static void delay_takeprogress(delay* x, _dictionary* d) {
    long follows = 0;
    dictionary_getdeflong(d, gensym("follows"), &follows, 0);
    x->follows = follows != 0;
    object_method(x->time, gensym("takeprogress"), d);
}

static void delay_assist(delay* x, void* box, long kind, long index, char* text) {
    const char* texts[] = {"Bang Gets Delayed", "Time of Delay"};
    strncpy_zero(text, kind == ASSIST_INLET ? texts[index != 0] : "Delayed Bang", 512);
}

static void delay_free(delay* x) {
    if (x->time)
        object_free(x->time);
    if (x->right)
        freeobject(x->right);
}

static void* delay_new(symbol* name, long argc, atom* argv) {
    delay* x = object_alloc(delay_class);
    if (!x)
        return NULL;
    x->right = proxy_new(x, 1, &x->inlet);
    x->out = bangout(x);
    x->time = time_new(x, gensym("delaytime"), (method)delay_tick, DELAY_TIME);
    if (!x->time) {
        object_free(x);
        return NULL;
    }
    long count = attr_args_offset((short)argc, argv);
    if (count)
        time_setvalue(x->time, NULL, count, argv);
    attr_args_process(x, (short)argc, argv);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("delay", (method)delay_new, (method)delay_free, sizeof(delay), NULL,
                            ATYPE_GIMME, 0);
    class_time_addattr(c, "delaytime", "Delay Time", DELAY_TIME);
    class_addmethod(c, (method)delay_bang, "bang", 0);
    class_addmethod(c, (method)delay_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)delay_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)delay_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)delay_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)delay_stop, "stop", 0);
    class_addmethod(c, (method)delay_clock, "clock", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)delay_reschedule, "reschedule", ATYPE_CANT, 0);
    class_addmethod(c, (method)delay_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)delay_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)delay_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    delay_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
