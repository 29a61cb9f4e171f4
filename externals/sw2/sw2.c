// sw2: the hues, from left to right. A click or a drag picks one.
#include "../colorcontrol.h"

// Shows a strip of hues and turns a position on it into a pure colour. Lists and the mouse take
// the same path: a copy of the present colorinfo is changed, colorcontrol_take makes it the
// present one, and colorcontrol_send passes it on. Painting reads the hue back from the control to
// place the marker.
typedef struct sw2 {
    colorcontrol control;
    double brightness; // of the hues that it shows
} sw2;

static zubclass* sw2_class;

// A list that can't be read changes nothing and sends nothing.
static void sw2_dolist(sw2* x, symbol* selector, long argc, atom* argv) {
    colorinfo info = x->control.info;
    if (!colorinfo_read(&info, argc, argv))
        return;
    colorcontrol_take(&x->control, &info);
    colorcontrol_send(&x->control);
}

static void sw2_list(sw2* x, symbol* selector, long argc, atom* argv) {
    defer(x, (method)sw2_dolist, selector, argc, argv);
}

// What it sends has only a hue and an opacity that count.
static void sw2_mousedrag(sw2* x, void* view, _pt point, long modifiers) {
    _pt place;
    if (!colorcontrol_getplace(&x->control, view, point, modifiers, &place))
        return;
    colorinfo info = x->control.info;
    // The place across the strip is the hue itself: a third of the way gives pure green. The
    // opacity stays.
    jgraphics_jrgba_fromhsb(&info.shown, place.x, 1, 1, info.shown.alpha);
    // A picked hue is a new base and no variation of another colour, so number and amount go back
    // to 0.
    info.base = info.shown;
    info.number = 0;
    info.amount = 0;
    // Has to come before the hue is set. Hues 0 and 1 are the same red, so the colour alone can't
    // tell at which end the marker belongs.
    colorcontrol_take(&x->control, &info);
    x->control.hue = place.x; // the last one is the first, too
    colorcontrol_send(&x->control);
}

// A press is a drag that hasn't moved yet; drag_start goes out before the first change.
static void sw2_mousedown(sw2* x, void* view, _pt point, long modifiers) {
    object_notify(x, gensym("drag_start"), NULL);
    sw2_mousedrag(x, view, point, modifiers);
}

static void sw2_paint(sw2* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(x, view, &r))
        return;
    t_jpattern* hues = jgraphics_pattern_create_linear(0, 0, r.width, 0);
    // Seven stops are enough: red, yellow, green, cyan, blue, magenta and red again. Between
    // these, RGB changes in a straight line with the hue, just as the gradient does.
    for (int i = 0; i <= 6; ++i) {
        _jrgba color;
        jgraphics_jrgba_fromhsb(&color, i / 6., 1, x->brightness, 1);
        jgraphics_pattern_add_color_stop_rgba(hues, i / 6., color.red, color.green, color.blue, 1);
    }
    jgraphics_set_source(g, hues);
    jgraphics_rectangle(g, 0, 0, r.width, r.height);
    jgraphics_fill(g);
    jgraphics_pattern_destroy(hues);
    double middle = x->control.hue * r.width;
    jgraphics_set_source_rgba(g, 0, 0, 0, 0.6);
    jgraphics_rectangle_fill_fast(g, middle - 1.5, 0, 3, r.height);
    jgraphics_set_source_rgba(g, 1, 1, 1, 1);
    jgraphics_rectangle_fill_fast(g, middle - 0.5, 0, 1, r.height);
}

static void sw2_assist(sw2* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "A Color to Edit" : "Color of the Chosen Hue", 512);
}

static void* sw2_new(symbol* name, long argc, atom* argv) {
    sw2* x = colorcontrol_create(sw2_class, argc, argv);
    if (!x)
        return NULL;
    x->control.out = outlet_new(x, NULL);
    // The default comes before colorcontrol_load, which gets the arguments. It is the same 0.9
    // that ext_main declares.
    x->brightness = 0.9;
    colorcontrol_load(&x->control, argc, argv);
    jbox_ready(&x->control.box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c =
        class_new("sw2", (method)sw2_new, (method)jbox_free, sizeof(sw2), NULL, ATYPE_GIMME, 0);
    colorcontrol_initclass(c, "0. 0. 200. 32.");
    box_addnumber(c, "Appearance", "brightness", "float64", "Brightness of the Hues", "0.9", 0, 1,
                  NULL, offsetof(sw2, brightness));
    class_addmethod(c, (method)sw2_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)sw2_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw2_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw2_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw2_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    sw2_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
