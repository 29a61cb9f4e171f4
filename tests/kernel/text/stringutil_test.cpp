/*
 * Checks the helpers that copy, escape, quote, clean up and compare C strings, largely by running
 * tables of inputs and expected results through them. Many of these helpers rewrite the caller's
 * buffer, so the literals are first copied into writable arrays, often with a marker byte behind
 * the permitted size. The escaping tests go through slashed(), which also shows whether anything
 * had to be escaped. The log hook and the locale are changed for single tests; the hook is put
 * back by hand.
 */
#include "kernel/messaging/systemlog.h"
#include "tests/support/kernel.h"
#include "tests/support/locale.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstdio>
#include <string>
#include <utility>

using StringUtil = KernelTest;

TEST_F(StringUtil, CutsAtWholeCharactersAndAlwaysEnds) {
    const struct {
        const char* text;
        size_t size;
        const char* copy;
    } cases[] = {
        {"abc", 4, "abc"},
        {"abc", 3, "ab"},
        {"abc", 1, ""},
        {"a\u00e4b", 3, "a"}, // a letter of two bytes
        {"a\u00e4b", 4, "a\u00e4"},
        {"\u20ac", 3, ""},
        {"x\U0001f600", 5, "x"},
        {"x\U0001f600", 6, "x\U0001f600"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text + std::to_string(c.size));
        char buffer[16] = "###############";
        EXPECT_EQ(strncpy_zero(buffer, c.text, c.size), buffer);
        EXPECT_STREQ(buffer, c.copy);
        // The first byte beyond the permitted size must still hold the marker.
        EXPECT_EQ(buffer[c.size], '#');
        EXPECT_EQ(snprintf_zero(buffer, c.size, "%s", c.text), (int)strlen(c.text));
        EXPECT_STREQ(buffer, c.copy);
        EXPECT_EQ(buffer[c.size], '#');
        buffer[0] = 0;
        // Null means that there was no room at all, not that text was cut: the three-byte sign
        // with size 3 adds nothing and still gives back the buffer.
        EXPECT_EQ(strncat_zero(buffer, c.text, c.size), c.size > 1 ? buffer : nullptr);
        EXPECT_STREQ(buffer, c.copy);
    }
    char buffer[4] = "abc";
    EXPECT_EQ(strncat_zero(buffer, "d", 4), nullptr);
    EXPECT_EQ(strncpy_zero(buffer, nullptr, 4), nullptr);
    EXPECT_EQ(strncpy_zero(buffer, "x", 0), nullptr);
    // All three refused calls must have left the old text alone.
    EXPECT_STREQ(buffer, "abc");
}

TEST_F(StringUtil, PrintsNumbersWithAPointInEveryLocale) {
    DecimalComma language;
    char text[16];
    snprintf(text, sizeof(text), "%.1f", 0.5);
    // Proves that the locale really prints a comma; otherwise the check of snprintf_zero below
    // would show nothing.
    ASSERT_STREQ(text, "0,5");
    snprintf_zero(text, sizeof(text), "%.1f", 0.5);
    EXPECT_STREQ(text, "0.5");
}

TEST_F(StringUtil, KeepsLengthPrefixedStringsWithin255Bytes) {
    unsigned char prefixed[256], copy[256];
    ctopcpy(prefixed, std::string(300, 'x').c_str());
    EXPECT_EQ(prefixed[0], 255);
    // The source comes first here, unlike in ctopcpy and ptoccpy, where the destination does.
    pstrcpy(prefixed, copy);
    char text[256];
    ptoccpy(text, copy);
    EXPECT_EQ(text, std::string(255, 'x'));
}

TEST_F(StringUtil, RemovesBrackets) {
    // A leading bracket costs the text its last character too, whatever that is, and this repeats:
    // "[[a" becomes "[" and then nothing. Without a leading bracket the text stays, as "a]" shows.
    for (const auto& [text, bare] : {std::pair{"[[x]]", "x"},
                                     {"[abc", "ab"},
                                     {"[", ""},
                                     {"a]", "a]"},
                                     {"[[a", ""},
                                     {"", ""}}) {
        char buffer[16];
        strcpy(buffer, text);
        debracket(buffer);
        EXPECT_STREQ(buffer, bare) << text;
    }
}

