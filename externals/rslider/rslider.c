// rslider: a slider for a range. It sends the low end, and before that the high one.
//
// It lies flat when the box is wider than high, else it stands, with the greatest value on top. A
// drag moves the end that it begins at, or between the ends the whole range.
#include "../boxes.h"

#include <stdatomic.h>
#include <stdbool.h>
#include <string.h>

// Keeps both ends as places counted from zero, packed in one atomic word; `min` is added only when
// values leave the object. Messages, the mouse and a saved value store through rslider_change or
// rslider_changelow, which redraw and notify when the word differs. Output is a separate step in
// rslider_bang, which "set" leaves out. The mouse code and the painting share track_of and
// place_of, so a knob is grabbed where it is drawn.
enum { DRAG_LOW, DRAG_HIGH, DRAG_BOTH };

typedef struct rslider {
    _jbox box;
    outlet* low;
    outlet* high;
    // Both ends in one word, or another thread could see a low one above the high one.
    _Atomic uint64_t range;
    keptvalue kept;
    long size; // how many values there are
    long min;  // the first of them
    // One of the DRAG_ constants, chosen at mouse down and kept for the whole drag, even when the
    // mouse crosses the other end.
    int drag;
    long grabbed; // the value under the mouse when the drag began, and the range then
    long grabbedlow;
    long grabbedhigh;
    _jrgba bgcolor;
    _jrgba bordercolor;
    _jrgba fgcolor;
} rslider;

static zubclass* rslider_class;

static long rslider_within(rslider* x, long place) {
    return place < 0 ? 0 : place > x->size - 1 ? x->size - 1 : place;
}

// Counted from the first value. The size may have become smaller.
typedef struct ends {
    long low, high;
} ends;

// The upper 32 bits are the low end, the lower 32 the high one. Both are cut on reading, not in
// the word: 100 and 120 read as 63 and 63 while the size is 64, and come back when it grows again.
static ends rslider_ends(rslider* x, uint64_t range) {
    return (ends){rslider_within(x, (long)(range >> 32)),
                  rslider_within(x, (long)(range & 0xffffffff))};
}

static ends rslider_get(rslider* x) {
    return rslider_ends(x, x->range);
}

// Cuts first, since the bits of a negative place would spill into the other half. Ends in the
// wrong order are exchanged: 90 and 30 are stored as 30 and 90, so the low one is never above the
// high one.
static uint64_t rslider_range(rslider* x, long low, long high) {
    low = rslider_within(x, low);
    high = rslider_within(x, high);
    return low < high ? (uint64_t)low << 32 | (uint64_t)high : (uint64_t)high << 32 | (uint64_t)low;
}

static void rslider_changed(rslider* x) {
    jbox_redraw(&x->box);
    object_notify(x, common_sym(modified), NULL);
}

static void rslider_change(rslider* x, long low, long high) {
    box_setsvalue(&x->kept);
    uint64_t range = rslider_range(x, low, high);
    // The exchange returns the old word, so when two threads store the same new range only one of
    // them announces it.
    if (atomic_exchange(&x->range, range) != range)
        rslider_changed(x);
}

// Another thread may set the high end meanwhile, which stays.
static void rslider_changelow(rslider* x, long low) {
    box_setsvalue(&x->kept);
    // When another thread gets in between, the failed exchange puts its word into `before`, and
    // the next turn takes the high end from there. After success `before` is the word that was
    // replaced, which tells whether anything changed.
    uint64_t before = x->range, range;
    do
        range = rslider_range(x, low, rslider_ends(x, before).high);
    while (!atomic_compare_exchange_weak(&x->range, &before, range));
    if (range != before)
        rslider_changed(x);
}

