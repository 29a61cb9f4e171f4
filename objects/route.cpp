// route: sorts messages by how they begin, and takes that away.
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/atomlist.h"
#include "zub/commonsyms.h"
#include "zub/sysmem.h"

#include <algorithm>

// Pairs a selector with the outlet that serves it. It is small enough to be copied whole, and
// route_message relies on that while it sends.
struct route_entry {
    atom value;
    outlet* out;
};

struct route {
    object ob;
    outlet* reject;
    // At least 1, because route_new puts a single 0 in place of missing arguments. Both arrays
    // have this length.
    int16_t count;
    void** proxies; // inlet i + 1 changes the value of entry i
    route_entry* entries;
    int8_t pass; // made as "routepass": sends matching messages whole
};

static zubclass* s_route_class;

// Also copes with an object that route_new gave up on: proxies may be null as a whole, and slots
// that were not reached yet are null because the array was cleared.
static void route_free(route* x) {
    for (long i = 0; x->proxies && i < x->count; ++i)
        if (x->proxies[i])
            freeobject(x->proxies[i]);
    sysmem_freeptr(x->proxies);
    sysmem_freeptr(x->entries);
}

static void* route_new(symbol* name, long argc, atom* argv) {
    // Declared outside the block below because argv may point to it until the last loop has copied
    // it.
    atom zero = long_value(0);
    if (!argc) {
        argc = 1;
        argv = &zero;
    }
    auto* x = (route*)object_alloc(s_route_class);
    if (!x)
        return nullptr;
    x->count = (int16_t)argc;
    // Symbols are unique for their text, so comparing pointers is enough. One class serves both
    // names and differs only by this flag.
    x->pass = name == "routepass"_sym;
    x->proxies = (void**)sysmem_newptrclear(argc * sizeof(void*));
    x->entries = (route_entry*)sysmem_newptrclear(argc * sizeof(route_entry));
    if (!x->proxies || !x->entries) {
        freeobject(x);
        return nullptr;
    }
    // Outlets are made from right to left. With three arguments the order is reject, entry 2,
    // entry 1, entry 0, which leaves entry 0 leftmost and the reject outlet at the far right.
    x->reject = outlet_new(x, nullptr);
    for (long i = argc; i-- > 0;) {
        x->proxies[i] = proxy_new(x, i + 1, nullptr);
        x->entries[i] = {argv[i], outlet_new(x, nullptr)};
    }
    return x;
}

// Stores a new value when the message came through one of the right inlets.
static bool changes_value(route* x, const atom& value) {
    const long inlet = proxy_getinlet(x);
    if (inlet > 0 && inlet <= x->count)
        x->entries[inlet - 1].value = value;
    return inlet;
}

// Calls send(entry) for the entries that match. Nothing may be read from x afterwards.
template <class Match, class Send, class Reject>
static void route_message(route* x, Match matches, Send send, Reject reject) {
    // A message that goes out can lead to this object being deleted. This guard tells after each
    // send whether x may still be read.
    Sender x_lives(x);
    bool found = false;
    for (long i = 0; i < x->count; ++i) {
        // A copy, because what is sent may come back through a right inlet and change the entry
        // while send still uses it.
        const route_entry entry = x->entries[i];
        if (!matches(entry.value))
            continue;
        found = true;
        send(entry);
        if (!x_lives)
            return;
    }
    if (!found)
        reject(x->reject);
}

static void route_int(route* x, long n) {
    if (changes_value(x, long_value(n)))
        return;
    // Read beforehand and captured by value, so that the functions below need nothing from x once
    // sending has begun.
    const bool pass = x->pass;
    route_message(
        x,
        [=](const atom& value) {
            // With the entries 5 and "int", an incoming 5 matches both: the first outlet gives a
            // bang and the second gives 5. A float entry does not match an int here, although it
            // can match one at the start of a list.
            return value.type == ATYPE_LONG
                       ? value.value.as_long == n
                       : value.type == ATYPE_SYM && value.value.as_sym == ps_int;
        },
        [=](const route_entry& entry) {
            // A number entry has used up the whole message, so only a bang is left. The word "int"
            // tells just the type, so the number itself is passed on.
            if (pass || entry.value.type == ATYPE_SYM)
                outlet_int(entry.out, n);
            else
                outlet_bang(entry.out);
        },
        [=](outlet* reject) { outlet_int(reject, n); });
}

static void route_float(route* x, double number) {
    if (changes_value(x, float_value(number)))
        return;
    const bool pass = x->pass;
    route_message(
        x,
        [=](const atom& value) {
            // Only float entries are compared by value. An entry 1 is an int and lets a lone 1.0
            // go by.
            return value.type == ATYPE_FLOAT
                       ? value.value.as_float == number
                       : value.type == ATYPE_SYM && value.value.as_sym == ps_float;
        },
        [=](const route_entry& entry) {
            if (pass || entry.value.type == ATYPE_SYM)
                outlet_float(entry.out, number);
            else
                outlet_bang(entry.out);
        },
        [=](outlet* reject) { outlet_float(reject, number); });
}

