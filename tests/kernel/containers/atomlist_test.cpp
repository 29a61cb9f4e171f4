/*
 * Checks how atoms are turned into text and back, compared, given memory and filled in from
 * arguments. Most tests run a table of cases through one function and compare the answer with the
 * text or number beside each case. Three calls come back throughout: atom_string writes one atom
 * by itself, appendatom writes it as part of a list, and atom_equal compares two. Objects and
 * memory that a test makes or is given are freed at its end.
 */
#include "kernel/containers/atomlist.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/atom.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <cmath>
#include <string>

namespace {

using AtomList = KernelTest;

} // namespace

TEST_F(AtomList, WritesShortTexts) {
    _string* const string = string_new("text");
    const struct {
        atom value;
        // The two writers differ: alone, a float has two decimals and marks show as signs; listed,
        // it has six decimals and a blank after it, and a semicolon or comma adds nothing.
        const char *alone, *listed;
    } cases[] = {
        {long_atom(-5), "-5", "-5 "},
        {float_atom(1.0), "1.00", "1.000000 "},
        {symbol_atom("foo"), "foo", "foo "},
        {object_atom(string), "string", "string "},
        {object_atom(nullptr), "NULL", "NULL "},
        {typed_atom(ATYPE_SEMI, 0), ";", ""},
        {typed_atom(ATYPE_COMMA, 0), ",", ""},
        {typed_atom(ATYPE_DOLLAR, 3), "$3", "$3 "},
        {dollar_symbol_atom("1x"), "$1x", "$1x"},
        {typed_atom(ATYPE_NOTHING, 0), "(end)", ""},
        {typed_atom(99, 0), "?", ""},
        {float_atom(1e300), nullptr, nullptr}, // the longest numbers fit
    };
    for (const auto& c : cases) {
        char text[512] = "";
        appendatom(&c.value, text, sizeof(text));
        const std::string alone = atom_string(&c.value);
        if (c.alone) {
            EXPECT_EQ(alone, c.alone);
            EXPECT_STREQ(text, c.listed);
        } else {
            // 1e300 has 301 digits before the point, and the point and two decimals make 304.
            // Listed with six decimals and a blank it takes 309, which the 512 bytes of text hold.
            EXPECT_EQ(alone.size(), 304u);
        }
    }
    object_free(string);
}

TEST_F(AtomList, WritesAndReadsLists) {
    const atom atoms[] = {long_atom(1), typed_atom(ATYPE_COMMA, 0), symbol_atom("foo"),
                          float_atom(2.5)};
    char text[64];
    // The parts are "1 ", nothing for the comma, "foo " and "2.500000 ", so 2 + 0 + 4 + 9 = 15,
    // while the text itself ends after 14 characters.
    EXPECT_EQ(atoms_totext(text, 4, atoms), 15); // with the blank at the end
    EXPECT_STREQ(text, "1 foo 2.500000");
    EXPECT_EQ(atoms_totext(text, 0, atoms), 0);
    EXPECT_STREQ(text, "");
    // The bound counts the closing zero, so a room of 5 keeps four characters.
    atoms_totext_bounded(text, 5, 4, atoms);
    EXPECT_STREQ(text, "1 fo");

    atom read[3];
    int16_t ac;
    EXPECT_EQ(text_toatoms("1 foo 2.5", &ac, read, 3), KERR_NONE);
    EXPECT_EQ(ac, 3);
    EXPECT_TRUE(atom_equal(&read[2], &atoms[3]));
    // With more words than room, the call fails but still reports the three atoms that fitted.
    EXPECT_EQ(text_toatoms("1 2 3 4", &ac, read, 3), KERR_GENERIC);
    EXPECT_EQ(ac, 3);
}