// The difference of two integers may be none.
static long rslider_placeof(rslider* x, const atom* a) {
    long value = box_getlong(a);
    // Unsigned, as the signed difference could overflow with a very low `min`. Values below `min`
    // are sorted out by their own test, or they would wrap to huge places and end at the top. With
    // `min` 10 and size 128, 5 gives place 0, 15 gives 5 and 500 gives 127.
    uint64_t place = (uint64_t)value - (uint64_t)x->min;
    return value < x->min ? 0 : place < (uint64_t)x->size ? (long)place : x->size - 1;
}

// Two values set both ends, and one sets the low end alone. Further values are ignored, and an
// empty list changes nothing.
static void rslider_set(rslider* x, symbol* selector, long argc, atom* argv) {
    if (argc > 1)
        rslider_change(x, rslider_placeof(x, argv), rslider_placeof(x, argv + 1));
    else if (argc > 0)
        rslider_changelow(x, rslider_placeof(x, argv));
}

// Receivers can run any code during the first send, so both values are worked out from a copy of
// the range and of `min`, and `x` is not read again after it. The second send depends on what
// `sends` holds by then.
static void rslider_bang(rslider* x) {
    ends now = rslider_get(x);
    long min = x->min;
    outlet_send sends;
    outlet_sends_begin(&sends, x->low);
    outlet_int(x->high, min + now.high);
    if (sends.from)
        outlet_int(sends.from, min + now.low);
    outlet_sends_end(&sends);
}

static void rslider_loadbang(rslider* x) {
    if (box_playsvalue(x, &x->kept))
        box_playvalue(x, (method)rslider_bang);
}

// Sends even when the range stays the same, and an empty list just sends it again.
static void rslider_list(rslider* x, symbol* selector, long argc, atom* argv) {
    rslider_set(x, selector, argc, argv);
    rslider_bang(x);
}

static void rslider_int(rslider* x, long low) {
    atom a;
    atom_setlong(&a, low);
    rslider_list(x, NULL, 1, &a);
}

static void rslider_float(rslider* x, double low) {
    atom a;
    atom_setfloat(&a, low);
    rslider_list(x, NULL, 1, &a);
}

// --- The mouse

typedef struct track {
    bool flat;
    double breadth, margin, length; // knobs move along `length`, between two margins
} track;

// A square box counts as standing. A box of 20 by 140 gives breadth 20, margin 4 and length 132,
// so places run from 4 to 136.
static track track_of(_rect r) {
    track t = {.flat = r.width > r.height};
    t.breadth = t.flat ? r.height : r.width;
    t.margin = 0.2 * t.breadth;
    t.length = (t.flat ? r.width : r.height) - 2 * t.margin;
    return t;
}

// A single value has no way to go and sits at the margin, which also avoids a division by zero.
static double place_of(rslider* x, track t, long value) {
    return t.margin + (x->size > 1 ? (double)value / (double)(x->size - 1) * t.length : 0);
}

// The inverse of place_of. Mouse coordinates grow downwards, so a standing slider counts from the
// bottom. In a box of 20 by 140 with 128 values, y = 37 gives 140 - 37 - 4 = 99, a share of 0.75,
// then 95.25 and after rounding 95.
static long value_at(rslider* x, track t, _rect r, _pt point) {
    double place = (t.flat ? point.x : r.height - point.y) - t.margin;
    place = t.length > 1 ? place / t.length : 0;
    return rslider_within(x, (long)(place * (double)(x->size - 1) + (place < 0 ? -0.5 : 0.5)));
}

