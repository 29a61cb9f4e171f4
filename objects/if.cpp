// if: sends one thing when a condition holds, and another when it doesn't.
#include "kernel/text/evaluate.h"
#include "objects/expression.h"
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/binbuf.h"

#include <algorithm>
#include <vector>

// Evaluates a condition over numbered inputs and sends the message after "then" or after "else".
// ifthen_new splits the arguments at those words and turns input symbols in both messages into
// dollar atoms, so the condition and the messages draw on the same inputs. Later inlets just
// store; the left one stores and then runs ifthen_bang, which evaluates and sends. The kinds of
// the inputs are settled at creation and decide what a store converts or refuses. The enum's
// numbers are compared with atom types and by order, so they can't be rearranged freely.
enum : int8_t { INPUT_UNUSED, INPUT_INT, INPUT_FLOAT, INPUT_SYMBOL, INPUT_SIGNAL };

// What is sent when the condition holds, or when it doesn't.
struct ifthen_part {
    binbuf* message; // null: there is no such part
    outlet* out;     // null when the message names its receiver
};

struct ifthen {
    object ob;
    expr* condition;
    ifthen_part then_part;
    ifthen_part else_part;
    // The highest input number in use, not a tally: with $i3 alone it is 3. It is at least 1.
    long count; // of the inputs in use
    int8_t types[EXPR_INPUTS];
    atom inputs[EXPR_INPUTS]; // also the arguments of both parts
};

static zubclass* s_ifthen_class;

// Any of the three may be null: there may be no else part, and ifthen_new frees a half-built
// object when the condition can't be made. The fields must therefore start out as null.
static void ifthen_free(ifthen* x) {
    for (void* owned :
         {(void*)x->then_part.message, (void*)x->else_part.message, (void*)x->condition})
        if (owned)
            freeobject(owned);
}

// The number of the input that a symbol such as "$f2" stands for, from 1; 0 for other atoms.
static long input_number(const atom& value, int8_t* type) {
    if (value.type != ATYPE_SYM)
        return 0;
    const char* name = value.value.as_sym->name;
    if (name[0] != '$')
        return 0;
    switch (name[1]) {
    case 'i':
        *type = INPUT_INT;
        break;
    case 'f':
        *type = INPUT_FLOAT;
        break;
    case 's':
        *type = INPUT_SYMBOL;
        break;
    default:
        return 0;
    }
    // One digit is read, so "$f2" gives 2 and "$i0" or a bare "$i" gives 0. The type may have been
    // written even when 0 is returned, so callers must test the number first.
    return name[2] >= '1' && name[2] <= '9' ? name[2] - '0' : 0;
}

// The value none covers both a message that names its receiver and a missing else part.
enum class part_outlet { none, first, second };

// Stores the part and returns where it goes.
static part_outlet ifthen_initmsg(ifthen* x, ifthen_part* part, const atom* first,
                                  const atom* end) {
    // A copy, because words are replaced and removed below.
    std::vector<atom> message(first, end);
    part_outlet out = part_outlet::first;
    if (!message.empty() && message[0].type == ATYPE_SYM) {
        if (message[0].value.as_sym == "send"_sym) {
            // The semicolon makes the next atom the receiver: "send foo 1" becomes "; foo 1",
            // which needs no outlet.
            message[0] = {ATYPE_SEMI, {}};
            out = part_outlet::none;
        } else if (message[0].value.as_sym == "out2"_sym) {
            // The word just picks the outlet and must not be sent with the message.
            message.erase(message.begin());
            out = part_outlet::second;
        }
    }
    for (atom& value : message) {
        int8_t type;
        const long number = input_number(value, &type);
        if (!number)
            continue;
        value = {ATYPE_DOLLAR, {.as_long = number}};
        // The first use decides the kind: the condition comes before then, and then before else.
        // If the condition has $i1, a later $f1 still reads an int.
        if (!x->types[number - 1])
            x->types[number - 1] = type;
        // Inputs that appear only in a message need an inlet too: $i1 in the condition and $f2
        // after then raise the count from 1 to 2.
        x->count = std::max(x->count, number);
    }
    part->message = binbuf_new();
    if (part->message)
        binbuf_set(part->message, nullptr, (long)message.size(), message.data());
    return out;
}

