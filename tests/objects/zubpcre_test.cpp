/*
 * Runs zubpcre objects over short and long texts and turns each outcome into one string, so that a
 * test needs a single comparison. The run that takes a pattern makes an object, passes it to the
 * run that takes an object, and frees it. That one calls "execute" twice and has text_of write the
 * matches down. Console lines gather meanwhile and are read through posted().
 */
#include "kernel/object/symbol_literal.h"
#include "objects/zubpcre.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/atomarray.h"
#include "zub/object.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <string>

namespace {

class RegularExpression : public KernelTest {
protected:
    // The kernel comes first, then the class, which object_new below finds by its name.
    void SetUp() override {
        KernelTest::SetUp();
        zubpcre_init();
    }

    // "l3 sa (sb l1)": the groups of a match in brackets.
    static std::string text_of(_atomarray* matches) {
        // Nested arrays are written by calling text_of again, so a match with groups gives its own
        // text and then a bracket.
        std::string text;
        for (long i = 0; i < matches->ac; ++i) {
            atom* const one = matches->av + i;
            text += i ? " " : "";
            text += one->type == ATYPE_OBJ ? "(" + text_of((_atomarray*)one->value.as_obj) + ")"
                                           : describe(1, one);
        }
        return text;
    }

    // The matches, and behind "=>" the text with replacements; or the error's number.
    static std::string run(void* x, const std::string& text) {
        // The pointers start at an address that isn't null, so a failing call that leaves them
        // untouched is caught by the check below.
        auto *matches = (_atomarray*)1, *none = (_atomarray*)1;
        auto* replaced = (_string*)1;
        const long result =
            (long)object_method(x, "execute"_sym, text.c_str(), &matches, &replaced);
        // Asking without a place for the replaced text must give the same result, and a second
        // array to free.
        EXPECT_EQ((long)object_method(x, "execute"_sym, text.c_str(), &none), result);
        std::string answer = std::to_string(result);
        if (result) {
            EXPECT_TRUE(!matches && !none && !replaced);
            return answer;
        }
        answer = text_of(matches);
        object_free(matches);
        object_free(none);
        // Without a replacement there is no string, and the answer ends without "=>".
        if (replaced) {
            answer += std::string(" => ") + string_getptr(replaced);
            object_free(replaced);
        }
        return answer;
    }
    static std::string run(const char* pattern, const char* replacement, const std::string& text) {
        void* const x = object_new("nobox"_sym, "zubpcre"_sym, pattern, replacement);
        const std::string answer = run(x, text);
        object_free(x);
        return answer;
    }
};

TEST_F(RegularExpression, FindsAndReplacesEveryMatch) {
    // "x*" on "abc" matches the empty text before each letter but not at the end: three matches.
    // Going on after an empty match steps over whole characters, and over "\r\n" as one with
    // (*CRLF). A group that took no part is an empty symbol if a later one matched, as in "(s
    // sb)". Numbers lose their spelling: "007" comes back as 7.
    const struct {
        const char* pattern;
        const char* replacement;
        const char* text;
        const char* answer;
    } cases[] = {
        {"x*", "-", "abc", "s s s => -a-b-c"},
        {"x*", "-", "\xC3\xA9x\r\n", "s sx s s => -\xC3\xA9--\r-\n"},
        {"(*CRLF)x*", "-", "\r\n", "s => -\r\n"},
        {"[a-z]+|[0-9.]+", nullptr, "foo 42 3.5", "sfoo l42 f3.5"},
        {"(a)|(b)|(c)", nullptr, "ba", "sb (s sb) sa (sa)"},
        {"\\[(\\d.*)\\]$", nullptr, "take[12]", "s[12] (l12)"},
        {"([0-9]+) *(Hz|kHz)", "%2=%1%%", "440 Hz, 2kHz",
         "s440 Hz (l440 sHz) s2kHz (l2 skHz) => Hz=440%, kHz=2%"},
        {"(.+)", "%1", "007", "l7 (l7) => 7"},
        {"(.+)", "<%0%x%01>%", "1.50", "f1.5 (f1.5) => <%x1.500000>%"},
        {"(a)", "%1%2%1", "a-a", "sa (sa) sa (sa) => a2%1-a2%1"},
        {"( [a-z]+)", "<%1>", "a foo", "s foo (s foo) => a< foo>"},
        {"a$", nullptr, "b", "-1"},
        {"(?<=\\Ka)", "-", "aa", nullptr}, // a match that begins before the last one ended
        {"(?=ab\\K)", "-", "ab", nullptr}, // one that ends before it begins
        {"a", nullptr, "\xFF", "-10"},     // not in UTF-8
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.pattern) + " in " + c.text);
        const std::string answer = run(c.pattern, c.replacement, c.text);
        // Without an answer in the table it is enough that the run comes to an end.
        if (c.answer) {
            EXPECT_EQ(answer, c.answer);
        }
    }
    // "%2" asks for a second group where there is one, and "a-a" matches twice, hence two lines.
    EXPECT_EQ(posted(), "only 1 backreferences in result\n\nonly 1 backreferences in result\n");
}

TEST_F(RegularExpression, KeepsItsPatternWhenTheNextOneIsWrong) {
    void* const x = object_new("nobox"_sym, "zubpcre"_sym, "a");
    // The bracket isn't closed, so this fails to compile and "a" goes on matching below.
    object_method(x, "set"_sym, "(b");
    EXPECT_NE(posted().find("PCRE compile error "), std::string::npos);
    EXPECT_EQ(run(x, "ab"), "sa");
    object_method(x, "set"_sym, "b");
    object_method(x, "set_substitution_string"_sym, "c");
    EXPECT_EQ(run(x, "ab"), "sb => ac");
    object_free(x);
    EXPECT_EQ(run(nullptr, "x", "a"), "-1");
}

TEST_F(RegularExpression, EndsASearchThatWouldTakeForever) {
    // Sixty letters can be split among the nested repeats in 2^59 ways, and the "b" at the end
    // makes each of them fail.
    EXPECT_EQ(run("^(a+)+$", nullptr, std::string(60, 'a') + "b"), "-8");
    EXPECT_EQ(run("^(a|b)*$", nullptr, std::string(1000000, 'a')), "-21"); // or use up the stack
}

TEST_F(RegularExpression, ReplacesInLongTexts) {
    std::string text(100000, 'x');
    text[50000] = 'a';
    const std::string answer = run("a", "bc", text);
    text.replace(50000, 1, "bc");
    EXPECT_EQ(answer, "sa => " + text);
    // Just the end is compared, which holds the group put in whole: 100001 characters.
    EXPECT_TRUE(run("(.+)", "<%1>", text).ends_with(" => <" + text + ">")); // no symbol is so long
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
