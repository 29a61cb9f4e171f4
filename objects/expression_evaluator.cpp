// Computes the value of a compiled formula.
#include "kernel/numbers.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "objects/expression.h"
#include "zub/random.h"
#include "zub/table.h"
#include "zub/typedmess.h"

#include <cmath>
#include <cstdarg>
#include <cstdio>

// Evaluates a list of nodes in prefix order by recursion. A function that evaluates a part takes
// its first node and returns the node behind it, which is where the next part begins, or null
// after an error. ex_eval chooses by kind: eval_operator reads its operands through operand(),
// eval_func collects arguments and calls an entry of g_ex_funcs, and eval_tab reads a table entry
// through zub_ex_tab. Integer sums, differences and products go through unsigned types, so they
// wrap around instead of overflowing.
#define RARE(condition) __builtin_expect(!!(condition), 0)

void run_err(expr* x, const char* format, ...) {
    constexpr long most = 255;
    char text[most + 2]; // the byte behind a cut text tells where its last character ends
    va_list arguments;
    va_start(arguments, format);
    // vsnprintf returns the full length, even when it had to cut. For a message of 300 bytes the
    // buffer holds the first 256, and the text is then shortened to whole characters within 255.
    if (vsnprintf(text, sizeof text, format, arguments) > most)
        text[whole_characters(text, most)] = 0;
    va_end(arguments);
    object_error(x, "%s", text);
}

// Operands are read where they stand, so an input keeps its own kind: 17 and 18 end with the same
// bits as 1 and 2.
static inline bool is_float(const ex_ex* value) {
    // Only 2 and 18 leave 2 under this mask; the other kinds leave something else. A new kind must
    // not end with the same three bits unless it holds a float.
    return (value->kind & 7) == EX_FLOAT;
}

static inline bool is_value(const ex_ex* value) {
    // One bit for each kind that can be an operand. A symbol counts, as t[-1] yields one; it is
    // then handled like an integer, so == on two symbols compares their pointers. The mask keeps
    // the shift below 64.
    constexpr uint64_t kinds =
        1 << EX_INT | 1 << EX_FLOAT | 1 << EX_SYMBOL | 1 << EX_INT_INPUT | 1 << EX_FLOAT_INPUT;
    return kinds >> (value->kind & 63) & 1;
}

static inline int64_t long_of(const ex_ex* value) {
    return is_float(value) ? float_to_long(value->value.as_float) : value->value.as_long;
}

static inline double float_of(const ex_ex* value) {
    return is_float(value) ? value->value.as_float : (double)value->value.as_long;
}

static inline void set_long(ex_ex* result, int64_t value) {
    result->value.as_long = value;
    result->kind = EX_INT;
}

static inline void set_float(ex_ex* result, double value) {
    result->value.as_float = value;
    result->kind = EX_FLOAT;
}

// Posts that an operand has no value. The message has a number for each operator.
__attribute__((noinline)) static bool bad_type(expr* x, int64_t code, const ex_ex* left,
                                               const ex_ex* right) {
    int number = 0;
    switch (code) {
    case OP_OR:
        number = 760;
        break;
    case OP_AND:
        number = 758;
        break;
    case OP_BITOR:
        number = 756;
        break;
    case OP_BITXOR:
        number = 754;
        break;
    case OP_BITAND:
        number = 752;
        break;
    case OP_NOTEQUAL:
        number = 750;
        break;
    case OP_EQUAL:
        number = 748;
        break;
    case OP_GREATEREQUAL:
        number = 746;
        break;
    case OP_GREATER:
        number = 744;
        break;
    case OP_LESSEQUAL:
        number = 742;
        break;
    case OP_LESS:
        number = 740;
        break;
    case OP_SHIFTRIGHT:
        number = 738;
        break;
    case OP_SHIFTLEFT:
        number = 736;
        break;
    case OP_MINUS:
        number = 734;
        break;
    case OP_PLUS:
        number = 732;
        break;
    case OP_TIMES:
        number = 630;
        break;
    case OP_DIVIDE:
        number = !is_value(left) ? 675 : is_float(left) ? 670 : 650;
        break;
    case OP_MODULO:
        number = !is_value(left) ? 725 : is_float(left) ? 720 : 699;
        break;
    }
    // When both operands are bad, the left one is reported. The result is false in either case, so
    // binary() can return it directly.
    if (is_value(left))
        object_error(x, "ex_eval(%d): bad right type %ld", number, (long)right->kind);
    else
        object_error(x, "ex_eval(%d): bad left type %ld", number, (long)left->kind);
    return false;
}

