// slider: a handle that is moved along a track and sends its place, 0 to 127 at first.
//
// It lies flat when the box is wider than high, else it stands. "set" moves it silently.
#include "../boxes.h"

#include <stdatomic.h>
#include <stdbool.h>
#include <string.h>

// Holds one atomic value between `min` and `min + size - 1`. After creation it is changed only by
// slider_change, which cuts it to the range, redraws and notifies; slider_int adds the output,
// which "set" leaves out. The range can change without touching the value, so sending and painting
// cut it again. The mouse moves the handle only between a left press, which sets `held`, and its
// release. A parameter reads and sets the range through slider_getrange and slider_setrange.
enum { KNOB_NONE, KNOB_BAR, KNOB_ROUNDEDBAR, KNOB_CIRCLE };

typedef struct slider {
    _jbox box;
    outlet* out;
    // With `min` included, as last set. It is not rewritten when the range shrinks.
    atomic_long value;
    keptvalue kept;
    bool held;      // by the mouse
    long size;      // how many values there are
    long min;       // the first of them
    long thickness; // of the track, in percent of the box
    // One of the KNOB_ constants.
    long knobshape;
    _jrgba bgcolor;
    _jrgba elementcolor;
    _jrgba knobcolor;
} slider;

static zubclass* slider_class;

// With `min` 10 and size 5 the values are 10 to 14, and 99 becomes 14. A size below 1 still leaves
// `min` as the one value.
static long slider_within(slider* x, long value) {
    long last = x->min + (x->size > 1 ? x->size - 1 : 0);
    return value < x->min ? x->min : value > last ? last : value;
}

static void slider_change(slider* x, long value) {
    box_setsvalue(&x->kept);
    value = slider_within(x, value);
    // The exchange returns the old value, so storing and comparing are one step for all threads.
    // At 127, a 500 is cut to 127 and neither redraws nor notifies.
    if (atomic_exchange(&x->value, value) == value)
        return;
    jbox_redraw(&x->box);
    object_notify(x, common_sym(modified), NULL);
}

// Cuts again because the range may have shrunk: a stored 100 leaves as 63 while the size is 64,
// and as 100 once it has grown back.
static void slider_bang(slider* x) {
    outlet_int(x->out, slider_within(x, x->value));
}

static void slider_loadbang(slider* x) {
    if (box_playsvalue(x, &x->kept))
        box_playvalue(x, (method)slider_bang);
}

// Sends even when the value did not change, unlike the mouse, which compares first.
static void slider_int(slider* x, long value) {
    slider_change(x, value);
    slider_bang(x);
}

// Takes the way through an atom so that floats are converted by box_getlong, as in "set".
static void slider_float(slider* x, double value) {
    atom a;
    atom_setfloat(&a, value);
    slider_int(x, box_getlong(&a));
}

static void slider_set(slider* x, symbol* selector, long argc, atom* argv) {
    if (argc > 0)
        slider_change(x, box_getlong(argv));
}

// The knob's middle moves from `margin` to the length of the box less `margin`.
static double slider_margin(_rect r) {
    // Half the shorter side, so the knob has room at both ends of the track.
    return (r.width > r.height ? r.height : r.width) / 2;
}

static void slider_mousedrag(slider* x, void* view, _pt point, long modifiers) {
    _rect r;
    // Without a left press before it, a drag is ignored; a right press does not set `held`.
    if (!x->held || jbox_get_rect_for_view(x, view, &r))
        return;
    bool flat = r.width > r.height;
    // In a box of 20 by 140 the margin is 10 and the length 120. With 128 values, y = 40 gives
    // (140 - 40 - 10) / 120 = 0.75, then 95.25 and after rounding 95. In a square box the length
    // is 0, so the next line divides by 1 instead.
    double margin = slider_margin(r), length = (flat ? r.width : r.height) - 2 * margin;
    double place = ((flat ? point.x : r.height - point.y) - margin) / (length > 1 ? length : 1);
    // Cut to 0 to 1, so the mouse may leave the box during a drag. It also makes adding 0.5 enough
    // to round, as nothing is negative.
    place = place < 0 ? 0 : place > 1 ? 1 : place;
    long value = x->min + (long)(place * (double)(x->size - 1) + 0.5);
    if (value != x->value)
        slider_int(x, value);
}

