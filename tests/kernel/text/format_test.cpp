/*
 * Checks conversions between C values and atoms in both directions: by format letters, by
 * functions for whole arrays, and by calls that build a method's arguments. Results are compared
 * as text from describe, where a prefix gives the type, as in l3 or f2.5. Where a call fills
 * storage of the caller, an element of -7 behind the allowed room shows whether it wrote too far.
 * The helper expect_kept sends one array through all three routes.
 */
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

using Format = KernelTest;

// A null array with a count of 0 makes atom_setformat allocate the atoms, which then have to be
// freed here.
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
    // A capital letter reads a count and an array, a small one a single argument, which p parses
    // as text. The q and the blank in "q l" take no argument, so 7 goes to l. A null string
    // becomes <NULL> and a null atom 0.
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
    // Given an array, the call stays within this count: the third value is dropped without an
    // error and ac remains 2.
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
    // Each letter takes one atom until X, which takes the rest. The null pointer for a skips 1.5,
    // so 1 and 2 land in rest, whose room of 10 is the argument before it.
    EXPECT_EQ(atom_getformat(5, atoms.data(), "lsaX", &number, &name, nullptr, 10, rest),
              KERR_NONE);
    EXPECT_EQ(number, 5);
    EXPECT_EQ(name, gensym("foo"));
    EXPECT_EQ(rest[1], 2);
}

TEST_F(Format, ReportsArraysThatDoNotFit) {
    const int64_t numbers[] = {1, 2, 3};
    atom atoms[3] = {long_atom(0), long_atom(0), long_atom(-7)};
    // Unlike atom_setformat, the array functions report a misfit, yet they still convert what
    // fits: 1 and 2 are written, 3 is not.
    EXPECT_EQ(atom_setlong_array(2, atoms, 3, numbers), KERR_GENERIC);
    EXPECT_EQ(describe(3, atoms), "l1 l2 l-7");
    int64_t read[3] = {0, 0, -7};
    EXPECT_EQ(atom_getlong_array(3, atoms, 2, read), KERR_GENERIC);
    EXPECT_EQ(read[2], -7);
    EXPECT_EQ(atom_getlong_array(2, atoms, 2, read), KERR_NONE);
}

static void* count_atoms(void*, symbol*, long ac, atom*, atom*) {
    // The count goes back as the pointer that a method returns, so the calls below tell how many
    // atoms they built.
    return reinterpret_cast<void*>(ac);
}

TEST_F(Format, CallsFunctionsWithBuiltAtoms) {
    const auto fn = reinterpret_cast<method>(count_atoms);
    const std::vector<int64_t> numbers(3000, 1);
    EXPECT_EQ(call_method_long(nullptr, nullptr, ps_int, 1, nullptr), KERR_INVALID_PTR);
    EXPECT_EQ(call_method_parse(fn, nullptr, ps_list, "1 2 3", nullptr), 3);
    // The result atom, null here, comes before the format because the variadic values have to be
    // last.
    EXPECT_EQ(call_method_format(fn, nullptr, ps_list, nullptr, "ls", 1, ps_int), 2);
    EXPECT_EQ(call_method_long_array(fn, nullptr, ps_list, 3000, numbers.data(), nullptr), 3000);
}

static std::string s_called;

// Through a format, through the functions for arrays, and as the arguments of a call.
template <class T>
static void expect_kept(char letter, const T (&values)[2], const char* atoms,
                        long (*set)(long, atom*, long, const T*),
                        long (*get)(long, const atom*, long, T*),
                        long (*call)(method, void*, symbol*, long, const T*, atom*)) {
    SCOPED_TRACE(letter);
    const char format[] = {letter, 0};
    EXPECT_EQ(formatted(format, 2, values), atoms);
    atom made[2];
    EXPECT_EQ(set(2, made, 2, values), KERR_NONE);
    EXPECT_EQ(describe(2, made), atoms);
    T read[2] = {}, taken[2] = {};
    EXPECT_EQ(get(2, made, 2, read), KERR_NONE);
    EXPECT_EQ(atom_getformat(2, made, format, 2, taken), KERR_NONE);
    for (int i = 0; i < 2; ++i) {
        // describe shows objects merely as o, so this comparison is what proves that the same
        // pointers came back.
        EXPECT_EQ(read[i], values[i]);
        EXPECT_EQ(taken[i], values[i]);
    }
    // Having no captures, the lambda converts to a plain function pointer, which the unary plus
    // forces before the cast. It must therefore leave its result in a global.
    const auto note = [](void*, symbol*, long ac, atom* av, atom*) -> void* {
        s_called = describe(ac, av);
        return nullptr;
    };
    call(reinterpret_cast<method>(+note), nullptr, ps_list, 2, values, nullptr);
    EXPECT_EQ(s_called, atoms);
}

