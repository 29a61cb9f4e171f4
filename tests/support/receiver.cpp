/*
 * Makes objects that pass each message they get to one function, hear, whatever its type. That
 * either hands it to the function set by receiver_take, or adds a line to a text that all
 * receivers share and then runs the reaction. The text grows until heard() takes it away, so a
 * test sees the messages of several receivers in the order in which they were written down.
 * Classes are made when first needed, one for each kind of Understands, as the kind decides which
 * methods a class has.
 */
#include "tests/support/receiver.h"

#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <mutex>
#include <sstream>
#include <utility>

struct receiver_data {
    std::string name;
    std::function<void()> react;
    std::function<void(const std::string&, long, const atom*)> take;
};

// Guards s_heard alone, since receivers may hear on several threads.
static std::mutex s_lock;
static std::string s_heard;

static void hear(receiver* x, const std::string& message, long argc, const atom* argv) {
    // Nothing is written down then, and no reaction runs.
    if (x->data->take)
        return x->data->take(message, argc, argv);
    // The line is put together before the lock is taken. A list of 1, 2.5 and foo to a receiver
    // named "out" becomes "out: list 1 2.5 foo".
    std::ostringstream line;
    line << x->data->name << ": " << message;
    for (long i = 0; i < argc; ++i) {
        line << ' ';
        if (argv[i].type == ATYPE_LONG)
            line << argv[i].value.as_long;
        else if (argv[i].type == ATYPE_FLOAT)
            line << argv[i].value.as_float;
        else if (argv[i].type == ATYPE_SYM)
            line << argv[i].value.as_sym->name;
        else
            line << "?";
    }
    {
        std::lock_guard hold(s_lock);
        if (!s_heard.empty())
            s_heard += '\n';
        s_heard += line.str();
    }
    // A copy, as the reaction may free the receiver and with it the original function. The lock is
    // released by now, so the reaction may call heard() or send to other receivers.
    if (auto react = x->data->react)
        react();
}

static void hear_bang(receiver* x) {
    hear(x, "bang", 0, nullptr);
}

static void hear_message(receiver* x, symbol* selector, long argc, atom* argv) {
    hear(x, selector->name, argc, argv);
}

// The method isn't told its inlet, so each inlet has an instance of its own: 0 writes "int", 2
// writes "in2".
template <int inlet> static void hear_int(receiver* x, long value) {
    atom a = {ATYPE_LONG, {.as_long = value}};
    hear(x, inlet ? "in" + std::to_string(inlet) : "int", 1, &a);
}

template <int inlet> static void hear_float(receiver* x, double value) {
    atom a = {ATYPE_FLOAT, {.as_float = value}};
    hear(x, inlet ? "ft" + std::to_string(inlet) : "float", 1, &a);
}

static void receiver_free(receiver* x) {
    delete x->data;
}

// The sequence counts from 0 to 8, the inlets from 1 to 9, hence the + 1.
template <int... inlets>
static void add_numbers(zubclass* c, std::integer_sequence<int, inlets...>) {
    (class_addmethod(c, (method)hear_int<inlets + 1>, ("in" + std::to_string(inlets + 1)).c_str(),
                     ATYPE_LONG, 0),
     ...);
    (class_addmethod(c, (method)hear_float<inlets + 1>, ("ft" + std::to_string(inlets + 1)).c_str(),
                     ATYPE_FLOAT, 0),
     ...);
}

static zubclass* make_class(Understands what) {
    // In the order of Understands, whose values are the indices.
    const char* names[] = {"everything", "numbers", "floats", "list"};
    zubclass* c =
        class_new(names[(int)what], nullptr, (method)receiver_free, sizeof(receiver), nullptr, 0);
    if (what != Understands::list)
        class_addmethod(c, (method)hear_float<0>, "float", ATYPE_FLOAT, 0);
    if (what == Understands::everything || what == Understands::numbers)
        class_addmethod(c, (method)hear_int<0>, "int", ATYPE_LONG, 0);
    if (what == Understands::numbers)
        add_numbers(c, std::make_integer_sequence<int, 9>());
    if (what == Understands::everything || what == Understands::list)
        class_addmethod(c, (method)hear_message, "list", ATYPE_GIMME, 0);
    if (what == Understands::everything) {
        class_addmethod(c, (method)hear_bang, "bang", 0);
        class_addmethod(c, (method)hear_message, "anything", ATYPE_GIMME, 0);
    }
    class_register(gensym("nobox"), c);
    return c;
}

receiver* receiver_new(const std::string& name, Understands what) {
    static zubclass* classes[4];
    zubclass*& c = classes[(int)what];
    if (!c)
        c = make_class(what);
    receiver* x = (receiver*)object_alloc(c);
    x->data = new receiver_data{name, {}, {}};
    return x;
}

void receiver_react(receiver* x, std::function<void()> react) {
    x->data->react = std::move(react);
}

void receiver_take(receiver* x, std::function<void(const std::string&, long, const atom*)> take) {
    x->data->take = std::move(take);
}

std::string heard() {
    std::lock_guard hold(s_lock);
    return std::exchange(s_heard, {});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
