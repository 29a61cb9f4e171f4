// expr: a formula over what its inlets got.
#include "zub/expr.h"

#include "objects/expression.h"
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <utility>

// Runs a compiled formula, either for other code through expr_new and expr_eval or as a box with
// inlets. Both ways go through compile, where ex_new turns the text into nodes and gives the
// inputs their kinds. In the box, messages to the other inlets only store a value in x->inputs,
// while the left inlet also evaluates, on a copy of the inputs. expr_eval takes its values from
// its arguments and leaves the stored ones alone. expr_initclass must run first, since compile
// allocates from s_expr_class.
constexpr long text_size = 256;

static zubclass* s_expr_class;

extern "C" zubclass* expr_getclass() {
    return s_expr_class;
}

// This also runs for an expr that ex_new refused, so the nodes must be fit to free even then.
static void expr_free(expr* x) {
    sysmem_freeptr(x->nodes);
}

// Without inlets and outlets.
static expr* compile(long argc, const atom* argv, char* text) {
    auto* x = (expr*)object_alloc(s_expr_class);
    // The text is filled in even if the allocation failed, because expr_new shows it in its error
    // message.
    argstostr(argc, argv, text, text_size);
    if (x && ex_new(x, text)) {
        freeobject(x);
        return nullptr;
    }
    return x;
}

// The caller must provide room for EXPR_INPUTS atoms, and only their types are set. The caller
// owns the expr that is returned.
expr* expr_new(long argc, const atom* argv, atom* inputs) {
    char text[text_size] = "";
    expr* x = compile(argc, argv, text);
    if (!x) {
        post("bad expression %s", text);
        return nullptr;
    }
    for (int i = 0; i < EXPR_INPUTS; ++i) {
        const long kind = x->inputs[i].kind;
        if (kind && (kind < EX_INT_INPUT || kind > EX_SIGNAL_INPUT)) {
            object_error(x, "expr: bad type (%lx) inlet = %d", kind, i);
            freeobject(x);
            return nullptr;
        }
        // Kinds are numbered from EX_INT_INPUT: that one gives 1, the next gives 2, and an unused
        // input gives 0. The order of the kinds therefore matters here.
        inputs[i].type = (int16_t)(kind ? kind - EX_INT_INPUT + 1 : 0);
    }
    return x;
}

// An input keeps its kind whatever is stored.
static void atoex(const atom& from, ex_ex& to) {
    // Nothing is converted. A long offered to a float input doesn't fit, and the input keeps the
    // value it had.
    const bool fits = (from.type == ATYPE_LONG && to.kind == EX_INT_INPUT) ||
                      (from.type == ATYPE_FLOAT && to.kind == EX_FLOAT_INPUT) ||
                      (from.type == ATYPE_SYM && to.kind == EX_TABLE_INPUT);
    // The members of the value share their storage, so copying the long also carries a float or a
    // symbol.
    if (fits)
        to.value.as_long = from.value.as_long;
}

static void extoa(expr* x, const ex_ex& from, atom* to) {
    switch (from.kind) {
    case EX_INT:
        *to = long_value(from.value.as_long);
        break;
    case EX_FLOAT:
        *to = float_value(from.value.as_float);
        break;
    case EX_SYMBOL:
        *to = symbol_value(from.value.as_sym);
        break;
    case EX_END:
        *to = {};
        break;
    // An unknown kind is reported and becomes 0, and expr_eval still returns 1.
    default:
        object_error(x, "extoa: unknown expr type %ld", (long)from.kind);
        *to = long_value(0);
    }
}

long expr_eval(expr* x, long argc, const atom* argv, atom* result) {
    if (!x || object_isnogood(x) || header_class(x) != s_expr_class) {
        post("invalid object for expr_eval");
        return 0;
    }
    ex_ex inputs[EXPR_INPUTS];
    for (long i = 0; i < EXPR_INPUTS; ++i) {
        // Each input starts at 0 with the kind from the formula. Inputs without an argument, or
        // with one of the wrong type, are evaluated as 0.
        inputs[i] = {{0}, x->inputs[i].kind};
        if (i < argc)
            atoex(argv[i], inputs[i]);
    }
    ex_ex value;
    if (!ex_eval(x, inputs, x->nodes, &value))
        return 0;
    extoa(x, value, result);
    return 1;
}

// The box.

