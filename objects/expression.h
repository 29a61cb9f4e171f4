// The expression language of "expr" and "if".
//
// A text is compiled once, to a list of nodes in prefix order: an operator, then its left and its
// right part; a function, then its arguments; a table, then its index. Evaluation walks the list
// and allocates nothing.
#pragma once

#include "zub/expr.h"
#include "zub/post.h"

struct outlet;

// Kinds of tokens, nodes and values.
enum ex_kind : int64_t {
    EX_END = 0,
    EX_INT = 1,
    EX_FLOAT = 2,
    EX_OPERATOR = 3,
    EX_NAME = 4, // only until it is known what it names
    EX_TABLE = 5,
    EX_FUNCTION = 6,
    EX_SYMBOL = 7,
    EX_SYMBOL_INPUT = 8, // "$s1" in quotes
    EX_PARENTHESIS = 9,  // a group, with its last token
    EX_BRACKET = 16,
    EX_INT_INPUT = 17,
    EX_FLOAT_INPUT = 18,
    EX_TABLE_INPUT = 19, // $s1
    EX_SIGNAL_INPUT = 20,
};

// The precedence, which binds tighter the higher it is, and a number.
enum ex_operator : int64_t {
    OP_SEMICOLON = 0x10001,
    OP_COMMA = 0x20002,
    OP_OR = 0x30003,
    OP_AND = 0x40004,
    OP_BITOR = 0x50005,
    OP_BITXOR = 0x60006,
    OP_BITAND = 0x70007,
    OP_NOTEQUAL = 0x80008,
    OP_EQUAL = 0x80009,
    OP_GREATEREQUAL = 0x9000A,
    OP_GREATER = 0x9000B,
    OP_LESSEQUAL = 0x9000C,
    OP_LESS = 0x9000D,
    OP_SHIFTRIGHT = 0xA000E,
    OP_SHIFTLEFT = 0xA000F,
    OP_MINUS = 0xB0010,
    OP_PLUS = 0xB0011,
    OP_MODULO = 0xC0012,
    OP_DIVIDE = 0xC0013,
    OP_TIMES = 0xC0014,
    OP_NEGATE = 0xD0015,
    OP_COMPLEMENT = 0xD0016,
    OP_NOT = 0xD0017,
    OP_CLOSEBRACKET = 0xE0018,
    OP_OPENBRACKET = 0xE0019,
    OP_CLOSEPARENTHESIS = 0xE001A,
    OP_OPENPARENTHESIS = 0xE001B,
};

struct ex_function;

struct ex_ex {
    union {
        int64_t as_long; // also the index of an input, and the operator
        double as_float;
        symbol* as_sym;
        const ex_function* as_function;
        ex_ex* as_token;
    } value;
    int64_t kind;
};

struct expr {
    object ob;
    outlet* out;
    ex_ex* nodes;
    ex_ex inputs[EXPR_INPUTS]; // kind 0: the text doesn't use it
};

constexpr long ex_most_arguments = 10;

struct ex_function {
    const char* name; // null ends the table
    void (*function)(long argc, const ex_ex* argv, ex_ex* result, expr* x);
    long argc;
};

extern "C" {
extern const ex_function g_ex_funcs[];
extern const char* const g_expr_fixsyms[EXPR_INPUTS];
extern const char* const g_expr_floatsyms[EXPR_INPUTS];
extern const char* const g_expr_symsyms[EXPR_INPUTS];

// 0, or something else when the text is no expression: what is wrong was posted, and there are no
// nodes. Main thread. The inputs have to be zero before.
long ex_new(expr* x, const char* text);

// Returns the node behind the part that begins with `node`, or null after an error. The inputs are
// those of this evaluation: threads may meet, and each needs its own.
const ex_ex* ex_eval(expr* x, const ex_ex* inputs, const ex_ex* node, ex_ex* result);
const ex_ex* eval_tab(expr* x, const ex_ex* inputs, const ex_ex* node, ex_ex* result);
const ex_ex* eval_func(expr* x, const ex_ex* inputs, const ex_ex* node, ex_ex* result);
long zub_ex_tab(expr* x, symbol* table, const ex_ex* index, ex_ex* result);

// The box's arguments as one text.
void argstostr(long argc, const atom* argv, char* text, long size);

void ex_print(const ex_ex* from); // posts what is left of the list
void run_err(expr* x, const char* format, ...) ZUB_PRINTF(2, 3);
long ex_getsym(const char* text, ex_ex* token); // not 0 when there is no such symbol
const char* ex_symname(symbol* name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
