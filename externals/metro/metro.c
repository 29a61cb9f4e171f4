// metro: bangs again and again.
//
// 1 or a bang starts it (with a bang at once), 0 or "stop" stops it. The right inlet and the
// argument set the interval, in milliseconds or any other unit: "4n" follows the tempo, and rests
// while the transport does. "clock" NAME lets a setclock drive it.
#include "../timed.h"

enum { METRO_STANDARD = 5 }; // milliseconds
enum { METRO_TIME = TIME_POSITIVE | TIME_TRANSPORT | TIME_CLOCKS };

static zubclass* metro_class;

// "4n" comes as a message of that name.
static void metro_setinterval(timed* x, symbol* selector, long argc, atom* argv) {
    atom all[8];
    long count = 0;
    if (selector && selector != gensym("list"))
        atom_setsym(all + count++, selector);
    for (long i = 0; i < argc && count < 8; ++i)
        all[count++] = argv[i];
    timed_settime(x, count, all, METRO_TIME);
}

// The next bang is set first: what this one causes may stop the metro.
static void metro_tick(timed* x) {
    time_schedule(x->time, NULL);
    if (x->waits)
        outlet_bang(x->out);
    else // stopped on another thread, just before the clock was set
        time_stop(x->time);
}

static void metro_start(timed* x) {
    x->waits = true;
    if (time_isfixedunit(x->time) || itm_getstate(time_getitm(x->time)))
        metro_tick(x);
    else
        time_now(x->time, NULL); // the first bang waits for the transport, too
}

static void metro_stop(timed* x) {
    x->waits = false;
    time_stop(x->time);
}

static void metro_number(timed* x, const atom* number) {
    if (proxy_getinlet(x))
        metro_setinterval(x, NULL, 1, (atom*)number);
    else if (atom_getfloat(number) != 0)
        metro_start(x);
    else
        metro_stop(x);
}

static void metro_int(timed* x, long number) {
    atom a;
    atom_setlong(&a, number);
    metro_number(x, &a);
}

static void metro_float(timed* x, double number) {
    atom a;
    atom_setfloat(&a, number);
    metro_number(x, &a);
}

static void metro_bang(timed* x) {
    if (!proxy_getinlet(x))
        metro_start(x);
}

static void metro_list(timed* x, symbol* selector, long argc, atom* argv) {
    if (proxy_getinlet(x))
        metro_setinterval(x, selector, argc, argv);
    else if (argc > 0)
        metro_number(x, argv);
}

// "4n" and the like.
static void metro_anything(timed* x, symbol* selector, long argc, atom* argv) {
    if (proxy_getinlet(x))
        metro_setinterval(x, selector, argc, argv);
    else
        object_error(x, "doesn't understand \"%s\"", selector->name);
}

// The text in the box was changed: the metro goes on, with the new interval.
static void metro_metro(timed* x, symbol* selector, long argc, atom* argv) {
    atom standard;
    atom_setlong(&standard, METRO_STANDARD);
    metro_setinterval(x, NULL, argc ? argc : 1, argc ? argv : &standard);
}

static void metro_assist(timed* x, void* box, long kind, long index, char* text) {
    const char* texts[] = {"1 Starts, 0 Stops", "Time Between Bangs"};
    strncpy_zero(text, kind == ASSIST_INLET ? texts[index != 0] : "Bang at Every Interval", 512);
}

static void* metro_new(symbol* name, long argc, atom* argv) {
    timed* x = timed_new(metro_class, "interval", (method)metro_tick, METRO_TIME);
    if (!x)
        return NULL;
    atom standard, least;
    atom_setlong(&standard, METRO_STANDARD);
    metro_setinterval(x, NULL, 1, &standard);
    atom_setlong(&least, 1);
    object_attr_setvalueof(x->time, gensym("positiveminimum"), 1, &least);
    long count = attr_args_offset((short)argc, argv);
    if (count)
        metro_setinterval(x, NULL, count, argv);
    attr_args_process(x, (short)argc, argv);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("metro", (method)metro_new, (method)timed_free, sizeof(timed), NULL,
                            ATYPE_GIMME, 0);
    class_time_addattr(c, "interval", "Interval", METRO_TIME);
    class_addmethod(c, (method)metro_bang, "bang", 0);
    class_addmethod(c, (method)metro_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)metro_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)metro_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)metro_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)metro_stop, "stop", 0);
    class_addmethod(c, (method)metro_metro, "metro", ATYPE_GIMME, 0);
    class_addmethod(c, (method)timed_reschedule, "unitchanged", ATYPE_CANT, 0);
    class_addmethod(c, (method)metro_assist, "assist", ATYPE_CANT, 0);
    timed_addmessages(c);
    c->flags |= CLASS_FLAG_RETYPEABLE;
    class_register(gensym("box"), c);
    metro_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