static void* c_expr_new(symbol*, long argc, atom* argv) {
    if (!argc) {
        // There is no expr yet that could report the error, so the box being made does it.
        object_error(box_being_made(), "missing an expression");
        return nullptr;
    }
    char text[text_size] = "";
    expr* x = compile(argc, argv, text);
    if (!x)
        return nullptr;
    bool added = false;
    // Runs from right to left, because each new inlet is placed to the left of those before it. It
    // stops at 1, since input 0 is the inlet that the box has anyway.
    for (int i = EXPR_INPUTS - 1; i > 0; --i) {
        switch (const int64_t kind = x->inputs[i].kind) {
        case EX_END:
            // For a formula with $i1 and $f3, the unused inputs above the third are skipped. The
            // third gets a float inlet, and the unused second then gets an int inlet, so that the
            // third stays in its place.
            if (!added)
                continue; // only the ones between others are needed
            [[fallthrough]];
        case EX_INT_INPUT:
            // The symbol at i - 1 is the one that add_inlets ties to input i, so a number sent to
            // this inlet lands in the input of the same index.
            inlet4(x, x, "int", g_expr_fixsyms[i - 1]);
            break;
        case EX_FLOAT_INPUT:
            inlet4(x, x, "float", g_expr_floatsyms[i - 1]);
            break;
        case EX_TABLE_INPUT:
            inlet4(x, x, "symbol", g_expr_symsyms[i - 1]);
            break;
        default:
            object_error(x, "bad type (%lx) inlet = %d\n", (long)kind, i);
            // Such an input gets no inlet and doesn't count as added, so unused ones to its left
            // may still be skipped.
            continue;
        }
        added = true;
    }
    x->out = outlet_new(x, nullptr);
    return x;
}

// What one evaluation reads. Others may store meanwhile: the formula must not see half of that.
struct Inputs {
    explicit Inputs(const expr* x) {
        // Each value is loaded whole, though two of them may come from different moments. The kind
        // needs no atomic load, as storing changes only the value.
        for (int i = 0; i < EXPR_INPUTS; ++i)
            all[i] = {{__atomic_load_n(&x->inputs[i].value.as_long, __ATOMIC_RELAXED)},
                      x->inputs[i].kind};
    }
    ex_ex all[EXPR_INPUTS];
};

static void keep(expr* x, int input, const ex_ex& slot) {
    __atomic_store_n(&x->inputs[input].value.as_long, slot.value.as_long, __ATOMIC_RELAXED);
}

// The stores count inputs from 0, the console from 1. They change the slot that they are given.

static void take_long(expr* x, int input, ex_ex& slot, long n) {
    if (slot.kind == EX_INT_INPUT)
        slot.value.as_long = n;
    else if (slot.kind == EX_FLOAT_INPUT)
        slot.value.as_float = (double)n;
    else if (slot.kind && input)
        object_error(x, "expr_integer: bad type for inlet %d", input + 1);
}

static void take_float(expr* x, int input, ex_ex& slot, double value) {
    if (slot.kind == EX_INT_INPUT)
        slot.value.as_long = float_to_long(value);
    else if (slot.kind == EX_FLOAT_INPUT)
        slot.value.as_float = value;
    else if (slot.kind && input)
        object_error(x, "expr_flt: bad type for inlet %d", input + 1);
}

static void take_list(expr* x, int input, ex_ex& slot, long argc, const atom* argv) {
    // An empty list leaves the slot as it was. Of a longer one only the first atom counts.
    if (!argc || !slot.kind)
        return;
    if (slot.kind == EX_TABLE_INPUT) {
        if (argv->type == ATYPE_SYM)
            slot.value.as_sym = argv->value.as_sym;
        else
            object_error(x, "list: inlet %d expects a symbol", input + 1);
    } else if (input) {
        object_error(x, "list: bad type for inlet %d", input + 1);
    } else if (argv->type == ATYPE_SYM) {
        object_error(x, "set: bad type for inlet %d", input + 1);
    } else if (slot.kind == EX_INT_INPUT) {
        slot.value.as_long = long_of(*argv);
    } else if (slot.kind == EX_FLOAT_INPUT) {
        slot.value.as_float = float_of(*argv);
    }
}

// `take` is one of the three above.
template <class Take> static void store(expr* x, const char* name, int input, Take take) {
    if (input >= EXPR_INPUTS)
        return object_error(x, "%s: inlet out of range %d", name, input + 1);
    // The change is made on a copy and written back in one store, so another thread sees the old
    // value or the new one. After an error the old value is written back.
    ex_ex slot = x->inputs[input];
    take(slot);
    keep(x, input, slot);
}

static void expr_integer(expr* x, int input, long n) {
    store(x, "expr_integer", input, [=](ex_ex& slot) { take_long(x, input, slot, n); });
}

static void expr_flt(expr* x, int input, double value) {
    store(x, "expr_flt", input, [=](ex_ex& slot) { take_float(x, input, slot, value); });
}

static void expr_lst(expr* x, int input, long argc, const atom* argv) {
    store(x, "list", input, [=](ex_ex& slot) { take_list(x, input, slot, argc, argv); });
}

