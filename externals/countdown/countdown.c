// countdown: a number comes out and counts down to 0, one step at a time.
//
// The shortest example of an object without a face: an inlet, an outlet, a clock that works behind
// the scenes, and an attribute that people set in the box ("countdown @interval 100"), in the
// inspector, or with the message "interval 100".
#include "zub.h"

typedef struct countdown {
    object ob; // always first
    outlet* out;
    struct clock* clock;
    _Atomic long next; // the clock may run on another thread than the messages
    double interval;
} countdown;

static zubclass* countdown_class;

// Called by the clock. What comes out may free the object: sending comes last.
static void countdown_tick(countdown* x) {
    long now = x->next--;
    if (now > 0)
        clock_fdelay(x->clock, x->interval);
    outlet_int(x->out, now);
}

static void countdown_int(countdown* x, long from) {
    clock_unset(x->clock);
    x->next = from > 0 ? from : 0;
    countdown_tick(x);
}

static void countdown_stop(countdown* x) {
    clock_unset(x->clock);
}

// When an edit makes the object anew elsewhere, as when it is packed into a subpatcher, it goes on
// there with what it has written here.
static void countdown_appendprogress(countdown* x, _dictionary* d) {
    double now;
    object_getftime(x, &now);
    if (!clock_isset_nolock(x->clock))
        return;
    dictionary_appendlong(d, gensym("next"), x->next);
    dictionary_appendfloat(d, gensym("wait"), x->clock->time - now);
}

static void countdown_takeprogress(countdown* x, _dictionary* d) {
    long next;
    double wait;
    if (dictionary_getlong(d, gensym("next"), &next) ||
        dictionary_getfloat(d, gensym("wait"), &wait))
        return;
    x->next = next;
    clock_fdelay(x->clock, wait > 0 ? wait : 0);
}

static void countdown_assist(countdown* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "Number to Count From, \"stop\"" : "Count", 512);
}

static void countdown_free(countdown* x) {
    freeobject(x->clock);
}

// The arguments are what stands behind the name in the box.
static void* countdown_new(symbol* name, long argc, atom* argv) {
    countdown* x = object_alloc(countdown_class); // all zero
    if (!x)
        return NULL;
    x->interval = 1000;
    x->out = intout(x);
    x->clock = clock_new(x, (method)countdown_tick);
    attr_args_process(x, (short)argc, argv); // "@interval 100"
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("countdown", (method)countdown_new, (method)countdown_free,
                            sizeof(countdown), NULL, ATYPE_GIMME, 0);
    class_addmethod(c, (method)countdown_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)stdfloat, "float", ATYPE_FLOAT, 0); // 5.5 counts as 5
    class_addmethod(c, (method)countdown_stop, "stop", 0);
    class_addmethod(c, (method)countdown_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)countdown_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)countdown_assist, "assist", ATYPE_CANT, 0);

    void* interval = attr_offset_new("interval", gensym("float64"), 0, NULL, NULL,
                                     offsetof(countdown, interval));
    attr_addfilterset_clip(interval, 1, 0, 1, 0); // at least 1
    class_addattr(c, interval);
    class_attr_addattr_parse(c, "interval", "label", gensym("symbol"), 0,
                             "\"Step in Milliseconds\"");
    class_attr_addattr_parse(c, "interval", "category", gensym("symbol"), 0, "Behavior");
    class_attr_addattr_parse(c, "interval", "save", gensym("long"), 0, "1");

    class_register(gensym("box"), c);
    countdown_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
