/*
 * Resizes an image of four-byte pixels to the size of another, with a filter that says how much a
 * source pixel counts at a given distance. bitwrap_interp looks up the filter's reach, then has
 * list_shares work out, once for columns and once for rows, which source places go into each place
 * of the result. The image then passes in strips: sum_across blends the columns of the source rows
 * into floats, and sum_down blends those rows into the destination's bytes. A strip has to hold
 * all source rows before sum_down starts, since a result row may draw on any of them.
 */
#include "zub/bitwrap.h"
#include "zub/post.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <vector>

// --- Filters

double bitwrap_filter_filter(double x) {
    x = std::abs(x);
    return x < 1 ? (2 * x - 3) * x * x + 1 : 0;
}

// Only one end belongs to the box: a place halfway between pixels 2 and 3 is 0.5 from the one and
// -0.5 from the other, and takes pixel 2 alone.
double bitwrap_box_filter(double x) {
    return x > -0.5 && x <= 0.5;
}

double bitwrap_triangle_filter(double x) {
    return std::max(1 - std::abs(x), 0.0);
}

double bitwrap_bell_filter(double x) {
    x = std::abs(x);
    if (x < 0.5)
        return 0.75 - x * x;
    return x < 1.5 ? 0.5 * (x - 1.5) * (x - 1.5) : 0;
}

double bitwrap_bspline_filter(double x) {
    x = std::abs(x);
    if (x < 1)
        return (0.5 * x - 1) * x * x + 2.0 / 3;
    return x < 2 ? (2 - x) * (2 - x) * (2 - x) / 6 : 0;
}

// Negative further out, about -0.035 at 1.5, so that sums can leave the range of a byte; sum_down
// limits them. Both pieces give 1/18 at 1.
double bitwrap_mitchell_filter(double x) {
    x = std::abs(x);
    if (x < 1)
        return ((7 * x - 12) * x * x + 16.0 / 3) / 6;
    return x < 2 ? (((-7.0 / 3 * x + 12) * x - 20) * x + 32.0 / 3) / 6 : 0;
}

// At 0 the quotient would be 0/0; its limit is 1.
static double sinc(double x) {
    return x == 0 ? 1 : std::sin(M_PI * x) / (M_PI * x);
}

double bitwrap_lanczos3_filter(double x) {
    return std::abs(x) < 3 ? sinc(x) * sinc(x / 3) : 0;
}

bitwrap_filter bitwrap_filter_default() {
    return bitwrap_mitchell_filter;
}

// How far a filter reaches, 0 for one that can't be used.
static double reach(bitwrap_filter filter, double own) {
    static const struct {
        bitwrap_filter filter;
        double support;
    } known[] = {
        {bitwrap_filter_filter, 1},   {bitwrap_box_filter, 0.5},   {bitwrap_triangle_filter, 1},
        {bitwrap_bell_filter, 1.5},   {bitwrap_bspline_filter, 2}, {bitwrap_mitchell_filter, 2},
        {bitwrap_lanczos3_filter, 3},
    };
    for (const auto& each : known)
        if (each.filter == filter)
            return each.support;
    // The caller's own support counts only for a filter that isn't in the table. NaN fails the
    // comparisons and ends as 0, which bitwrap_interp refuses.
    return filter && own > 0 && own <= 1000 ? own : 0;
}

// --- What each column or row of the result is made of

struct share {
    int place; // in the source
    float weight;
};

struct shares {
    std::vector<share> all;
    std::vector<size_t> starts; // by column or row of the result, and the end
};

// Places outside count back from the edge, as often as it takes.
static int inside(long place, long size) {
    // Once isn't enough when a filter reaches far beyond a small image: with a size of 3, 8
    // becomes -3, then 3, then 2.
    while (place < 0 || place >= size)
        place = place < 0 ? -place : 2 * size - place - 1;
    return (int)place;
}

