// The box "rectbar": a thin strip of named rectangles whose colours stand for small numbers. The
// one below the mouse grows to the height of the box.
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "ui/toolbars/caption.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>

namespace {

// The arrays have one place more than addrect will fill: it refuses a new name once there are 49.
constexpr int places = 50, most = 49, colours = 8;
constexpr int play_colour = 7;

// Names, starts, ends and values are parallel arrays: the same index means the same rectangle, and
// just the first count entries are in use. Whatever moves an entry has to move it in all four.
struct rectbar {
    _jbox box;
    _jrgba color[colours];
    symbol* names[places];
    object* caption;
    object* statesupplier; // not owned
    long id;               // for the state supplier
    double start[places];
    double end[places];
    // Picks one of the colours; 0 keeps the rectangle unpainted unless the mouse has made it grow.
    int8_t value[places];
    int32_t count;
    long mouseover; // -1: none
    char expand;
    char toggle;
    char playbutton;
    char pressed;
    char showcaption;
    // The height of the strip at rest, and how far down the mouse finds a rectangle that has not
    // grown.
    long normalheight;
    double gradient;
};

zubclass* s_class;

// Compares symbols by pointer, within the used part of the array. Gives -1 for an unknown name.
long index_of(const rectbar* x, const symbol* name) {
    const auto* const found = std::find(x->names, x->names + x->count, name);
    return found == x->names + x->count ? -1 : found - x->names;
}

// --- Messages

void rectbar_addrect(rectbar* x, symbol*, long count, atom* atoms) {
    if (count < 3)
        return;
    symbol* const name = atom_getsym(atoms);
    const long value = count > 3 ? atom_getlong(atoms + 3) : 0;
    long i = index_of(x, name);
    if (i < 0) {
        if (x->count >= most)
            return;
        i = x->count++;
        x->names[i] = name;
    }
    x->start[i] = atom_getfloat(atoms + 1);
    x->end[i] = atom_getfloat(atoms + 2);
    // With -1 a known rectangle moves but keeps its value. Leaving the value out is different:
    // that sets 0.
    if (value != -1)
        x->value[i] = (int8_t)value;
    jbox_redraw(&x->box);
}

void rectbar_removerect(rectbar* x, symbol* name) {
    const long i = index_of(x, name);
    if (i < 0)
        return;
    // Closes the gap by moving later entries down one: without entry 1 of four, 2 and 3 become 1
    // and 2. Copying forwards suits this overlap, as the target lies before the source. The count
    // has to be lowered after the four copies, which use it as their end.
    const auto close = [=](auto* all) { std::copy(all + i + 1, all + x->count, all + i); };
    close(x->names);
    close(x->start);
    close(x->end);
    close(x->value);
    --x->count;
    jbox_redraw(&x->box);
}

void rectbar_set(rectbar* x, symbol* name, long value) {
    const long i = index_of(x, name);
    if (i < 0)
        return;
    x->value[i] = (int8_t)value;
    jbox_redraw(&x->box);
}

// An unknown name gives 0, just like a rectangle whose value is 0.
void rectbar_getvalue(rectbar* x, symbol* name, long* value) {
    const long i = index_of(x, name);
    *value = i < 0 ? 0 : x->value[i];
}

void rectbar_clear(rectbar* x) {
    x->count = 0;
    jbox_redraw(&x->box);
}

// --- Painting

void fill(t_jgraphics* g, const _jrgba& color, double left, double width, double height) {
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_rectangle(g, left, 0, width, height);
    jgraphics_fill(g);
}

void paint_background(rectbar* x, t_jgraphics* g, double width) {
    const double height = (double)x->normalheight;
    if (x->gradient == 0) {
        fill(g, x->color[0], 0, width, height);
        return;
    }
    _jrgba top;
    jgraphics_jrgba_brighter(&top, &x->color[0], x->gradient);
    for (long row = 0; row < x->normalheight; ++row) { // it is a few pixels high
        // The top row has the brighter colour and the last one the plain background: with five
        // rows, part is 0, 0.25, 0.5, 0.75 and 1. A single row would divide by zero, so it takes
        // part 0.
        const double part = height > 1 ? (double)row / (height - 1) : 0;
        const auto mix = [part](double a, double b) { return a + (b - a) * part; };
        const _jrgba color{mix(top.red, x->color[0].red), mix(top.green, x->color[0].green),
                           mix(top.blue, x->color[0].blue), mix(top.alpha, x->color[0].alpha)};
        jgraphics_set_source_jrgba(g, &color);
        jgraphics_rectangle(g, 0, (double)row, width, 1);
        jgraphics_fill(g);
    }
}

// The state supplier, if it has a "getstate" method, decides instead of the stored value. An index
// outside the table falls back to colour 1, so neither source can read beyond it.
_jrgba color_of(rectbar* x, long i) {
    typedef long (*statemethod)(void*, long, long);
    const auto ask =
        x->statesupplier ? (statemethod)zgetfn(x->statesupplier, "getstate"_sym) : nullptr;
    const long index = ask ? ask(x->statesupplier, x->id, i) : x->value[i];
    return x->color[index >= 0 && index < colours ? index : 1];
}

void rectbar_paint(rectbar* x, void* view) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    _rect rect;
    if (!g || jbox_get_rect_for_view(x, view, &rect))
        return;
    paint_background(x, g, rect.width);
    // Later rectangles are painted over earlier ones where they overlap.
    for (long i = 0; i < x->count; ++i) {
        const bool highlighted = i == x->mouseover;
        const bool high = highlighted && x->expand;
        // Looks at the stored value even when there is a state supplier, so a rectangle with 0 is
        // passed over before color_of can ask.
        if (!high && !x->value[i])
            continue;
        const double height = high ? rect.height : (double)x->normalheight;
        const double width = x->end[i] - x->start[i];
        _jrgba color = color_of(x, i);
        if (highlighted)
            jgraphics_jrgba_brighter(&color, &color, 0.25);
        fill(g, color, x->start[i], width, height);
        if (!highlighted || !x->playbutton)
            continue;
        jgraphics_set_source_jrgba(g, &x->color[play_colour]);
        // A triangle that points right, in fractions of the rectangle: one that starts at 10 and
        // is 20 wide has its left side at 16 and its tip at 24.
        jgraphics_move_to(g, x->start[i] + 0.3 * width, 0.2 * height);
        jgraphics_line_to(g, x->start[i] + 0.7 * width, 0.5 * height);
        jgraphics_line_to(g, x->start[i] + 0.3 * width, 0.8 * height);
        jgraphics_close_path(g);
        jgraphics_fill(g);
    }
}

