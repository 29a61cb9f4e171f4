// Objects of one name share a message, which they keep in the bus of that name.
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/bus.h"

#include <algorithm>
#include <mutex>

struct value {
    object ob;
    through* bus;
    bool typed; // its box has a message, which it stores when it is made
};

static zubclass* s_value_class;

static std::mutex s_messages; // guards what all buses hold: their objects may run on any thread

static void store(value* x, symbol* selector, long argc, const atom* argv) {
    const long count = argc + (selector ? 1 : 0);
    if (count > INT16_MAX)
        return object_error(x, "message too long: %ld atoms", count);
    std::lock_guard hold(s_messages);
    atom* stored = through_newdata(x->bus, (short)count);
    if (!stored)
        return;
    if (selector)
        *stored++ = symbol_value(selector);
    std::copy_n(argv, argc, stored);
}

static void value_free(value* x) {
    if (x->bus)
        through_detach(x->bus);
}

static void* value_new(symbol*, long argc, atom* argv) {
    if (!argc || argv[0].type != ATYPE_SYM) {
        object_error(box_being_made(), "value: new: missing or bad arguments");
        return nullptr;
    }
    auto* x = (value*)object_alloc(s_value_class);
    if (!x)
        return nullptr;
    x->bus = through_new(argv[0].value.as_sym);
    if (!x->bus) {
        freeobject(x);
        return nullptr;
    }
    outlet_new(x, nullptr);
    x->typed = argc > 1;
    if (x->typed)
        store(x, nullptr, argc - 1, argv + 1);
    return x;
}

static void value_bang(value* x) {
    atom room[32];
    atom* copy;
    long count;
    {
        std::lock_guard hold(s_messages);
        const atom* stored = through_getdata(x->bus, &count);
        copy = atom_dynamic_start(room, std::size(room), count);
        if (copy)
            std::copy_n(stored, count, copy);
    }
    if (!copy)
        return object_error(x, "out of memory");
    outlet_atoms(x->ob.outlets, (short)count, copy);
    atom_dynamic_end(room, copy);
}

static void value_int(value* x, long n) {
    atom a = long_value(n);
    store(x, nullptr, 1, &a);
}

static void value_float(value* x, double number) {
    atom a = float_value(number);
    store(x, nullptr, 1, &a);
}

static void value_symbol(value* x, symbol* name) {
    atom a = symbol_value(name);
    store(x, ps_symbol, 1, &a);
}

static void value_list(value* x, symbol*, long argc, atom* argv) {
    store(x, nullptr, argc, argv);
}

static void value_anything(value* x, symbol* selector, long argc, atom* argv) {
    store(x, selector, argc, argv);
}

constexpr auto stored_message = [](value* x) {
    std::lock_guard hold(s_messages);
    long count = 0;
    const atom* const stored = through_getdata(x->bus, &count);
    std::vector<atom> message;
    message.assign(stored, stored + count);
    return message;
};

static void value_dblclick(value* x) {
    through_dblclick(x->bus);
}

static void value_assist(value* x, void*, long kind, long, char* text) {
    if (kind == ASSIST_INLET)
        write_answer(text, "int or float Sets Value, bang Causes Output");
    else
        write_answer(text, "Value Shared by All value %s Objects", through_getname(x->bus)->name);
}

extern "C" void value_initclass() {
    zubclass* c = class_new("value", (method)value_new, (method)value_free, sizeof(value), nullptr,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)value_bang, "bang", 0);
    class_addmethod(c, (method)value_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)value_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)value_symbol, "symbol", ATYPE_SYM, 0);
    class_addmethod(c, (method)value_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)value_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)value_dblclick, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)value_assist, "assist", ATYPE_CANT, 0);
    class_keeplist<value>(c, stored_message, [](auto* x, long count, const atom* message) {
        if (x->typed || stored_message(x).empty()) // else others of that name have kept theirs
            store(x, nullptr, count, message);
    });
    s_value_class = c;
    class_register("box"_sym, c);
    class_alias(c, "v"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