static std::string slashed(const std::string& text, long flags = 0) {
    static char buffer[32768];
    // A false result means that nothing needed escaping; the prefix keeps that case apart from
    // text that was escaped.
    return slash_flags(buffer, text.c_str(), flags) ? buffer : "(plain) " + text;
}

TEST_F(StringUtil, EscapesWhatMeansSomethingInMessages) {
    EXPECT_EQ(slashed("plain"), "(plain) plain");
    EXPECT_EQ(slashed(R"(a;b,c"d\e)"), R"(a\;b\,c\"d\\e)");
    EXPECT_EQ(slashed("a;b,c", SLASH_KEEP_COMMAS), "a\\;b,c");
    EXPECT_EQ(slashed("a;b,c", SLASH_KEEP_SEMICOLONS), "a;b\\,c");
    EXPECT_EQ(slashed("$1"), "\\$1");
    EXPECT_EQ(slashed("$1;x"), "\\$1\\;x");
    EXPECT_EQ(slashed("$0"), "(plain) $0");
    // Each of these needs escaping. A text that did not would come back with the "(plain) " prefix
    // and fail the comparison.
    for (const std::string text : {"$1;x", "a;b", R"(\\"")", "$9,"}) {
        symbol* name = gensym(slashed(text).c_str());
        unslash(&name);
        EXPECT_EQ(name->name, text);
    }
}

TEST_F(StringUtil, NeverWritesBeyondTheTextOfASymbol) {
    static char buffer[32768 + 8];
    for (const char* unit : {";", "a;", ";\u00e4", "\u20ac;", "\\"}) {
        std::string text;
        // More than the buffer can hold, so slash has to cut. The different units let the limit
        // fall within an escaped pair or a letter of several bytes.
        while (text.size() < 40000)
            text += unit;
        buffer[32768] = '#';
        slash(buffer, text.c_str());
        EXPECT_EQ(buffer[32768], '#');
        EXPECT_GT(strlen(buffer), 32760u);
        // The space makes quotes necessary while the text keeps its length, so requote must give
        // up some text for them and still write the closing one.
        const std::string inside = " " + std::string(buffer).substr(1, 32766);
        strcpy(buffer, inside.c_str());
        requote(buffer);
        EXPECT_EQ(buffer[32768], '#');
        EXPECT_EQ(buffer[strlen(buffer) - 1], '"');
    }
}

TEST_F(StringUtil, QuotesWhatWouldReadAsSomethingElse) {
    const struct {
        const char* text;
        const char* quoted;
    } cases[] = {
        {"-1.5", "\"-1.5\""},
        {"3", "\"3\""},
        {"a b", "\"a b\""},
        {"1.2.3", "1.2.3"},
        {"-x", "-x"},
        {"abc", "abc"},
        {"-", "-"},
        {".", "."},
        {"a b\\;", "\"a b;\""},
        {"a \\\"b", "\"a \\\"b\""},
        {"", ""},
        {"a \\", "\"a \""},
    };
    for (const auto& c : cases) {
        static char buffer[32768];
        strcpy(buffer, c.text);
        requote(buffer);
        EXPECT_STREQ(buffer, c.quoted);
    }
}

TEST_F(StringUtil, QuotesTextWithWhiteSpace) {
    EXPECT_STREQ(quotestring("a b"), "\"a b\"");
    EXPECT_STREQ(quotestring(quotestring("a b")), "\"a b\"");
    // Compares addresses, not contents: text that needs no quotes comes back as the same pointer.
    for (const char* text : {"", "ab", "\"a b\"", "\u00e4"})
        EXPECT_EQ(quotestring(text), text);
    EXPECT_EQ(strlen(quotestring((" " + std::string(5000, 'x')).c_str())), 2047u);

    const struct {
        const char* text;
        long escaped;
        const char* copy;
    } cases[] = {
        {"a b", 0, R"("a b")"},
        {"a b", 1, R"("\"a b\"")"},
        {"ab", 0, "ab"},
        {"ab", 1, R"("ab")"},
    };
    for (const auto& c : cases) {
        char buffer[16];
        quotestring_copy(c.text, buffer, c.escaped);
        EXPECT_STREQ(buffer, c.copy);
    }
}

// With "%f" there are six decimals, so 12.1999999 arrives as "12.200000" and loses its zeros. A
// run of nines is rounded up and may carry into the whole part, even adding a digit: "99.999999"
// becomes "100.". With 0 as whole part, "0.499998" stays, though "12.499998" becomes "12.5".
TEST_F(StringUtil, CleansUpPrintedNumbers) {
    const struct {
        double value;
        const char* text;
    } cases[] = {
        {12.5, "12.5"},       {12.0, "12."},         {12.1999999, "12.2"},
        {12.4999981, "12.5"}, {12.3300041, "12.33"}, {12.1299981, "12.13"},
        {12.9999990, "13."},  {-12.9999990, "-13."}, {0.4999981, "0.499998"},
        {99.9999990, "100."}, {12.0000041, "12."},   {3000000000.999999, "3000000001."},
    };
    for (const auto& c : cases) {
        char text[64];
        snprintf(text, sizeof(text), "%f", c.value);
        eatzeros(text, (int64_t)c.value);
        EXPECT_STREQ(text, c.text);
    }
    char whole[] = "100";
    eatzeros(whole, 100);
    EXPECT_STREQ(whole, "100");
}

TEST_F(StringUtil, TellsTheSystemLogALine) {
    static std::string log;
    log.clear();
    // The hook is a plain function pointer, so the lambda cannot capture and writes to a static
    // string.
    const auto before = std::exchange(g_system_log, [](const char* text) { log += text; });
    debug_printf("%d %s", 5, "words");
    // These are 200 bytes, and the last letter takes two of them. It does not fit and is dropped
    // whole, which leaves the 198 before it.
    debug_printf("%s", (std::string(198, 'x') + "\u00e4").c_str());
    g_system_log = before;
    EXPECT_EQ(log, "5 words" + std::string(198, 'x'));
}

TEST_F(StringUtil, EscapesWildcards) {
    char* text = sqlstring_escape("10%_x");
    EXPECT_STREQ(text, "10[%][_]x");
    sysmem_freeptr(text);
    EXPECT_STREQ(OSTypeString(0x4A534F4E), "JSON");
}

TEST_F(StringUtil, SaysWhichVersionIsOlder) {
    const struct {
        const char* a;
        const char* b;
        // 1 if a is older, -1 if it is newer, and 0 for equal or unreadable versions. Parts
        // compare as numbers, so 1.2.0 is older than 1.10.0; what follows a plus does not count.
        long result;
    } cases[] = {
        {"1.2.0", "1.10.0", 1},
        {"1.10.0", "1.2.0", -1},
        {"2.0.0", "2.0.0-beta", -1},
        {"1.0.0-beta.2", "1.0.0-alpha.1", -1}, // another line
        {"1.0.0-alpha.1", "1.0.0-beta.2", -1},
        {"1.0.0-beta.1", "1.0.0-beta.2", 1},
        {"1.0.0+a", "1.0.0+b", 0},
        {"1.x", "2.0", 0},
        {"2.0", "?", 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(versioncmp(c.a, c.b), c.result) << c.a << " " << c.b;
    EXPECT_TRUE(versioncanparse("1"));
    EXPECT_FALSE(versioncanparse("one two"));
}

TEST_F(StringUtil, SubstitutesEveryOccurrence) {
    // The search goes on behind the inserted text: in "aaa" the first two letters become "aab",
    // the last stays, and the result is "aaba". Searching inside the replacement would not end. An
    // empty find changes nothing.
    const struct {
        const char *text, *find, *replacement;
        long ignorecase;
        const char* result;
    } cases[] = {{"aXbx", "x", "-", 1, "a-b-"},
                 {"aXbx", "x", "-", 0, "aXb-"},
                 {"\xC3\x89t\xC3\xA9", "\xC3\xA9", "e", 1, "ete"},
                 {"aaa", "aa", "aab", 0, "aaba"},
                 {"abc", "", "x", 0, "abc"}};
    for (const auto& c : cases) {
        char* text = stringutils_substitute(c.text, c.find, c.replacement, c.ignorecase);
        EXPECT_STREQ(text, c.result);
        sysmem_freeptr(text);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
