// How code is cut into tokens, and in which colours it shows.
#include "kernel/object/symbol_literal.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/editors/ExprCodeTokeniser.h"
#include "ui/editors/JSCodeTokeniser.h"
#include "ui/editors/LuaCodeTokeniser.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/syntax.h"

#include <random>

namespace {

// "k:var i:x" for each token its first letter and its text. Ends when the text does.
std::string tokens(juce::CodeTokeniser&& tokeniser, const juce::String& text) {
    // The number a tokeniser returns is the index here: 0 gives E, 4 gives i, 12 gives C.
    static const char* const letters = "ECKIifs+()FOC"; // by the order of the tokens
    juce::CodeDocument document;
    document.replaceAllContent(text);
    juce::CodeDocument::Iterator at(document);
    std::string all;
    // The start moves on in the loop's own step, so it does so after a skipped blank token too.
    // Each text runs from the end of the last token, with the space before it, which trim takes
    // off.
    for (int start = 0; !at.isEOF(); start = at.getPosition()) {
        const int kind = tokeniser.readNextToken(at);
        const juce::String token = text.substring(start, at.getPosition()).trim();
        if (token.isEmpty())
            continue;
        all += (all.empty() ? "" : " ") + std::string(1, letters[kind]);
        // From 10 on the number is written as well. Without it C12, a named constant, would look
        // like C, a comment, which is 1.
        all += (kind > 9 ? std::to_string(kind) : "") + ":" + token.toStdString();
    }
    return all;
}

using Syntax = ViewTest;

} // namespace

TEST_F(Syntax, CutsScriptsAndExpressionsIntoTokens) {
    // A minus right before a digit belongs to the number, even after a name, while the one before
    // x is an operator. A number cut short is an error up to where it fails: 0xg gives E:0 and
    // then I:xg. Strings may run over lines, and both strings and block comments end with the text
    // if nothing closes them.
    const struct {
        const char *text, *tokens;
    } both[] = {
        {"a-12.5e3f -x", "I:a f:-12.5e3f +:- I:x"},
        {"08 017 0x1Fu 0xg 12L 5f .5 . 1.", "i:08 i:017 i:0x1Fu E:0 I:xg i:12L f:5f f:.5 ):. f:1."},
        {"1e 3abc", "E:1 I:e E:3 I:abc"},
        {"\"a\\\"b\nc\" 'd' \"open", "s:\"a\\\"b\nc\" s:'d' s:\"open"},
        {"x // rest /*\ny /* 1\n2 */ z /* on", "I:x C:// rest /* I:y C:/* 1\n2 */ I:z C:/* on"},
        {"a/b;[{(", "I:a +:/ I:b ):; (:[ (:{ (:("},
        {"\xc3\xa4\x62_1 @z #$", "I:\xc3\xa4\x62_1 I:@z E:# E:$"},
    };
    for (const auto& c : both) {
        const juce::String text = juce::String::fromUTF8(c.text);
        // For JavaScript the row "1e 3abc" turns into "1q 3abc" and is expected as "E:1 I:q E:3
        // I:abc". The other rows hold neither pattern and stay as they are.
        EXPECT_EQ(tokens(JSCodeTokeniser(), text.replace("e 3", "q 3")),
                  juce::String::fromUTF8(c.tokens).replace("E:1 I:e", "E:1 I:q").toStdString());
        // A lone e is a named constant in expressions, so the row that expects I:e can't hold for
        // them.
        if (!text.contains("1e")) {
            EXPECT_EQ(tokens(ExprCodeTokeniser(), text), c.tokens);
        }
    }
    EXPECT_EQ(tokens(JSCodeTokeniser(), "typeof x instanceof let const in3 pi"),
              "K:typeof I:x K:instanceof I:let K:const I:in3 I:pi");
    // Capitals matter: pi and PI are constants, Pi is a plain name. Of the numbered outlets out12
    // is known and out20 is not.
    EXPECT_EQ(tokens(ExprCodeTokeniser(), "pi PI Pi e in in3 out12 out20 const"),
              "C12:pi C12:PI I:Pi C12:e K:in K:in3 K:out12 I:out20 I:const");
}

