/*
 * Checks the table that turns texts into symbols, where one text gives one pointer from whichever
 * thread it is asked, and the functions that look up, hash, sort and rewrite names. The table
 * belongs to the whole process and keeps what earlier tests put in, so a test that counts names or
 * expects one to be missing needs a text used nowhere else. The context is set back after each
 * test because it changes what gensym makes of some texts.
 */
#include "kernel/codecs/parametersyms.h"
#include "zub/commonsyms.h"
#include "zub/symbol.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

class Symbols : public testing::Test {
protected:
    void SetUp() override { mess_init(); }
    void TearDown() override { utils_usecontext(0); }
};

TEST_F(Symbols, AreTheSameForTheSameTextOnly) {
    // Lengths around every way of reading a text, each pair different in a single byte.
    for (size_t length = 1; length < 70; ++length) {
        const std::string text(length, 'a');
        symbol* made = gensym(text.c_str());
        // The copy lies at another address, so a match has to come from the bytes.
        EXPECT_EQ(made, gensym(std::string(text).c_str()));
        EXPECT_EQ(made->name, text);
        for (size_t i = 0; i < length; ++i) {
            std::string other = text;
            other[i] = 'b';
            EXPECT_NE(made, gensym(other.c_str()));
            EXPECT_EQ(gensym(other.c_str())->name, other);
        }
    }
    EXPECT_EQ(gensym(""), ps_);
    EXPECT_EQ(gensym("int"), ps_int);
}

// One behind the other, in storage that is there from the start.
TEST_F(Symbols, StandInTheOrderOfTheirTable) {
    // The path is relative, so the test has to run from the folder that holds tests; otherwise no
    // line is read and count stays 0.
    std::ifstream texts("tests/kernel/object/statics.txt");
    const symbol* before = nullptr;
    long count = 0;
    for (std::string text; std::getline(texts, text); ++count) {
        const symbol* const here = gensym(text.c_str());
        EXPECT_TRUE(!before || here == before + 1) << text;
        before = here;
    }
    EXPECT_EQ(before, ps_); // the last one
    EXPECT_EQ(count, 536);
}

TEST_F(Symbols, HaveShortWaysToThem) {
    const std::pair<symbol*, const char*> known[] = {
        {ps_int, "int"},           {ps_float, "float"},     {ps_bang, "bang"},
        {ps_list, "list"},         {ps_symbol, "symbol"},   {ps_anything, "anything"},
        {ps_set, "set"},           {ps_in1, "in1"},         {ps_in2, "in2"},
        {ps_ft1, "ft1"},           {ps_ft2, "ft2"},         {ps_assist, "assist"},
        {ps_dblclick, "dblclick"}, {ps_click, "click"},     {ps_enable, "enable"},
        {ps_update, "update"},     {ps_monitor, "monitor"}, {ps_, ""}};
    for (const auto& [name, text] : known)
        EXPECT_EQ(name, gensym(text)) << text;
    const long total = symtab_total();
    EXPECT_GT(total, 536);
    gensym("a name that comes when the others are counted");
    EXPECT_EQ(symtab_total(), total + 1);
}

TEST_F(Symbols, AreMadeOnceWhenThreadsMeet) {
    constexpr int threads = 8, texts = 100000;
    // Sized beforehand, and each thread writes to its own row alone, so the threads meet in gensym
    // and not here.
    std::vector<std::vector<symbol*>> made(threads, std::vector<symbol*>(texts));
    std::vector<std::thread> running;
    for (int t = 0; t < threads; ++t)
        running.emplace_back([&, t] {
            for (int i = 0; i < texts; ++i)
                made[t][i] = gensym(("one of many names, number " + std::to_string(i)).c_str());
        });
    for (auto& each : running)
        each.join();
    for (int t = 1; t < threads; ++t)
        EXPECT_EQ(made[t], made[0]);
    for (int i = 0; i < texts; ++i)
        ASSERT_EQ(made[0][i]->name, "one of many names, number " + std::to_string(i));
}

TEST_F(Symbols, KeepLongTextsCutAtAWholeCharacter) {
    EXPECT_EQ(gensym(std::string(40000, 'x').c_str())->name, std::string(32767, 'x'));
    // Both texts are cut to the same 32767 bytes and so end up as one symbol.
    EXPECT_EQ(gensym(std::string(40000, 'x').c_str()), gensym(std::string(50000, 'x').c_str()));
    // 32766 bytes and a character of two make 32768. A cut at 32767 would leave half of that
    // character, so both its bytes go.
    const std::string accents = std::string(32766, 'y') + "\xC3\xA4";
    EXPECT_EQ(gensym(accents.c_str())->name, std::string(32766, 'y'));
}

