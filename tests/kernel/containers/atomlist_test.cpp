#include "kernel/containers/atomlist.h"
#include "tests/support/kernel.h"
#include "zub/atom.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <cmath>
#include <string>
#include <vector>

namespace {

using AtomList = KernelTest;

atom make(long value) {
    atom a = {};
    atom_setlong(&a, value);
    return a;
}
atom make(int value) {
    return make((long)value);
}
atom make(double value) {
    atom a = {};
    atom_setfloat(&a, value);
    return a;
}
atom make(const char* name) {
    atom a = {};
    atom_setsym(&a, gensym(name));
    return a;
}
atom object_atom(void* x) {
    atom a = {};
    atom_setobj(&a, x);
    return a;
}
atom typed(atom a, int type) {
    a.type = type;
    return a;
}

} // namespace

TEST_F(AtomList, WritesShortTexts) {
    _string* const string = string_new("text");
    const struct {
        atom value;
        const char *alone, *listed;
    } cases[] = {
        {make(-5), "-5", "-5 "},
        {make(1.0), "1.00", "1.000000 "},
        {make("foo"), "foo", "foo "},
        {object_atom(string), "string", "string "},
        {object_atom(nullptr), "NULL", "NULL "},
        {typed(make(0), ATYPE_SEMI), ";", ""},
        {typed(make(0), ATYPE_COMMA), ",", ""},
        {typed(make(3), ATYPE_DOLLAR), "$3", "$3 "},
        {typed(make("1x"), ATYPE_DOLLSYM), "$1x", "$1x"},
        {typed(make(0), ATYPE_NOTHING), "(end)", ""},
        {typed(make(0), 99), "?", ""},
        {make(1e300), nullptr, nullptr}, // the longest numbers fit
    };
    for (const auto& c : cases) {
        char text[512] = "";
        appendatom(&c.value, text, sizeof(text));
        const std::string alone = atom_string(&c.value);
        if (c.alone) {
            EXPECT_EQ(alone, c.alone);
            EXPECT_STREQ(text, c.listed);
        } else {
            EXPECT_EQ(alone.size(), 304u);
        }
    }
    object_free(string);
}

TEST_F(AtomList, WritesAndReadsLists) {
    const atom atoms[] = {make(1), typed(make(0), ATYPE_COMMA), make("foo"), make(2.5)};
    char text[64];
    EXPECT_EQ(atoms_totext(text, 4, atoms), 15); // with the blank at the end
    EXPECT_STREQ(text, "1 foo 2.500000");
    EXPECT_EQ(atoms_totext(text, 0, atoms), 0);
    EXPECT_STREQ(text, "");
    atoms_totext_bounded(text, 5, 4, atoms);
    EXPECT_STREQ(text, "1 fo");

    atom read[3];
    int16_t ac;
    EXPECT_EQ(text_toatoms("1 foo 2.5", &ac, read, 3), KERR_NONE);
    EXPECT_EQ(ac, 3);
    EXPECT_TRUE(atom_equal(&read[2], &atoms[3]));
    EXPECT_EQ(text_toatoms("1 2 3 4", &ac, read, 3), KERR_GENERIC);
    EXPECT_EQ(ac, 3);
}

TEST_F(AtomList, ComparesAtoms) {
    int x;
    const struct {
        atom a, b;
        long equal;
    } cases[] = {
        {make(3), make(3), 1},
        {make(3), make(4), 0},
        {make(3), make(3.0005), 1},
        {make(3), make(2.9995), 0},
        {make(-3), make(-3.0005), 1},
        {make(2.5), make(2.5), 1},
        {make(NAN), make(NAN), 0},
        {make("a"), make("a"), 1},
        {make("a"), make("b"), 0},
        {make("3"), make(3), 0},
        {object_atom(&x), object_atom(&x), 0},
        {make(3), make(1e300), 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(atom_equal(&c.a, &c.b), c.equal) << atom_string(&c.a);
        EXPECT_EQ(atom_equal(&c.b, &c.a), c.equal) << atom_string(&c.a);
    }
}

TEST_F(AtomList, FillsTheCallersRoomOrMakesIt) {
    const atom atoms[] = {make(1), make(2), make(3), make(4)};
    atom room[3];
    long ac = 3;
    atom* av = room;
    char made = 9;
    EXPECT_EQ(atom_alloc_array(5, &ac, &av, &made), KERR_GENERIC);
    EXPECT_EQ(ac, 3);
    EXPECT_EQ(made, 0);
    EXPECT_EQ(atom_alloc_array(2, &ac, &av, &made), KERR_NONE);
    EXPECT_EQ(ac, 2);
    EXPECT_EQ(copyatoms(4, atoms, &ac, &av), KERR_NONE);
    EXPECT_EQ(ac, 2);
    EXPECT_EQ(room[1].value.as_long, 2);
    av = nullptr;
    EXPECT_EQ(copyatoms(0, atoms, &ac, &av), KERR_GENERIC);
    EXPECT_EQ(ac, 0);
    EXPECT_EQ(copyatoms(4, atoms, &ac, &av), KERR_NONE);
    EXPECT_EQ(av[3].value.as_long, 4);
    sysmem_freeptr(av);
    ac = 0;
    EXPECT_EQ(atom_alloc(&ac, &av, &made), KERR_NONE);
    EXPECT_EQ(ac, 1);
    EXPECT_EQ(made, 1);
    sysmem_freeptr(av);
}

TEST_F(AtomList, ReplacesPlaceholders) {
    const atom arguments[] = {make("a"), make(2.5), make("c")};
    const struct {
        atom value;
        char prefix;
        long keep;
        const char* result; // null: left alone
    } cases[] = {
        {make("#2"), '#', 0, "c"},
        {make("#1"), '#', 0, "2.50"},
        {make("#2x"), '#', 0, "cx"},
        {make("#1-#2"), '#', 0, "2.50-#2"},
        {make("#7"), '#', 0, "0"},
        {make("#7"), '#', 1, "#7"},
        {make("#7x"), '#', 0, "0x"},
        {make("#7x"), '#', 1, "#7x"},
        {make("#"), '#', 0, nullptr},
        {make("x#1"), '#', 0, nullptr},
        {make("$1"), '#', 0, nullptr},
        {make(1), '#', 0, nullptr},
        {typed(make(2), ATYPE_DOLLAR), '$', 0, "c"},
        {typed(make(2), ATYPE_DOLLAR), '#', 0, nullptr},
        {typed(make(-1), ATYPE_DOLLAR), '$', 0, nullptr},
        {typed(make(9), ATYPE_DOLLAR), '$', 1, "#9"},
        {typed(make("2x"), ATYPE_DOLLSYM), '$', 0, "cx"},
        {typed(make("x"), ATYPE_DOLLSYM), '$', 0, nullptr},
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
    atom a = object_atom(string_new("#0 and more"));
    EXPECT_EQ(atom_replacearg(&a, 3, arguments, '#', 0, 0), 1);
    ASSERT_TRUE(atomisstring(&a));
    EXPECT_STREQ(string_getptr((_string*)a.value.as_obj), "a and more");
    object_free(a.value.as_obj);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
