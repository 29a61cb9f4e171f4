// A text in one font and colour, laid out in a rectangle.
#include "graphics/context.h"
#include "graphics/fonts.h"
#include "zub/jgraphics.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <optional>
#include <string>

// Breaks a text into lines once, when it is set, and answers drawing, outlines and measuring from
// that stored result. jtextlayout_set stores rectangle and flags and hands over to
// jtextlayout_settext, which ends in lay_out. Code that changes text, font, rectangle or flags has
// to run lay_out again, while colour and justification are read only on use. Drawing and outlines
// share for_each_line, so glyphs land in the same places in both.
struct t_jtextlayout {
    std::string text;
    juce::Font font;
    _rect rect{};
    // Bits: 2 is right and 4 centred, 16 is bottom and 32 centred vertically. Without them a text
    // sits at the left and the top. Where both bits of a pair are set, 2 wins over 4 and 16 over
    // 32.
    long justification = 1;
    long flags = 0;
    _jrgba color{0, 0, 0, 1};
    broken_text broken;

    // Asks for lines, not for text: a layout whose rectangle has no area is empty whatever its
    // text.
    bool empty() const { return broken.lines.empty(); }
    double wrap() const { return flags & TEXTLAYOUT_ONELINE ? no_wrap : rect.width; }
};

t_jtextlayout* jtextlayout_create() {
    // Null when memory is short. The other functions take a null layout and do nothing or answer
    // 0.
    return new (std::nothrow) t_jtextlayout;
}

t_jtextlayout* jtextlayout_withbgcolor(t_jgraphics*, const _jrgba*) {
    return jtextlayout_create();
}

void jtextlayout_destroy(t_jtextlayout* layout) {
    delete layout;
}

static void lay_out(t_jtextlayout* l) {
    // Both are cleared even if nothing is broken afterwards. Otherwise a rectangle without area
    // would still report the characters of the text before.
    l->broken.lines.clear();
    l->broken.characters.clear();
    if (l->rect.width > 0 && l->rect.height > 0)
        break_text(l->font, l->text.c_str(), l->wrap(), l->broken);
}

void jtextlayout_set(t_jtextlayout* layout, const char* text, t_jfont* font, double x, double y,
                     double width, double height, long justification, long flags) {
    if (!layout)
        return;
    layout->rect = {x, y, width, height};
    layout->justification = justification;
    layout->flags = flags;
    // Comes last because breaking the lines reads the rectangle's width and the flags stored
    // above.
    jtextlayout_settext(layout, text, font);
}

void jtextlayout_settext(t_jtextlayout* layout, const char* text, t_jfont* font) {
    if (!layout)
        return;
    layout->text = text ? text : "";
    // Without a font the layout keeps the one it had.
    if (font)
        layout->font = font->font;
    lay_out(layout);
}

void jtextlayout_settextcolor(t_jtextlayout* layout, const _jrgba* color) {
    if (layout && color)
        layout->color = *color;
}

static float line_x(const t_jtextlayout* l, const text_line& line) {
    // With x 10, width 100 and a line of 60, 40 are spare: the line starts at 50 on the right, at
    // 30 centred, at 10 on the left. For a line wider than the rectangle this is negative, and the
    // line sticks out at the left or on both sides.
    const double spare = l->rect.width - line.width;
    if (l->justification & 2)
        return (float)(l->rect.x + spare);
    if (l->justification & 4)
        return (float)(l->rect.x + spare / 2);
    return (float)l->rect.x;
}

static float first_y(const t_jtextlayout* l) {
    // The lines move as one block. Three lines of 20 in a height of 100 leave 40: they start 40
    // down at the bottom, 20 down when centred.
    const double spare = l->rect.height - l->broken.line_height * (double)l->broken.lines.size();
    if (l->justification & 16)
        return (float)(l->rect.y + spare);
    if (l->justification & 32)
        return (float)(l->rect.y + spare / 2);
    return (float)l->rect.y;
}

// Calls put(text, start, end, x, y) for each line, y on the baseline.
template <class Put> static void for_each_line(const t_jtextlayout* l, Put put) {
    float y = first_y(l) + l->broken.ascent;
    for (const text_line& line : l->broken.lines) {
        // The 0.01 keeps a line that just fills the rectangle from losing characters to rounding.
        const bool ellipsis = (l->flags & TEXTLAYOUT_ELLIPSIS) && line.width > l->rect.width + 0.01;
        if (!ellipsis) {
            put(l->broken, line.start, line.visible_end, line_x(l, line), y);
        } else {
            broken_text dots;
            // Measured in the layout's own font and without wrapping, so that its first line holds
            // the whole ellipsis.
            break_text(l->font, "…", no_wrap, dots);
            // In a rectangle of 100 with an ellipsis of 12, the text may take 88. The shortened
            // line starts at the left edge whatever the justification.
            const double room = l->rect.width - dots.lines[0].width;
            const int end = l->broken.end_within(room, line.start, line.visible_end);
            const float x = (float)l->rect.x;
            put(l->broken, line.start, end, x, y);
            // The ellipsis begins where the last kept character ends, counted from the start of
            // the line. If no character fits it stands alone at the left edge, and right[end - 1]
            // is not read.
            put(dots, 0, 1,
                x + (end > line.start ? l->broken.right[end - 1] - l->broken.left[line.start] : 0),
                y);
        }
        y += l->broken.line_height;
    }
}

