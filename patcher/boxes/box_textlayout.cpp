// How a box's text breaks into lines, and the size that it gives to the box.
#include "kernel/codecs/fontinfo.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/systhread.h"
#include "zub/textfield.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

// Width and height go in as the room on offer and are overwritten, through the pointers, with what
// the textfield reports. The box must have a textfield, which isn't checked here.
textlayoutinfo jbox_layouttext(_jbox* x, double width, double height) {
    textlayoutinfo info = {width, height, 0, 0, 0};
    object_method(x->textfield, "getlayoutinfo"_sym, 1, &info.width, &info.height, &info.lines,
                  &info.minwidth, &info.minheight);
    return info;
}

void jbox_settext(_jbox* x, const char* text) {
    if (!x->textfield)
        return;
    if (x->useimagebuffer) // first: whoever hears of the new text may free the box
        jbox_redraw(x);
    object_method(x->textfield, "settext"_sym, text);
}

// An unknown font number keeps the font, and a size of 0 or less keeps the size. "fontchanged" is
// sent in any case.
void jbox_bfont(_jbox* x, short size, short fontnumber) {
    symbol* const name = fontinfo_getname(fontnumber);
    if (name && name != ps_)
        x->fontname = name;
    if (size > 0)
        x->fontsize = size;
    object_method(x, "fontchanged"_sym, "fontsize"_sym);
}

void jbox_fontchanged(_jbox* x, symbol* attr) {
    jbox_validaterects(x);
    // The box already has the new value. Setting it again carries it over to the textfield.
    if (attr == "textjustification"_sym)
        jbox_settextjustification(x, x->textjustification);
    jbox_redraw(x);
}

// Measures before a change of font what jbox_fontfixwidth restores afterwards. Text 90 wide in a
// box of 100 gives a ratio of 0.9, and a box without width gives 0. Without a textfield `lines`
// and `ratio` aren't written, so callers must give them a value first.
void jbox_measuretext(_jbox* x, symbol* name, long* lines, double* ratio) {
    _rect rect = {};
    jbox_getrect(x, name, &rect);
    if (!x->textfield)
        return;
    const textlayoutinfo text = jbox_layouttext(x, rect.width, rect.height);
    *lines = text.lines;
    *ratio = rect.width > 0 ? text.width / rect.width : 0;
}

static double widest_word(_jbox* x) {
    std::string words = (const char*)object_method(x->textfield, "getptr"_sym);
    // With each word on a line of its own, the measured width is that of the widest word.
    std::replace(words.begin(), words.end(), ' ', '\n');
    double width = 0, left = 0, right = 0;
    t_jfont* const font = jbox_createfont(x);
    jfont_text_measure(font, words.c_str(), &width, nullptr);
    jfont_destroy(font);
    textfield_get_textmargins(x->textfield, &left, nullptr, &right, nullptr);
    return left + width + right;
}

// Up to the right edge of the window. Where not even a word has room, as when somebody scrolled
// away while typing, the text keeps the width in which it was typed.
static double room_for_text(_jbox* x, symbol* name, void* view) {
    _rect now = {};
    jbox_getrect(x, name, &now);
    const double room = jbox_maxonscreenwidth_forview(x, view);
    // In a box 200 wide whose widest word needs 80, room of 90 is used as it is, but with room of
    // 30 the width stays at 200.
    return room < now.width && room < widest_word(x) ? now.width : room;
}

void jbox_bfixwidth(_jbox* x, symbol* selector, long argc, atom* argv) {
    if (!systhread_ismainthread()) { // which may be measuring the same text
        defer(x, (method)jbox_bfixwidth, selector, argc, argv);
        return;
    }
    void* view = nullptr;
    symbol* const name = jbox_whichviewrect(x, argc, argv, &view);
    // A box that isn't in the presentation and has no size there has nothing to fit.
    if (!x->textfield || (name == "presentation_rect"_sym && !x->presentation &&
                          (x->presentation_rect.width <= 0 || x->presentation_rect.height <= 0)))
        return;
    // With no view there is no window edge to go by, and 600 is the limit.
    textfield_sizeboxtofittext(x->textfield, name, jbox_iowidth(x),
                               view ? room_for_text(x, name, view) : 600);
    jpatcher_boxnotify(x->patcher, x, "textchanged"_sym);
}

void jbox_fixnewwidth(_jbox* x, const boxtextinfo& info) {
    // Both places are fitted one after the other if the record asks for them, but the presentation
    // only for a box that takes part in it. The name travels as an atom because jbox_bfixwidth
    // reads its arguments like a message.
    for (const auto& [where, rect] : {std::pair(FIXWIDTH_PATCHING, "patching_rect"_sym),
                                      {FIXWIDTH_PRESENTATION, "presentation_rect"_sym}})
        if (info.fixwidth & where && (where == FIXWIDTH_PATCHING || x->presentation)) {
            atom name;
            atom_setsym(&name, rect);
            jbox_bfixwidth(x, "bfixwidth"_sym, 1, &name);
        }
}

// A rect is x, y, width and height, so the size stands in the third and fourth atom. With fewer
// than four, `size` keeps its old value.
static bool rect_in(_dictionary* d, symbol* key, _size& size) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, key, &count, &atoms) || count < 4)
        return false;
    size = {atom_getfloat(atoms + 2), atom_getfloat(atoms + 3)};
    return true;
}