// Posts the message and gives 1 as the divisor to go on with, so the evaluation doesn't fail: 7 /
// 0 is 7, and 7 % 0 is 0.
__attribute__((noinline)) static int64_t divisor_was_zero(expr* x) {
    run_err(x, "divide by zero detected");
    return 1;
}

// The smallest number has no quotient by -1: it stays itself, without a remainder.
static inline int64_t quotient(int64_t a, int64_t b) {
    // In C++ this one division overflows, which is undefined and stops the program on x86.
    // Negating as unsigned gives -5 for 5 and leaves the smallest number as it is.
    return b == -1 ? (int64_t) - (uint64_t)a : a / b;
}

static inline int64_t remainder(int64_t a, int64_t b) {
    return b == -1 ? 0 : a % b;
}

static inline void divide(expr* x, const ex_ex* left, const ex_ex* right, ex_ex* result) {
    if (!is_float(left) && !is_float(right)) {
        int64_t divisor = right->value.as_long;
        if (RARE(!divisor))
            divisor = divisor_was_zero(x);
        return set_long(result, quotient(left->value.as_long, divisor));
    }
    double divisor = float_of(right);
    // A zero divisor becomes 1 here too, but the message depends on the left side: 5.0 / 0 gives
    // 5.0 silently, while 5 / 0.0 gives 5.0 and posts.
    if (RARE(divisor == 0))
        divisor = is_float(left) ? 1 : (double)divisor_was_zero(x);
    set_float(result, float_of(left) / divisor);
}

static const ex_ex* eval_operator(expr* x, const ex_ex* inputs, const ex_ex* node, ex_ex* result);

// Finds the value of a part of the expression: where it stands, or in `room` when it has to be
// computed. Returns the node behind the part, or null after an error.
template <int position>
static inline const ex_ex* operand(expr* x, const ex_ex* inputs, const ex_ex* node, ex_ex* room,
                                   const ex_ex** value) {
    // Numbers and numeric inputs are not copied: `value` points at the node or into `inputs`, so
    // both have to stay as they are until the operator is done. `room` is filled only for parts
    // that need computing.
    const int64_t kind = node->kind;
    if (kind == EX_INT || kind == EX_FLOAT) {
        *value = node;
        return node + 1;
    }
    if (kind == EX_INT_INPUT || kind == EX_FLOAT_INPUT) {
        *value = &inputs[node->value.as_long];
        return node + 1;
    }
    *value = room;
    if (kind == EX_OPERATOR)
        return eval_operator(x, inputs, node, room);
    if (kind)
        return ex_eval(x, inputs, node, room);
    object_error(x, "ex_eval: not enough nodes %d\n", position);
    return nullptr;
}

// ~ and ! give an integer whatever the operand is, so !0.5 is the integer 0. What remains is
// OP_NEGATE, which keeps the kind of its operand.
static void unary(int64_t code, const ex_ex* value, ex_ex* result) {
    if (code == OP_COMPLEMENT)
        set_long(result, ~long_of(value));
    else if (code == OP_NOT)
        set_long(result, is_float(value) ? value->value.as_float == 0 : !value->value.as_long);
    else if (is_float(value))
        set_float(result, -value->value.as_float);
    else
        set_long(result, (int64_t) - (uint64_t)value->value.as_long);
}

