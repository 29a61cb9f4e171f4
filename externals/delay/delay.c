// delay: a bang comes out later.
//
// A bang in the left inlet starts it over, and so does a time, which holds from now on; "stop"
// calls the waiting bang off. The right inlet and the argument set the time for the next bang, in
// milliseconds or any other unit: "4n" follows the tempo. "clock" NAME lets a setclock drive it.
#include "zub.h"

typedef struct delay {
    object ob;
    outlet* out;
    void* right; // the right inlet
    long inlet;
    timevalue* time;
} delay;

enum { DELAY_TIME = TIME_POSITIVE | TIME_TRANSPORT | TIME_CLOCKS };

static zubclass* delay_class;

static void delay_bang(delay* x) {
    if (!proxy_getinlet(x))
        time_schedule(x->time, NULL);
}

// Any time, in either inlet.
static void delay_list(delay* x, symbol* selector, long argc, atom* argv) {
    time_setvalue(x->time, selector, argc, argv);
    delay_bang(x);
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
    time_stop(x->time);
}

static void delay_clock(delay* x, symbol* name) {
    time_setclock(x->time, name);
}

static void delay_tick(delay* x) {
    outlet_bang(x->out);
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
    class_addmethod(c, (method)delay_list, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)delay_stop, "stop", 0);
    class_addmethod(c, (method)delay_clock, "clock", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)delay_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    delay_class = c;
}
