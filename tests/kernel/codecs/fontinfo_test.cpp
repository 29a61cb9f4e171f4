// Text of files that were written when each language had bytes of its own.
#include "kernel/codecs/fontinfo.h"
#include "tests/support/kernel.h"
#include "tests/support/stored.h"
#include "zub/fontinfo.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstring>

using OldTexts = KernelTest;

// Each row gives bytes, the number of their encoding and the UTF-8 text expected. The same byte d6
// or a4 has a meaning only together with its number, so 中 comes from different bytes under 2 and
// 25. A byte without a letter becomes "?" and the call still returns 0.
TEST_F(OldTexts, BecomeReadable) {
    const struct {
        uint32_t encoding;
        const char *bytes, *text;
    } cases[] = {
        {0, "caf\x8e", "café"},   {1, "\x93\xfa\x96\x7b", "日本"},
        {2, "\xa4\xa4", "中"},    {3, "\xc7\xd1", "한"},
        {7, "\x80", "А"},         {25, "\xd6\xd0", "中"},
        {29, "\x8e", "é"},        {0x201, "caf\xe9", "café"},
        {0x500, "5 \x80", "5 €"}, {0x8000100, "café", "café"},
        {1, "a\xffz", "a?z"}, // what no letter has
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        char* made = nullptr;
        EXPECT_EQ(fontinfo_convert(nullptr, c.bytes, (long)strlen(c.bytes), c.encoding, &made), 0);
        EXPECT_STREQ(made, c.text);
        sysmem_freeptr(made);
    }
    // An unknown encoding number is an error: the pointer stays null, so there is nothing to free,
    // and a message is posted.
    char* made = nullptr;
    EXPECT_NE(fontinfo_convert(nullptr, "a", 1, 12345, &made), 0);
    EXPECT_EQ(made, nullptr);
    EXPECT_NE(posted().find("converting text"), std::string::npos);
}

// They were taken for the letters of another language.
TEST_F(OldTexts, AreReadOnceMoreInTheirOwnLanguage) {
    // Read as Mac Roman, 93 is ì, fa is ˙, 96 is ñ and 7b is {.
    const char* const wrong = "ì˙ñ{"; // the bytes 93 fa 96 7b
    char** const text = sysmem_newhandle((long)strlen(wrong) + 1);
    strcpy(*text, wrong);
    fontinfo_reconverthandle(nullptr, text, 1);
    EXPECT_STREQ(*text, "日本");
    sysmem_freehandle(text);
}

TEST_F(OldTexts, NameTheFontsOfOldNumbers) {
    fontinfo_init();
    std::string result;
    const symbol* before = nullptr;
    for (long number = 0; number < 0x10000; ++number) {
        symbol* const name = fontinfo_getname(number);
        // Symbols are unique, so comparing pointers is enough. A line is added just where the name
        // changes, which keeps 65536 lookups down to a short list.
        if (name != before)
            result += std::to_string(number) + " " + name->name + ", whose number is " +
                      std::to_string(fontinfo_getnumber(name)) + "\n";
        before = name;
    }
    expect_stored("tests/kernel/codecs/fontnumbers.txt", result);
    // Lookup by name ignores case, and -1 stands for a name without a number as well as for null.
    EXPECT_EQ(fontinfo_getnumber(gensym("GENEVA")), fontinfo_getnumber(gensym("Geneva")));
    EXPECT_EQ(fontinfo_getnumber(gensym("no such font")), -1);
    EXPECT_EQ(fontinfo_getnumber(nullptr), -1);
    EXPECT_EQ(fontinfo_getencoding(), 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