// All binary operators, whatever the operands are. False after an error.
__attribute__((noinline)) static bool binary(expr* x, int64_t code, const ex_ex* left,
                                             const ex_ex* right, ex_ex* result) {
    if (!is_value(left) || !is_value(right))
        return bad_type(x, code, left, right);
    const bool floats = is_float(left) || is_float(right);
    switch (code) {
// One float operand is enough to compute in double. Otherwise the largest integer plus 1 wraps to
// the smallest.
#define ARITHMETIC(name, operator_)                                                                \
    case name:                                                                                     \
        if (floats)                                                                                \
            set_float(result, float_of(left) operator_ float_of(right));                           \
        else                                                                                       \
            set_long(result, (int64_t)((uint64_t)left->value.as_long operator_(uint64_t)           \
                                           right->value.as_long));                                 \
        return true;
// The outcome takes the kind of the operands, which matters to what follows: (1 < 2) / 2 is the
// integer 0, but (1.5 < 2) / 2 is 0.5.
#define COMPARISON(name, operator_)                                                                \
    case name:                                                                                     \
        if (floats)                                                                                \
            set_float(result, float_of(left) operator_ float_of(right));                           \
        else                                                                                       \
            set_long(result, left->value.as_long operator_ right->value.as_long);                  \
        return true;
// Floats are turned into integers first, for && and || as well. Those two don't skip their right
// side: eval_operator has computed both operands by now, so a store() on the right of a 0 && has
// already written.
#define WHOLE(name, operator_)                                                                     \
    case name:                                                                                     \
        set_long(result, long_of(left) operator_ long_of(right));                                  \
        return true;
        ARITHMETIC(OP_PLUS, +)
        ARITHMETIC(OP_MINUS, -)
        ARITHMETIC(OP_TIMES, *)
        COMPARISON(OP_EQUAL, ==)
        COMPARISON(OP_NOTEQUAL, !=)
        COMPARISON(OP_LESS, <)
        COMPARISON(OP_LESSEQUAL, <=)
        COMPARISON(OP_GREATER, >)
        COMPARISON(OP_GREATEREQUAL, >=)
        WHOLE(OP_BITAND, &)
        WHOLE(OP_BITOR, |)
        WHOLE(OP_BITXOR, ^)
        WHOLE(OP_AND, &&)
        WHOLE(OP_OR, ||)
#undef ARITHMETIC
#undef COMPARISON
#undef WHOLE
    case OP_DIVIDE:
        divide(x, left, right, result);
        return true;
    case OP_MODULO: {
        const int64_t divisor = long_of(right);
        set_long(result, remainder(long_of(left), divisor ? divisor : divisor_was_zero(x)));
        return true;
    }
    case OP_SHIFTLEFT:
        // The mask keeps the count between 0 and 63, as C++ demands: 1 << 65 shifts by 1 and gives
        // 2.
        set_long(result, (int64_t)((uint64_t)long_of(left) << (long_of(right) & 63)));
        return true;
    case OP_SHIFTRIGHT:
        set_long(result, long_of(left) >> (long_of(right) & 63));
        return true;
    }
    object_error(x, "ex_print: bad op 0x%p", (void*)code);
    return false;
}

static const ex_ex* eval_operator(expr* x, const ex_ex* inputs, const ex_ex* node, ex_ex* result) {
    // The left part begins right behind the operator, and only its evaluation tells where the
    // right part begins. For - - 8 3 2 the inner minus returns the node of the 2. `left` may point
    // at left_room, which therefore lives until the end.
    const int64_t code = node->value.as_long;
    ex_ex left_room;
    const ex_ex* left;
    const ex_ex* next = operand<1>(x, inputs, node + 1, &left_room, &left);
    if (RARE(!next))
        return nullptr;
    // The codes of the operators with one operand are larger than those with two, of which
    // OP_TIMES is the largest. New operators have to keep this order.
    if (code >= OP_NEGATE) {
        unary(code, left, result);
        return next;
    }
    ex_ex right_room;
    const ex_ex* right;
    next = operand<2>(x, inputs, next, &right_room, &right);
    if (RARE(!next))
        return nullptr;

    // What is usual needs no further look at the operands.
    if (is_float(left) && is_float(right)) {
        // A short way for two floats; the rest goes to binary(). A division by 0 is left out on
        // purpose of the test below, because divide() replaces the divisor.
        const double a = left->value.as_float, b = right->value.as_float;
        if (code == OP_TIMES)
            return set_float(result, a * b), next;
        if (code == OP_PLUS)
            return set_float(result, a + b), next;
        if (code == OP_MINUS)
            return set_float(result, a - b), next;
        if (code == OP_DIVIDE && b != 0)
            return set_float(result, a / b), next;
    }
    return binary(x, code, left, right, result) ? next : nullptr;
}