void jbox_set_to_defaultsize(_jbox* x, symbol*, long argc, atom* argv) {
    void* view = nullptr;
    symbol* const name = jbox_whichviewrect(x, argc, argv, &view);
    _dictionary* const prototype = dictionary_prototypefromclass(object_class(x));
    if (!prototype)
        return;
    const bool patching = name == "patching_rect"_sym;
    _size size = {};
    const bool found = rect_in(prototype, name, size);
    const bool usable = found && (patching || (size.width != 0 && size.height != 0));
    // The patching size is looked up under its own key, then under "rect". The presentation size
    // falls back first to "patching_rect", then to "rect", and a width or height of 0 counts as
    // missing there. If nothing is found, the box stays as it is.
    if (!usable && (patching || !rect_in(prototype, "patching_rect"_sym, size)) &&
        !rect_in(prototype, "rect"_sym, size))
        return;
    if (patching)
        jbox_set_patching_size(x, &size);
    else
        jbox_set_presentation_size(x, &size);
}

namespace {

// Where fit_lines stops widening.
constexpr double widest_line = 4800;
// So wide that jbox_reline can ask how long the text is without wrapping.
constexpr double one_line = 40000;

struct fitting {
    double width, height;
};

// Narrows or widens the text in steps of 2 until it takes the wanted number of lines. The number
// only falls as the width grows, so halving the distance finds the same step.
fitting fit_lines(_jbox* x, const _rect& rect, const textlayoutinfo& now, long wanted) {
    // The text can't get narrower than its minimum width, so the search doesn't begin below it.
    const double start = std::max(now.minwidth, rect.width);
    const bool widen = now.lines > wanted;
    const double step = widen ? 2 : -2;
    const auto layout = [&](long steps) {
        return jbox_layouttext(x, start + step * (double)steps, rect.height);
    };
    // The step that leaves the range: it is tried, too, but none behind it.
    const double distance = widen ? widest_line - start : start - now.minwidth;
    // From a start of 100 the way to 4800 is 4700, or 2350 steps, and `last` is 2351. The bound of
    // 1e9 keeps the cast to long in range, and a start beyond the limit still gets one step.
    const long last = distance >= 0 ? (long)std::min(distance / 2, 1e9) + 1 : 1;
    // During the search `few` hasn't got far enough and `enough` has. 2351 steps take at most 12
    // layouts in the loop.
    long few = 0, enough = last; // the first step that gets as far lies behind `few`
    textlayoutinfo text = layout(last);
    const auto reached = [&] { return widen ? text.lines <= wanted : text.lines >= wanted; };
    // If even the last step doesn't get there, no narrower one is tried and the starting width is
    // kept.
    if (reached()) {
        while (enough - few > 1) {
            const long middle = few + (enough - few) / 2;
            text = layout(middle);
            (reached() ? enough : few) = middle;
        }
        // The halving may have ended on another step, and the height must be the one that belongs
        // to `enough`.
        text = layout(enough);
        // The number of lines can jump, say from 4 to 2 when 3 are wanted. Then no width fits, and
        // the start is returned with the height of the last layout.
        if (text.lines == wanted)
            return {start + step * (double)enough, text.height};
        text = layout(last);
    }
    return {start, text.height};
}

} // namespace

// Gives the box a width at which its text has `lines` lines. With 0 there is no number to keep,
// and the box is only set to the width of the unwrapped text if that isn't much wider.
void jbox_reline(_jbox* x, symbol* name, long lines) {
    if (!x->textfield || object_attr_getchar(x->textfield, "useellipsis"_sym))
        return;
    _rect rect = {};
    jbox_getrect(x, name, &rect);
    const textlayoutinfo now = jbox_layouttext(x, rect.width, rect.height);
    const long wanted = lines ? lines : 1;
    const auto set = [&](double width, double height) {
        jbox_setrect(x, name, rect.x, rect.y, width, height);
    };
    // No search for long texts, for those that have the right number already, or for none at all.
    // The box may grow here to hold its text, but it doesn't shrink.
    if (now.lines > 30 || now.lines == wanted || !now.lines) {
        if (now.width > rect.width || now.height > rect.height)
            set(std::max(now.width, rect.width), std::max(now.height, rect.height));
    } else if (lines) {
        const fitting fit = fit_lines(x, rect, now, wanted);
        set(fit.width, fit.height);
        jpatcher_boxnotify(x->patcher, x, "textchanged"_sym);
    } else {
        const double width = jbox_layouttext(x, one_line, rect.height).width;
        // A box 100 wide takes any unwrapped width below 220.
        if (rect.width * 1.2 + 100 > width)
            set(width, rect.height);
    }
}

void jbox_fontfixwidth(_jbox* x, symbol* name, long lines, double ratio) {
    jbox_reline(x, name, lines);
    if (!x->textfield)
        return;
    _rect rect = {};
    jbox_getrect(x, name, &rect);
    // Gives the text the same share of the box as before. A ratio of 0.9 and text that is now 120
    // wide make 133.3, rounded up to 134. A ratio of 0 keeps the width.
    if (ratio != 0)
        rect.width = std::ceil(jbox_layouttext(x, rect.width, rect.height).width / ratio);
    if (object_attr_getchar(x->textfield, "isediting"_sym))
        object_method(x->textfield, "textchanged"_sym);
    jbox_setrect(x, name, rect.x, rect.y, rect.width, rect.height);
}

// Scales the font with the height: from 20 to 30, a size of 12 becomes 18. The lines are counted
// before the font changes, and jbox_reline brings that number back once the new rect is set. A
// height of 0 can't be divided by, so then only the rect is set.
long jbox_setrect_scalefontsize(_jbox* x, symbol* name, const _rect* rect) {
    _rect now = {};
    jbox_getrect(x, name, &now);
    if (!x->textfield || x->growboth || now.height <= 0)
        return jbox_set_rect_for_sym(x, name, rect);
    const long lines = jbox_layouttext(x, now.width, now.height).lines;
    jbox_set_fontsize(x, jbox_get_fontsize(x) * rect->height / now.height);
    const long result = jbox_set_rect_for_sym(x, name, rect);
    jbox_reline(x, name, lines);
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