static void slider_mousedown(slider* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    // Set before the drag below, which would do nothing otherwise. Listeners hear of the press
    // before the value moves to the mouse.
    x->held = true;
    object_notify(x, gensym("slider_mousedown"), NULL);
    slider_mousedrag(x, view, point, modifiers);
}

// The right button may go up last, when it was pressed meanwhile.
static void slider_mouseup(slider* x, void* view, _pt point, long modifiers) {
    // Only a release that ends a left press is announced, so the notices of press and release come
    // in pairs.
    if (!x->held)
        return;
    x->held = false;
    object_notify(x, gensym("slider_mouseup"), NULL);
}

static void slider_mouseenter(slider* x, void* view, _pt point, long modifiers) {
    _rect r;
    if (!jbox_get_rect_for_view(x, view, &r))
        jmouse_setcursor(r.width > r.height ? 8 : 9); // along the track
}

static void slider_paint(slider* x, void* view) {
    _rect r;
    t_jgraphics* g = box_fill(x, view, &x->bgcolor, &r);
    if (!g)
        return;
    bool flat = r.width > r.height;
    double margin = slider_margin(r), length = flat ? r.width : r.height;
    // In a box of 20 by 140 with a thickness of 20, the track is 4 thick and the knob's middle
    // runs from 10 to 130.
    double breadth = 2 * margin, track = breadth * (double)x->thickness / 100;
    double share =
        x->size > 1 ? (double)(slider_within(x, x->value) - x->min) / (double)(x->size - 1) : 0;
    double middle = margin + share * (length - 2 * margin);

    // What follows is drawn as if the slider lay flat.
    jgraphics_save(g);
    if (!flat) {
        jgraphics_matrix upright;
        jgraphics_matrix_init(&upright, 0, 1, 0, -1, 0, r.height);
        jgraphics_transform(g, &upright);
    }
    // The track reaches half its thickness beyond the outermost middles, so its round ends are
    // centred on them. In the example it starts at 8 and is 124 long.
    double start = margin - track / 2, top = (breadth - track) / 2;
    jgraphics_set_source_jrgba(g, &x->elementcolor);
    jgraphics_rectangle_rounded(g, start, top, length - 2 * start, track, track, track);
    jgraphics_fill(g);
    jgraphics_set_source_jrgba(g, &x->knobcolor);
    // Drawn over the track, up to the knob's middle and half a thickness more. At the lowest value
    // it is as long as it is thick, a dot under the knob.
    jgraphics_rectangle_rounded(g, start, top, middle - start + track / 2, track, track, track);
    jgraphics_fill(g);
    // With KNOB_NONE no shape is added below, and the last fill has nothing to draw.
    double knob = 0.7 * breadth;
    if (x->knobshape == KNOB_CIRCLE)
        jgraphics_ellipse(g, middle - knob / 2, (breadth - knob) / 2, knob, knob);
    else if (x->knobshape == KNOB_ROUNDEDBAR)
        jgraphics_rectangle_rounded(g, middle - knob / 4, (breadth - knob) / 2, knob / 2, knob,
                                    knob / 4, knob / 4);
    else if (x->knobshape == KNOB_BAR)
        jgraphics_rectangle(g, middle - knob / 4, (breadth - knob) / 2, knob / 2, knob);
    jgraphics_fill(g);
    jgraphics_restore(g);
}

static void slider_assist(slider* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "Number Moves the Slider" : "Place of the Slider",
                 512);
}

static long slider_getvalueof(slider* x, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "x", (int64_t)slider_within(x, x->value));
}

// Other than "set", this also sends. An empty call is ignored.
static long slider_setvalueof(slider* x, long count, atom* atoms) {
    if (count > 0)
        slider_int(x, atom_getlong(atoms));
    return KERR_NONE;
}

static void slider_preset(slider* x) {
    preset_int(x, x->value);
}

static void slider_jsave(slider* x, _dictionary* d) {
    int64_t value = x->value;
    if (box_savesvalue(&x->kept, &value))
        dictionary_appendlong(d, common_sym(value), value);
}

// A line of an old text file: x, y, width, height, size.
static long slider_stdargs(_dictionary* d, symbol* name, long argc, atom* argv) {
    box_rectargs(d, name, argc, argv);
    if (argc >= 5)
        dictionary_appendatom(d, gensym("size"), argv + 4);
    return 0;
}