const ex_ex* ex_eval(expr* x, const ex_ex* inputs, const ex_ex* node, ex_ex* result) {
    const int64_t index = node->value.as_long;
    switch (node->kind) {
    case EX_OPERATOR:
        return eval_operator(x, inputs, node, result);
    case EX_FUNCTION:
        return eval_func(x, inputs, node, result);
    case EX_TABLE:
    case EX_TABLE_INPUT:
        return eval_tab(x, inputs, node, result);
    case EX_INT:
    case EX_FLOAT:
    case EX_SYMBOL:
        *result = *node;
        return node + 1;
    case EX_INT_INPUT:
    case EX_FLOAT_INPUT:
    case EX_SYMBOL_INPUT:
        if (RARE(index == -1)) {
            object_error(x, "ex_eval: inlet number not set\n");
            return nullptr;
        }
        result->value = inputs[index].value;
        // The kind comes from the node, not from `inputs`. It has to be the plain one, since
        // are_ints and zub_ex_tab compare with EX_INT itself and would refuse EX_INT_INPUT.
        result->kind = node->kind == EX_INT_INPUT     ? EX_INT
                       : node->kind == EX_FLOAT_INPUT ? EX_FLOAT
                                                      : EX_SYMBOL;
        return node + 1;
    }
    object_error(x, "ex_eval: unexpected type %d", (int)node->kind);
    return nullptr;
}

// Tables.

const ex_ex* eval_tab(expr* x, const ex_ex* inputs, const ex_ex* node, ex_ex* result) {
    symbol* table = node->value.as_sym;
    if (node->kind == EX_TABLE_INPUT) {
        const long input = node->value.as_long;
        table = inputs[input].value.as_sym;
        if (!table) {
            object_error(x, "no string for inlet %ld", input);
            return nullptr;
        }
    } else if (node->kind != EX_TABLE) {
        object_error(x, "eval_tbl: bad type %ld", (long)node->kind);
        return nullptr;
    }
    ex_ex index;
    const ex_ex* next = ex_eval(x, inputs, node + 1, &index);
    return next && !zub_ex_tab(x, table, &index, result) ? next : nullptr;
}

long zub_ex_tab(expr* x, symbol* table, const ex_ex* index, ex_ex* result) {
    long** handle;
    long size;
    if (!table || table_get(table, &handle, &size)) {
        run_err(x, "no such table \"%s\"", table ? table->name : "");
        return 1;
    }
    // An empty table reads as 0 for whatever index. Leaving here also keeps the remainder below
    // from dividing by 0.
    if (size <= 0) {
        set_long(result, 0);
        return 0;
    }
    if (index->kind != EX_INT && index->kind != EX_FLOAT) {
        object_error(x, "bad argument for table \"%s\"", table->name);
        return 1;
    }
    // The integer -1 gives the table's name instead of an entry, so size($s1[-1]) works on the
    // table that the input names. The float -1.0 doesn't count and reads the first entry.
    if (index->kind == EX_INT && index->value.as_long == -1) {
        result->value.as_sym = table;
        result->kind = EX_SYMBOL;
        return 0;
    }
    const long* entries = *handle;
    const long whole = long_of(index);
    // Negative indices read the first entry. The second test is for floats such as -0.5, which may
    // be 0 as a whole number, and for NaN, which fails the comparison with 0.
    if (whole < 0 || (is_float(index) && !(index->value.as_float >= 0))) {
        set_long(result, entries[0]);
        return 0;
    }
    // Indices past the end start over: with four entries, 6 reads entry 2.
    const long i = whole % size;
    long value = entries[i];
    // With the entries 10 and 20, index 0.5 takes half of 10 - 20, which is -5, and gives 5. The
    // last entry has no neighbour and is returned unchanged.
    if (is_float(index) && i + 1 < size) { // away from the next entry: patches rely on it
        const float difference = (float)(int64_t)((uint64_t)value - (uint64_t)entries[i + 1]);
        value =
            (int64_t)((uint64_t)value + (uint64_t)float_to_long(
                                            difference * (index->value.as_float - (double)whole)));
    }
    set_long(result, value);
    return 0;
}