TEST_F(AtomList, ComparesAtoms) {
    int x;
    // A float is cut towards zero before it meets a long: 3.0005 becomes 3 and matches, 2.9995
    // becomes 2 and doesn't. An object isn't equal even to itself.
    const struct {
        atom a, b;
        long equal;
    } cases[] = {
        {long_atom(3), long_atom(3), 1},         {long_atom(3), long_atom(4), 0},
        {long_atom(3), float_atom(3.0005), 1},   {long_atom(3), float_atom(2.9995), 0},
        {long_atom(-3), float_atom(-3.0005), 1}, {float_atom(2.5), float_atom(2.5), 1},
        {float_atom(NAN), float_atom(NAN), 0},   {symbol_atom("a"), symbol_atom("a"), 1},
        {symbol_atom("a"), symbol_atom("b"), 0}, {symbol_atom("3"), long_atom(3), 0},
        {object_atom(&x), object_atom(&x), 0},   {long_atom(3), float_atom(1e300), 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(atom_equal(&c.a, &c.b), c.equal) << atom_string(&c.a);
        EXPECT_EQ(atom_equal(&c.b, &c.a), c.equal) << atom_string(&c.a);
    }
}

TEST_F(AtomList, FillsTheCallersRoomOrMakesIt) {
    const atom atoms[] = {long_atom(1), long_atom(2), long_atom(3), long_atom(4)};
    atom room[3];
    long ac = 3;
    atom* av = room;
    char made = 9;
    EXPECT_EQ(atom_alloc_array(5, &ac, &av, &made), KERR_GENERIC);
    EXPECT_EQ(ac, 3);
    EXPECT_EQ(made, 0);
    EXPECT_EQ(atom_alloc_array(2, &ac, &av, &made), KERR_NONE);
    EXPECT_EQ(ac, 2);
    // ac was lowered to 2 by the call before, so two of the four atoms are copied, although room
    // has space for three.
    EXPECT_EQ(copyatoms(4, atoms, &ac, &av), KERR_NONE);
    EXPECT_EQ(ac, 2);
    EXPECT_EQ(room[1].value.as_long, 2);
    av = nullptr;
    EXPECT_EQ(copyatoms(0, atoms, &ac, &av), KERR_GENERIC);
    EXPECT_EQ(ac, 0);
    EXPECT_EQ(copyatoms(4, atoms, &ac, &av), KERR_NONE);
    EXPECT_EQ(av[3].value.as_long, 4);
    sysmem_freeptr(av);
    // An ac of 0 makes atom_alloc allocate, whatever address av still holds.
    ac = 0;
    EXPECT_EQ(atom_alloc(&ac, &av, &made), KERR_NONE);
    EXPECT_EQ(ac, 1);
    EXPECT_EQ(made, 1);
    sysmem_freeptr(av);
}

TEST_F(AtomList, ReplacesPlaceholders) {
    // Placeholders count from 0, so #2 is the third argument. Past the end, keep decides between
    // "0" and the placeholder's own text, and both count as replaced.
    const atom arguments[] = {symbol_atom("a"), float_atom(2.5), symbol_atom("c")};
    const struct {
        atom value;
        char prefix;
        long keep;
        const char* result; // null: left alone
    } cases[] = {
        {symbol_atom("#2"), '#', 0, "c"},
        {symbol_atom("#1"), '#', 0, "2.50"},
        {symbol_atom("#2x"), '#', 0, "cx"},
        {symbol_atom("#1-#2"), '#', 0, "2.50-#2"},
        {symbol_atom("#7"), '#', 0, "0"},
        {symbol_atom("#7"), '#', 1, "#7"},
        {symbol_atom("#7x"), '#', 0, "0x"},
        {symbol_atom("#7x"), '#', 1, "#7x"},
        {symbol_atom("#"), '#', 0, nullptr},
        {symbol_atom("x#1"), '#', 0, nullptr},
        {symbol_atom("$1"), '#', 0, nullptr},
        {long_atom(1), '#', 0, nullptr},
        {typed_atom(ATYPE_DOLLAR, 2), '$', 0, "c"},
        {typed_atom(ATYPE_DOLLAR, 2), '#', 0, nullptr},
        {typed_atom(ATYPE_DOLLAR, -1), '$', 0, nullptr},
        {typed_atom(ATYPE_DOLLAR, 9), '$', 1, "#9"},
        {dollar_symbol_atom("2x"), '$', 0, "cx"},
        {dollar_symbol_atom("x"), '$', 0, nullptr},
    };
    for (const auto& c : cases) {
        atom a = c.value;
        SCOPED_TRACE(atom_string(&a));
        EXPECT_EQ(atom_replacearg(&a, 3, arguments, c.prefix, c.keep, 0), c.result != nullptr);
        if (c.result)
            EXPECT_STREQ(atom_string(&a), c.result);
        else
            EXPECT_EQ(a.type, c.value.type);
    }
    // The test holds no pointer of its own to the string, as the call may put another object into
    // the atom. What the atom holds afterwards is freed.
    atom a = object_atom(string_new("#0 and more"));
    EXPECT_EQ(atom_replacearg(&a, 3, arguments, '#', 0, 0), 1);
    ASSERT_TRUE(atomisstring(&a));
    EXPECT_STREQ(string_getptr((_string*)a.value.as_obj), "a and more");
    object_free(a.value.as_obj);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