static shares list_shares(int from, int to, bitwrap_filter filter, double support) {
    shares found;
    found.starts.reserve((size_t)to + 1);
    if (to == 1) { // nothing says where its middle is: the average
        for (int i = 0; i < from; ++i)
            found.all.push_back({i, 1.0f / (float)from});
        found.starts = {0, found.all.size()};
        return found;
    }
    // The first places of both sides coincide, and so do the last: from 5 to 3 the scale is 0.5,
    // and place 1 has its middle at 2. The triangle filter then takes 0.25, 0.5 and 0.25 of places
    // 1, 2 and 3. A single source place gives an infinite scale, which puts every middle at 0.
    const double scale = from == 1 ? HUGE_VAL : (to - 1.0) / (from - 1);
    const double narrowed = std::min(scale, 1.0); // when it shrinks, the filter gets wider
    for (int i = 0; i < to; ++i) {
        found.starts.push_back(found.all.size());
        const double middle = i / scale;
        const long last = (long)std::floor(middle + support / narrowed);
        for (long j = (long)std::ceil(middle - support / narrowed); j <= last; ++j)
            found.all.push_back(
                {inside(j, from), (float)(filter((middle - (double)j) * narrowed) * narrowed)});
    }
    // One more start than there are places, so that the last one finds its end like the others.
    found.starts.push_back(found.all.size());
    return found;
}

// --- The two passes

// So many columns go through both passes before the next ones: what lies between stays in the
// processor's cache, and even the largest image needs little memory.
constexpr int strip_width = 64;

using floats = float __attribute__((vector_size(16)));   // a pixel
using doubles = double __attribute__((vector_size(16))); // half of one

static void sum_across(const uint8_t* row, const shares& columns, int first, int count,
                       floats* to) {
    // The shares lie in the order of the columns: where those of one end, the next one's begin, so
    // the pointer just runs on.
    const share* each = columns.all.data() + columns.starts[(size_t)first];
    for (int x = 0; x < count; ++x) {
        const share* const end = columns.all.data() + columns.starts[(size_t)(first + x) + 1];
        floats sum{};
        for (; each < end; ++each) {
            const uint8_t* pixel = row + each->place * 4L;
            sum += floats{(float)pixel[0], (float)pixel[1], (float)pixel[2], (float)pixel[3]} *
                   each->weight;
        }
        to[x] = sum;
    }
}

static void sum_down(const floats* strip, const share* first, const share* end, int count,
                     uint8_t* to) {
    for (int x = 0; x < count; ++x) {
        doubles low{}, high{};
        for (const share* each = first; each < end; ++each) {
            // Rows of the strip are always strip_width apart, even when the last strip uses fewer
            // columns.
            const floats from = strip[(long)each->place * strip_width + x];
            low += doubles{from[0], from[1]} * (double)each->weight;
            high += doubles{from[2], from[3]} * (double)each->weight;
        }
        // Adding a half makes the cut to an integer round. The limits have to come before the
        // cast, which is undefined for values that don't fit.
        for (const double sum : {low[0], low[1], high[0], high[1]})
            *to++ = (uint8_t)std::min(std::max(0.0, sum + 0.5), 255.0);
    }
}

static bool usable(const bitwrap* image) {
    return image && image->pixels && image->width > 0 && image->height > 0 &&
           image->pixelbytes == 4;
}

// Returns 0, or -1 for images or filters it can't use and when memory runs out. All memory is
// taken before the first byte is written, so a failure leaves the destination as it was.
long bitwrap_interp(const bitwrap* source, const bitwrap* destination, bitwrap_filter filter,
                    double support) {
    support = reach(filter, support);
    if (!usable(source) || !usable(destination) ||
        source->channelbits != destination->channelbits || support == 0)
        return -1;
    try {
        const shares columns = list_shares(source->width, destination->width, filter, support);
        const shares rows = list_shares(source->height, destination->height, filter, support);
        std::vector<floats> strip((size_t)source->height * strip_width);
        // A width of 150 goes in strips of 64, 64 and 22 columns.
        for (int x = 0; x < destination->width; x += strip_width) {
            const int count = std::min(destination->width - x, strip_width);
            for (int y = 0; y < source->height; ++y)
                sum_across((const uint8_t*)source->pixels + (long)y * source->rowbytes, columns, x,
                           count, &strip[(size_t)y * strip_width]);
            for (int y = 0; y < destination->height; ++y)
                sum_down(strip.data(), rows.all.data() + rows.starts[(size_t)y],
                         rows.all.data() + rows.starts[(size_t)y + 1], count,
                         (uint8_t*)destination->pixels + (long)y * destination->rowbytes + x * 4L);
        }
        return 0;
    } catch (const std::bad_alloc&) {
        return -1;
    }
}

long bitwrap_wrap_gworld() {
    bug("bitwrap_wrap_gworld: no longer supported");
    return 1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
