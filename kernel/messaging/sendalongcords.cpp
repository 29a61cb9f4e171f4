// What a box sends goes along its cords, one connection after the other. The frame around that is
// in sends.h.
#include "kernel/messaging/directmessage.h"
#include "kernel/messaging/sends.h"
#include "kernel/object/typedmess.h"
#include "zub/post.h"

// The header is checked before object_error gets the receiver, so a dead one is reported without
// it.
void nomess(void* receiver, symbol* selector) {
    if (!selector)
        error("bad message");
    else if (!header_alive(receiver))
        error("bad receiver");
    else
        object_error(receiver, "doesn't understand \"%s\"", selector->name);
}

namespace {

// Of their exact types, methods are called a little faster.
typedef void* (*bang_method)(void*);
typedef void* (*int_method)(void*, long);
typedef void* (*float_method)(void*, double);

// The value messages add call() to what sends.h asks of a Message. It casts the method to its
// exact type, so the function must take just these arguments.
struct BangMessage {
    symbol* selector() const { return ps_bang; }
    symbol* traced() const { return ps_bang; }
    long count() const { return 0; }
    atom* atoms(atom*) const { return nullptr; }
    void call(method fn, void* target) const { ((bang_method)fn)(target); }
};

struct IntMessage {
    long value;

    symbol* selector() const { return ps_int; }
    symbol* traced() const { return ps_int; }
    long count() const { return 1; }
    // Delivery uses the plain value. An atom is built only on request, in the caller's room, and
    // lasts as long as that.
    atom* atoms(atom* room) const {
        room->type = ATYPE_LONG;
        room->value.as_long = value;
        return room;
    }
    void call(method fn, void* target) const { ((int_method)fn)(target, value); }
};

struct FloatMessage {
    double value;

    symbol* selector() const { return ps_float; }
    symbol* traced() const { return ps_float; }
    long count() const { return 1; }
    atom* atoms(atom* room) const {
        room->type = ATYPE_FLOAT;
        room->value.as_float = value;
        return room;
    }
    void call(method fn, void* target) const { ((float_method)fn)(target, value); }
};

// An outlet of the message's type knows its targets' methods.
template <class Value> struct TypedMessage : Value {
    void deliver(dll* c, uint64_t watched) const {
        // An announcement may unplug the connection or find the message aborted; the target is
        // then not called.
        if (RARELY(watched) && !outlet_announce(c, watched, *this))
            return;
        // Needs no lookup: c->function belongs to the outlet's type, which send_value has compared
        // with the selector.
        this->call(c->function, c->target);
    }
};

// Other outlets look them up for every message.
template <class Value> struct UntypedMessage : Value {
    void deliver(dll* c, uint64_t watched) const {
        messlist* entry = object_mess(c->target, this->selector());
        // An entry for another selector doesn't count, as its function needn't take the arguments
        // that call() passes.
        if (!entry || entry->selector != this->selector())
            return nomess(c->target, this->selector());
        if (RARELY(watched) && !outlet_announce(c, watched, *this))
            return;
        this->call(entry->function, c->target);
    }
};

// Holds the sender's atoms by pointer, so they must last until the send returns.
struct AtomsMessage {
    symbol* name;
    symbol* sent; // what the sender called it
    short argc;
    atom* argv;

    symbol* selector() const { return name; }
    symbol* traced() const { return sent; }
    long count() const { return argc; }
    atom* atoms(atom*) const { return argv; }
};

struct ListMessage : AtomsMessage {
    void deliver(dll* c, uint64_t watched) const {
        if (RARELY(watched) && !outlet_announce(c, watched, *this))
            return;
        // The receiver gets ps_list whatever the sender called it; the other name is for the
        // debugger.
        stdlist(c->target, ps_list, argc, argv);
    }
};

template <long exact> struct AnyMessage : AtomsMessage {
    void deliver(dll* c, uint64_t watched) const {
        // Looked up before the announcement, so watchers don't hear of a message that finds no
        // method.
        messlist* entry = typedmess_lookup(c->target, name, exact);
        if (!entry)
            return;
        if (RARELY(watched) && !outlet_announce(c, watched, *this))
            return;
        typedmess_fun(c->target, entry, name, argc, argv);
    }
};

// Calls the stored function with the selector and the atoms, without a lookup or a check of their
// types. That needs an outlet whose type is the selector and which has OUTLET_DIRECTMESSAGE, as
// outlet_anything tests.
struct DirectMessage : AtomsMessage {
    void deliver(dll* c, uint64_t watched) const {
        if (RARELY(watched) && !outlet_announce(c, watched, *this))
            return;
        ((void (*)(void*, symbol*, long, atom*))c->function)(c->target, name, argc, argv);
    }
};

template <class Value> __attribute__((noinline)) long send_untyped(outlet* x, Value value) {
    return outlet_send_message<true>(x, UntypedMessage<Value>{value});
}

template <class Value> inline long send_value(void* from, Value value) {
    outlet* x = (outlet*)from;
    if (RARELY(!x))
        return 0;
    // An int through an int outlet uses the stored functions. A float through the same outlet is
    // looked up for each target.
    if (x->type != value.selector())
        return send_untyped(x, value);
    return outlet_send_message<true>(x, TypedMessage<Value>{value});
}
} // namespace

long outlet_bang(void* x) {
    return send_value(x, BangMessage{});
}

long outlet_int(void* x, long value) {
    return send_value(x, IntMessage{value});
}

long outlet_float(void* x, double value) {
    return send_value(x, FloatMessage{value});
}

long outlet_list(void* x, symbol* selector, short argc, atom* argv) {
    return outlet_send_message<true>(
        (outlet*)x, ListMessage{{ps_list, selector ? selector : ps_list, argc, argv}});
}

long outlet_anything(void* x, symbol* selector, short argc, atom* argv) {
    // Lists are delivered by stdlist and not through the lookup of AnyMessage.
    if (selector == ps_list)
        return outlet_list(x, selector, argc, argv);
    const auto* const out = (outlet*)x;
    if (RARELY(out && out->type == selector) && out->flags & OUTLET_DIRECTMESSAGE)
        return outlet_send_message<true>((outlet*)x,
                                         DirectMessage{{selector, selector, argc, argv}});
    return outlet_send_message<true>((outlet*)x, AnyMessage<0>{{selector, selector, argc, argv}});
}

// Has typedmess_lookup called with 1 instead of 0, and leaves outlet_cache out of the send.
long outlet_anything_exact(void* x, symbol* selector, short argc, atom* argv) {
    return outlet_send_message<false>((outlet*)x, AnyMessage<1>{{selector, selector, argc, argv}});
}

// Chooses the send by the content: {5} goes out as an int, {1, 2.5} as a list, {foo, 1, 2} as foo
// with two atoms. Without atoms, or with a first atom of another type, nothing is sent and the
// result is 0.
long outlet_atoms(void* x, short argc, atom* argv) {
    if (argc <= 0 || !argv)
        return 0;
    if (argc == 1) {
        switch (argv->type) {
        case ATYPE_LONG:
            return outlet_int(x, argv->value.as_long);
        case ATYPE_FLOAT:
            return outlet_float(x, argv->value.as_float);
        }
    }
    // A single symbol gets here too, and goes out with a count of 0 and null for its atoms.
    switch (argv->type) {
    case ATYPE_LONG:
    case ATYPE_FLOAT:
        return outlet_list(x, ps_list, argc, argv);
    case ATYPE_SYM:
        return outlet_anything(x, argv->value.as_sym, argc - 1, argc > 1 ? argv + 1 : nullptr);
    }
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
