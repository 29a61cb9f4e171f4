// Fonts, measuring and layouts.
#include "graphics/fonts.h"
#include "tests/support/kernel.h"
#include "zub/jgraphics.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cmath>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace {
using font_ptr = std::unique_ptr<t_jfont, decltype(&jfont_destroy)>;
using layout_ptr = std::unique_ptr<t_jtextlayout, decltype(&jtextlayout_destroy)>;

// Size comes before slant and weight here, unlike in jfont_create, so callers can stop after the
// size. The deleter travels with the pointer.
font_ptr font(const char* name = "Arial", double size = 12, long slant = 0, long weight = 0) {
    return {jfont_create(name, slant, weight, size), jfont_destroy};
}

struct measured {
    double width, height;
    long lines;
};

measured measure(t_jfont* f, const std::string& text, double wrap, long whitespace = 0) {
    measured m;
    jfont_text_measuretext_wrapped(f, text.c_str(), wrap, whitespace, &m.width, &m.height,
                                   &m.lines);
    return m;
}

std::string family_and_style(const char* name) {
    symbol *family, *style;
    jfont_normalizefontname(name, &family, &style);
    return std::string(family->name) + "/" + style->name;
}
} // namespace

using Fonts = KernelTest;

TEST_F(Fonts, FindFamiliesAndStylesByName) {
    EXPECT_EQ(family_and_style("Lato Heavy Italic"), "Lato/Heavy Italic");
    EXPECT_EQ(family_and_style("Lato"), "Lato/Regular");
    EXPECT_EQ(family_and_style("Arial"), "Arial/Regular");
    EXPECT_EQ(family_and_style("No Such Font"), "Arial/Regular");
    // 0xE0 opens a three-byte sequence in UTF-8, but an x cannot continue one, so the name is
    // malformed as well as very long. It ends at the same fallback as an unknown name.
    const std::string latin = "\xe0" + std::string(5000, 'x'); // no UTF-8
    EXPECT_EQ(family_and_style(latin.c_str()), "Arial/Regular");
    // Slant and weight add to the style that the name already gives: Lato Heavy with slant 1
    // becomes Heavy Italic, while weight 1 leaves Heavy as it is. The faces are those of the font
    // in use, so Arial appears as Liberation Sans, although its normalised name above stays Arial.
    const struct {
        const char* name;
        long slant, weight;
        const char* face;
    } cases[] = {
        {"Arial", 0, 0, "Liberation Sans/Regular"},
        {"Arial", 1, 1, "Liberation Sans/Bold Italic"},
        {"Courier", 0, 1, "Liberation Mono/Bold"},
        {"Lato Heavy", 1, 0, "Lato/Heavy Italic"},
        {"Lato Heavy Italic", 1, 1, "Lato/Heavy Italic"},
        {"No Such Font", 1, 0, "Liberation Sans/Italic"},
    };
    for (const auto& c : cases) {
        const font_ptr f = font(c.name, 12, c.slant, c.weight);
        const juce::Font& found = f->font;
        EXPECT_EQ((found.getTypefaceName() + "/" + found.getTypefaceStyle()).toStdString(), c.face)
            << c.name;
    }
    EXPECT_TRUE(jfont_isfixedwidth("Courier"));
    EXPECT_FALSE(jfont_isfixedwidth("Arial"));
}

// Widths in saved files come from fonts of the same measures: 2048 units to 12 points.
TEST_F(Fonts, TakeTheFaceOfABox) {
    for (const long face : {0, 1, 2, 3}) { // 1 bold, 2 italic
        const font_ptr made(jfont_create_from_zubfont("Arial", face, 12), jfont_destroy);
        const font_ptr same(jfont_create("Arial", face >> 1, face & 1, 12), jfont_destroy);
        // Only the slant is flipped, so face 3 (slant 1, weight 1) is set against slant 0, weight
        // 1. Fonts that differ in nothing else must still count as different.
        const font_ptr other(jfont_create("Arial", !(face >> 1), face & 1, 12), jfont_destroy);
        EXPECT_TRUE(jfont_isequalto(made.get(), same.get())) << face;
        EXPECT_FALSE(jfont_isequalto(made.get(), other.get())) << face;
    }
}

