// Measuring text, once for each layout that a box needs. The yardstick lays the same text out.
#include "bench/support/yardstick.h"
#include "graphics/fonts.h"
#include "tests/support/start_kernel.h"
#include "zub/jgraphics.h"

namespace {

// Times the measuring of a short and a long text, wrapped at a width of 150, against
// juce::TextLayout. Both sides use the one font that font() makes: measure passes its handle,
// lay_out takes the juce::Font inside it. The texts are template arguments by reference, which
// works only for objects of static storage such as these constants.
constexpr const char* short_text = "metro 500 @active 1";
constexpr const char* long_text =
    "A message arrives through a cord, stops when the cord is disabled and returns when it is "
    "enabled again. The order in which an outlet sends follows the boxes when they move, from the "
    "right to the left and from the bottom to the top.";

t_jfont* font() {
    // The initialiser of a static runs once, so the kernel is started before the font is made and
    // later calls only return the pointer.
    static t_jfont* const made = [] {
        start_kernel();
        return jfont_create("Arial", 0, 0, 12);
    }();
    return made;
}

template <const char* const& text> void measure(benchmark::State& state) {
    t_jfont* f = font();
    for (auto _ : state) {
        double width, height;
        long lines;
        jfont_text_measuretext_wrapped(f, text, 150, 1, &width, &height, &lines);
        // The sum makes use of both results in one go.
        benchmark::DoNotOptimize(width + height);
    }
}

template <const char* const& text> void lay_out(benchmark::State& state) {
    const juce::Font f = font()->font;
    for (auto _ : state) {
        // String and layout are built anew in each round, so their construction and destruction
        // are part of the time.
        juce::AttributedString string;
        string.append(juce::String::fromUTF8(text), f);
        juce::TextLayout layout;
        layout.createLayout(string, 150);
        benchmark::DoNotOptimize(layout.getHeight());
    }
}

YARDSTICK("measure a short text", measure<short_text>, "juce::TextLayout", lay_out<short_text>,
          1.0);
YARDSTICK("measure a paragraph", measure<long_text>, "juce::TextLayout", lay_out<long_text>, 1.0);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