// --- Mouse

long rect_at(const rectbar* x, _pt at) {
    for (long i = 0; i < x->count; ++i) {
        // With expand set, the full height counts just for the rectangle that has already grown;
        // others are entered through the strip. At a normalheight of 5, a mouse at y = 5.5 keeps
        // the current one but cannot reach the next.
        const bool anywhere = !x->expand || i == x->mouseover;
        if (x->start[i] < at.x && at.x < x->end[i] && (anywhere || at.y <= (double)x->normalheight))
            return i;
    }
    return -1;
}

void hide_caption(rectbar* x) {
    if (x->caption)
        object_method(x->caption, "hide"_sym);
}

// Needs a mouseover of 0 or more, as it reads that rectangle's place. The old caption goes first,
// so it is gone even if one of the rects cannot be had.
void show_caption(rectbar* x, void* view) {
    hide_caption(x);
    _rect around, own;
    if (!x->caption || patcherview_get_rect(view, &around) || jbox_get_rect_for_view(x, view, &own))
        return;
    const long i = x->mouseover;
    // Adds up the offsets: a view at 200, a box at 30 in it and a start of 10 give 240.
    const _rect area{around.x + own.x + x->start[i], around.y + own.y, x->end[i] - x->start[i],
                     own.height};
    object_method(x->caption, "show"_sym, view, &area, str_tr("Set to Default Value"), nullptr,
                  nullptr, 0L, 1L);
}

// Whoever hears of it may free the box: nothing follows it but what looks again.
bool track(rectbar* x, void* view, _pt at, symbol* notice) {
    const long found = rect_at(x, at);
    if (found == x->mouseover)
        return false;
    // Has to be set before show_caption, which reads it, and before the notice, so that whoever is
    // told sees the new one.
    x->mouseover = found;
    jbox_redraw(&x->box);
    // The caption offers to restore a default, so it comes up only over a rectangle with a value
    // other than 0.
    if (x->showcaption && found >= 0 && x->value[found])
        show_caption(x, view);
    else
        hide_caption(x);
    if (notice)
        object_notify(x, notice, view);
    return true;
}

void rectbar_mousedown(rectbar* x, void* view, _pt at, long) {
    // Goes away even when the mouse is still on the same rectangle, where track would return
    // early.
    hide_caption(x);
    x->pressed = 1;
    jbox_redraw(&x->box);
    track(x, view, at, "rectbar_track"_sym);
}

void rectbar_mouseup(rectbar* x, void* view, _pt at, long) {
    x->pressed = 0;
    // No notice here: the code below still uses the box, and someone told might free it.
    track(x, view, at, nullptr);
    jbox_redraw(&x->box);
    const long i = x->mouseover;
    if (i < 0)
        return;
    // The name is kept and not the index, since whoever hears of the click may add or remove
    // rectangles. It is looked up again before the value changes.
    symbol* const name = x->names[i];
    const ObjectWatch there(x);
    object_notify(x, "rectbar_click"_sym, view); // with the value that was clicked
    if (!there || !x->toggle)
        return;
    if (const long now = index_of(x, name); now >= 0) {
        // Any value but 0 becomes 0, and 0 becomes 1: a 3 clicked twice ends as 1.
        x->value[now] = !x->value[now];
        jbox_redraw(&x->box);
        object_notify(x, "rectbar_modified"_sym, name);
    }
}