TEST_F(Fonts, MeasureInPoints) {
    const font_ptr f = font();
    double width, height;
    jfont_text_measure(f.get(), "M", &width, &height);
    EXPECT_NEAR(width, 1706 * 12 / 2048.0, 0.01);
    EXPECT_NEAR(height, (1854 + 434) * 12 / 2048.0, 0.01);
    EXPECT_NEAR(jfont_get_heighttocharheightratio(f.get()), height / 12, 0.001);
    // Null text measures like an empty line: no width, but still the height of a line, about 13.4.
    jfont_text_measure(f.get(), nullptr, &width, &height);
    EXPECT_EQ(width, 0);
    EXPECT_GT(height, 13);
}

TEST_F(Fonts, AreEqualWhenTheyLookTheSame) {
    // a and b are separate objects, so equality cannot rest on the pointer. bold and large each
    // differ from a in a single property, which shows that this property counts.
    const font_ptr a = font(), b = font(), bold = font("Arial", 12, 0, 1),
                   large = font("Arial", 13);
    EXPECT_TRUE(jfont_isequalto(a.get(), b.get()));
    EXPECT_FALSE(jfont_isequalto(a.get(), bold.get()));
    EXPECT_FALSE(jfont_isequalto(a.get(), large.get()));
    jfont_set_underline(b.get(), 1);
    EXPECT_FALSE(jfont_isequalto(a.get(), b.get()));
    EXPECT_FALSE(jfont_isequalto(a.get(), nullptr));
}

// "12:30.wav", as the system writes it.
TEST_F(Fonts, ShowTheSignsOfFileNamesAsOnDisk) {
    const font_ptr f = font();
    double shown = 0, plain = 0;
    jfont_text_measure(f.get(), "12\uF03A30\uF05Cb", &shown, nullptr);
    jfont_text_measure(f.get(), "12:30\\b", &plain, nullptr);
    EXPECT_EQ(shown, plain);
}

TEST_F(Fonts, CutTextThatIsTooWide) {
    const font_ptr f = font();
    double whole;
    jfont_text_measure(f.get(), "metronome", &whole, nullptr);
    for (double width = 0; width < whole + 2; width += 1) {
        char* text = nullptr;
        jfont_ellipsifytext(f.get(), "metronome", width, &text);
        const std::string cut = text;
        // The text that comes back is the caller's to free, so it is copied first.
        sysmem_freeptr(text);
        double measured;
        jfont_text_measure(f.get(), cut.c_str(), &measured, nullptr);
        // The ellipsis alone is the shortest result and may be wider than the limit, as at width
        // 0. Any longer cut has to fit.
        if (width >= whole)
            EXPECT_EQ(cut, "metronome");
        else
            EXPECT_TRUE(cut.ends_with("…") && (measured <= width || cut == "…")) << width;
    }
}

using TextLines = KernelTest;

