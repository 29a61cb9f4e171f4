// select: a bang for each input that equals one of its arguments.
#include "objects/constructors.h"
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstddef>

struct select_object {
    object ob;
    outlet* reject;
    void** proxies;   // inlet i + 1 changes value i
    outlet** outlets; // from the left
    atom* values;
    // At least 1: without values in the box there is a single 0.
    long count;
    int8_t loose; // floats match ints with their whole part
    int8_t exact; // ints and floats are compared as floats
};

static zubclass* s_select_class;

// The null checks allow for an object whose arrays were only partly made when select_new gave up.
static void select_free(select_object* x) {
    for (long i = 0; x->proxies && i < x->count; ++i)
        if (x->proxies[i])
            freeobject(x->proxies[i]);
    sysmem_freeptr(x->proxies);
    sysmem_freeptr(x->outlets);
    sysmem_freeptr(x->values);
}

void* select_new(symbol*, long argc, atom* argv) {
    auto* x = (select_object*)object_alloc(s_select_class);
    if (!x)
        return nullptr;
    // Taken from the full argument count, before attributes are told apart from values. A box with
    // nothing typed in it starts loose; one with any argument does not.
    x->loose = !argc;
    // Counts the values that stand before the first attribute, so "1 2 @exact 1" gives 2.
    const long given = attr_args_offset((short)argc, argv);
    x->count = std::max(given, 1L);
    x->proxies = (void**)sysmem_newptrclear(x->count * sizeof(void*));
    x->outlets = (outlet**)sysmem_newptrclear(x->count * sizeof(outlet*));
    // Needs no clearing, as the loop below fills every slot before anything reads it.
    x->values = (atom*)sysmem_newptr(x->count * sizeof(atom));
    if (!x->proxies || !x->outlets || !x->values) {
        freeobject(x);
        return nullptr;
    }
    x->reject = outlet_new(x, nullptr);
    // Goes from right to left, after the reject outlet, so that outlet i ends up in the place of
    // value i.
    for (long i = x->count; i-- > 0;) {
        x->values[i] = given ? argv[i] : long_value(0);
        x->proxies[i] = proxy_new(x, i + 1, nullptr);
        x->outlets[i] = bangout(x);
    }
    // Comes last, when the arrays and outlets are in place, so an attribute is set on a complete
    // object.
    attr_args_process(x, (short)argc, argv);
    return x;
}

// True means that the message came through a right inlet and is dealt with. A number that arrives
// this way also turns on loose unless exact is set: after 3.7 replaces a value, the int 3 matches
// it. Nothing but a restore of kept values turns loose off again.
static bool changes_value(select_object* x, const atom& value) {
    const long inlet = proxy_getinlet(x);
    if (inlet > 0 && inlet <= x->count) {
        x->values[inlet - 1] = value;
        if (is_number(value) && !x->exact)
            x->loose = 1;
    }
    return inlet;
}

// Stops at the first match, so of two equal values only the left one gives a bang. Nothing is read
// from x after the bang, which may have led to its deletion.
template <class Match> static bool bang_first(select_object* x, Match matches) {
    for (long i = 0; i < x->count; ++i)
        if (matches(x->values[i])) {
            outlet_bang(x->outlets[i]);
            return true;
        }
    return false;
}

// An int meets an int value directly. A float value counts only in exact mode, or in loose mode by
// its whole part: 3 then matches 3.7.
static void test_int(select_object* x, long n) {
    const bool exact = x->exact, loose = x->loose;
    const bool found = bang_first(x, [=](const atom& value) {
        if (exact)
            return atom_getfloat(&value) == (double)n;
        if (value.type == ATYPE_FLOAT)
            return loose && float_to_long(value.value.as_float) == n;
        return value.type == ATYPE_LONG && value.value.as_long == n;
    });
    if (!found)
        outlet_int(x->reject, n);
}

static void test_float(select_object* x, double number) {
    const bool exact = x->exact, loose = x->loose;
    // An int value is compared with this whole part even when loose is off, so 3.7 matches the
    // value 3. Two floats must be equal unless loose is set, when 3.2 also matches 3.7.
    const long whole = float_to_long(number);
    const bool found = bang_first(x, [=](const atom& value) {
        if (exact)
            return atom_getfloat(&value) == number;
        if (value.type == ATYPE_FLOAT)
            return value.value.as_float == number ||
                   (loose && float_to_long(value.value.as_float) == whole);
        return value.type == ATYPE_LONG && value.value.as_long == whole;
    });
    if (!found)
        outlet_float(x->reject, number);
}