void jtextlayout_draw(t_jtextlayout* layout, t_jgraphics* g) {
    if (!layout || layout->empty() || !g || !g->target)
        return;
    juce::Graphics& target = *g->target;
    const juce::AffineTransform& transform = g->now.transform;
    // Holds the saved state until the function returns, so the clip covers the glyphs drawn below
    // and is gone afterwards.
    std::optional<juce::Graphics::ScopedSaveState> clipped;
    if ((layout->flags & TEXTLAYOUT_ONELINE) && layout->broken.widest(false) > layout->rect.width) {
        clipped.emplace(target);
        // Only the sides are clipped, widened to whole units: x 10.4 and width 50.3 give 10 to 61.
        // The huge height leaves the text uncut above and below.
        const double left = std::floor(layout->rect.x);
        const double right = std::ceil(layout->rect.x + layout->rect.width);
        jgraphics_clip(g, left, -1e6, right - left, 2e6);
    }
    target.setColour(juce_color_from_jrgba(layout->color));
    for_each_line(layout, [&](const broken_text& text, int start, int end, float x, float y) {
        draw_glyphs(target, transform, layout->font, text, start, end, x, y);
    });
}

void jtextlayout_createpath(t_jtextlayout* layout, t_jgraphics* g) {
    if (!layout || layout->empty() || !g)
        return;
    juce::Path outline;
    for_each_line(layout, [&](const broken_text& text, int start, int end, float x, float y) {
        add_glyphs(outline, layout->font, text, start, end, x, y);
    });
    // The outline is built in the layout's coordinates and transformed once here, whereas
    // jtextlayout_draw hands the transform to draw_glyphs.
    g->path.addPath(outline, g->now.transform);
}

void jtextlayout_measuretext(t_jtextlayout* layout, long start, long count, long flags,
                             double* width, double* height, long* lines) {
    double w = 0, h = 0;
    long n = 0;
    if (layout && !layout->empty() && start >= 0) {
        const broken_text& text = layout->broken;
        const long size = (long)text.characters.size();
        // A negative count means up to the end. Comparing with size - start avoids an overflow in
        // start + count. With 10 characters and start 4, a count of 3 ends at 7 and a count of 20
        // at 10.
        const long end = count < 0 || count > size - start ? size : start + count;
        for (const text_line& line : text.lines) {
            const long from = std::max<long>(start, line.start);
            const long to = std::min<long>(end, line.visible_end);
            // The line break behind a line belongs to it. Behind the last one is an empty line.
            const bool breaks = line.end < size && text.characters[line.end] == '\n';
            const bool has_some = line.start < end && start < line.end + breaks;
            // The second case is the empty line behind a final line break. "ab\n" has size 3:
            // measured whole it gives two lines, but its first two characters give one.
            if (!has_some && !(line.start == size && end == size && start <= size))
                continue;
            // A range that holds nothing but a line break still counts as a line, without width.
            if (to > from)
                w = std::max(w, (double)(text.right[to - 1] - text.left[from]));
            ++n;
        }
        h = n * text.line_height;
    }
    if (width)
        *width = w;
    if (height)
        *height = h;
    if (lines)
        *lines = n;
}

long jtextlayout_getnumchars(t_jtextlayout* layout) {
    return layout ? (long)layout->broken.characters.size() : 0;
}

long jtextlayout_getchar(t_jtextlayout* layout, long index) {
    // A null layout has 0 characters, so the comparison fails before the layout is touched.
    return index >= 0 && index < jtextlayout_getnumchars(layout)
               ? (long)layout->broken.characters[index]
               : 0;
}

void jtextlayout_getcharbox(t_jtextlayout* layout, long index, _rect* rect) {
    if (!rect)
        return;
    *rect = {};
    if (index < 0 || index >= jtextlayout_getnumchars(layout))
        return;
    const broken_text& text = layout->broken;
    // The top of the line, not the baseline that drawing uses. An index inside the count also
    // proves that the layout is not null.
    float y = first_y(layout);
    for (const text_line& line : text.lines) {
        // A line break belongs to the line that it ends.
        if (index < line.end || (index == line.end && text.characters[index] == '\n')) {
            *rect = {line_x(layout, line) + text.left[index] - text.left[line.start], y,
                     text.right[index] - text.left[index], text.line_height};
            return;
        }
        y += text.line_height;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