static void rslider_mousedrag(rslider* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    _rect r;
    if (jbox_get_rect_for_view(x, view, &r))
        return;
    long value = value_at(x, track_of(r), r, point);
    // Starts from the range at mouse down, not from the current one. So cuts at the edge do not
    // add up, and going back with the mouse brings the old range back.
    long low = x->grabbedlow, high = x->grabbedhigh;
    if (x->drag == DRAG_LOW) {
        // May pass the high end: rslider_range then exchanges them. From 20 and 80, a low end
        // dragged to 100 gives 80 and 100.
        low = value;
    } else if (x->drag == DRAG_HIGH) {
        high = value;
    } else { // as far as both ends have room
        long way = value - x->grabbed;
        // Cutting the way, not the ends, keeps the width of the range. With 20 to 80 of 128 values
        // and a way of 70, only 127 - 80 = 47 is left, which gives 67 to 127.
        way = way < -low ? -low : way > x->size - 1 - high ? x->size - 1 - high : way;
        low += way;
        high += way;
    }
    // Many mouse moves fall on the same value; comparing the words keeps them from sending again.
    uint64_t before = x->range;
    rslider_change(x, low, high);
    if (x->range != before)
        rslider_bang(x);
}

static void rslider_mousedown(rslider* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    _rect r;
    if (jbox_get_rect_for_view(x, view, &r))
        return;
    track t = track_of(r);
    ends now = rslider_get(x);
    x->grabbedlow = now.low;
    x->grabbedhigh = now.high;
    x->grabbed = value_at(x, t, r, point);
    // `margin` is also the radius of a knob, so an end can be grabbed from one and a half radii
    // away.
    double place = t.flat ? point.x : r.height - point.y, reach = 1.5 * t.margin;
    double low = place_of(x, t, x->grabbedlow), high = place_of(x, t, x->grabbedhigh);
    // When the ends are close, no point is far enough from both, and the nearer end is taken. When
    // they coincide, the side of the press decides, so they can still be pulled apart.
    if (place > low + reach && place < high - reach)
        x->drag = DRAG_BOTH;
    else
        x->drag = place < (low + high) / 2 ? DRAG_LOW : DRAG_HIGH;
    // Runs the drag at once, so a press beside an end moves that end there without further
    // movement. It needs `drag` and the grabbed values set above.
    rslider_mousedrag(x, view, point, modifiers);
}

// --- Looks

static void rslider_paint(rslider* x, void* view) {
    _rect r;
    t_jgraphics* g = box_fill(x, view, &x->bgcolor, &r);
    if (!g)
        return;
    track t = track_of(r);
    ends now = rslider_get(x);
    double low = place_of(x, t, now.low);
    double high = place_of(x, t, now.high);
    double thickness = 0.2 * t.breadth, top = (t.breadth - thickness) / 2;

    // What follows is drawn as if the slider lay flat.
    jgraphics_save(g);
    // Turns the drawing so that places count from the bottom, as value_at reads them. The restore
    // at the end undoes it.
    if (!t.flat) {
        jgraphics_matrix upright;
        jgraphics_matrix_init(&upright, 0, 1, 0, -1, 0, r.height);
        jgraphics_transform(g, &upright);
    }
    jgraphics_set_source_jrgba(g, &x->fgcolor);
    jgraphics_rectangle_fill_fast(g, low, top, high - low, thickness);
    jgraphics_set_source_jrgba(g, &x->bordercolor);
    jgraphics_set_line_width(g, 1);
    jgraphics_rectangle_rounded(g, t.margin, top, t.length, thickness, thickness, thickness);
    jgraphics_stroke(g);
    // Without clicks nothing can be grabbed, so the knobs are left out.
    if (!x->box.ignoreclick) {
        double knob = 2 * t.margin;
        jgraphics_set_source_jrgba(g, &x->fgcolor);
        jgraphics_ellipse(g, low - t.margin, (t.breadth - knob) / 2, knob, knob);
        jgraphics_fill(g);
        jgraphics_ellipse(g, high - t.margin, (t.breadth - knob) / 2, knob, knob);
        jgraphics_fill(g);
    }
    jgraphics_restore(g);
}

static void rslider_assist(rslider* x, void* box, long kind, long index, char* text) {
    const char* out = index ? "High End" : "Low End";
    strncpy_zero(text, kind == ASSIST_INLET ? "List of Low and High End" : out, 512);
}

// --- Its state