// Functions.

const ex_ex* eval_func(expr* x, const ex_ex* inputs, const ex_ex* node, ex_ex* result) {
    const ex_function* entry = node->value.as_function;
    if (!entry->name)
        return nullptr;
    if (entry->argc > ex_most_arguments) {
        object_error(x, "eval_func: asking too many arguments");
        return nullptr;
    }
    ex_ex arguments[ex_most_arguments];
    const ex_ex* next = node + 1;
    // Arguments are evaluated from left to right, each beginning where the one before ended.
    // ex_eval stores plain kinds, so a function sees EX_INT, EX_FLOAT or EX_SYMBOL.
    for (long i = 0; i < entry->argc; ++i)
        if (!(next = ex_eval(x, inputs, next, &arguments[i])))
            return nullptr;
    // A function can't make the evaluation fail. It has to set `result` on all its ways, also
    // after posting an error.
    entry->function(entry->argc, arguments, result, x);
    return next;
}

static bool is_less(const ex_ex& a, const ex_ex& b) {
    return is_float(&a) || is_float(&b) ? float_of(&a) < float_of(&b)
                                        : a.value.as_long < b.value.as_long;
}

// Returns the argument itself with its kind, so min(2, 2.5) is the integer 2. Equal arguments give
// the second one: min(2, 2.0) is a float. ex_max treats ties in the same way.
static void ex_min(long, const ex_ex* argv, ex_ex* result, expr*) {
    *result = argv[is_less(argv[0], argv[1]) ? 0 : 1];
}

static void ex_max(long, const ex_ex* argv, ex_ex* result, expr*) {
    *result = argv[is_less(argv[1], argv[0]) ? 0 : 1];
}

static void ex_int(long, const ex_ex* argv, ex_ex* result, expr*) {
    set_long(result, long_of(argv));
}

static void ex_float(long, const ex_ex* argv, ex_ex* result, expr*) {
    set_float(result, float_of(argv));
}

// Computes in double even for two integers and converts at the end, so large integer powers are
// only as exact as a double.
static void ex_pow(long, const ex_ex* argv, ex_ex* result, expr*) {
    const double power = pow(float_of(&argv[0]), float_of(&argv[1]));
    if (is_float(&argv[0]) || is_float(&argv[1]))
        set_float(result, power);
    else
        set_long(result, float_to_long(power));
}

// Gives a function of the C library the signature that g_ex_funcs needs. The result is a float
// even for integers, and NaN, as from sqrt(-1), is passed on.
template <double (*function)(double)>
static void ex_math(long, const ex_ex* argv, ex_ex* result, expr*) {
    set_float(result, function(float_of(argv)));
}

static void ex_atan2(long, const ex_ex* argv, ex_ex* result, expr*) {
    set_float(result, atan2(float_of(&argv[0]), float_of(&argv[1])));
}

// A divisor of 0 becomes 1 without a message: fmod(5.5, 0) is 0.5.
static void ex_fmod(long, const ex_ex* argv, ex_ex* result, expr*) {
    const double divisor = float_of(&argv[1]);
    set_float(result, fmod(float_of(&argv[0]), divisor != 0 ? divisor : 1));
}