TEST_F(Format, KeepsArraysOfEveryKind) {
    binbuf *one = binbuf_new(), *other = binbuf_new();
    // 200 has to stay positive; taken as a signed 8-bit value it would be -56. The fractions
    // further down are exact in binary, so float and double can be compared for equality.
    expect_kept<unsigned char>('C', {3, 200}, "l3 l200", atom_setchar_array, atom_getchar_array,
                               call_method_char_array);
    expect_kept<int64_t>('X', {-3, int64_t(1) << 40}, "l-3 l1099511627776", atom_setlong_array,
                         atom_getlong_array, call_method_long_array);
    expect_kept<float>('F', {1.5, -2.25}, "f1.5 f-2.25", atom_setfloat_array, atom_getfloat_array,
                       call_method_float_array);
    expect_kept<double>('D', {1.5, -2.25}, "f1.5 f-2.25", atom_setdouble_array,
                        atom_getdouble_array, call_method_double_array);
    expect_kept<symbol*>('S', {gensym("a"), gensym("b c")}, "sa sb c", atom_setsym_array,
                         atom_getsym_array, call_method_sym_array);
    expect_kept<void*>('O', {one, other}, "o o", atom_setobj_array, atom_getobj_array,
                       call_method_obj_array);

    const atom atoms[] = {long_atom(7), symbol_atom("a")};
    atom taken[2] = {};
    binbuf_append(one, nullptr, 2, (atom*)atoms);
    // b adds the contents of the buffer rather than the object itself, and A appends the array
    // after them.
    EXPECT_EQ(formatted("bA", one, 2, atoms), "l7 sa l7 sa");
    atom_getformat(2, atoms, "A", 2, taken);
    EXPECT_EQ(describe(2, taken), "l7 sa");
    const std::vector<atom> all = {long_atom(65),     long_atom(-2),    float_atom(1.5),
                                   float_atom(-2.25), symbol_atom("a"), object_atom(one)};
    char letter = 0;
    int64_t number = 0;
    float single = 0;
    double real = 0;
    const char* text = nullptr;
    void* object = nullptr;
    // Variadic pointers are not type-checked, so each variable must match its letter: c writes a
    // char, where 65 is A, f a float and d a double.
    atom_getformat((long)all.size(), all.data(), "clfdzo", &letter, &number, &single, &real, &text,
                   &object);
    EXPECT_EQ(letter, 'A');
    EXPECT_EQ(number, -2);
    EXPECT_EQ(single, 1.5);
    EXPECT_EQ(real, -2.25);
    EXPECT_STREQ(text, "a");
    EXPECT_EQ(object, one);
    object_free(one);
    object_free(other);
}

TEST_F(Format, MakesAttributesThatHoldTheirValue) {
    for (const char* text : {"", "abc"}) {
        void* attribute = attribute_new_parse("name", ps_symbol, 0, text);
        ASSERT_NE(attribute, nullptr);
        long ac = 0;
        atom* av = nullptr;
        // With av null the atoms are allocated for the caller, so they are freed separately from
        // the attribute.
        object_method(attribute, gensym("get"), nullptr, &ac, &av);
        EXPECT_EQ(describe(ac, av), std::string("s") + text);
        sysmem_freeptr(av);
        object_free(attribute);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
