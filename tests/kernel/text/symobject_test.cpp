/*
 * Checks three small services: writing doubles as ten-byte floats, listing class names by
 * category, and wrapping a symbol in an object. The cases share no variables, but the names added
 * to the finder go to the kernel, not to the test.
 */
#include "tests/support/kernel.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/symobject.h"
#include "zub/sysmem.h"

#include <cstring>

using SmallServices = KernelTest;

TEST_F(SmallServices, WriteExtendedFloats) {
    const struct {
        double value;
        // Sign and exponent take two bytes, with 16383 added to the exponent, and the leading 1 of
        // the fraction is stored. 44100 lies between 2^15 and 2^16, so its exponent is 16383 + 15
        // = 0x400e, followed by 0xac44, which is 44100 itself.
        const char* bytes;
    } cases[] = {
        {44100, "\x40\x0e\xac\x44\0\0\0\0\0\0"},
        {1, "\x3f\xff\x80\0\0\0\0\0\0\0"},
        {-2, "\xc0\0\x80\0\0\0\0\0\0\0"},
        {0, "\0\0\0\0\0\0\0\0\0\0"},
        {1.0 / 3, "\x3f\xfd\xaa\xaa\xaa\xaa\xaa\xaa\xa8\0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.value);
        unsigned char bytes[10];
        double_to_ieee_80(bytes, c.value);
        EXPECT_EQ(memcmp(bytes, c.bytes, 10), 0);
    }
}

TEST_F(SmallServices, ListObjectNamesByCategory) {
    for (const char* name : {"zoom", "Add", "mix", "add"})
        finder_symaddclass(nullptr, gensym("b kind"), gensym(name), nullptr);
    finder_symaddclass(nullptr, gensym("A kind"), gensym("one"), nullptr);
    finder_symaddclass(nullptr, gensym("a kind"), gensym("two"), nullptr);
    finder_test(nullptr);
    EXPECT_EQ(posted(),
              "cat: A kind\n one\ncat: a kind\n two\ncat: b kind\n Add\n add\n mix\n zoom");
    // Starts at a wrong value to show that an unknown category sets it to 0.
    long count = 5;
    symbol** names = nullptr;
    finder_getclasses(gensym("no kind"), &count, &names);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(names, nullptr);
}

TEST_F(SmallServices, WrapSymbols) {
    symobject* x = symobject_new(gensym("wrapped"));
    EXPECT_TRUE(symobject_linklist_match(x, gensym("wrapped")));
    EXPECT_FALSE(symobject_linklist_match(x, gensym("other")));
    EXPECT_EQ(x->thing, nullptr);
    freeobject(x);
    symbol* untouched = gensym("untouched");
    // Holds a known symbol beforehand, so that a failing patcher_boxname can be seen to leave it
    // alone.
    symbol* name = untouched;
    EXPECT_EQ(patcher_boxname(nullptr, nullptr, &name), -1);
    EXPECT_EQ(name, untouched);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
