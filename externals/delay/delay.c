// delay: a bang comes out later.
//
// A bang in the left inlet starts it over, and so does a number, which is the new time; "stop"
// calls the waiting bang off. The right inlet and the argument set the time in milliseconds for the
// next bang.
#include "zub.h"

typedef struct delay {
    object ob;
    struct clock* clock;
    outlet* out;
    _Atomic double time;
} delay;

static zubclass* delay_class;

static void delay_ft1(delay* x, double time) {
    x->time = time > 0 ? time : 0;
}

static void delay_in1(delay* x, long time) {
    delay_ft1(x, (double)time);
}

static void delay_bang(delay* x) {
    clock_fdelay(x->clock, x->time);
}

static void delay_float(delay* x, double time) {
    delay_ft1(x, time);
    delay_bang(x);
}

static void delay_int(delay* x, long time) {
    delay_float(x, (double)time);
}

static void delay_stop(delay* x) {
    clock_unset(x->clock);
}

static void delay_tick(delay* x) {
    outlet_bang(x->out);
}

static void delay_assist(delay* x, void* box, long kind, long index, char* text) {
    const char* texts[] = {"Bang Gets Delayed", "Milliseconds of Delay"};
    strncpy_zero(text, kind == ASSIST_INLET ? texts[index != 0] : "Delayed Bang", 512);
}

static void delay_free(delay* x) {
    freeobject(x->clock);
}

static void* delay_new(symbol* name, long argc, atom* argv) {
    delay* x = object_alloc(delay_class);
    if (!x)
        return NULL;
    double time = 0;
    atom_arg_getdouble(&time, 0, argc, argv);
    delay_ft1(x, time);
    floatin(x, 1);
    x->out = bangout(x);
    x->clock = clock_new(x, (method)delay_tick);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("delay", (method)delay_new, (method)delay_free, sizeof(delay), NULL,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)delay_bang, "bang", 0);
    class_addmethod(c, (method)delay_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)delay_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)delay_stop, "stop", 0);
    class_addmethod(c, (method)delay_in1, "in1", ATYPE_LONG, 0);
    class_addmethod(c, (method)delay_ft1, "ft1", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)delay_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    delay_class = c;
}