static long rslider_getvalueof(rslider* x, long* count, atom** atoms) {
    ends now = rslider_get(x);
    return atom_setformat(count, atoms, "xx", (int64_t)(x->min + now.low),
                          (int64_t)(x->min + now.high));
}

// Goes through rslider_list and so sends as well. Without the test an empty call would send the
// old range.
static long rslider_setvalueof(rslider* x, long count, atom* atoms) {
    if (count > 0)
        rslider_list(x, NULL, count, atoms);
    return KERR_NONE;
}

static void rslider_preset(rslider* x) {
    ends now = rslider_get(x);
    preset_store("ossll", x, object_classname(x), gensym("list"), (int)(x->min + now.low),
                 (int)(x->min + now.high));
}

static void rslider_jsave(rslider* x, _dictionary* d) {
    int64_t range = (int64_t)x->range;
    if (!box_savesvalue(&x->kept, &range))
        return;
    // Decoded only after box_savesvalue, which gets the address of `range`. The ends are stored
    // with `min` added, as rslider_new reads them back through rslider_placeof.
    ends saved = rslider_ends(x, (uint64_t)range);
    atom value[2];
    atom_setlong(value, x->min + saved.low);
    atom_setlong(value + 1, x->min + saved.high);
    dictionary_appendatoms(d, common_sym(value), 2, value);
}

// Another name for the colour of the range.
static long rslider_setcolor(rslider* x, void* attribute, long count, atom* atoms) {
    return object_attr_setvalueof(x, gensym("fgcolor"), count, atoms);
}

static void* rslider_new(symbol* name, long argc, atom* argv) {
    rslider* x = box_create(rslider_class, boxflag_growboth, argc, argv);
    if (!x)
        return NULL;
    // Outlets are made from right to left, so the low end gets the left one.
    x->high = intout(x);
    x->low = intout(x);
    x->size = 128;
    _dictionary* d = object_dictionaryarg(argc, argv);
    // The default size stands before this and the value is read after it, because rslider_placeof
    // needs the final `min` and `size`. A saved 200 with a size of 256 would otherwise be cut to
    // 127.
    attr_dictionary_process(x, d);
    long count = 0;
    atom* value = NULL;
    bool has = !dictionary_getatoms(d, common_sym(value), &count, &value);
    if (has)
        rslider_set(x, NULL, count, value);
    // Comes after rslider_set, which itself reports to `kept` through box_setsvalue.
    box_keepvalue(&x->kept, has, (int64_t)x->range);
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("rslider", (method)rslider_new, (method)jbox_free, sizeof(rslider),
                               boxflag_fixwidth, "0. 0. 20. 140.");
    box_addrange(c, offsetof(rslider, min), offsetof(rslider, size));
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", offsetof(rslider, bgcolor));
    class_addstyleattr(c, "bordercolor", "Border Color", "elementcolor",
                       offsetof(rslider, bordercolor));
    class_addstyleattr(c, "fgcolor", "Range Color", "color", offsetof(rslider, fgcolor));
    // Shares its field with "fgcolor" but is set through rslider_setcolor, so a change arrives as
    // one of "fgcolor".
    class_addattr(c,
                  attr_offset_array_new("color", gensym("float64"), 4, 0, NULL,
                                        (method)rslider_setcolor, 0, offsetof(rslider, fgcolor)));
    class_attr_addattr_parse(c, "color", "invisible", gensym("long"), 0, "1");

    class_addmethod(c, (method)rslider_bang, "bang", 0);
    class_addmethod(c, (method)rslider_loadbang, "loadbang", 0);
    class_addmethod(c, (method)rslider_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)rslider_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)rslider_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)rslider_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)rslider_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)rslider_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)rslider_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)rslider_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)rslider_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)rslider_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)rslider_preset, "preset", 0);
    class_addmethod(c, (method)rslider_jsave, "jsave", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    rslider_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