// Leaves the reject outlet to the callers, because a symbol message and a plain word go out in
// different forms.
static bool test_symbol(select_object* x, symbol* name) {
    return bang_first(x, [=](const atom& value) {
        return value.type == ATYPE_SYM && value.value.as_sym == name;
    });
}

static void select_int(select_object* x, long n) {
    if (!changes_value(x, long_value(n)))
        test_int(x, n);
}

// Sets the first value without the side effect on loose that changes_value has.
static void select_in1(select_object* x, long n) {
    x->values[0] = long_value(n);
}

static void select_float(select_object* x, double value) {
    if (!changes_value(x, float_value(value)))
        test_float(x, value);
}

// What is not matched leaves as "symbol" followed by the name, so it keeps the form in which it
// came.
static void select_symbol(select_object* x, symbol* name) {
    atom value = symbol_value(name);
    if (!changes_value(x, value) && !test_symbol(x, name))
        outlet_anything(x->reject, ps_symbol, 1, &value);
}

static void select_bang(select_object* x) {
    // Tests the word "bang". When no value is that word, the reject outlet gives "symbol bang".
    select_symbol(x, ps_bang);
}

// Only the selector is tested, but a rejected message goes out with all its arguments.
static void select_anything(select_object* x, symbol* selector, long argc, atom* argv) {
    if (!changes_value(x, symbol_value(selector)) && !test_symbol(x, selector))
        outlet_anything(x->reject, selector, (short)argc, argv);
}

static void select_list(select_object* x, symbol*, long argc, atom* argv) {
    // Lists set nothing through the right inlets, unlike single numbers and words.
    if (!argc || proxy_getinlet(x))
        return;
    // Must happen before the test. In loose mode the list 5 5 first makes 5 the first value and
    // then matches it.
    if (x->loose && argc > 1)
        x->values[0] = argv[1];
    // From here on only the first element counts, and it alone leaves by the reject outlet when
    // nothing matches.
    if (argv[0].type == ATYPE_LONG)
        test_int(x, argv[0].value.as_long);
    else if (argv[0].type == ATYPE_FLOAT)
        test_float(x, argv[0].value.as_float);
    else
        select_anything(x, atom_getsym(&argv[0]), 0, nullptr);
}

static void select_assist(select_object* x, void*, long kind, long index, char* text) {
    // Inlet 1 belongs to value 0, while outlet 0 does. The outlet after the last value is the
    // reject outlet and falls out of the range tested below.
    const long shown = kind == ASSIST_INLET ? index - 1 : index;
    if (kind == ASSIST_INLET && index == 0)
        return write_answer(text, "Value to be Tested");
    if (shown < 0 || shown >= x->count)
        return write_answer(text, "Input if Input Doesn't Match");
    // The text is written into this local buffer, whose address and size are handed over, so there
    // is nothing to free.
    char value[2048] = "";
    char* room = value;
    long size = sizeof value;
    atom_gettext(1, &x->values[shown], &size, &room, 0);
    write_answer(
        text, kind == ASSIST_INLET ? "Set Value (%s) to Match" : "bang if Input Matches %s", value);
}

extern "C" void select_initclass() {
    zubclass* c = class_new("select", (method)select_new, (method)select_free,
                            sizeof(select_object), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)select_bang, "bang", 0);
    class_addmethod(c, (method)select_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)select_in1, "in1", ATYPE_LONG, 0);
    class_addmethod(c, (method)select_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)select_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)select_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)select_symbol, "symbol", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)select_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_addattr(c, attr_offset_new("exact", "char"_sym, 0, nullptr, nullptr,
                                     offsetof(select_object, exact)));
    class_attr_addattr_parse(c, "exact", "style", "symbol"_sym, 0, "onoff");
    class_attr_addattr_parse(c, "exact", "label", "symbol"_sym, 0, "\"Match Float Values\"");
    class_attr_addattr_parse(c, "exact", "category", "symbol"_sym, 0, "Behavior");
    class_attr_addattr_parse(c, "exact", "introduced", "symbol"_sym, 0, "8.0.0");
    class_attr_addattr_parse(c, "exact", "save", "long"_sym, 0, "2");
    class_attr_addattr_parse(c, "exact", "default", "long"_sym, 0, "0");
    // One atom more than there are values: loose goes last. The restoring function finds it at
    // index count, so both must keep that order.
    class_keepvalues<select_object>(
        c,
        [](auto* x) {
            std::vector all(x->values, x->values + x->count);
            all.push_back(long_value(x->loose));
            return all;
        },
        [](auto* x, const atom* all) {
            std::copy_n(all, x->count, x->values);
            x->loose = long_of(all[x->count]) != 0;
        });
    s_select_class = c;
    class_register("box"_sym, c);
    class_alias(c, "sel"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