TEST_F(Syntax, KnowsFunctionsThatPlugInsName) {
    // The first has 16 letters and is still recognised, the second has 17 and stays a plain
    // identifier.
    const char longest[] = "sixteen_letters_", longer[] = "seventeen_letters";
    for (const char* name : {"post", "var", longest, longer}) {
        // The last argument decides the kind: 1 is read back as O11 below, 0 as F10.
        syntax_addtoken(".js"_sym, name, 1);
        syntax_addtoken(".expr"_sym, name, 0);
        syntax_addtoken(".lua"_sym, name, 0);
        syntax_addtoken(".other"_sym, name, 0);
    }
    const std::string text = std::string("post Post var ") + longest + " " + longer;
    // A keyword wins over an added name, so var stays K here. Expressions have no such keyword and
    // show it as F10.
    EXPECT_EQ(tokens(JSCodeTokeniser(), text),
              std::string("O11:post I:Post K:var O11:") + longest + " I:" + longer);
    EXPECT_EQ(tokens(ExprCodeTokeniser(), text),
              std::string("F10:post I:Post F10:var F10:") + longest + " I:" + longer);
    EXPECT_EQ(tokens(ZubLuaCodeTokeniser(), "post"), "i:post"); // its names have another number
}

// A lexer that stands still would hang the editor.
TEST_F(Syntax, ComesToTheEndOfAnyText) {
    const unsigned seed = std::random_device()();
    // The seed is printed with a failure, so that the same texts can be made again.
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    const juce::String pieces = juce::String::fromUTF8("\"'\\/*-+.0x9eELuf_@aß \t\n\r#{}");
    for (int run = 0; run < 500; ++run) {
        juce::String text;
        for (unsigned length = random() % 60; length; --length)
            text << juce::String::charToString(pieces[(int)(random() % (unsigned)pieces.length())]);
        for (const bool expression : {false, true}) {
            juce::CodeDocument document;
            document.replaceAllContent(text);
            juce::CodeDocument::Iterator at(document);
            JSCodeTokeniser js;
            ExprCodeTokeniser expr;
            int steps = 0;
            // A text has at most 59 characters, so a tokeniser that takes at least one at each
            // call is done long before 200 steps.
            while (!at.isEOF() && ++steps < 200)
                (expression ? (juce::CodeTokeniser&)expr : js).readNextToken(at);
            ASSERT_TRUE(at.isEOF()) << text;
            // It must not count past the end either.
            ASSERT_EQ(at.getPosition(), text.length()) << text;
        }
    }
}

TEST_F(Syntax, FollowsTheTheme) {
    for (const char* theme : {"default.zubtheme", "light.zubtheme"}) {
        // The schemes below are fetched after this, so they have the colours of the theme just
        // loaded.
        load_theme(theme);
        const struct {
            juce::CodeEditorComponent::ColourScheme scheme;
            int count;
            const char* last;
        } schemes[] = {
            {JSCodeTokeniser().getDefaultColourScheme(), 12, "jed_js_zubfunction"},
            {ExprCodeTokeniser().getDefaultColourScheme(), 13, "jed_expr_namedconstant"},
            {ZubLuaCodeTokeniser().getDefaultColourScheme(), 10, "jed_expr_punctuation"},
            {ZubCPlusPlusCodeTokeniser().getDefaultColourScheme(), 11, "jed_cpp_preprocessor"},
        };
        for (const auto& each : schemes) {
            // An editor finds a colour by the token's number, so the count must fit the numbers:
            // 12 for JavaScript, whose last is 11, and 13 for expressions, which go up to 12.
            ASSERT_EQ(each.scheme.types.size(), each.count);
            for (const auto& type : each.scheme.types)
                EXPECT_NE(type.colour, juce::Colours::black) << type.name;
            // If the last entry has its own colour, the list hasn't slipped at its end.
            EXPECT_EQ(each.scheme.types.getLast().colour, interface_color(gensym(each.last)));
        }
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