static void ex_fact(long, const ex_ex* argv, ex_ex* result, expr*) {
    const int64_t n = long_of(argv);
    // The product starts at 1 inside the range and at 0 outside, where the loop then doesn't run,
    // however large n is. From 21! on the true value no longer fits and wraps around.
    uint64_t product = n >= 0 && n < 66; // 66! is a multiple of 2 to the 64th
    for (int64_t i = 2; product && i <= n; ++i)
        product *= i;
    set_long(result, (int64_t)product);
}

static void ex_random(long, const ex_ex* argv, ex_ex* result, expr*) {
    const int64_t low = (int32_t)long_of(&argv[0]), high = (int32_t)long_of(&argv[1]);
    // Scales 31 random bits to the distance: for random(0, 10) the largest draw gives 9, so `high`
    // itself doesn't come up when it is above `low`. With both bounds cut to 32 bits, the product
    // fits into 64.
    set_long(result, low + ((rerand() & 0x7fffffff) * (high - low) >> 31));
}

static void ex_abs(long, const ex_ex* argv, ex_ex* result, expr*) {
    *result = *argv;
    if (is_float(argv)) {
        if (argv->value.as_float < 0)
            result->value.as_float = -argv->value.as_float;
    } else if (argv->value.as_long < 0) {
        result->value.as_long = (int64_t) - (uint64_t)argv->value.as_long;
    }
}

static void ex_bitfill(long, const ex_ex* argv, ex_ex* result, expr*) {
    set_long(result, long_of(argv) & 1 ? 127 : 0);
}

// The numbers of the table that the first argument names. There are none without a table.
struct table_numbers {
    long* first = nullptr;
    long size = 0;

    // `first` points into the table's own storage and is meant for the length of one call. A value
    // that is no symbol posts a message; a symbol without a table doesn't.
    table_numbers(expr* x, const char* function, const ex_ex& name) {
        long** handle;
        if (name.kind != EX_SYMBOL)
            run_err(x, "%s: need a table name", function);
        else if (name.value.as_sym && !table_get(name.value.as_sym, &handle, &size))
            first = *handle;
    }

    int64_t sum(long from, long to) const {
        uint64_t total = 0;
        for (long i = from; i < to; ++i)
            total += first[i];
        return (int64_t)total;
    }

    // The upper bound is not included, and -1 stands for the end of the table. With four entries,
    // -2 and 9 become 0 and 4. A range that is the wrong way round sums to 0.
    int64_t sum_of_range(long from, long to) const {
        return sum(from < 0 ? 0 : from, to == -1 || to > size ? size : to);
    }
};

static void ex_size(long, const ex_ex* argv, ex_ex* result, expr* x) {
    set_long(result, table_numbers(x, "size", argv[0]).size);
}

static void ex_sum(long, const ex_ex* argv, ex_ex* result, expr* x) {
    const table_numbers table(x, "sum", argv[0]);
    set_long(result, table.sum(0, table.size));
}

static void ex_avg(long, const ex_ex* argv, ex_ex* result, expr* x) {
    const table_numbers table(x, "avg", argv[0]);
    // A whole-number average: 1, 2 and 2 give 5 / 3, which is 1. The test keeps the divisor from
    // being 0.
    set_long(result, table.size > 0 ? quotient(table.sum(0, table.size), table.size) : 0);
}

// Looks at the second and third argument, so it is only for functions that take three. A float is
// refused even when it is whole.
static bool are_ints(const ex_ex* argv) {
    return argv[1].kind == EX_INT && argv[2].kind == EX_INT;
}

static void ex_Sum(long, const ex_ex* argv, ex_ex* result, expr* x) {
    const table_numbers table(x, "Sum", argv[0]);
    // Set first, because the returns below leave it as the result. For a first argument that is no
    // symbol, table_numbers has already posted the message.
    set_long(result, 0);
    if (argv[0].kind != EX_SYMBOL)
        return;
    if (!are_ints(argv))
        return run_err(x, "Sum: boundries have to be int values");
    set_long(result, table.sum_of_range(argv[1].value.as_long, argv[2].value.as_long));
}

