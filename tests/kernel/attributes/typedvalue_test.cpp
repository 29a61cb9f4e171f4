/*
 * Checks how a text typed for an attribute is turned into atoms. Each row gives a fresh thing one
 * attribute with known atoms and a style, hands the typed text to object_attr_readtyped, and
 * compares a description of the atoms that come back with the expected one. The atoms held before
 * matter as well as the type: they are what the typed text is fitted to.
 */
#include "tests/kernel/attributes/thing.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/attr.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

using TypedValues = KernelTest;

TEST_F(TypedValues, FitTheSetting) {
    const struct {
        const char *type, *style;
        std::vector<atom> before;
        const char* typed;
        const char* value; // null: refused
    } cases[] = {
        {"long", "", {long_atom(1)}, "250", "l250"},
        {"long", "", {long_atom(1)}, "abc", nullptr},
        {"float64", "", {float_atom(1)}, "250,5", "f250.5"},
        {"float64", "", {float_atom(1)}, "1e-3", "f0.001"},
        {"float64", "", {float_atom(1)}, "1.000,5", nullptr},
        {"float64", "", {float_atom(1)}, "", nullptr},
        {"float64", "", {float_atom(1), float_atom(2)}, "0,5 3", "f0.5 l3"},
        {"float64", "", {float_atom(1.0 / 3), float_atom(2)}, "0.333333 3", "f0.333333 l3"},
        {"symbol", "", {symbol_atom("a")}, "my song", "smy song"},
        {"symbol", "", {symbol_atom("a")}, "\"my song\"", "smy song"},
        {"symbol", "", {symbol_atom("a")}, "007", "s007"},
        {"symbol", "", {symbol_atom("a")}, "a, b", "sa, b"},
        {"symbol", "", {symbol_atom("a")}, "$1", "s$1"},
        {"symbol", "", {symbol_atom("a")}, "", "s"},
        {"atom", "", {symbol_atom("<none>")}, "250,5", "f250.5"},
        {"atom", "", {symbol_atom("<none>")}, "<none>", "s<none>"},
        {"atom", "", {float_atom(3)}, "250,5", "f250.5"},
        {"atom", "", {float_atom(3)}, "off", "soff"},
        {"atom", "", {symbol_atom("a"), symbol_atom("b")}, "a 5 \"007\"", "sa l5 s007"},
        {"atom", "text", {long_atom(5)}, "5,6", "l5 , l6"}, // two items
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.type) + " " + c.typed);
        void* const x = thing_new();
        object_addattr_atoms(x, "setting", gensym(c.type), 0, (long)c.before.size(),
                             const_cast<atom*>(c.before.data()));
        // The style belongs to the attribute, not to the object. The last row sets "text", and
        // there "5,6" gives three atoms, 5, a comma and 6, while a comma in "250,5" is read as a
        // decimal point.
        object_attr_addattr_parse(x, "setting", "style", gensym("symbol"), 0, c.style);
        // Both start out empty because a refused text may leave them alone, and atoms is freed
        // below in either case.
        long count = 0;
        atom* atoms = nullptr;
        const long result = object_attr_readtyped(x, gensym("setting"), c.typed, &count, &atoms);
        EXPECT_EQ(result != 0, !c.value);
        if (c.value) {
            EXPECT_EQ(describe(count, atoms), c.value);
        }
        // Six digits are typed for a value that was 1.0 / 3. The description is "f0.333333" for
        // the rounded and the unrounded number alike, so only this exact comparison shows that the
        // old value was kept.
        if (!result && c.before[0].value.as_float == 1.0 / 3) { // with the digits that nobody saw
            EXPECT_EQ(atoms[0].value.as_float, 1.0 / 3);
        }
        sysmem_freeptr(atoms);
        object_free(x);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
