// grab: asks another object, and takes its answer in place of whoever it is connected to.
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/bus.h"
#include "zub/clock.h"

#include <algorithm>

// Its first outlets catch what the grabbed object sends.
struct grab {
    object ob;
    symbol* name;   // of the grabbed object; null: the one behind the return outlet
    outlet* remote; // the return outlet, only without a name
    // The number of catching outlets, without the return outlet.
    long count;
    scheduler* sched;
};

static zubclass* s_grab_class;

static void* grab_new(long count, symbol* name) {
    auto* x = (grab*)object_alloc(s_grab_class);
    if (!x)
        return nullptr;
    // Null is the one mark for having no name, and the other methods test for that.
    x->name = name == ps_ ? nullptr : name;
    // A count of 0 gives one outlet, while a negative count is clamped to 0 and gives none.
    x->count = count ? std::clamp(count, 0L, most_outlets) : 1;
    x->sched = scheduler_fromobject(x);
    // Made before the catching outlets, so it ends up to their right and the head of the outlet
    // list is the first catching outlet.
    if (!x->name)
        x->remote = outlet_new(x, nullptr);
    for (long i = 0; i < x->count; ++i)
        outlet_new(x, nullptr);
    return x;
}

// The other message methods pack their arguments into atoms and end here. Without a name the
// message leaves through the return outlet; with one it goes directly to the bound object. Either
// way the answers are to come out from the first outlet onwards.
static void grab_anything(grab* x, symbol* selector, long argc, atom* argv) {
    outlet* const first = x->ob.outlets;
    if (!x->name) {
        outlet_substmess(x->remote, first, selector, (short)argc, argv);
        return;
    }
    // Looked up for each message, so a name that is bound later still works. Until then messages
    // are dropped.
    void* receiver = bound_object(x->name);
    if (!receiver)
        return;
    if (!first) { // nothing is caught
        typedmess(receiver, selector, (short)argc, argv);
        return;
    }
    // A through object has its own call, which also takes the scheduler. The class must be checked
    // before the cast below.
    if (!object_classname_compare(receiver, "through"_sym)) {
        substmess(receiver, nullptr, first, selector, (short)argc, argv);
        return;
    }
    through_fanmess((through*)receiver, x->sched, first, selector, (short)argc, argv);
}

static void grab_bang(grab* x) {
    grab_anything(x, ps_bang, 0, nullptr);
}

static void grab_int(grab* x, long n) {
    atom value = long_value(n);
    grab_anything(x, ps_int, 1, &value);
}

static void grab_float(grab* x, double number) {
    atom value = float_value(number);
    grab_anything(x, ps_float, 1, &value);
}

// Has no effect on a grab made without a name: that one has a return outlet and goes on using it,
// and a named one never gets one.
static void grab_set(grab* x, symbol* name) {
    if (x->name)
        x->name = name;
}

static void grab_assist(grab* x, void*, long kind, long index, char* text) {
    // With a count of 2, outlets 0 and 1 catch results and outlet 2 is the return outlet.
    write_answer(text, kind == ASSIST_INLET ? "Message to Send to Object"
                       : index < x->count   ? "Result of Remote Message"
                                            : "Connect to Object That Will Receive Message");
}

extern "C" void grab_initclass() {
    zubclass* c = class_new("grab", (method)grab_new, nullptr, sizeof(grab), nullptr, ATYPE_DEFLONG,
                            ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)grab_bang, "bang", 0);
    class_addmethod(c, (method)grab_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)grab_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)grab_set, "set", ATYPE_SYM, 0);
    class_addmethod(c, (method)grab_anything, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)grab_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)grab_assist, "assist", ATYPE_CANT, 0);
    // A grab without a name saves ps_, and grab_set ignores it on restoring, so the grab stays
    // nameless.
    class_keepvalues<grab>(
        c, [](auto* x) { return std::vector{symbol_value(x->name ? x->name : ps_)}; },
        [](auto* x, const atom* name) { grab_set(x, atom_getsym(name)); });
    s_grab_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
