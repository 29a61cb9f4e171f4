// unpack: a list's elements, each from an outlet of its own.
#include "objects/constructors.h"
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/sysmem.h"

#include <algorithm>

// Hands the elements of a message to the outlets, one each and the rightmost first, and keeps the
// last value of each so that a bang sends them again. unpack_new fixes the type of each entry from
// its argument. Whatever comes in ends in receive, which converts the value to that type, stores
// it and sends it; lists get there through receive_from, which stops when the object is gone.
struct unpack_entry {
    // What came for it. Threads share it, so its type never changes: a symbol is null when
    // something else came.
    atom last;
    outlet* out;
};

struct unpack {
    object ob;
    long count;
    unpack_entry* entries;
};

static zubclass* s_unpack_class;

static void unpack_free(unpack* x) {
    sysmem_freeptr(x->entries);
}

void* unpack_new(symbol*, long argc, atom* argv) {
    auto* x = (unpack*)object_alloc(s_unpack_class);
    if (!x)
        return nullptr;
    x->count = argc ? argc : 2;
    x->entries = (unpack_entry*)sysmem_newptr(x->count * sizeof(unpack_entry));
    if (!x->entries) {
        freeobject(x);
        return nullptr;
    }
    for (long i = x->count; i-- > 0;) {
        atom first = argc ? argv[i] : long_value(0);
        // "i" and "f" stand for 0 and 0.0. Another symbol stays as the first value, which a bang
        // sends before anything came; an atom that is neither number nor symbol starts as null.
        if (first.type == ATYPE_SYM && first.value.as_sym == "i"_sym)
            first = long_value(0);
        else if (first.type == ATYPE_SYM && first.value.as_sym == "f"_sym)
            first = float_value(0);
        else if (first.type != ATYPE_SYM && !is_number(first))
            first = symbol_value(nullptr);
        x->entries[i] = {first, outlet_new(x, first.type == ATYPE_LONG    ? "int"
                                              : first.type == ATYPE_FLOAT ? "float"
                                                                          : nullptr)};
    }
    return x;
}

static void receive(unpack_entry& entry, const atom& value) {
    if (entry.last.type == ATYPE_LONG) {
        // Stored before it is sent, and sent from a copy: a receiver may free the object or send
        // it another value.
        const long n = entry.last.value.as_long = long_of(value);
        outlet_int(entry.out, n);
    } else if (entry.last.type == ATYPE_FLOAT) {
        const double number = entry.last.value.as_float = float_of(value);
        outlet_float(entry.out, number);
    } else {
        // A number that comes for a symbol entry clears it and sends nothing.
        symbol* const name = value.type == ATYPE_SYM ? value.value.as_sym : nullptr;
        entry.last.value.as_sym = name;
        if (name)
            outlet_anything(entry.out, name, 0, nullptr);
    }
}

// The last one first. False when a receiver freed the object.
static bool receive_from(unpack* x, long first, long argc, const atom* argv) {
    Sender x_lives(x);
    // With three entries, a list of five uses its first three, and a list of two leaves the third
    // as it was.
    for (long i = std::min(argc, x->count - first); i-- > 0;) {
        receive(x->entries[first + i], argv[i]);
        if (!x_lives)
            return false;
    }
    return true;
}

static void unpack_list(unpack* x, symbol*, long argc, atom* argv) {
    receive_from(x, 0, argc, argv);
}

static void unpack_anything(unpack* x, symbol* selector, long argc, atom* argv) {
    // The selector is the first element but goes out last: "a 1 2" sends 2, 1 and a. When a
    // receiver freed x, entries[0] is gone and isn't read.
    if (receive_from(x, 1, argc, argv))
        receive(x->entries[0], symbol_value(selector));
}

static void unpack_int(unpack* x, long n) {
    receive(x->entries[0], long_value(n));
}

static void unpack_float(unpack* x, double value) {
    receive(x->entries[0], float_value(value));
}

static void unpack_bang(unpack* x) {
    Sender x_lives(x);
    // Passes a copy of each atom, as receive would otherwise write to the one it reads. x_lives is
    // tested before each read of the entries.
    for (long i = x->count; x_lives && i-- > 0;)
        receive(x->entries[i], atom(x->entries[i].last));
}

static std::vector<atom> last_values(unpack* x) {
    std::vector<atom> values;
    for (long i = 0; i < x->count; ++i) {
        const atom& last = x->entries[i].last;
        // Nulls are given out as the empty symbol, and unpack_restore turns that back into null.
        const bool none = last.type == ATYPE_SYM && !last.value.as_sym;
        values.push_back(none ? symbol_value(ps_) : last);
    }
    return values;
}

static void unpack_restore(unpack* x, const atom* values) {
    // Sends nothing. An entry whose type differs from the saved one keeps its value, so a saved
    // int never lands in a float entry.
    for (long i = 0; i < x->count; ++i)
        if (atom& last = x->entries[i].last; last.type == values[i].type)
            last = values[i].type == ATYPE_SYM && values[i].value.as_sym == ps_
                       ? symbol_value(nullptr)
                       : values[i];
}

static void unpack_assist(unpack*, void*, long kind, long index, char* text) {
    if (kind == ASSIST_INLET)
        write_answer(text, "List to be Unpacked");
    else
        write_answer(text, "Element %ld of List", index + 1);
}

extern "C" void unpack_initclass() {
    zubclass* c = class_new("unpack", (method)unpack_new, (method)unpack_free, sizeof(unpack),
                            nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)unpack_bang, "bang", 0);
    class_addmethod(c, (method)unpack_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)unpack_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)unpack_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)unpack_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)unpack_assist, "assist", ATYPE_CANT, 0);
    class_keepvalues<unpack>(
        c, [](unpack* x) { return last_values(x); },
        [](unpack* x, const atom* values) { unpack_restore(x, values); });
    s_unpack_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