static void evaluate(expr* x, const Inputs& inputs) {
    ex_ex result;
    // If the evaluation fails, nothing is sent out.
    if (!ex_eval(x, inputs.all, x->nodes, &result))
        return;
    if (result.kind == EX_INT)
        outlet_int(x->out, result.value.as_long);
    else if (result.kind == EX_FLOAT)
        outlet_float(x->out, result.value.as_float);
    else
        object_error(x, "bang: unrecognized result %ld", (long)result.kind);
}

static void expr_bang(expr* x) {
    evaluate(x, Inputs(x));
}

static void expr_int(expr* x, long n) {
    Inputs inputs(x);
    // The number goes into the copy and from there into the box. This evaluation uses it even if
    // another thread stores into input 0 in between.
    take_long(x, 0, inputs.all[0], n);
    keep(x, 0, inputs.all[0]);
    evaluate(x, inputs);
}

static void expr_float(expr* x, double value) {
    Inputs inputs(x);
    take_float(x, 0, inputs.all[0], value);
    keep(x, 0, inputs.all[0]);
    evaluate(x, inputs);
}

static void expr_symbol(expr* x, symbol*, long argc, atom* argv) {
    Inputs inputs(x);
    take_list(x, 0, inputs.all[0], argc, argv);
    keep(x, 0, inputs.all[0]);
    evaluate(x, inputs);
}

static void expr_set(expr* x, symbol*, long argc, atom* argv) {
    // Stores the last atom first and doesn't evaluate, so "set" changes the inputs without any
    // output.
    for (long i = argc; i-- > 0;) {
        // Indexes past the end all become EXPR_INPUTS, which store reports as out of range. A list
        // with two atoms too many gives two such errors.
        const int input = (int)std::min(i, (long)EXPR_INPUTS);
        if (argv[i].type == ATYPE_LONG)
            expr_integer(x, input, argv[i].value.as_long);
        else if (argv[i].type == ATYPE_FLOAT)
            expr_flt(x, input, argv[i].value.as_float);
        else
            expr_lst(x, input, 1, &argv[i]);
    }
}

// The message name alone tells which inlet was used, so each input needs a function of its own.
template <int input> static void expr_in(expr* x, long n) {
    expr_integer(x, input, n);
}

template <int input> static void expr_ft(expr* x, double value) {
    expr_flt(x, input, value);
}

template <int input> static void expr_sm(expr* x, symbol*, long argc, atom* argv) {
    expr_lst(x, input, argc, argv);
}

template <int... i> static void add_inlets(zubclass* c, std::integer_sequence<int, i...>) {
    (class_addmethod(c, (method)expr_in<i + 1>, g_expr_fixsyms[i], ATYPE_LONG, 0), ...);
    (class_addmethod(c, (method)expr_ft<i + 1>, g_expr_floatsyms[i], ATYPE_FLOAT, 0), ...);
    (class_addmethod(c, (method)expr_sm<i + 1>, g_expr_symsyms[i], ATYPE_GIMME, 0), ...);
}

static void expr_assist(expr*, void*, long kind, long index, char* text) {
    if (kind == ASSIST_OUTLET)
        write_answer(text, " Expression Result");
    else if (index == 0)
        write_answer(text, " Evaluate Expression, int $i1, float $f1, table $s1");
    else
        write_answer(text, "int $i%ld, float $f%ld, table $s%ld", index + 1, index + 1, index + 1);
}

extern "C" void expr_initclass() {
    zubclass* c = class_new("expr", (method)c_expr_new, (method)expr_free, sizeof(expr), nullptr,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)expr_bang, "bang", 0);
    class_addmethod(c, (method)expr_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)expr_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)expr_symbol, "symbol", ATYPE_GIMME, 0);
    class_addmethod(c, (method)expr_set, "set", ATYPE_GIMME, 0);
    // The sequence runs from 0 to EXPR_INPUTS - 1 and is shifted by one, so the last three methods
    // are for input EXPR_INPUTS, which store refuses.
    add_inlets(c, std::make_integer_sequence<int, EXPR_INPUTS>());
    class_addmethod(c, (method)expr_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_keepvalues<expr>(
        c,
        [](auto* x) {
            std::vector<atom> values;
            // A table input without a symbol is kept as a long. When the values return, atoex
            // finds that it doesn't fit and leaves the input as it is.
            for (const ex_ex& each : x->inputs)
                values.push_back(each.kind == EX_FLOAT_INPUT ? float_value(each.value.as_float)
                                 : each.kind == EX_TABLE_INPUT && each.value.as_sym
                                     ? symbol_value(each.value.as_sym)
                                     : long_value(each.value.as_long));
            return values;
        },
        [](auto* x, const atom* values) {
            // Expects as many atoms as were kept, one for each input. The kinds come from the
            // formula, so a value whose type no longer matches is passed over.
            for (int i = 0; i < EXPR_INPUTS; ++i)
                atoex(values[i], x->inputs[i]);
        });
    s_expr_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
