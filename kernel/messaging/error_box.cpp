// The "error" box: sends the error lines of the console out of its outlet while it listens.
#include "kernel/messaging/post.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"

#include <cstring>

namespace {

// The field listening is 0 or 1 and mirrors whether the box is subscribed; after creation only
// error_int changes it.
struct error_box {
    object ob;
    outlet* out;
    long listening;
};

zubclass* s_error_class;

void error_int(error_box* x, long flag) {
    // Any nonzero flag becomes 1, so sending 5 to a box that already listens compares equal and
    // doesn't subscribe it twice.
    const long listen = flag != 0;
    if (listen == x->listening)
        return;
    x->listening = listen;
    if (listen)
        error_subscribe(x);
    else
        error_unsubscribe(x);
}

void* error_new(long flag) {
    auto* x = static_cast<error_box*>(object_alloc(s_error_class));
    if (!x)
        return nullptr;
    x->out = outlet_new(x, nullptr);
    // Must be set before error_int, which compares the flag with it to decide whether to
    // subscribe.
    x->listening = 0;
    error_int(x, flag);
    return x;
}

void error_free(error_box* x) {
    // Ends the subscription before the box's memory goes, so that no error line is sent to a freed
    // box.
    error_int(x, 0);
}

void error_float(error_box* x, double flag) {
    // Fractions count as zero, as if cut to an integer: 0.5 and -0.5 turn listening off, 1.5 turns
    // it on. No cast is made, so huge values are fine, and NaN turns it on.
    error_int(x, !(flag > -1 && flag < 1));
}

void error_error(error_box* x, symbol* selector, long argc, atom* argv) {
    outlet_anything(x->out, selector, short(argc), argv);
}

// An edit may make the box anew, as packing and undo do: it goes on listening.
void error_appendprogress(error_box* x, _dictionary* d) {
    dictionary_appendlong(d, gensym("listening"), x->listening);
}

void error_takeprogress(error_box* x, _dictionary* d) {
    // Starts from the present state, so a lookup that writes nothing changes nothing.
    long listening = x->listening;
    dictionary_getlong(d, gensym("listening"), &listening);
    error_int(x, listening);
}

void error_assist(error_box*, void*, long kind, long, char* text) {
    strcpy(text,
           kind == 1 ? " 1 Turns Error Listening On, 0 Turns It Off" : " Error Message Output");
}

} // namespace

void error_initclass() {
    // Has to run before a box is made, since error_new allocates from this class.
    s_error_class = class_new("error", reinterpret_cast<method>(error_new),
                              reinterpret_cast<method>(error_free), sizeof(error_box), nullptr,
                              ATYPE_DEFLONG, 0);
    class_addmethod(s_error_class, reinterpret_cast<method>(error_int), "int", ATYPE_LONG, 0);
    class_addmethod(s_error_class, reinterpret_cast<method>(error_float), "float", ATYPE_FLOAT, 0);
    class_addmethod(s_error_class, reinterpret_cast<method>(error_error), "error", ATYPE_GIMME, 0);
    class_addmethod(s_error_class, reinterpret_cast<method>(error_appendprogress), "appendprogress",
                    ATYPE_CANT, 0);
    class_addmethod(s_error_class, reinterpret_cast<method>(error_takeprogress), "takeprogress",
                    ATYPE_CANT, 0);
    class_addmethod(s_error_class, reinterpret_cast<method>(error_assist), "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), s_error_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
