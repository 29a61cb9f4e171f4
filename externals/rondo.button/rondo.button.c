// rondo.button: a small round button. A click sends a bang, and notifies "modified".
#include "../boxes.h"

// Draws a filled ellipse and turns a left click into a notification followed by a bang. The mouse
// handler and the inlet share one bang method, which uses the outlet made in roundbutton_new.
// Nothing is stored between clicks: the struct holds only the box, the outlet and the colour.
typedef struct roundbutton {
    _jbox box;
    outlet* out;
    _jrgba activebgcolor;
} roundbutton;

static zubclass* roundbutton_class;

// The receivers may free the button: sending comes last.
static void roundbutton_bang(roundbutton* x) {
    outlet_bang(x->out);
}

static void roundbutton_mousedown(roundbutton* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    // Whoever is notified may free the button too, so the watch has to begin before the
    // notification. The bang goes out only if eventcontext_unwatch returns nonzero; otherwise x is
    // not touched again.
    eventcontext_watch(x);
    object_notify(x, common_sym(modified), NULL);
    if (eventcontext_unwatch())
        roundbutton_bang(x);
}

static void roundbutton_paint(roundbutton* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(&x->box, view, &r))
        return;
    jgraphics_set_source_jrgba(g, &x->activebgcolor);
    // The ellipse fills the whole rectangle, so it is a circle only while the box is square, as at
    // the default 20 by 20.
    jgraphics_ellipse(g, 0, 0, r.width, r.height);
    jgraphics_fill(g);
}

static void roundbutton_assist(roundbutton* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "Bang Is Passed On" : "Bang When Clicked", 512);
}

static void* roundbutton_new(symbol* name, long argc, atom* argv) {
    roundbutton* x = box_create(roundbutton_class, 0, argc, argv);
    if (!x)
        return NULL;
    x->out = bangout(x);
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("rondo.button", (method)roundbutton_new, (method)jbox_free,
                               sizeof(roundbutton), 0, "0. 0. 20. 20.");
    class_addstyleattr(c, "activebgcolor", "Color", "color", offsetof(roundbutton, activebgcolor));
    // A bang from the inlet goes straight to the outlet, without the "modified" that a click
    // gives.
    class_addmethod(c, (method)roundbutton_bang, "bang", 0);
    class_addmethod(c, (method)roundbutton_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)roundbutton_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)roundbutton_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    roundbutton_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
