// What drawing itself uses of fonts, and the one place where text is broken into lines: what is
// measured here is what will be drawn.
#pragma once

#include "zub/jgraphics.h"

#include <juce_graphics/juce_graphics.h>

#include <atomic>
#include <mutex>
#include <vector>

// Guards all measuring and drawing of text: typefaces load glyphs on demand, without a lock.
std::recursive_mutex& text_mutex();

struct t_jfont {
    std::atomic<long> references{1};
    symbol* name;
    long slant;
    long weight;
    double size; // point height
    bool underline = false;
    juce::Font font; // all of the above
};

// From a cache, which starts anew when it is full.
juce::Font find_font(symbol* name, long slant, long weight, double size, bool underline);

// The installed family that stands in for one that documents name; else the same.
juce::String substitute(const juce::String& family);

struct text_line {
    int start; // characters
    int end;   // behind the white space that follows the last word
    int visible_end;
    float width; // up to visible_end
    float full_width;
};

// Every character has one glyph. Its place is relative to the start of its paragraph.
struct broken_text {
    std::vector<juce::juce_wchar> characters;
    std::vector<int> glyphs;
    std::vector<float> left;
    std::vector<float> right;
    std::vector<text_line> lines; // at least one
    float line_height;
    float ascent;

    float widest(bool include_whitespace) const;
    int end_within(double width, int start, int end) const; // of what is not wider, from `start`
};

constexpr double no_wrap = 1e9;

// Lines end at line breaks and, when they would be wider than `wrap`, behind white space. A word
// that is too wide for a line of its own is cut.
void break_text(const juce::Font& font, const char* text, double wrap, broken_text& result);

// Draws the characters from `start` to `end`, the first one's origin at (x, y) on the baseline.
// `transform` leads from there to the coordinates of `g`, which keeps the font.
void draw_glyphs(juce::Graphics& g, const juce::AffineTransform& transform, const juce::Font& font,
                 const broken_text& text, int start, int end, float x, float y);
// Adds their outlines to the path.
void add_glyphs(juce::Path& path, const juce::Font& font, const broken_text& text, int start,
                int end, float x, float y);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