TEST_F(TextLines, BreakAtBlanksAndLineEnds) {
    const font_ptr f = font("Courier", 10); // every character is 6 wide
    // Blanks at a break stay with the line they end and do not count against the wrap: "one two "
    // has 8 characters yet fits a wrap of 7. A word longer than the wrap is split between
    // characters, and even a wrap of 0 puts one character on each line. \r\n is one line end, so
    // the \r after it makes an empty line.
    const struct {
        const char* text;
        double wrap; // in characters
        std::vector<std::string> lines;
    } cases[] = {
        {"one two three", 20, {"one two three"}},
        {"one two three", 7, {"one two ", "three"}},
        {"one two three", 6, {"one ", "two ", "three"}},
        {"one   two", 3, {"one   ", "two"}},
        {"incredible", 4, {"incr", "edib", "le"}},
        {"an incredible", 4, {"an ", "incr", "edib", "le"}},
        {"one\ntwo\r\n\rthree", 20, {"one", "two", "", "three"}},
        {"", 20, {""}},
        {"\n", 20, {"", ""}},
        {"no\u00a0break here", 8, {"no\u00a0break ", "here"}},
        {"ab", 0, {"a", "b"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        broken_text broken;
        // The factor is slightly above 6, so that rounding does not break a line that fills the
        // wrap exactly: 7 characters get 42.014.
        break_text(f->font, c.text, c.wrap * 6.002, broken);
        std::vector<std::string> lines;
        for (const text_line& line : broken.lines) {
            juce::String text;
            for (int i = line.start; i < line.end; ++i)
                text += broken.characters[i];
            lines.push_back(text.toStdString());
        }
        EXPECT_EQ(lines, c.lines);
    }
}

// A box that is sized to its text must not lose the last word when it is drawn.
TEST_F(TextLines, StayTheSameInABoxOfTheMeasuredSize) {
    // The seed is fixed and the numbers come straight from the generator, whose sequence the C++
    // standard defines, so a failing round can be repeated.
    std::mt19937 random(5);
    const font_ptr fonts[] = {font(), font("Lato Heavy", 13.5), font("Courier", 9, 1)};
    for (int round = 0; round < 300; ++round) {
        std::string text;
        for (unsigned n = random() % 200; n; --n)
            text += "aeiou mnrst  WM,é\n"[random() % 18];
        t_jfont* f = fonts[round % 3].get();
        const long whitespace = round & 1;
        const measured m = measure(f, text, 20 + random() % 300, whitespace);
        // The box is rounded up to whole points. Taking off 0.0001 first keeps noise from adding
        // another one: 42.00005 becomes 42, not 43.
        const double width = std::ceil(m.width - 0.0001), height = std::ceil(m.height - 0.0001);
        const measured again = measure(f, text, width, whitespace);
        EXPECT_EQ(again.lines, m.lines) << text;
        EXPECT_LE(again.width, width);

        const size_t start = text.find_first_not_of('\n'), end = text.find_last_not_of('\n');
        if (start == text.npos)
            continue;
        const layout_ptr layout(jtextlayout_create(), jtextlayout_destroy);
        jtextlayout_set(layout.get(), text.substr(start, end - start + 1).c_str(), f, 0, 0, width,
                        height, 1, 0);
        long lines;
        jtextlayout_measuretext(layout.get(), 0, -1, 0, nullptr, nullptr, &lines);
        EXPECT_EQ(lines, m.lines) << text;
    }
}

TEST_F(TextLines, LeaveOuterLineBreaksOut) {
    const font_ptr f = font();
    const measured one = measure(f.get(), "one", 1e9),
                   broken = measure(f.get(), "\n\none\r\n", 1e9);
    EXPECT_EQ(broken.lines, 1);
    EXPECT_EQ(broken.height, one.height);
    EXPECT_EQ(measure(f.get(), "one\n\ntwo", 1e9).lines, 3);
    // Blanks at the end widen a box while its text is typed.
    EXPECT_GT(measure(f.get(), "one  ", 1e9, 1).width, one.width);
    EXPECT_EQ(measure(f.get(), "one  ", 1e9, 0).width, one.width);
}

TEST_F(TextLines, AreMeasuredOnAnyThread) {
    const std::string text = "äöü ß Ωμέγα мир 123 \u4e16\u754c the quick brown fox";
    std::vector<std::thread> threads;
    // The vector has its full size before the first thread starts, and each thread writes only its
    // own element, so the widths need no lock.
    std::vector<double> widths(4);
    for (size_t i = 0; i < widths.size(); ++i)
        threads.emplace_back([&, i] {
            // Each pass overwrites the width, so the value compared at the end is that of size 8,
            // where both low bits are 0: neither slanted nor bold.
            for (int size = 60; size >= 8; --size) {
                const font_ptr f = font("Lato", size, size & 1, size >> 1 & 1);
                widths[i] = measure(f.get(), text, 200).width;
            }
        });
    // Widgets draw without asking for the lock on text.
    juce::Image image(juce::Image::ARGB, 500, 50, true, juce::SoftwareImageType());
    juce::Graphics g(image);
    for (juce::juce_wchar c = 0x100; c < 0x300; ++c) {
        g.setFont(juce::Font("Lato", "Regular", 20));
        g.drawSingleLineText(juce::String::charToString(c), 10, 30);
    }
    // The widths may be read only after the joins, and the threads must end before the locals they
    // hold by reference.
    for (std::thread& t : threads)
        t.join();
    for (double width : widths)
        EXPECT_EQ(width, widths[0]);
}

using TextLayout = KernelTest;

TEST_F(TextLayout, PlacesCharactersByItsJustification) {
    const font_ptr f = font("Courier", 10);
    double width, height;
    jfont_text_measure(f.get(), "ab", &width, &height);
    // Bits 1, 2 and 4 put the text left, right or in the centre; 8, 16 and 32 put it at the top,
    // bottom or middle. With a text about 12 wide, the right case starts at 10 + 100 - 12 = 98 and
    // the centred one at 54.
    const struct {
        long justification;
        double x, y;
    } cases[] = {
        {1 | 8, 10, 20},
        {2 | 16, 10 + 100 - width, 20 + 50 - height},
        {4 | 32, 10 + (100 - width) / 2, 20 + (50 - height) / 2},
    };
    const layout_ptr layout(jtextlayout_create(), jtextlayout_destroy);
    for (const auto& c : cases) {
        jtextlayout_set(layout.get(), "ab", f.get(), 10, 20, 100, 50, c.justification, 0);
        _rect box;
        jtextlayout_getcharbox(layout.get(), 1, &box);
        EXPECT_NEAR(box.x, c.x + width / 2, 0.01);
        EXPECT_NEAR(box.y, c.y, 0.01);
    }
    EXPECT_EQ(jtextlayout_getnumchars(layout.get()), 2);
    EXPECT_EQ(jtextlayout_getchar(layout.get(), 1), 'b');
    jtextlayout_set(layout.get(), "ab", f.get(), 0, 0, 0, 50, 1, 0);
    EXPECT_EQ(jtextlayout_getnumchars(layout.get()), 0);
}

TEST_F(TextLayout, MeasuresPartsOfTheText) {
    const font_ptr f = font("Courier", 10); // every character is 6 wide
    // The lines are "one ", "three" and two empty ones. Start 2 with count 3 spans a break and
    // leaves one visible character on either side: width 1, two lines. The blank that ends the
    // first line is left out, hence 3 for four characters. A count past the end is cut short,
    // while a start past it gives no lines.
    const struct {
        long start, count;
        double width; // in characters
        long lines;
    } cases[] = {
        {0, -1, 5, 4}, {0, 4, 3, 1}, {4, 5, 5, 1},   {4, 4, 4, 1},  {2, 3, 1, 2},
        {9, 1, 0, 1},  {0, 0, 0, 0}, {10, -1, 0, 2}, {0, 99, 5, 4}, {99, 1, 0, 0},
    };
    const layout_ptr layout(jtextlayout_create(), jtextlayout_destroy);
    // 33 points hold five characters of 6 but not six, so the text breaks after "one ".
    jtextlayout_set(layout.get(), "one three\n\n", f.get(), 0, 0, 33, 50, 1, 0);
    for (const auto& c : cases) {
        double width;
        long lines;
        jtextlayout_measuretext(layout.get(), c.start, c.count, 0, &width, nullptr, &lines);
        EXPECT_NEAR(width, c.width * 6, 0.05) << c.start << " " << c.count;
        EXPECT_EQ(lines, c.lines) << c.start << " " << c.count;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
