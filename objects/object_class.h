// What the classes of built-in objects share. Any thread.
#pragma once

#include "kernel/messaging/sends.h"
#include "kernel/numbers.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "zub/atom.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/inlet.h"
#include "zub/jbox.h" // ASSIST_INLET and ASSIST_OUTLET
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <utility>

// Writes to the buffer that "assist", "opname" and "helpname" bring: 512 bytes. A longer text is
// cut at a whole character.
void write_answer(char* text, const char* format, ...) ZUB_PRINTF(2, 3);

// A slip of the finger must not fill the memory with outlets.
constexpr long most_outlets = 1000;

// How menus call what a method of the class does.
void name_method(zubclass* c, const char* selector, const char* label);

// The box whose object is being made, for errors; null without one.
void* box_being_made();
// The messages of the preset that is being stored, or null. Objects append theirs.
binbuf* preset_being_stored();

// 0 for what is no number, without the warning of atom_getlong and atom_getfloat.
inline long long_of(const atom& a) {
    return a.type == ATYPE_LONG    ? a.value.as_long
           : a.type == ATYPE_FLOAT ? float_to_long(a.value.as_float)
                                   : 0;
}

inline double float_of(const atom& a) {
    return a.type == ATYPE_FLOAT  ? a.value.as_float
           : a.type == ATYPE_LONG ? (double)a.value.as_long
                                  : 0;
}

inline bool is_number(const atom& a) {
    return a.type == ATYPE_LONG || a.type == ATYPE_FLOAT;
}

// Changes the value and keeps the type, so that other threads may read it meanwhile. What doesn't
// fit counts as 0 and as the empty symbol.
inline void store_value(atom& to, const atom& from) {
    if (to.type == ATYPE_LONG)
        to.value.as_long = long_of(from);
    else if (to.type == ATYPE_FLOAT)
        to.value.as_float = float_of(from);
    else
        to.value.as_sym = from.type == ATYPE_SYM ? from.value.as_sym : ps_;
}

// For objects that go on after sending: a receiver may free the sender.
//
//     Sender x_lives(x);
//     outlet_int(x->right, n);
//     if (x_lives)
//         outlet_int(x->left, x->value);
//
// The object has to have an outlet.
class Sender {
public:
    explicit Sender(const void* x) : mark(((const object*)x)->outlets) {}
    explicit operator bool() const { return mark.send.from; }

private:
    SendMark mark;
};

// Sends the arguments of a message on: none as "bang", a number as that number, more of them as a
// list, and those that begin with a symbol as a message of that name.
inline void outlet_arguments(outlet* x, long argc, atom* argv) {
    if (argc)
        outlet_atoms(x, (short)argc, argv);
    else
        outlet_bang(x);
}

// The receiver that a "send" message names, or null. Posts what is wrong with the message.
void* named_receiver(void* x, long argc, const atom* argv);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
