// What becomes of colours in every function that takes some, and where points and rectangles lie.
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "tests/support/stored.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"

#include <cmath>
#include <limits>

using ColorTables = KernelTest;

static std::string text_of(const _jrgba& color) {
    char text[100];
    snprintf(text, sizeof text, "%.3g %.3g %.3g %.3g", color.red, color.green, color.blue,
             color.alpha);
    return text;
}

TEST_F(ColorTables, AreMixedAndChanged) {
    const _jrgba colors[] = {{0, 0, 0, 1},       {1, 1, 1, 1},       {0.2, 0.4, 0.6, 1},
                             {0.8, 0.2, 0, 0.5}, {0.5, 0.5, 0.5, 0}, {1, 0.6, 0.2, 1}};
    std::string result;
    const auto add = [&](const char* what, const _jrgba& color) {
        result += std::string("  ") + what + " " + text_of(color) + "\n";
    };
    for (const _jrgba& color : colors) {
        result += text_of(color) + "\n";
        result += std::string("  hex ") + jgraphics_jrgba_tohexstring(color, 0) + " ";
        result += std::string(jgraphics_jrgba_tohexstring(color, 1)) + "\n";
        for (const double amount : {0.0, 0.3, 1.0}) {
            _jrgba made = {9, 9, 9, 9};
            result += "  by " + std::to_string(amount).substr(0, 3) + "\n";
            jgraphics_jrgba_brighter(&made, &color, amount);
            add("  brighter", made);
            jgraphics_jrgba_darker(&made, &color, amount);
            add("  darker", made);
            jgraphics_jrgba_contrasting(&made, &color, amount);
            add("  contrasting", made);
            made = color;
            jgraphics_jrgba_set_brightness(&made, amount);
            add("  brightness", made);
            made = color;
            jgraphics_jrgba_set_brightness(&made, -amount);
            add("  the other way", made);
            jgraphics_jrgba_interpolate(&made, &color, &colors[2], amount * 1.5);
            add("  on the way to another", made);
        }
        double hue, saturation, brightness;
        jgraphics_jrgba_gethsb(&color, &hue, &saturation, &brightness);
        add("hue, saturation, brightness", {hue, saturation, brightness, 0});
        _jrgba made;
        jgraphics_jrgba_fromhsb(&made, hue, saturation, brightness, color.alpha);
        add("made from these", made);
        jgraphics_jrgba_overlay(&made, &colors[2], &color);
        add("over another", made);
        result += "  equal to";
        for (const _jrgba& other : colors)
            result += jrgba_compare(&color, &other) ? " yes" : " no";
        result += "\n";
    }
    _jrgba wild = {-1, 2, std::numeric_limits<double>::quiet_NaN(), 0.5};
    jgraphics_clip_rgba(&wild);
    add("clipped", wild);
    const atom atoms[] = {float_atom(0.1), float_atom(0.2), long_atom(1), float_atom(0.4),
                          float_atom(0.5)};
    for (const long count : {0, 1, 3, 4, 5}) {
        _jrgba read;
        atoms_to_jrgba(count, atoms, &read);
        atom back[4];
        jrgba_to_atoms(&read, back);
        add("atoms", read);
        result += "    back " + describe(4, back) + "\n";
    }
    expect_stored("tests/graphics/colors.txt", result);
}

TEST_F(ColorTables, OfThePaletteHaveNumbers) {
    std::string result;
    boxcolor_init();
    for (long i = -1; i <= 17; ++i) {
        uint16_t rgb[3];
        palette_getcolor(nullptr, i, rgb);
        _jrgba color;
        set_jrgba_from_boxcolor_index(i, &color);
        result += std::to_string(i) + " " + std::to_string(rgb[0]) + " " + std::to_string(rgb[1]) +
                  " " + std::to_string(rgb[2]) + " is " + std::to_string(boxcolor_rgb2index(rgb)) +
                  ", of boxes " + text_of(color) + "\n";
    }
    const uint16_t own[] = {1, 2, 3};
    EXPECT_EQ(boxcolor_rgb2index(own), -1);
    for (const long index : {0, 16, 15, 1})
        boxcolor_setcolor(index, own, 0);
    for (const long index : {0, 1, 2, 15}) {
        uint16_t rgb[3];
        palette_getcolor(nullptr, index, rgb);
        result += "changed " + std::to_string(index) + ": " + std::to_string(rgb[0]) + "\n";
    }
    EXPECT_EQ(boxcolor_rgb2index(own), 1);
    boxcolor_init();
    EXPECT_EQ(boxcolor_rgb2index(own), -1);
    expect_stored("tests/graphics/palette.txt", result);
}

TEST_F(ColorTables, PointsLieInsideOrOutside) {
    std::string result;
    const _rect box = {10, 20, 40, 30};
    for (const double y : {19.9, 20.0, 21.0, 24.0, 35.0, 46.0, 49.0, 50.0}) {
        for (const double x : {9.9, 10.0, 11.0, 14.0, 30.0, 46.0, 49.0, 50.0}) {
            const _pt p = {x, y};
            result += jgraphics_ptinrect(p, box) ? "x" : ".";
            result += jgraphics_ptinroundedrect(p, 10, 16, box) ? "x" : ".";
            result += jgraphics_ptinroundedrect(p, 0, 16, box) ? "x" : ".";
            result += jgraphics_ptinroundedrect(p, 1000, 1000, box) ? "x " : ". ";
        }
        result += "\n";
    }
    const _rect others[] = {{10, 20, 40, 30}, {0, 0, 10, 20},     {0, 0, 10.1, 20.1},
                            {50, 50, 9, 9},   {49.9, 49.9, 9, 9}, {20, 30, 5, 5},
                            {0, 0, 100, 100}, {20, 0, 5, 100},    {9, 20, 41, 30},
                            {10, 20, 41, 30}, {10, 20, 40, 31},   {10, 19, 40, 31}};
    for (const _rect& other : others) {
        result += jgraphics_rectintersectsrect(box, other) ? "meets" : "misses";
        result += jgraphics_rectcontainsrect(box, other) ? ", holds" : "";
        result += jgraphics_rectcontainsrect(other, box) ? ", lies in" : "";
        result += "\n";
    }
    for (const double y : {-1.0, 0.0, 5.0, 11.0})
        result +=
            jgraphics_points_on_same_side_of_line(3, 8, 6, y, 0, 0, 10, 10) ? "same " : "other ";
    for (const double value : {-1.5, -0.5, -0.4, 0.49, 0.5, 1.5, 2.4})
        result += std::to_string((long)jgraphics_round(value)) + " ";
    result += "\n";
    expect_stored("tests/graphics/geometry.txt", result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
