// delay: a bang comes out later.
//
// A bang in the left inlet starts it over, and so does a time, which holds from now on; "stop"
// calls the waiting bang off. The right inlet and the argument set the time for the next bang, in
// milliseconds or any other unit: "4n" follows the tempo. "clock" NAME lets a setclock drive it.
#include "../timed.h"

enum { DELAY_TIME = TIME_POSITIVE | TIME_TRANSPORT | TIME_CLOCKS };

static zubclass* delay_class;

static void delay_bang(timed* x) {
    if (proxy_getinlet(x))
        return;
    x->waits = !time_isfixedunit(x->time);
    time_schedule(x->time, NULL);
}

// Any time, in either inlet.
static void delay_list(timed* x, symbol* selector, long argc, atom* argv) {
    if (timed_settime(x, argc, argv, DELAY_TIME))
        delay_bang(x);
}

// "4n" and the like.
static void delay_anything(timed* x, symbol* selector, long argc, atom* argv) {
    atom all[64];
    long count = 1;
    atom_setsym(all, selector);
    for (long i = 0; i < argc && count < 64; ++i)
        all[count++] = argv[i];
    delay_list(x, NULL, count, all);
}

static void delay_int(timed* x, long number) {
    atom a;
    atom_setlong(&a, number);
    delay_list(x, NULL, 1, &a);
}

static void delay_float(timed* x, double number) {
    atom a;
    atom_setfloat(&a, number);
    delay_list(x, NULL, 1, &a);
}

static void delay_stop(timed* x) {
    x->waits = false;
    time_stop(x->time);
}

static void delay_tick(timed* x) {
    x->waits = false;
    outlet_bang(x->out);
}

static void delay_assist(timed* x, void* box, long kind, long index, char* text) {
    const char* texts[] = {"Bang Gets Delayed", "Time of Delay"};
    strncpy_zero(text, kind == ASSIST_INLET ? texts[index != 0] : "Delayed Bang", 512);
}

static void* delay_new(symbol* name, long argc, atom* argv) {
    timed* x = timed_new(delay_class, "delaytime", (method)delay_tick, DELAY_TIME);
    if (!x)
        return NULL;
    long count = attr_args_offset((short)argc, argv);
    if (count)
        timed_settime(x, count, argv, DELAY_TIME);
    attr_args_process(x, (short)argc, argv);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("delay", (method)delay_new, (method)timed_free, sizeof(timed), NULL,
                            ATYPE_GIMME, 0);
    class_time_addattr(c, "delaytime", "Delay Time", DELAY_TIME);
    class_addmethod(c, (method)delay_bang, "bang", 0);
    class_addmethod(c, (method)delay_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)delay_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)delay_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)delay_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)delay_stop, "stop", 0);
    class_addmethod(c, (method)delay_assist, "assist", ATYPE_CANT, 0);
    timed_addmessages(c);
    class_register(gensym("box"), c);
    delay_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
