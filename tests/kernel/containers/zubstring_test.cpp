/*
 * Puts the kernel's string object through growth, chopping, substitution and conversion, and
 * compares its text, and where it matters its recorded size, after each step. Strings are held by
 * an owner that hands them to object_free, so an ASSERT that returns early still releases them.
 * Atoms, text and handles that the calls give out lie outside that ownership and are released by
 * hand with the matching sysmem call.
 */
#include "kernel/containers/zubstring.h"
#include "tests/support/kernel.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <cstring>
#include <memory>
#include <string>

namespace {

using String = KernelTest;

struct deleter {
    void operator()(_string* x) const { object_free(x); }
};
using owned = std::unique_ptr<_string, deleter>;

} // namespace

TEST_F(String, GrowsInSteps) {
    owned x(string_new(""));
    EXPECT_EQ(x->size, 1);
    string_append(x.get(), "0123456789");
    // One byte for the terminator, 10 for the text and 512 spare. The next append fits in the
    // spare room, so the pointer taken below has to stay valid.
    EXPECT_EQ(x->size, 1 + 10 + 512);
    const char* const text = string_getptr(x.get());
    string_append(x.get(), "ab");
    EXPECT_EQ(string_getptr(x.get()), text);
    EXPECT_STREQ(text, "0123456789ab");
    // A reserve sets the size exactly, without the spare 512.
    string_reserve(x.get(), 2000);
    EXPECT_STREQ(string_getptr(x.get()), "0123456789ab");
    EXPECT_EQ(x->size, 2000);

    owned none(string_new(nullptr));
    EXPECT_EQ(string_getptr(none.get()), nullptr);
    string_append(none.get(), "now");
    EXPECT_STREQ(string_getptr(none.get()), "now");

    string_replace(x.get(), "abc");
    // Each pass doubles the text, 3 * 2^12 = 12288 in the end. The source lies in the very block
    // that may move while it grows.
    for (int i = 0; i < 12; ++i)
        string_append(x.get(), string_getptr(x.get())); // itself
    EXPECT_EQ(strlen(string_getptr(x.get())), 3u << 12);
    // Points at the last two characters of the string's own text, which must survive being
    // overwritten.
    string_replace(x.get(), string_getptr(x.get()) + (3 << 12) - 2);
    EXPECT_STREQ(string_getptr(x.get()), "bc");
}

TEST_F(String, CutsAtWholeCharacters) {
    // Counts are characters, not bytes: chopping 1 from a three-byte euro sign leaves nothing. A
    // count beyond the length empties the string.
    const struct {
        const char* text;
        long count;
        const char* rest;
    } cases[] = {
        {"abcde", 2, "abc"}, {"abcde", 9, ""},  {"abcde", 0, "abcde"},
        {"a\u00e4", 1, "a"}, {"\u20ac", 1, ""}, {"\u00e4\u00f6", 2, "\u00e4"},
    };
    for (const auto& c : cases) {
        owned x(string_new(c.text));
        string_chop(x.get(), c.count);
        EXPECT_STREQ(string_getptr(x.get()), c.rest);
    }
    owned x(string_new("abcdef"));
    char buffer[8];
    char* text = buffer;
    // Room for three characters and the terminator.
    long size = 4;
    EXPECT_EQ(string_getvaluetext(x.get(), &size, &text), KERR_NONE);
    EXPECT_STREQ(buffer, "abc");
    // With a null pointer the call allocates the block and returns its size, 6 + 1.
    text = nullptr;
    EXPECT_EQ(string_getvaluetext(x.get(), &size, &text), KERR_NONE);
    EXPECT_STREQ(text, "abcdef");
    EXPECT_EQ(size, 7);
    sysmem_freeptr(text);
}

TEST_F(String, SubstitutesText) {
    // An empty search changes nothing. Matches don't overlap: removing "ana" from "banana" leaves
    // "bna".
    const struct {
        const char *text, *search, *replacement;
        long nocase;
        const char* result;
    } cases[] = {
        {"banana", "a", "xy", 0, "bxynxynxy"}, {"banana", "A", "xy", 0, "banana"},
        {"banana", "A", "xy", 1, "bxynxynxy"}, {"banana", "", "xy", 0, "banana"},
        {"banana", "ana", "", 0, "bna"},
    };
    for (const auto& c : cases) {
        owned x(string_new(c.text));
        string_substitute(x.get(), c.search, c.replacement, c.nocase);
        EXPECT_STREQ(string_getptr(x.get()), c.result);
    }
}

TEST_F(String, ChangesToAndFromAtomsAndBytes) {
    owned x(string_new("1 foo 2.5"));
    long ac = 0;
    atom* av = nullptr;
    ASSERT_EQ(string_getvalueof(x.get(), &ac, &av), KERR_NONE);
    ASSERT_EQ(ac, 3);
    EXPECT_EQ(av[0].value.as_long, 1);
    owned y(string_new("old"));
    ASSERT_EQ(string_setvalueof(y.get(), ac, av), KERR_NONE);
    string_append(y.get(), " end"); // the size that was recorded must be the block's
    EXPECT_STREQ(string_getptr(y.get()), "1 foo 2.5 end");
    sysmem_freeptr(av);

    string_replace(x.get(), "hello");
    char** bytes = nullptr;
    ASSERT_EQ(string_serializeblob(x.get(), &bytes), KERR_NONE);
    EXPECT_EQ(sysmem_handlesize(bytes), 6u);
    // The last of the three bytes gives way to the terminator, so "hel" becomes "he".
    EXPECT_EQ(string_deserializeblob(y.get(), 3, *bytes), KERR_NONE);
    EXPECT_STREQ(string_getptr(y.get()), "he");
    sysmem_freehandle(bytes);

    owned clone(string_clone(x.get()));
    string_append(clone.get(), "!");
    EXPECT_STREQ(string_getptr(x.get()), "hello");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
