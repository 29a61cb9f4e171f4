/*
 * Checks how translations are read from text and applied without harm to formats. Two readers, one
 * for quoted pairs and one for comma-separated lines, fill a hash table, which pairs() flattens
 * into one sorted string so that a whole file can be compared at once. The other tests cover the
 * comparison of printf conversions between a text and its translation, and the quoting of texts
 * with blanks. The cases are tables of input and expected result, and odd or cut-off input is part
 * of them.
 */
#include "app/settings/preferences.h"
#include "app/settings/translation.h"
#include "app/settings/translationfiles.h"
#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/hashtab.h"
#include "zub/object.h"

#include <algorithm>
#include <vector>

namespace {

using TranslationFiles = KernelTest;

// Every pair as "source>translated", sorted.
template <class Read> std::string pairs(Read read, const char* text) {
    _hashtab* const texts = hashtab_new(0);
    // The values are symbols that the table merely refers to, so freeing it must leave them alone.
    hashtab_flags(texts, KFLAG_REF);
    read(texts, text);
    long count = 0;
    symbol** keys = nullptr;
    hashtab_getkeys(texts, &count, &keys);
    std::vector<std::string> found;
    for (long i = 0; i < count; ++i) {
        void* translated = nullptr;
        hashtab_lookup(texts, keys[i], &translated);
        found.push_back(std::string(keys[i]->name) + ">" + ((symbol*)translated)->name);
    }
    sysmem_freeptr(keys);
    object_free(texts);
    // The table promises no order of its keys, so sorting is what makes the result comparable.
    std::sort(found.begin(), found.end());
    std::string all;
    for (const std::string& each : found)
        all += (all.empty() ? "" : "|") + each;
    return all;
}

} // namespace

TEST_F(TranslationFiles, HoldPairsOfQuotedTexts) {
    // Whatever stands outside quotes is skipped, so "=" and ";" are optional, and a source without
    // a complete translation is dropped. A backslash gives the next character as it is: \n is an n
    // here, not a line break. Sources get their blanks around % shifted, as "50% off" becomes "50
    // %off", while translations stay as written.
    const struct {
        const char *text, *pairs;
    } cases[] = {
        {R"("Open" = "Öffnen";)", "Open>Öffnen"},
        {"\"a\"\n\"b\" \"c\" x \"d\"", "a>b|c>d"},
        {R"("say \"hi\" \now" = "x")", "say \"hi\" now>x"},
        {R"("50% off" = "x")", "50 %off>x"},
        {R"("say \"hi\"" = "x")", "say \"hi\">x"},
        {R"("error %d writing %s" = "x")", "error %d writing %s>x"},
        {R"("%s gone" = "100%")", " %s gone>100%"},
        {R"("a" = "b"; "c" = "d)", "a>b"}, // cut short
        {R"("a" = "b"; "c")", "a>b"},
        {"nothing", ""},
        {"", ""},
        {"\"", ""},
    };
    for (const auto& each : cases)
        EXPECT_EQ(pairs(translation_processfile, each.text), each.pairs) << each.text;
    // Far longer than usual, to show that no fixed buffer cuts a text off.
    const std::string longtext(20000, 'x');
    EXPECT_EQ(pairs(translation_processfile, ("\"" + longtext + "\"=\"y\"").c_str()),
              longtext + ">y");
}

TEST_F(TranslationFiles, HoldLinesOfFields) {
    // The first field is the source and the last one the translation, so "a,b,c" gives a>c. Quotes
    // count only at the start of a field, where a doubled one stands for one. An empty line gives
    // a pair of empty texts.
    const struct {
        const char *text, *pairs;
    } cases[] = {
        {"\"Open\",\"Öffnen\"\n\"Close, now\",\"Zu\"", "Close, now>Zu|Open>Öffnen"},
        {"a,b,c", "a>c"},
        {"a", "a>"},
        {"a,\"never closed", "a>"},
        {"a,\"say \"\"hi\"\"\"", "a>say \"hi\""},
        {"a,b\n\nc,d\n", ">|a>b|c>d"},
        {"a,\"x\\\\y\"", "a>x\\y"},
        {"a,b\"\"", "a>b\""},
        {"a,\"b\"c", "a>b\"c"},
        {"abc\"d\"e,f", "abc\"d\"e>f"},
        {"", ""},
    };
    for (const auto& each : cases)
        EXPECT_EQ(pairs(translation_processcsvfile, each.text), each.pairs) << each.text;
}

TEST_F(TranslationFiles, MayNotChangeWhatAFormatTakes) {
    // Conversions have to agree in order, type and size, while width and precision may differ.
    // "%*d" takes an argument more than "%d", "%%" takes none, and "100 % sure" contains the
    // conversion "% s".
    const struct {
        const char *format, *translated;
        bool same;
    } cases[] = {
        {"%s: %d", "%s = %d", true},   {"%s: %d", "%d: %s", false},
        {"%ld", "%d", false},          {"%5.2f", "%f", true},
        {"%ld", "%lu", false},         {"%d", "%ld", false},
        {"%*d", "%d", false},          {"100%% of %s", "%s: 100%%", true},
        {"done", "100 % sure", false}, {"%s", "nothing", false},
        {"%s", "%2$s", false},         {"done", "100 %", false},
        {"%s", "%s%n", false},         {"done", "fertig", true},
    };
    for (const auto& each : cases)
        EXPECT_EQ(same_conversions(each.format, each.translated), each.same)
            << each.format << " and " << each.translated;
    EXPECT_TRUE(same_conversions(cases[0].format, cases[0].format));
}

TEST_F(TranslationFiles, GiveTextsInQuotesWhenTheyHoldBlanks) {
    EXPECT_STREQ(mayquote("a b"), "\"a b\"");
    EXPECT_STREQ(mayquote("ab"), "ab");
    EXPECT_STREQ(mayquote("\"a b\""), "\"a b\"");
    EXPECT_STREQ(mayquote("\" "), "\"\" \"");
    std::string longtext = "xy ";
    while (longtext.size() < 40000)
        longtext += "ö";
    const std::string quoted = mayquote(longtext.c_str());
    // Each "ö" has two bytes: two quotes, "xy " and 16381 of them make 2 + 3 + 32762 = 32767.
    EXPECT_EQ(quoted.size(), 32767u); // as much as there is room for, and no half character
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