static bool stands_for_lists(const atom& value) {
    return value.type == ATYPE_SYM && value.value.as_sym == ps_list;
}

// An int meets a float in single precision: 16777217 matches 16777216.
static bool matches_first(const atom& value, const atom& first) {
    // The word "list" takes lists that begin with a number. One that begins with another word goes
    // on to the comparison below.
    if (stands_for_lists(value) && is_number(first))
        return true;
    // Symbols are compared by their pointers, read through the integer that shares the union with
    // them. Types other than int, float and symbol do not match.
    if (value.type == first.type)
        return value.type == ATYPE_FLOAT ? value.value.as_float == first.value.as_float
               : value.type == ATYPE_LONG || value.type == ATYPE_SYM
                   ? value.value.as_long == first.value.as_long
                   : false;
    if (!is_number(value) || !is_number(first))
        return false;
    // The types differ by now and both are numbers, so one is the int and the other the float, in
    // either order.
    const atom& whole = value.type == ATYPE_LONG ? value : first;
    const atom& real = value.type == ATYPE_LONG ? first : value;
    return (float)whole.value.as_long == real.value.as_float;
}

static void route_list(route* x, symbol*, long argc, atom* argv) {
    // An empty list has no first element to compare and is dropped. Through a right inlet only the
    // first element is stored.
    if (!argc || changes_value(x, argv[0]))
        return;
    const bool pass = x->pass;
    route_message(
        x, [=](const atom& value) { return matches_first(value, argv[0]); },
        [=](const route_entry& entry) {
            // For an entry 1, the list 1 2 3 goes out as the arguments 2 3. An entry "list" names
            // no element, so nothing is taken off.
            if (pass || stands_for_lists(entry.value))
                outlet_list(entry.out, ps_list, (short)argc, argv);
            else
                outlet_arguments(entry.out, argc - 1, argv + 1);
        },
        [=](outlet* reject) { outlet_list(reject, ps_list, (short)argc, argv); });
}

// The selector alone is compared, and argv does not contain it. A match sends just the arguments,
// while routepass and the reject outlet put the selector back in front.
static void route_anything(route* x, symbol* selector, long argc, atom* argv) {
    if (changes_value(x, symbol_value(selector)))
        return;
    const bool pass = x->pass;
    route_message(
        x,
        [=](const atom& value) {
            return value.type == ATYPE_SYM && value.value.as_sym == selector;
        },
        [=](const route_entry& entry) {
            if (pass)
                outlet_anything(entry.out, selector, (short)argc, argv);
            else
                outlet_arguments(entry.out, argc, argv);
        },
        [=](outlet* reject) { outlet_anything(reject, selector, (short)argc, argv); });
}

static void route_bang(route* x) {
    // A bang is treated as a word without arguments, so an entry "bang" catches it and a right
    // inlet stores that word.
    route_anything(x, ps_bang, 0, nullptr);
}

static void route_assist(route* x, void*, long kind, long index, char* text) {
    // Inlets are one ahead of the entries, outlets are not. Outlet number count is the reject
    // outlet, which the last branch describes.
    if (kind == ASSIST_INLET && index == 0)
        write_answer(text, "Number or list to be Routed");
    else if (kind == ASSIST_INLET && index > 0 && index <= x->count)
        write_answer(text, "Change Selector for Match %s",
                     atom_string(&x->entries[index - 1].value));
    else if (kind == ASSIST_OUTLET && index >= 0 && index < x->count)
        write_answer(text, "Outputs if Input Matches %s", atom_string(&x->entries[index].value));
    else if (kind == ASSIST_OUTLET)
        write_answer(text, "Input if Input Doesn't Match");
}

static void route_helpname(route* x, char* text) {
    write_answer(text, x->pass ? "routepass" : "route");
}

extern "C" void route_initclass() {
    zubclass* c = class_new("route", (method)route_new, (method)route_free, sizeof(route), nullptr,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)route_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)route_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)route_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)route_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)route_bang, "bang", 0);
    class_addmethod(c, (method)route_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)route_helpname, "helpname", ATYPE_CANT, 0);
    // The two functions must agree on the order: one atom for each entry, from the left. The
    // second reads exactly count atoms.
    class_keepvalues<route>(
        c,
        [](auto* x) {
            std::vector<atom> values;
            for (long i = 0; i < x->count; ++i)
                values.push_back(x->entries[i].value);
            return values;
        },
        [](auto* x, const atom* values) {
            for (long i = 0; i < x->count; ++i)
                x->entries[i].value = values[i];
        });
    s_route_class = c;
    class_register("box"_sym, c);
    class_alias(c, "routepass"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