// Returns end when the word is missing, so callers can also use the result as the end of a range.
static const atom* find_word(const atom* first, const atom* end, symbol* word) {
    return std::find_if(first, end, [word](const atom& value) {
        return value.type == ATYPE_SYM && value.value.as_sym == word;
    });
}

static void* ifthen_new(symbol*, long argc, atom* argv) {
    const atom* const end = argv + argc;
    const atom* const then_word = find_word(argv, end, "then"_sym);
    if (then_word == end) {
        object_error(box_being_made(), "if: missing then");
        return nullptr;
    }
    auto* x = (ifthen*)object_alloc(s_ifthen_class);
    if (!x)
        return nullptr;
    // The atoms before "then" form the condition. expr_new leaves the kind of each input in the
    // type field of x->inputs, where the loop below picks it up.
    x->condition = expr_new(then_word - argv, argv, x->inputs);
    if (!x->condition) {
        freeobject(x);
        return nullptr;
    }
    x->count = 1;
    for (int i = 0; i < EXPR_INPUTS; ++i) {
        // The kind must be saved first, because the next line overwrites the atom with a starting
        // zero.
        x->types[i] = (int8_t)x->inputs[i].type;
        x->inputs[i] = x->types[i] == INPUT_FLOAT ? float_value(0) : long_value(0);
        if (x->types[i])
            x->count = i + 1;
    }

    // The search starts at "then", so an earlier "else" stays in the condition. With no "else",
    // the then part runs to the end.
    const atom* const else_word = find_word(then_word, end, "else"_sym);
    const part_outlet yes = ifthen_initmsg(x, &x->then_part, then_word + 1, else_word);
    const part_outlet no =
        else_word == end ? part_outlet::none : ifthen_initmsg(x, &x->else_part, else_word + 1, end);
    // Both parts must be read before any outlet is made. The second outlet comes first because new
    // ones are added at the left.
    outlet* second =
        yes == part_outlet::second || no == part_outlet::second ? outlet_new(x, nullptr) : nullptr;
    // Also made when out2 is the only outlet used, so that out2 stays the second one from the
    // left.
    outlet* first =
        yes != part_outlet::none || no != part_outlet::none ? outlet_new(x, nullptr) : nullptr;
    const auto choose = [=](part_outlet out) {
        return out == part_outlet::none ? nullptr : out == part_outlet::first ? first : second;
    };
    x->then_part.out = choose(yes);
    x->else_part.out = choose(no);

    // Made from right to left, as new inlets go in at the left; input 0 is the object's own inlet.
    // Unused inputs in a gap get an int inlet, so with $i3 alone there are three inlets. Signal
    // inputs are skipped. Input i takes word i - 1, matching add_inlets.
    for (long i = x->count - 1; i > 0; --i) {
        if (x->types[i] == INPUT_FLOAT)
            inlet4(x, x, "float", g_expr_floatsyms[i - 1]);
        else if (x->types[i] == INPUT_SYMBOL)
            inlet4(x, x, "symbol", g_expr_symsyms[i - 1]);
        else if (x->types[i] != INPUT_SIGNAL)
            inlet4(x, x, "int", g_expr_fixsyms[i - 1]);
    }
    return x;
}

static void ifthen_bang(ifthen* x) {
    atom result;
    // If the evaluation fails, neither part is sent.
    if (!expr_eval(x->condition, x->count, x->inputs, &result))
        return;
    const ifthen_part& part = result.value.as_long ? x->then_part : x->else_part;
    // The inputs fill the dollar atoms at this moment, so the message carries the current values.
    if (part.message)
        binbuf_eval_dynamic(part.message, EXPR_INPUTS, x->inputs, part.out, 0);
}

// Stores what fits; `input` counts from 0.
static void store_int(ifthen* x, int input, long n) {
    // add_inlets also makes handlers for the input just past the end, and this check stops them.
    if (input >= EXPR_INPUTS)
        return;
    // An int sent to a float input is converted; symbol and signal inputs keep what they had.
    if (x->types[input] == INPUT_FLOAT)
        x->inputs[input] = float_value((double)n);
    else if (x->types[input] <= INPUT_INT)
        x->inputs[input] = long_value(n);
}

static void store_float(ifthen* x, int input, double value) {
    if (input >= EXPR_INPUTS)
        return;
    // An int input converts the number, while an unused one keeps the float as it is.
    if (x->types[input] == INPUT_INT)
        x->inputs[input] = long_value(float_to_long(value));
    else if (x->types[input] == INPUT_FLOAT || !x->types[input])
        x->inputs[input] = float_value(value);
}