TEST_F(Symbols, TakeTheContextsNumberForThreeDashes) {
    utils_setcontext(nullptr, 1012);
    EXPECT_EQ(utils_getcontextnumber(), 12);
    EXPECT_STREQ(gensym("---a")->name, "---a");
    // The answer is the setting that was replaced. Until it is 1 the dashes stay as written; from
    // then on exactly three at the start become the number in three digits, 12 as 012, while two
    // or four are left alone.
    EXPECT_EQ(utils_usecontext(1), 0);
    const struct {
        const char *text, *name;
    } cases[] = {{"---a", "012a"}, {"---", "012"}, {"----a", "----a"}, {"--a", "--a"}};
    for (const auto& c : cases)
        EXPECT_STREQ(gensym(c.text)->name, c.name);
    EXPECT_EQ(utils_usecontext(0), 1);
}

TEST_F(Symbols, AreLookedUpWithoutBeingMade) {
    // Starts at a value that no remainder here can have, so the check shows that chain is written
    // even when nothing is found.
    long chain = -1;
    EXPECT_EQ(lookupsym("never made before", &chain), nullptr);
    EXPECT_EQ(chain, long(rawhash("never made before") % 32749));
    EXPECT_EQ(lookupsym("never made before", &chain), nullptr);
    EXPECT_EQ(lookupsym("bang", &chain), ps_bang);
}

TEST_F(Symbols, HashTheEndsOfObjectNames) {
    EXPECT_EQ(rawhash("a"), (1u + 'a') * 'a');
    // Bytes behind the sixteenth do not count, so long names that start alike share a hash. With
    // obj:nobox: in front, the part after it is what counts.
    EXPECT_EQ(rawhash("0123456789abcdefXYZ"), rawhash("0123456789abcdef"));
    EXPECT_EQ(rawhash("obj:nobox:0123456789abcdef"), rawhash("0123456789abcdef"));
    // The byte is taken as signed: -127 * -128 gives 16256, while reading it as 128 would give 129
    // * 128 = 16512.
    EXPECT_EQ(rawhash("\x80"), (1 + uint64_t(-128)) * uint64_t(-128));
}

TEST_F(Symbols, LoseTheirQuotes) {
    const struct {
        const char *text, *stripped;
    } cases[] = {{"\"abc\"", "abc"}, {"\"abc", "\"abc"}, {"abc", "abc"}, {"\"", ""}, {"\"\"", ""}};
    for (const auto& c : cases)
        EXPECT_STREQ(symbol_stripquotes(gensym(c.text))->name, c.stripped);
}

TEST_F(Symbols, AreSortedByTheirBytes) {
    // Plain byte values decide: B is 66, a is 97 and b is 98, so capitals come before small
    // letters.
    symbol* sorted[] = {gensym("b"), gensym("B"), gensym("a")};
    EXPECT_EQ(symbolarray_sort(3, sorted), KERR_NONE);
    EXPECT_STREQ(sorted[0]->name, "B");
    EXPECT_STREQ(sorted[1]->name, "a");
    EXPECT_STREQ(sorted[2]->name, "b");
    EXPECT_EQ(symbolarray_sort(0, nullptr), KERR_NONE);
}

TEST_F(Symbols, TakeTheirArgumentsInPlaceOfADollar) {
    atom arguments[2] = {};
    arguments[0].type = arguments[1].type = ATYPE_LONG;
    arguments[1].value.as_long = 7;
    // The number at the start is an index from zero: 1 picks arguments[1], which is 7. An index at
    // or past the count, or a text that starts with no digit, gives null.
    EXPECT_EQ(getdollsym(gensym("1-foo"), 2, arguments), gensym("7-foo"));
    EXPECT_EQ(getdollsym(gensym("2-foo"), 2, arguments), nullptr);
    EXPECT_EQ(getdollsym(gensym("x"), 2, arguments), nullptr);
    EXPECT_EQ(getdollsym(gensym("0"), 0, arguments), nullptr);
    // Two long names that differ at their ends only stay different.
    const std::string rest(2000, 'r');
    EXPECT_NE(getdollsym(gensym(("1" + rest + "a").c_str()), 2, arguments),
              getdollsym(gensym(("1" + rest + "b").c_str()), 2, arguments));
}

TEST_F(Symbols, StandInTheirSlotsOfTheCommonTable) {
    symbol** table = common_symbols_gettable();
    EXPECT_EQ(table, common_symbols_gettable());
    // Slot 0 holds a plain number in place of a symbol, so a walk over the table must not read a
    // name from it.
    EXPECT_EQ(reinterpret_cast<long>(table[0]), 500);
    const struct {
        int slot;
        const char* text;
    } cases[] = {
        {1, "_preset"}, {164, " "}, {269, "delete"}, {270, "delete"},      {644, "insert"},
        {903, "nobox"}, {921, ""},  {1004, "parse"}, {1454, "Sans Serif"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(table[c.slot], gensym(c.text)) << c.slot;
    EXPECT_EQ(common_sym(nobox), table[903]);
}

TEST_F(Symbols, StandInTheirSlotsOfTheParameterTable) {
    // Has to run before s_ps is read. Slots can be null, as 42 is.
    parameter_symbol_init();
    EXPECT_EQ(s_ps[0], gensym("valueof"));
    EXPECT_EQ(s_ps[42], nullptr);
    EXPECT_EQ(s_ps[100], gensym("Native (Type)"));
    EXPECT_EQ(s_ps[149], gensym("inherited_shortname"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
