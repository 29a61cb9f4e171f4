#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

using Format = KernelTest;

template <class... Values> static std::string formatted(const char* format, Values... values) {
    long ac = 0;
    atom* av = nullptr;
    EXPECT_EQ(atom_setformat(&ac, &av, format, values...), KERR_NONE);
    const std::string text = describe(ac, av);
    sysmem_freeptr(av);
    return text;
}

TEST_F(Format, MakesAtomsOfValues) {
    const int64_t numbers[] = {1, 2, 3};
    const char* texts[] = {"a", nullptr};
    const atom five = long_atom(5);
    EXPECT_EQ(formatted("lfs", 3, 2.5, gensym("foo")), "l3 f2.5 sfoo");
    EXPECT_EQ(formatted("zX", nullptr, 3, numbers), "s<NULL> l1 l2 l3");
    EXPECT_EQ(formatted("q l", 7), "l7");
    EXPECT_EQ(formatted("p", "1 2 3"), "l1 l2 l3");
    EXPECT_EQ(formatted("Zaa", 2, texts, &five, nullptr), "sa s<NULL> l5 l0");
    EXPECT_EQ(formatted("x", int64_t(1) << 40), "l1099511627776");
    binbuf* empty = binbuf_new();
    EXPECT_EQ(formatted("b", empty), "");
    object_free(empty);
}

TEST_F(Format, KeepsWithinTheCallersArray) {
    atom room[3] = {long_atom(0), long_atom(0), long_atom(-7)};
    atom* av = room;
    long ac = 2;
    EXPECT_EQ(atom_setformat(&ac, &av, "lll", 1, 2, 3), KERR_NONE);
    EXPECT_EQ(ac, 2);
    EXPECT_EQ(atom_setformat(&ac, &av, "p", "4 5 6"), KERR_NONE);
    EXPECT_EQ(atom_setparse(&ac, &av, "a b c"), KERR_NONE);
    EXPECT_EQ(ac, 2);
    EXPECT_EQ(describe(3, room), "sa sb l-7");
}

TEST_F(Format, ReadsAtomsIntoVariables) {
    const std::vector<atom> atoms = {long_atom(5), symbol_atom("foo"), float_atom(1.5),
                                     long_atom(1), long_atom(2)};
    int64_t number = 0, rest[10] = {};
    symbol* name = nullptr;
    EXPECT_EQ(atom_getformat(5, atoms.data(), "lsaX", &number, &name, nullptr, 10, rest),
              KERR_NONE);
    EXPECT_EQ(number, 5);
    EXPECT_EQ(name, gensym("foo"));
    EXPECT_EQ(rest[1], 2);
}

TEST_F(Format, ReportsArraysThatDoNotFit) {
    const int64_t numbers[] = {1, 2, 3};
    atom atoms[3] = {long_atom(0), long_atom(0), long_atom(-7)};
    EXPECT_EQ(atom_setlong_array(2, atoms, 3, numbers), KERR_GENERIC);
    EXPECT_EQ(describe(3, atoms), "l1 l2 l-7");
    int64_t read[3] = {0, 0, -7};
    EXPECT_EQ(atom_getlong_array(3, atoms, 2, read), KERR_GENERIC);
    EXPECT_EQ(read[2], -7);
    EXPECT_EQ(atom_getlong_array(2, atoms, 2, read), KERR_NONE);
}

static void* count_atoms(void*, symbol*, long ac, atom*, atom*) {
    return reinterpret_cast<void*>(ac);
}

TEST_F(Format, CallsFunctionsWithBuiltAtoms) {
    const auto fn = reinterpret_cast<method>(count_atoms);
    const std::vector<int64_t> numbers(3000, 1);
    EXPECT_EQ(call_method_long(nullptr, nullptr, ps_int, 1, nullptr), KERR_INVALID_PTR);
    EXPECT_EQ(call_method_parse(fn, nullptr, ps_list, "1 2 3", nullptr), 3);
    EXPECT_EQ(call_method_format(fn, nullptr, ps_list, nullptr, "ls", 1, ps_int), 2);
    EXPECT_EQ(call_method_long_array(fn, nullptr, ps_list, 3000, numbers.data(), nullptr), 3000);
}

TEST_F(Format, MakesAttributesThatHoldTheirValue) {
    for (const char* text : {"", "abc"}) {
        void* attribute = attribute_new_parse("name", ps_symbol, 0, text);
        ASSERT_NE(attribute, nullptr);
        long ac = 0;
        atom* av = nullptr;
        object_method(attribute, gensym("get"), nullptr, &ac, &av);
        EXPECT_EQ(describe(ac, av), std::string("s") + text);
        sysmem_freeptr(av);
        object_free(attribute);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