// Fills inputs from `first` to the right. A list of 4 5 starting at 0 sets the first two and
// leaves the rest; atoms beyond the last input are ignored.
static void ifthen_lst(ifthen* x, int first, long argc, const atom* argv) {
    for (int i = first; i < EXPR_INPUTS && i - first < argc; ++i) {
        const atom& value = argv[i - first];
        const int type = x->types[i];
        // An unused input takes an atom of any type. A mismatch that can't be converted is
        // reported and the old value stays, but the loop goes on with the next atom.
        if (!type || type == value.type)
            x->inputs[i] = value;
        else if (type == INPUT_INT && value.type == ATYPE_FLOAT)
            x->inputs[i] = long_value(float_to_long(value.value.as_float));
        else if (type == INPUT_FLOAT && value.type == ATYPE_LONG)
            x->inputs[i] = float_value((double)value.value.as_long);
        else
            object_error(x, "type conflict, %d, if %d, in %d", i, type, (int)value.type);
    }
}

static void ifthen_int(ifthen* x, long n) {
    store_int(x, 0, n);
    ifthen_bang(x);
}

static void ifthen_float(ifthen* x, double value) {
    store_float(x, 0, value);
    ifthen_bang(x);
}

static void ifthen_set(ifthen* x, symbol*, long argc, atom* argv) {
    ifthen_lst(x, 0, argc, argv);
}

static void ifthen_symbol(ifthen* x, symbol*, long argc, atom* argv) {
    ifthen_lst(x, 0, argc, argv);
    ifthen_bang(x);
}

// The input number is part of the function, since the method is not told which inlet was used. It
// counts from 0, so ifthen_in<2> stores $i3.
template <int input> static void ifthen_in(ifthen* x, long n) {
    store_int(x, input, n);
}

template <int input> static void ifthen_ft(ifthen* x, double value) {
    store_float(x, input, value);
}

template <int input> static void ifthen_sm(ifthen* x, symbol*, long argc, atom* argv) {
    // At most one atom is taken, so a longer message doesn't spill into the inputs further right.
    ifthen_lst(x, input, std::min(argc, 1L), argv);
}

// Ties word i to input i + 1, because input 0 is served by the plain int, float and symbol
// methods.
template <int... i> static void add_inlets(zubclass* c, std::integer_sequence<int, i...>) {
    (class_addmethod(c, (method)ifthen_in<i + 1>, g_expr_fixsyms[i], ATYPE_LONG, 0), ...);
    (class_addmethod(c, (method)ifthen_ft<i + 1>, g_expr_floatsyms[i], ATYPE_FLOAT, 0), ...);
    (
        [c] {
            if (i + 1 < EXPR_INPUTS)
                class_addmethod(c, (method)ifthen_sm<i + 1>, g_expr_symsyms[i], ATYPE_GIMME, 0);
        }(),
        ...);
}

static void ifthen_assist(ifthen*, void*, long kind, long index, char* text) {
    if (kind == ASSIST_INLET)
        write_answer(text, "int = $i%ld, float = $f%ld", index + 1, index + 1);
    else
        write_answer(text, index ? " Message if \"out2\" Follows then or else"
                                 : " Message Following \"then\" or \"else\"");
}

extern "C" void ifthen_initclass() {
    zubclass* c = class_new("if", (method)ifthen_new, (method)ifthen_free, sizeof(ifthen), nullptr,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)ifthen_bang, "bang", 0);
    class_addmethod(c, (method)ifthen_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)ifthen_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)ifthen_symbol, "symbol", ATYPE_GIMME, 0);
    class_addmethod(c, (method)ifthen_set, "set", ATYPE_GIMME, 0);
    add_inlets(c, std::make_integer_sequence<int, EXPR_INPUTS>());
    class_addmethod(c, (method)ifthen_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    // Saves every input, used or not, and copies the atoms back without converting them or sending
    // anything.
    class_keepvalues<ifthen>(
        c, [](auto* x) { return std::vector(x->inputs, x->inputs + EXPR_INPUTS); },
        [](auto* x, const atom* values) { std::copy_n(values, EXPR_INPUTS, x->inputs); });
    s_ifthen_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
