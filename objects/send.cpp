// send: sends to all receivers of a name, without a cord.
#include "kernel/object/patcheraround.h"
#include "objects/object_class.h"
#include "objects/sendreceive.h"
#include "zub/binbuf.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"

#include <vector>

static zubclass* s_send_class;

// The bus is null when through_new failed in send_new, and then there is nothing to leave.
static void send_free(send_object* x) {
    if (x->bus)
        through_detach(x->bus);
}

static void* send_new(symbol* name) {
    auto* x = (send_object*)object_alloc(s_send_class);
    if (!x)
        return nullptr;
    void* const patcher = patcher_around(x);
    // The device belongs to the surrounding patcher, so it can be looked up only when there is
    // one.
    if (patcher)
        object_obex_lookup(patcher, "##plugdevice##"_sym, &x->device);
    x->sched = scheduler_fromobject(x);
    x->bus = through_new(name);
    // Without a bus the object is of no use. It is freed and the box gets null, so the message
    // methods can take the bus for granted.
    if (x->bus)
        return x;
    freeobject(x);
    return nullptr;
}

static void send_bang(send_object* x) {
    through_scheduler_bang(x->bus, x->sched, x->device, 0);
}

static void send_int(send_object* x, long n) {
    through_scheduler_int(x->bus, x->sched, x->device, 0, n);
}

static void send_float(send_object* x, double value) {
    through_scheduler_float(x->bus, x->sched, x->device, 0, value);
}

static void send_list(send_object* x, symbol*, long argc, atom* argv) {
    through_scheduler_list(x->bus, x->sched, x->device, 0, ps_list, argc, argv);
}

static void send_anything(send_object* x, symbol* selector, long argc, atom* argv) {
    through_scheduler_anything(x->bus, x->sched, x->device, 0, selector, argc, argv);
}

// The objects behind the receivers store their values, as if this object were to get them.
static void send_preset(send_object* x) {
    symbol* const bound = "_preset"_sym;
    // Null when no preset is being stored, in which case there is nothing to collect.
    binbuf* const outer = preset_being_stored();
    binbuf* inner = outer ? binbuf_new() : nullptr;
    if (!inner)
        return;
    // Whoever stores a preset finds the target through this symbol. It points to the inner buffer
    // only during the send and must be put back at once, or later objects would write into a
    // buffer that is freed below.
    bound->thing = inner;
    send_anything(x, "preset"_sym, 0, nullptr);
    bound->thing = outer;

    std::vector<atom> message;
    atom value;
    // Gathers atoms up to a semicolon and then handles them as one message. A nonzero result from
    // binbuf_getatom ends the loop.
    for (long type = 0, at = 0; !binbuf_getatom(inner, &type, &at, &value);) {
        if (value.type != ATYPE_SEMI) {
            message.push_back(value);
            continue;
        }
        // The first two atoms are replaced by this object and its class name. A message of two
        // atoms or fewer would have no values left after them and is skipped.
        if (message.size() > 2) {
            message[0] = {ATYPE_OBJ, {.as_obj = x}};
            message[1] = symbol_value("send"_sym);
            binbuf_insert(outer, nullptr, (long)message.size(), message.data());
        }
        // Also done for skipped messages, so that their atoms do not run into the next one.
        message.clear();
    }
    // Only the inner buffer is owned here; the outer one belongs to whoever is storing the preset.
    freeobject(inner);
}

static long send_checkin(send_object*) {
    return 0; // any outlet may be connected
}

static void send_assist(send_object* x, void*, long, long, char* text) {
    write_answer(text, "Message to Send to receive %s", through_getname(x->bus)->name);
}

extern "C" void send_initclass() {
    zubclass* c = class_new("send", (method)send_new, (method)send_free, sizeof(send_object),
                            nullptr, ATYPE_SYM, 0);
    class_addmethod(c, (method)send_bang, "bang", 0);
    class_addmethod(c, (method)send_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)send_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)send_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)send_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)send_preset, "preset", 0);
    class_addmethod(c, (method)send_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)send_checkin, "checkin", ATYPE_CANT, 0);
    // These three answers stand in until send_ui_initclass replaces them by name, so the names
    // must stay the same in both places.
    class_addmethod(c, (method)method_false, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)method_false, "objectspecific_enumerate", ATYPE_CANT, 0);
    class_addmethod(c, (method)method_false, "objectspecific_itemchosen", ATYPE_CANT, 0);
    name_method(c, "dblclick", "Show Others");
    s_send_class = c;
    class_register("box"_sym, c);
    class_alias(c, "s"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