void rectbar_mousemove(rectbar* x, void* view, _pt at, long) {
    track(x, view, at, "rectbar_track"_sym);
}

void rectbar_mouseleave(rectbar* x, void* view, _pt, long) {
    // Nothing was marked, so there is no change to tell anyone about.
    if (x->mouseover < 0)
        return;
    x->mouseover = -1;
    hide_caption(x);
    jbox_redraw(&x->box);
    object_notify(x, "rectbar_track"_sym, view);
}

// --- Life

void* rectbar_new(symbol*, long argc, atom* argv) {
    auto* const x = facebox_new<rectbar>(s_class, argc, argv);
    if (!x)
        return nullptr;
    // 0 would mean the first rectangle.
    x->mouseover = -1;
    // The defaults are set before facebox_ready gets the arguments.
    x->expand = x->toggle = x->showcaption = 1;
    x->normalheight = 5;
    jcolor_getcolor("formatpalette_background"_sym, &x->color[0], nullptr);
    jcolor_getcolor("formatpalette_inherited"_sym, &x->color[1], nullptr);
    x->caption = (object*)object_new("nobox"_sym, "caption"_sym);
    facebox_ready(x, argc, argv);
    return x;
}

void rectbar_free(rectbar* x) {
    jbox_free(&x->box);
    object_free(x->caption);
}

// In files, an entry "id" with a symbol is the name of the box, and not meant here.
long rectbar_setid(rectbar* x, void*, long count, atom* atoms) {
    // An empty list or a symbol leaves the id as it was and still counts as success.
    if (count > 0 && atoms->type != ATYPE_SYM)
        x->id = atom_getlong(atoms);
    return KERR_NONE;
}

void add_attributes(zubclass* c) {
    // The order is that of the color array: the background is entry 0, "color" is the fallback 1,
    // and "playcolor" is entry 7, which play_colour names. Values from 2 to 6 match the number in
    // the attribute's name.
    static const char* const names[] = {"bgcolor", "color",  "color2", "color3",
                                        "color4",  "color5", "color6", "playcolor"};
    for (int i = 0; i < colours; ++i)
        class_addrow(c, {.name = names[i],
                         .type = "float64",
                         .offset = (long)(offsetof(rectbar, color) + i * sizeof(_jrgba)),
                         .set = jgraphics_attr_setrgba,
                         .size = 4,
                         .style = "rgba",
                         .marks = "paint"});
    // The type must fit the field at its offset, or setting the attribute would write into its
    // neighbours.
    const struct {
        const char *name, *type;
        size_t offset;
    } others[] = {
        {"statesupplier", "object", offsetof(rectbar, statesupplier)},
        {"mouseover", "long", offsetof(rectbar, mouseover)},
        {"expand", "char", offsetof(rectbar, expand)},
        {"toggle", "char", offsetof(rectbar, toggle)},
        {"playbutton", "char", offsetof(rectbar, playbutton)},
        {"showcaption", "char", offsetof(rectbar, showcaption)},
        {"normalheight", "long", offsetof(rectbar, normalheight)},
        {"gradient", "float64", offsetof(rectbar, gradient)},
    };
    class_addrow(c, {.name = "id",
                     .type = "long",
                     .offset = (long)offsetof(rectbar, id),
                     .set = rectbar_setid});
    for (const auto& a : others)
        class_addrow(c,
                     {.name = a.name, .type = a.type, .offset = (long)a.offset, .marks = "paint"});
}

} // namespace

extern "C" void rectbar_initclass() {
    // s_class has to be set before the first box is made, because rectbar_new passes it on.
    zubclass* const c = s_class =
        boxclass_new<rectbar>("rectbar", rectbar_new, rectbar_free, "0. 0. 100. 6.");
    add_attributes(c);
    const messagerow direct[] = {
        {"getvalue", (method)rectbar_getvalue},     {"paint", (method)rectbar_paint},
        {"mousedown", (method)rectbar_mousedown},   {"mouseup", (method)rectbar_mouseup},
        {"mouseenter", (method)rectbar_mousemove},  {"mousemove", (method)rectbar_mousemove},
        {"mouseleave", (method)rectbar_mouseleave},
    };
    class_addmessages(c, direct);
    // Arrives as a list of atoms, since its value may be left out; addrect checks the count
    // itself.
    class_addmethod(c, (method)rectbar_addrect, "addrect", ATYPE_GIMME, 0);
    class_addmethod(c, (method)rectbar_removerect, "removerect", ATYPE_SYM, 0);
    class_addmethod(c, (method)rectbar_set, "set", ATYPE_SYM, ATYPE_LONG, 0);
    class_addmethod(c, (method)rectbar_clear, "clear", 0);
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
