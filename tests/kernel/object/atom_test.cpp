/*
 * Reads atoms in the ways a caller may ask for them, as integer, real, symbol or byte, and
 * compares the answers with a table. The other tests look at defaults for missing arguments, at
 * atoms that hold objects, and at the choice between a caller's own buffer and one from the heap.
 * Complaints are collected through posted(), which is read after each value of the table so that
 * they are matched to the atom that caused them.
 */
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "tests/support/locale.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <cmath>
#include <limits>

using Atoms = KernelTest;

TEST_F(Atoms, ReadAsWhatTheCallerWants) {
    const double infinity = std::numeric_limits<double>::infinity();
    const struct {
        atom value;
        int64_t as_long;
        // Text is read in single precision: "0.1" gives 0.1f, which as a double is not 0.1.
        double as_float;
        const char* as_symbol;
        // Integers are clipped to 0..255, so 300 gives 255 and -4 gives 0. Reals are scaled first:
        // 0.5 * 255 is 127.5, cut to 127.
        long as_byte;
        // "abc" complains twice, once for the integer and once for the real, while "42x" is read
        // up to the x without a word.
        const char* line;
    } cases[] = {
        {long_atom(3), 3, 3.0, "", 3, ""},
        {long_atom(300), 300, 300.0, "", 255, ""},
        {long_atom(-4), -4, -4.0, "", 0, ""},
        {float_atom(-2.7), -2, -2.7, "", 0, ""},
        {float_atom(0.5), 0, 0.5, "", 127, ""},
        {float_atom(1e300), INT64_MIN, 1e300, "", 255, ""}, // as the processor does
        {float_atom(infinity), INT64_MIN, infinity, "", 255, ""},
        {symbol_atom("42x"), 42, 42.0, "42x", 0, ""},
        {symbol_atom("0.1"), 0, 0.1f, "0.1", 0, ""},
        {symbol_atom("abc"), 0, 0.0, "abc", 0, "abc: bad number\nabc: bad number"},
        {{}, 0, 0.0, "", 0, ""},
        {typed_atom(ATYPE_DOLLAR, 7), 0, 0.0, "", 0, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(describe({c.value}));
        EXPECT_EQ(atom_getlong(&c.value), c.as_long);
        EXPECT_EQ(atom_getfloat(&c.value), c.as_float);
        EXPECT_EQ(atom_getsym(&c.value), gensym(c.as_symbol));
        EXPECT_EQ(atom_getcharfix(&c.value), c.as_byte);
        EXPECT_EQ(posted(), c.line);
    }
    // NaN can't stand in the table, because it equals nothing, not even itself, and the comparison
    // of reals would fail.
    const atom nan = float_atom(std::nan(""));
    EXPECT_EQ(atom_getlong(&nan), INT64_MIN);
    EXPECT_EQ(atom_getcharfix(&nan), 0);
    EXPECT_EQ(atom_getsym(nullptr), gensym(""));
    EXPECT_EQ(atom_setlong(nullptr, 1), KERR_INVALID_PTR);
}

TEST_F(Atoms, ReadNumbersWithAPointInEveryLocale) {
    // Under a decimal comma, strtod would stop at the point and read "0.5" as 0.
    DecimalComma language;
    const atom half = symbol_atom("0.5");
    EXPECT_EQ(atom_getfloat(&half), 0.5);
}

TEST_F(Atoms, LeaveADefaultWhereAnArgumentIsMissing) {
    const atom arguments[] = {long_atom(5), symbol_atom("x")};
    // There are two arguments, so 2 is the first index past the end, and 77 has to survive.
    for (long index : {-1, 2, 99}) {
        int64_t value = 77;
        EXPECT_EQ(atom_arg_getlong(&value, index, 2, arguments), KERR_GENERIC);
        EXPECT_EQ(value, 77);
    }
    symbol* name = nullptr;
    float number = 0;
    EXPECT_EQ(atom_arg_getsym(&name, 1, 2, arguments), KERR_NONE);
    EXPECT_EQ(name, gensym("x"));
    EXPECT_EQ(atom_arg_getfloat(&number, 0, 2, arguments), KERR_NONE);
    EXPECT_EQ(number, 5.f);
}

TEST_F(Atoms, KnowTheObjectsTheyHold) {
    _string* text = string_new("hello");
    atom a;
    atom_setobj(&a, text);
    EXPECT_TRUE(atomisstring(&a));
    EXPECT_FALSE(atomisatomarray(&a));
    EXPECT_EQ(atom_getobjclass(&a, gensym("string")), text);
    EXPECT_EQ(atom_getobjclass(&a, gensym("atomarray")), nullptr);
    EXPECT_EQ(atom_getsym(&a), gensym("hello"));
    string_toatom(&a);
    EXPECT_EQ(describe({a}), "shello");
    // The atom now holds a symbol and no longer an object, and a second call leaves it so.
    string_toatom(&a);
    EXPECT_EQ(describe({a}), "shello");

    // The array is longer than its text and zero after it, so a look for an object's header stays
    // inside it.
    const char no_object[64] = "plain memory";
    atom_setobj(&a, (void*)no_object);
    EXPECT_FALSE(atomisstring(&a));

    _atomarray* array = atomarray_new(0, nullptr);
    atom_setobj(&a, array);
    EXPECT_TRUE(atomisatomarray(&a));
    EXPECT_NE(my_object_getmethod(array, gensym("getsize")), nullptr);
    EXPECT_EQ(my_object_getmethod(array, gensym("no such message")), nullptr);
    object_free(array);
}

TEST_F(Atoms, GetABufferWhenTheirOwnIsTooSmall) {
    atom own[16];
    EXPECT_EQ(atom_dynamic_start(own, 16, 16), own);
    EXPECT_EQ(atom_dynamic_start(own, 16, INT64_MAX / 8), nullptr); // its size in bytes wraps
    // One atom more than fits is enough to get a block from the heap.
    atom* used = atom_dynamic_start(own, 16, 17);
    ASSERT_NE(used, nullptr);
    EXPECT_EQ(sysmem_ptrsize(used), 17 * sizeof(atom));
    // Both pointers are needed to tell a block from the heap from own, which is on the stack and
    // must not be freed.
    atom_dynamic_end(own, used);
    atom_dynamic_end(own, own);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
