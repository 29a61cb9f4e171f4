// The operators: "+", "<", "&&" and so on. A float argument makes the float variant, for those that
// have one.
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/attr.h"
#include "zub/nametab.h"

#include <cmath>
#include <type_traits>

namespace {

// Does arithmetic, comparison and bit operations on two stored operands, once for whole numbers
// and, where an operator allows it, once for floats. Each operator is a struct of static functions
// that the shared templates take as a parameter. binop_new picks the variant by the type of the
// first argument. A number at the left inlet is stored and calculated at once by way of
// binop_bang, while the right inlet only stores, after new_right has adjusted the value. obj2_init
// must have made the classes before binop_new can allocate from them.
template <class Number> struct binop {
    object ob;
    outlet* out;
    Number left;
    Number right; // of a float "/" its reciprocal
};

// What is special about an operator: the right operand that it gets with its arguments, and later
// through its inlet.
struct usual {
    // Read at compile time by binop_new and add_classes. An operator that hides it with false gets
    // no float class.
    static constexpr bool has_floats = true;
    // Kept apart from new_right because the two can differ: the float "%" turns a zero argument
    // into 1 but takes a later zero as it is.
    template <class Number> static Number first_right(Number n) { return n; }
    template <class Number> static Number new_right(Number n) { return n; }
};

struct only_ints : usual {
    static constexpr bool has_floats = false;
};

// Whole numbers wrap around.
struct plus : usual {
    static constexpr const char *name = "+", *word = "plus";
    // Signed overflow is undefined in C++, so the sum is made with unsigned numbers: the largest
    // long plus 1 gives the smallest.
    static long result(long a, long b) { return (unsigned long)a + (unsigned long)b; }
    static double result(double a, double b) { return a + b; }
};

struct minus : usual {
    static constexpr const char *name = "-", *word = "minus";
    static long result(long a, long b) { return (unsigned long)a - (unsigned long)b; }
    static double result(double a, double b) { return a - b; }
};

struct times : usual {
    static constexpr const char *name = "*", *word = "times";
    static long result(long a, long b) { return (unsigned long)a * (unsigned long)b; }
    static double result(double a, double b) { return a * b; }
};

// The smallest number has no quotient by -1: it stays itself, without a remainder.
struct divide : usual {
    static constexpr const char *name = "/", *word = "div";
    // A zero divisor becomes 1, both here and at the inlet, so result never divides a whole number
    // by zero and "/" without an argument passes its left operand on.
    static long first_right(long n) { return n ? n : 1; }
    static long new_right(long n) { return n ? n : 1; }
    // The division is done once, when the operand is set, and each result is then only a
    // multiplication: "/ 4." stores 0.25, and 10. gives 2.5. A zero makes the reciprocal infinite.
    static double first_right(double x) { return 1 / x; }
    static double new_right(double x) { return 1 / x; }
    // The smallest long divided by -1 overflows, which stops the program on some processors.
    // Subtracting from 0 gives the same answer for other numbers, 7 to -7, and wraps for that one.
    static long result(long a, long b) { return b == -1 ? minus::result(0L, a) : a / b; }
    static double result(double a, double reciprocal) { return a * reciprocal; }
};

struct modulo : usual {
    static constexpr const char *name = "%", *word = "modulo";
    static long first_right(long n) { return n ? n : 1; }
    static long new_right(long n) { return n ? n : 1; }
    static double first_right(double x) { return x != 0 ? x : 1; }
    // Zero is kept here, and fmod by zero gives NaN.
    static double new_right(double x) { return x; }
    // Dividing by -1 leaves no remainder, so 0 is right for every a, and the smallest long never
    // reaches the overflowing division.
    static long result(long a, long b) { return b == -1 ? 0 : a % b; }
    static double result(double a, double b) { return fmod(a, b); }
};

// The result is a long for floats too, so a comparison always sends 0 or 1 as an int. binop_new
// relies on this return type when it picks the outlet.
#define COMPARISON(word_, operator_)                                                               \
    struct word_ : usual {                                                                         \
        static constexpr const char *name = #operator_, *word = #word_;                            \
        template <class Number> static long result(Number a, Number b) { return a operator_ b; }   \
    };
COMPARISON(greaterthan, >)
COMPARISON(greaterthaneq, >=)
COMPARISON(lessthan, <)
COMPARISON(lessthaneq, <=)
COMPARISON(equals, ==)
COMPARISON(notequals, !=)
#undef COMPARISON

#define INT_OPERATOR(type, word_, operator_)                                                       \
    struct type : only_ints {                                                                      \
        static constexpr const char *name = #operator_, *word = word_;                             \
        static long result(long a, long b) { return a operator_ b; }                               \
    };
INT_OPERATOR(logical_and, "logand", &&)
INT_OPERATOR(bitwise_and, "bitand", &)
INT_OPERATOR(logical_or, "logor", ||)
INT_OPERATOR(bitwise_or, "bitor", |)
#undef INT_OPERATOR

struct shiftright : only_ints {
    static constexpr const char *name = ">>", *word = "shiftright";
    // The count is taken modulo 64, as shifting by the full width or more, or by a negative count,
    // is undefined: 64 shifts by 0, 70 by 6 and -1 by 63. A negative left operand keeps its sign,
    // so -8 >> 1 is -4.
    static long result(long a, long b) { return a >> (b & 63); }
};

struct shiftleft : only_ints {
    static constexpr const char *name = "<<", *word = "shiftleft";
    // Shifted as unsigned, so bits that reach or pass the sign bit are no overflow.
    static long result(long a, long b) { return (unsigned long)a << (b & 63); }
};

// The return type of Operator::result chooses between the two overloads, which is how a float
// comparison ends up here.
inline void send(outlet* out, long result) {
    outlet_int(out, result);
}

inline void send(outlet* out, double result) {
    outlet_float(out, result);
}

// Leaves both operands as they are, so repeated bangs give the same result.
template <class Operator, class Number> void binop_bang(binop<Number>* x) {
    send(x->out, Operator::result(x->left, x->right));
}

// Serves both variants: in a float object 3 is stored as 3.0 before the calculation.
template <class Operator, class Number> void binop_int(binop<Number>* x, long n) {
    x->left = (Number)n;
    binop_bang<Operator>(x);
}

template <class Operator> void binop_float(binop<double>* x, double value) {
    x->left = value;
    binop_bang<Operator>(x);
}

template <class Operator> void binop_float_of_ints(binop<long>* x, double value) {
    binop_int<Operator>(x, float_to_long(value));
}

// Stores without sending; the next bang uses the value.
void binop_set_int(binop<long>* x, long n) {
    x->left = n;
}

void binop_set_float(binop<double>* x, double value) {
    x->left = value;
}

// Sends nothing. Going through new_right is what keeps a zero out of the whole-number "/" and "%".
template <class Operator> void binop_in1(binop<long>* x, long n) {
    x->right = Operator::new_right(n);
}

template <class Operator> void binop_ft1(binop<double>* x, double value) {
    x->right = Operator::new_right(value);
}

// Takes a plain object because it is shared by both variants and needs just the class name, so "+"
// reads "Result = Left + Right".
void binop_assist(object* x, void*, long kind, long index, char* text) {
    if (kind == ASSIST_OUTLET)
        write_answer(text, "Result = Left %s Right", object_classname(x)->name);
    else
        write_answer(text, "%s",
                     index == 0   ? "Set Left Operand, Trigger the Calculation"
                     : index == 1 ? "Set Right Operand"
                                  : "");
}

long binop_opname(object* x, char* text) {
    // The name goes in as an argument and not as the format, since for "%" it would be read as the
    // start of a conversion.
    write_answer(text, "%s", object_classname(x)->name);
    return 0;
}

template <class Operator> zubclass* s_int_class;
template <class Operator> zubclass* s_float_class; // null: there is none

template <class Operator> void* binop_new(symbol*, long argc, atom* argv) {
    // Without an argument the right operand is a whole 0, so "+" makes the int variant and "+ 5."
    // the float one. A symbol also leads to the int variant, with 0 handed to first_right.
    const atom right = argc > 0 ? argv[0] : long_value(0);
    if (right.type != ATYPE_FLOAT) {
        auto* x = (binop<long>*)object_alloc(s_int_class<Operator>);
        if (!x)
            return nullptr;
        x->right = Operator::first_right(right.type == ATYPE_LONG ? right.value.as_long : 0L);
        inlet4(x, x, "int", "in1");
        x->out = intout(x);
        attr_args_process(x, (short)argc, argv);
        return x;
    }
    if constexpr (!Operator::has_floats) {
        // There is no object yet at this point, so the error is reported for the box.
        object_error(box_being_made(), "int only");
        return nullptr;
    } else {
        auto* x = (binop<double>*)object_alloc(s_float_class<Operator>);
        if (!x)
            return nullptr;
        x->right = Operator::first_right(right.value.as_float);
        inlet4(x, x, "float", "ft1");
        // Asks for the type of the result without calculating: "+" gets a float outlet, "<" an int
        // outlet.
        x->out =
            std::is_same_v<decltype(Operator::result(0., 0.)), double> ? floatout(x) : intout(x);
        attr_args_process(x, (short)argc, argv);
        return x;
    }
}

template <class Operator> void add_class(zubclass* c) {
    class_addmethod(c, (method)binop_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_addmethod(c, (method)binop_opname, "opname", ATYPE_CANT, 0);
    c->filename = gensym(Operator::word);
    // Both variants are registered under the same name. Either one leads to binop_new, which
    // chooses the class itself.
    class_register("box"_sym, c);
    nametab_add(c->name, c->filename, ps_, nullptr);
}

void keep_ints(zubclass* c) {
    class_keepvalues<binop<long>>(
        c,
        [](auto* x) {
            return std::vector{long_value(x->left), long_value(x->right)};
        },
        [](auto* x, const atom* values) {
            x->left = long_of(values[0]);
            x->right = long_of(values[1]);
        });
}

// The right value is kept as it is stored, for "/" the reciprocal, and goes back without
// new_right. Passing it through would invert it a second time.
void keep_floats(zubclass* c) {
    class_keepvalues<binop<double>>(
        c,
        [](auto* x) {
            return std::vector{float_value(x->left), float_value(x->right)};
        },
        [](auto* x, const atom* values) {
            x->left = float_of(values[0]);
            x->right = float_of(values[1]);
        });
}

template <class Operator> void mkfix() {
    zubclass* c = class_new(Operator::name, (method)binop_new<Operator>, nullptr,
                            sizeof(binop<long>), nullptr, ATYPE_GIMME, 0);
    s_int_class<Operator> = c;
    class_addmethod(c, (method)binop_int<Operator, long>, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)binop_bang<Operator, long>, "bang", 0);
    class_addmethod(c, (method)binop_set_int, "set", ATYPE_LONG, 0);
    class_addmethod(c, (method)binop_float_of_ints<Operator>, "float", ATYPE_FLOAT, 0);
    // The name must match the one that binop_new gives to inlet4, and the argument type must match
    // the method's parameter. The same holds for "ft1" in mkflt.
    class_addmethod(c, (method)binop_in1<Operator>, "in1", ATYPE_LONG, 0);
    keep_ints(c);
    add_class<Operator>(c);
}

template <class Operator> void mkflt() {
    zubclass* c = class_new(Operator::name, (method)binop_new<Operator>, nullptr,
                            sizeof(binop<double>), nullptr, ATYPE_GIMME, 0);
    s_float_class<Operator> = c;
    class_addmethod(c, (method)binop_int<Operator, double>, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)binop_bang<Operator, double>, "bang", 0);
    class_addmethod(c, (method)binop_set_float, "set", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)binop_float<Operator>, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)binop_ft1<Operator>, "ft1", ATYPE_FLOAT, 0);
    keep_floats(c);
    add_class<Operator>(c);
}

// Runs the lambda once per operator, in the order of the list. "+" gets two classes, "&&" one.
template <class... Operators> void add_classes() {
    (
        [] {
            mkfix<Operators>();
            if constexpr (Operators::has_floats)
                mkflt<Operators>();
        }(),
        ...);
}

} // namespace

extern "C" void obj2_init() {
    add_classes<plus, minus, times, divide, modulo, greaterthan, greaterthaneq, lessthan,
                lessthaneq, equals, notequals, logical_and, bitwise_and, logical_or, bitwise_or,
                shiftright, shiftleft>();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
