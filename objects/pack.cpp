// pack: makes a list of what its inlets got.
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/binbuf.h"
#include "zub/sysmem.h"

#include <algorithm>

// Keeps one typed element per inlet and sends them all as one message when the first inlet gets
// something. The input methods come down to store_from, which writes from the receiving inlet
// onward, and proxy_getinlet tells which inlet that is. output and pack_send both go through
// with_message, which copies the elements and chooses the selector. The number of elements is
// fixed in pack_new, and the two arrays belong to the object until pack_free.
struct pack {
    object ob;
    outlet* out;
    int16_t count;
    atom* elements; // their types never change
    void** proxies; // of the inlets after the first
};

static zubclass* s_pack_class;

// Also runs for an object that pack_new gave up halfway, so the array may be missing and its slots
// may be null.
static void pack_free(pack* x) {
    for (long i = 0; x->proxies && i < x->count - 1; ++i)
        if (x->proxies[i])
            freeobject(x->proxies[i]);
    sysmem_freeptr(x->proxies);
    sysmem_freeptr(x->elements);
}

// Decides an element's type for good. "pack i f foo 3" starts as 0, 0., foo and 3.
static atom first_value(const atom& argument) {
    if (argument.type != ATYPE_SYM)
        return argument.type == ATYPE_FLOAT ? argument : long_value(long_of(argument));
    if (argument.value.as_sym == "i"_sym)
        return long_value(0);
    return argument.value.as_sym == "f"_sym ? float_value(0) : argument;
}

static void* pack_new(symbol*, long argc, atom* argv) {
    auto* x = (pack*)object_alloc(s_pack_class);
    if (!x)
        return nullptr;
    // Without arguments there are two elements, both whole zeros.
    x->count = (int16_t)(argc ? argc : 2);
    x->elements = (atom*)sysmem_newptr(x->count * sizeof(atom));
    // Cleared so that pack_free can tell which proxies were made. One slot more than needed is
    // allocated, which keeps the size above zero for a single element.
    x->proxies = (void**)sysmem_newptrclear(x->count * sizeof(void*));
    if (!x->elements || !x->proxies) {
        freeobject(x);
        return nullptr;
    }
    for (long i = 0; i < x->count; ++i)
        x->elements[i] = argc ? first_value(argv[i]) : long_value(0);
    // The rightmost inlet is made first. The proxy for inlet i sits in slot i - 1, as the first
    // inlet has none.
    for (long i = x->count - 1; i > 0; --i)
        x->proxies[i - 1] = proxy_new(x, i, nullptr);
    x->out = outlet_new(x, nullptr);
    return x;
}

// Values beyond the last element are dropped: with three elements, four values from inlet 1 set
// elements 1 and 2 and the other two are ignored.
static void store_from(pack* x, long first, long argc, const atom* argv) {
    for (long i = 0; i < argc && first + i < x->count; ++i)
        store_value(x->elements[first + i], argv[i]);
}

// What comes back while the list is sent may change the elements, so a copy goes out. Member by
// member: an atom read as a whole would have to wait until the value just stored in it is in
// memory.
template <class Send> static void with_message(pack* x, Send send) {
    // Up to 32 elements fit here on the stack; longer lists get memory that atom_dynamic_end
    // releases.
    atom room[32];
    const long count = x->count;
    atom* copy = atom_dynamic_start(room, std::size(room), count);
    if (!copy)
        return object_error(x, "out of memory");
    const atom* const elements = x->elements;
    for (long i = 0; i < count; ++i) {
        copy[i].type = elements[i].type;
        // as_long stands for the whole union here, so the bits of a float or a symbol pointer are
        // carried over unchanged.
        copy[i].value.as_long = elements[i].value.as_long;
    }
    // A leading symbol becomes the selector: foo 1 2 goes out as the message foo with two
    // arguments, 1 2 3 as a list of three.
    if (copy[0].type == ATYPE_SYM)
        send(copy[0].value.as_sym, (short)(count - 1), copy + 1);
    else
        send(ps_list, (short)count, copy);
    // From the send onward x is not touched, since the receiver may have freed it.
    atom_dynamic_end(room, copy);
}

static void output(pack* x) {
    with_message(x, [out = x->out](symbol* selector, short argc, atom* argv) {
        if (selector == ps_list) // known as a rule, where this is inlined
            outlet_list(out, selector, argc, argv);
        else
            outlet_anything(out, selector, argc, argv);
    });
}

// Only the first inlet causes output, and the value is stored before that, so the list already
// contains it.
static void store_one(pack* x, const atom& value) {
    const long inlet = proxy_getinlet(x);
    store_from(x, inlet, 1, &value);
    if (!inlet)
        output(x);
}

