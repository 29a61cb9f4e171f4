// metro: bangs again and again.
//
// 1 or a bang starts it (with a bang at once), 0 or "stop" stops it. The right inlet and the
// argument set the interval in milliseconds; a new one holds from the next bang on.
#include "zub.h"

#include <stdatomic.h>
#include <stdbool.h>

typedef struct metro {
    object ob;
    struct clock* clock;
    outlet* out;
    _Atomic double interval; // set on one thread, read by the clock on another
    atomic_bool running;
} metro;

static zubclass* metro_class;

static void metro_ft1(metro* x, double interval) {
    x->interval = interval >= 1 ? interval : 1;
}

static void metro_in1(metro* x, long interval) {
    metro_ft1(x, (double)interval);
}

// The next bang is set first: what this one causes may stop the metro.
static void metro_tick(metro* x) {
    clock_fdelay(x->clock, x->interval);
    if (x->running)
        outlet_bang(x->out);
    else // stopped on another thread, just before the clock was set
        clock_unset(x->clock);
}

static void metro_bang(metro* x) {
    x->running = true;
    metro_tick(x);
}

static void metro_stop(metro* x) {
    x->running = false;
    clock_unset(x->clock);
}

static void metro_int(metro* x, long on) {
    if (on)
        metro_bang(x);
    else
        metro_stop(x);
}

static void metro_assist(metro* x, void* box, long kind, long index, char* text) {
    const char* texts[] = {"1 Starts, 0 Stops", "Milliseconds Between Bangs"};
    strncpy_zero(text, kind == ASSIST_INLET ? texts[index != 0] : "Bang at Every Interval", 512);
}

static void metro_free(metro* x) {
    freeobject(x->clock);
}

static void* metro_new(symbol* name, long argc, atom* argv) {
    metro* x = object_alloc(metro_class);
    if (!x)
        return NULL;
    double interval = 5;
    atom_arg_getdouble(&interval, 0, argc, argv);
    metro_ft1(x, interval);
    floatin(x, 1);
    x->out = bangout(x);
    x->clock = clock_new(x, (method)metro_tick);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("metro", (method)metro_new, (method)metro_free, sizeof(metro), NULL,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)metro_bang, "bang", 0);
    class_addmethod(c, (method)metro_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)metro_stop, "stop", 0);
    class_addmethod(c, (method)metro_in1, "in1", ATYPE_LONG, 0);
    class_addmethod(c, (method)metro_ft1, "ft1", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)metro_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    metro_class = c;
}
