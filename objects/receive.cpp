// receive: gets what is sent to its name, without a cord.
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "objects/sendreceive.h"
#include "zub/qelem.h"

// Puts its outlet on a bus that it shares by name, so that messages reach it there. receive_attach
// takes over a bus and tries to connect; if that is refused, receive_retry tries once more on a
// later turn and reports a second failure. receive_detach undoes both steps, for a change of name
// as well as when the object is freed. bus is null while there is no name, and connected tells
// whether the outlet is really on the bus.
static zubclass* s_receive_class;

// Other threads may be looking at the bus.
static bool receive_connect(receive_object* x) {
    // through_add returns zero when it succeeds. Asking again once connected changes nothing, so
    // the outlet can't be added twice.
    if (!x->connected)
        x->connected = !through_add(x->bus, x->sched, x->out);
    return x->connected;
}

static void receive_retry(receive_object* x) {
    // The bus may have been given up between the deferral and this turn; then there is nothing to
    // connect.
    if (x->bus && !receive_connect(x))
        object_error(x, "can't connect receive (probably busy)");
}

static void receive_attach(receive_object* x, through* bus) {
    x->bus = bus;
    if (!receive_connect(x))
        defer_low(x, (method)receive_retry, nullptr, 0, nullptr);
}

static void receive_detach(receive_object* x) {
    // The outlet must leave the bus before the bus is let go. Both fields are cleared, so a second
    // call does nothing.
    if (x->connected)
        through_rm(x->bus, x->sched, x->out);
    x->connected = 0;
    if (x->bus)
        through_detach(x->bus);
    x->bus = nullptr;
}

static void* receive_new(symbol* name) {
    // This flag belongs to the class, not to the object, so it has to be set anew before each
    // allocation. Only a receive without a name gets an inlet.
    s_receive_class->noinlet = name != ps_;
    auto* x = (receive_object*)object_alloc(s_receive_class);
    if (!x)
        return nullptr;
    x->noname = name == ps_;
    x->sched = scheduler_fromobject(x);
    x->out = outlet_new(x, nullptr);
    if (x->noname)
        return x;
    if (through* bus = through_new(name)) {
        receive_attach(x, bus);
        return x;
    }
    // Freeing runs receive_detach, which finds no bus and nothing connected.
    freeobject(x);
    return nullptr;
}

static void receive_doset(receive_object* x, symbol* name) {
    // Without a bus the current name counts as the empty symbol. Setting the same name again
    // leaves the connection untouched.
    if (name == (x->bus ? through_getname(x->bus) : ps_))
        return;
    through* bus = name == ps_ ? nullptr : through_new(name);
    // The new bus is fetched before the old one is let go, so a failure here leaves the receive on
    // its old name. The empty symbol is no failure: it just detaches.
    if (name != ps_ && !bus)
        return;
    receive_detach(x);
    if (bus)
        receive_attach(x, bus);
}

static void receive_set(receive_object* x, symbol* name) {
    defer(x, (method)receive_doset, name, 0, nullptr);
}

static void receive_assist(receive_object* x, void*, long kind, long, char* text) {
    const char* name = x->bus ? through_getname(x->bus)->name : nullptr;
    if (kind == ASSIST_INLET)
        write_answer(text, "set Changes Receive Source (currently %s)",
                     name ? name : "not assigned");
    else if (name)
        write_answer(text, "Message Received from send %s", name);
    else
        write_answer(text, "%s", "");
}

extern "C" void receive_initclass() {
    zubclass* c = class_new("receive", (method)receive_new, (method)receive_detach,
                            sizeof(receive_object), nullptr, ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)receive_set, "set", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)receive_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)method_false, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)method_false, "objectspecific_enumerate", ATYPE_CANT, 0);
    class_addmethod(c, (method)method_false, "objectspecific_itemchosen", ATYPE_CANT, 0);
    name_method(c, "dblclick", "Show Others");
    class_keepvalues<receive_object>(
        c,
        [](auto* x) { return std::vector{symbol_value(x->bus ? through_getname(x->bus) : ps_)}; },
        [](auto* x, const atom* name) { receive_doset(x, atom_getsym(name)); });
    s_receive_class = c;
    class_register("box"_sym, c);
    class_alias(c, "r"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
