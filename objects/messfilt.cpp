// messfilt: sorts messages by their name and passes on the rest.
#include "objects/object_class.h"
#include "zub/atomlist.h"

#include <algorithm>

// Compares the name of a message with the box's arguments and sends it through the outlet of each
// match, or through the last outlet when there is none. The method for each message type gives
// filter the name to look for and the functions that do the sending. filter alone walks the
// entries and chooses between them.
constexpr long messfilt_capacity = 10;

struct messfilt {
    object ob;
    // Entries in use, at most messfilt_capacity. Those from count on have no outlet and are not to
    // be read.
    int16_t count;
    outlet* reject;
    struct {
        outlet* out;
        atom selector; // a number never matches
    } entries[messfilt_capacity];
};

static zubclass* s_messfilt_class;

static void* messfilt_new(symbol*, long argc, atom* argv) {
    auto* x = (messfilt*)object_alloc(s_messfilt_class);
    if (!x)
        return nullptr;
    // Further arguments are dropped: twelve typed ones give a count of 10.
    x->count = (int16_t)std::min(argc, messfilt_capacity);
    // Outlets are made from right to left, so the first one made ends up rightmost and entry 0
    // leftmost.
    x->reject = outlet_new(x, nullptr);
    for (long i = x->count; i-- > 0;)
        x->entries[i] = {outlet_new(x, nullptr), argv[i]};
    return x;
}

// Calls send(outlet) for every entry of that name, or for the last outlet when there is none.
template <class Send, class Reject>
static void filter(messfilt* x, symbol* selector, Send send, Reject reject) {
    // A send can run any part of the patch, even one that frees this box. After each send x_lives
    // has to be asked before x is read again.
    Sender x_lives(x);
    bool found = false;
    // Counts down so that the outlets fire from right to left. With the arguments "a b a", the
    // message "a" leaves through outlet 2 and then outlet 0.
    for (long i = x->count; i-- > 0;) {
        const atom& wanted = x->entries[i].selector;
        if (wanted.type != ATYPE_SYM || wanted.value.as_sym != selector)
            continue;
        found = true;
        send(x->entries[i].out);
        if (!x_lives)
            return;
    }
    if (!found)
        reject(x->reject);
}

static void messfilt_bang(messfilt* x) {
    const auto send = [](outlet* out) { outlet_bang(out); };
    filter(x, ps_bang, send, send);
}

// Matches an argument that is the word "int", not an equal number: 5 is passed to the last outlet
// of "messfilt 5".
static void messfilt_int(messfilt* x, long n) {
    const auto send = [=](outlet* out) { outlet_int(out, n); };
    filter(x, ps_int, send, send);
}

static void messfilt_float(messfilt* x, double value) {
    const auto send = [=](outlet* out) { outlet_float(out, value); };
    filter(x, ps_float, send, send);
}

static void messfilt_list(messfilt* x, symbol*, long argc, atom* argv) {
    const auto send = [=](outlet* out) { outlet_list(out, ps_list, (short)argc, argv); };
    filter(x, ps_list, send, send);
}

// A match drops the name, which the outlet already tells: with the argument "foo", "foo 1 2" sends
// on 1 2. A rejected "bar 1 2" keeps its name.
static void messfilt_anything(messfilt* x, symbol* selector, long argc, atom* argv) {
    filter(
        x, selector, [=](outlet* out) { outlet_arguments(out, argc, argv); },
        [=](outlet* out) { outlet_anything(out, selector, (short)argc, argv); });
}

static void messfilt_assist(messfilt* x, void*, long kind, long index, char* text) {
    if (kind == ASSIST_INLET)
        write_answer(text, "Message to be Routed");
    else if (index >= 0 && index < x->count)
        write_answer(text, "Message Arguments if Message is %s",
                     atom_string(&x->entries[index].selector));
    else
        write_answer(text, "Input Message if Message Doesn't Match");
}

extern "C" void messfilt_initclass() {
    zubclass* c = class_new("messfilt", (method)messfilt_new, nullptr, sizeof(messfilt), nullptr,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)messfilt_bang, "bang", 0);
    class_addmethod(c, (method)messfilt_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)messfilt_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)messfilt_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)messfilt_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)messfilt_assist, "assist", ATYPE_CANT, 0);
    s_messfilt_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