static void* slider_new(symbol* name, long argc, atom* argv) {
    slider* x = box_create(slider_class, boxflag_growboth, argc, argv);
    if (!x)
        return NULL;
    x->out = intout(x);
    // Defaults stand before the attributes are read, so that saved ones replace them.
    x->size = 128;
    x->thickness = 20;
    x->knobshape = KNOB_CIRCLE;
    _dictionary* d = object_dictionaryarg(argc, argv);
    attr_dictionary_process(x, d);
    long value;
    dictionary_getdeflong(d, common_sym(value), &value, 0);
    // Needs the final range, so it comes after the attributes. Without a saved value 0 is taken
    // and cut, so a slider with `min` 10 starts at 10.
    x->value = slider_within(x, value);
    // Asks for the entry itself, since a saved 0 looks the same as none in `value`.
    box_keepvalue(&x->kept, dictionary_hasentry(d, common_sym(value)), x->value);
    jbox_ready(&x->box);
    return x;
}

// The range as a parameter sees it.
static long slider_getrange(slider* x, double* min, double* max) {
    *min = (double)x->min;
    *max = (double)(x->min + x->size - 1);
    return KERR_NONE;
}

// Whoever hears of the first change sees the whole range, or half of it would clip values.
static long slider_setrange(slider* x, double min, double max) {
    // Written directly first, so that those who hear of the new size already find the new `min`.
    // Setting it again as an attribute below tells those who watch "min".
    x->min = (long)min;
    // Both ends belong to the range: 10 to 20 makes a size of 11.
    const long err = object_attr_setlong(x, gensym("size"), (long)(max - min) + 1);
    object_attr_setlong(x, gensym("min"), (long)min);
    return err;
}

// Whoever follows the range watches the size.
static long slider_setmin(slider* x, void* attribute, long count, atom* atoms) {
    if (count > 0)
        x->min = atom_getlong(atoms);
    // The size stays as it is, but touching it tells its watchers, the parameter among them, that
    // the range has moved.
    return object_attr_touch(x, gensym("size"));
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("slider", (method)slider_new, (method)jbox_free, sizeof(slider),
                               boxflag_fixwidth, "0. 0. 20. 140.");
    box_addrange(c, offsetof(slider, min), offsetof(slider, size));
    box_addnumber(c, "Appearance", "thickness", "long", "Track Thickness", "20", 0, 100, NULL,
                  offsetof(slider, thickness));
    box_addnumber(c, "Appearance", "knobshape", "long", "Knob Shape", "3", KNOB_NONE, KNOB_CIRCLE,
                  NULL, offsetof(slider, knobshape));
    class_attr_addattr_parse(c, "knobshape", "style", gensym("symbol"), 0, "enumindex");
    // The attribute is an index into these names, so their order has to match the KNOB_ constants.
    class_attr_addattr_parse(c, "knobshape", "enumvals", gensym("atom"), 0,
                             "None Bar \"Rounded Bar\" Circle");
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", offsetof(slider, bgcolor));
    class_addstyleattr(c, "elementcolor", "Track Color", "elementcolor",
                       offsetof(slider, elementcolor));
    class_addstyleattr(c, "knobcolor", "Knob Color", "color", offsetof(slider, knobcolor));

    class_addmethod(c, (method)slider_bang, "bang", 0);
    class_addmethod(c, (method)slider_loadbang, "loadbang", 0);
    class_addmethod(c, (method)slider_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)slider_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)slider_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)slider_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)slider_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)slider_mouseup, "mouseup", ATYPE_CANT, 0);
    class_addmethod(c, (method)slider_mouseenter, "mouseenter", ATYPE_CANT, 0);
    class_addmethod(c, (method)slider_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)slider_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)slider_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)slider_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)slider_preset, "preset", 0);
    class_addmethod(c, (method)slider_jsave, "jsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)slider_stdargs, "stdargs", ATYPE_CANT, 0);
    // Replaces the setter of an attribute that has to exist by now, so it stands after
    // box_addrange.
    object_method(class_attr_get(c, gensym("min")), gensym("setmethod"), gensym("set"),
                  (void*)slider_setmin);
    class_register(gensym("box"), c);
    parameter_mappable_info range = {
        .flags = PARAMETER_STYLE_INTRANGE,
        .kind = PARAMETER_RANGE_FUNCTIONS,
        .first = (void*)slider_getrange,
        .second = (void*)slider_setrange,
        .third = gensym("size"),
    };
    class_parameter_mappable(c, &range);
    slider_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