static void pack_bang(pack* x) {
    if (!proxy_getinlet(x))
        output(x);
}

static void pack_int(pack* x, long n) {
    store_one(x, long_value(n));
}

static void pack_float(pack* x, double value) {
    store_one(x, float_value(value));
}

static void pack_symbol(pack* x, symbol* name) {
    store_one(x, symbol_value(name));
}

// Begins at the inlet that got the message and sends nothing, even at the first one.
static void pack_set(pack* x, symbol*, long argc, atom* argv) {
    store_from(x, proxy_getinlet(x), argc, argv);
}

// pack_bang checks the inlet again, so a list at another inlet is stored silently.
static void pack_list(pack* x, symbol*, long argc, atom* argv) {
    pack_set(x, nullptr, argc, argv);
    pack_bang(x);
}

static void pack_anything(pack* x, symbol* selector, long argc, atom* argv) {
    if (selector == ps_list)
        return pack_list(x, selector, argc, argv);
    // The arguments must be stored before the selector, because store_one may send at once. With
    // foo 1 2 at the first inlet, 1 and 2 go to the second and third elements, then foo to the
    // first, and the full list goes out.
    store_from(x, proxy_getinlet(x) + 1, argc, argv);
    store_one(x, symbol_value(selector));
}

static void pack_send(pack* x, symbol*, long argc, atom* argv) {
    if (proxy_getinlet(x))
        return;
    // Goes to the named receiver instead of the outlet. Without a receiver nothing is sent.
    if (void* receiver = named_receiver(x, argc, argv))
        with_message(x, [=](symbol* selector, short count, atom* atoms) {
            typedmess(receiver, selector, count, atoms);
        });
}

static void pack_nth(pack* x, long n) {
    // Counts from 1, so "nth 2" sends elements[1]; numbers outside the list are ignored.
    if (n < 1 || n > x->count)
        return;
    atom element = x->elements[n - 1];
    outlet_atoms(x->out, 1, &element);
}

static void pack_preset(pack* x) {
    binbuf* const preset = preset_being_stored();
    if (!preset)
        return;
    // Three atoms come before the elements: the object, its class name and the selector "list".
    // Two elements thus make a message of five.
    const long count = x->count + 3;
    auto* message = (atom*)sysmem_newptr(count * sizeof(atom));
    if (!message)
        return;
    message[0] = {ATYPE_OBJ, {.as_obj = x}};
    message[1] = symbol_value(object_classname(x));
    message[2] = symbol_value(ps_list);
    std::copy_n(x->elements, x->count, message + 3);
    binbuf_insert(preset, nullptr, count, message);
    sysmem_freeptr(message);
}

static const char* type_name(const atom& element) {
    return element.type == ATYPE_LONG    ? "int"
           : element.type == ATYPE_FLOAT ? "float"
           : element.type == ATYPE_SYM   ? "symbol"
                                         : "???";
}

// index counts from 0 and the text from 1. For an inlet that does not exist, text is left as it
// was.
static void pack_assist(pack* x, void*, long kind, long index, char* text) {
    if (kind == ASSIST_OUTLET)
        write_answer(text, "Combined list from Inputs");
    else if (index == 0)
        write_answer(text, "%s to be Element 1 In List, Causes Output", type_name(x->elements[0]));
    else if (index > 0 && index < x->count)
        write_answer(text, "%s to be Element %ld In List", type_name(x->elements[index]),
                     index + 1);
}

extern "C" void pack_initclass() {
    zubclass* c = class_new("pack", (method)pack_new, (method)pack_free, sizeof(pack), nullptr,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)pack_bang, "bang", 0);
    class_addmethod(c, (method)pack_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)pack_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)pack_symbol, "symbol", ATYPE_SYM, 0);
    class_addmethod(c, (method)pack_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)pack_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)pack_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)pack_send, "send", ATYPE_GIMME, 0);
    class_addmethod(c, (method)pack_nth, "nth", ATYPE_LONG, 0);
    class_addmethod(c, (method)pack_preset, "preset", 0);
    class_addmethod(c, (method)pack_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    // Values are put back through store_from without output. It reads as many atoms as there are
    // elements, so both functions must agree on the count.
    class_keepvalues<pack>(
        c, [](auto* x) { return std::vector(x->elements, x->elements + x->count); },
        [](auto* x, const atom* values) { store_from(x, 0, x->count, values); });
    s_pack_class = c;
    class_register("box"_sym, c);
    // Typing "list" as an object name makes this same class.
    class_alias(c, ps_list);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