static void ex_Avg(long, const ex_ex* argv, ex_ex* result, expr* x) {
    const table_numbers table(x, "Avg", argv[0]);
    set_long(result, 0);
    if (argv[0].kind != EX_SYMBOL)
        return;
    if (!are_ints(argv))
        return run_err(x, "Avg: boundries have to be int values");
    const int64_t from = argv[1].value.as_long, to = argv[2].value.as_long;
    // Divides by the distance that was asked for, not by the number of entries found in it: four
    // entries of 10 averaged from 0 to 8 give 40 / 8, which is 5.
    if (from < to)
        set_long(result,
                 quotient(table.sum_of_range(from, to), (int64_t)((uint64_t)to - (uint64_t)from)));
}

static void ex_store(long, const ex_ex* argv, ex_ex* result, expr* x) {
    const table_numbers table(x, "store", argv[0]);
    set_long(result, 0);
    if (argv[0].kind != EX_SYMBOL)
        return;
    if (!are_ints(argv))
        return run_err(x, "store: arguments have to be integer");
    const int64_t index = argv[1].value.as_long, value = argv[2].value.as_long;
    if (table.size > 0) {
        // The index follows the same rule as reading in zub_ex_tab: below 0 it means the first
        // entry, past the end it starts over. The result is the value even when there is no table
        // to write to.
        table.first[index < 0 ? 0 : index % table.size] = value;
        table_dirty(argv[0].value.as_sym);
    }
    set_long(result, value);
}

// Whoever works with system exclusive messages knows how their checksum is made.
static void ex_checksum(long, const ex_ex* argv, ex_ex* result, expr* x) {
    uint8_t sum = 0;
    // The work is done by the object bound to this symbol, which gets the address of `sum` to
    // write to. Without such an object the result is 0.
    if (void* format = "__sxformat__"_sym->thing)
        object_method(format, "checksum"_sym, long_of(&argv[0]), long_of(&argv[1]),
                      long_of(&argv[2]), &sum);
    else
        run_err(x, "checksum: no current object");
    set_long(result, sum);
}

// ex_match_name searches the names, and nodes point at the entries found. The parser compares argc
// with the arguments in the text, and it must not exceed ex_most_arguments. "ln" and "log" are
// both the natural logarithm. The empty entry has to stay last, as its null name ends the search.
const ex_function g_ex_funcs[] = {
    {"min", ex_min, 2},           {"max", ex_max, 2},           {"int", ex_int, 1},
    {"float", ex_float, 1},       {"pow", ex_pow, 2},           {"sqrt", ex_math<sqrt>, 1},
    {"exp", ex_math<exp>, 1},     {"log10", ex_math<log10>, 1}, {"ln", ex_math<log>, 1},
    {"log", ex_math<log>, 1},     {"sin", ex_math<sin>, 1},     {"cos", ex_math<cos>, 1},
    {"tan", ex_math<tan>, 1},     {"asin", ex_math<asin>, 1},   {"acos", ex_math<acos>, 1},
    {"atan", ex_math<atan>, 1},   {"atan2", ex_atan2, 2},       {"sinh", ex_math<sinh>, 1},
    {"cosh", ex_math<cosh>, 1},   {"tanh", ex_math<tanh>, 1},   {"fact", ex_fact, 1},
    {"random", ex_random, 2},     {"abs", ex_abs, 1},           {"size", ex_size, 1},
    {"sum", ex_sum, 1},           {"Sum", ex_Sum, 3},           {"avg", ex_avg, 1},
    {"Avg", ex_Avg, 3},           {"store", ex_store, 3},       {"checksum", ex_checksum, 3},
    {"bitfill", ex_bitfill, 1},   {"round", ex_math<round>, 1}, {"ceil", ex_math<ceil>, 1},
    {"floor", ex_math<floor>, 1}, {"fmod", ex_fmod, 2},         {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
