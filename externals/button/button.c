// button: a click, or any message, sends a bang and lights the button for a moment.
#include "../boxes.h"

#include <stdatomic.h>
#include <stdbool.h>

// Messages, clicks and values set from outside all end in button_bang, which lights the face,
// starts the clock and sends the bang. The clock calls button_tick, which darkens the face again.
// Both only change `lit` and ask for a redraw; button_paint picks the colour from it.
typedef struct button {
    _jbox box;
    outlet* out;
    struct clock* clock; // ends the flash
    atomic_bool lit;
    _jrgba bgcolor;
    _jrgba elementcolor;
    _jrgba blinkcolor;
} button;

static zubclass* button_class;

// The receivers may free the button: sending comes last.
static void button_bang(button* x) {
    // The exchange gives the old state, so only a bang that finds the button dark starts the
    // clock. Others still go out but don't prolong the flash: with bangs at 0 and 100 ms it ends
    // at about 120 ms.
    if (!atomic_exchange(&x->lit, true)) {
        jbox_redraw(&x->box);
        clock_fdelay(x->clock, 120);
    }
    outlet_bang(x->out);
}

static void button_anything(button* x, symbol* selector, long argc, atom* argv) {
    button_bang(x);
}

static void button_tick(button* x) {
    // Cleared before the redraw is asked for, or the box could be painted lit once more and stay
    // so.
    x->lit = false;
    jbox_redraw(&x->box);
}

static void button_mousedown(button* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    button_bang(x);
}

// For keys and controllers: a press is a click. What brings values back brings 0, and clicks
// nothing.
static long button_getvalueof(button* x, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "x", (int64_t)0);
}

static long button_setvalueof(button* x, long count, atom* atoms) {
    // Compared as a float, so 0.5 is a press too. With a count of 0 no atom is read.
    if (count > 0 && atom_getfloat(atoms) != 0)
        button_bang(x);
    return KERR_NONE;
}

static void button_paint(button* x, void* view) {
    _rect r;
    t_jgraphics* g = box_fill(x, view, &x->bgcolor, &r);
    if (!g)
        return;

    // The shorter side sets the diameter, so the circle stays round and centred: a box of 40 by 24
    // gives 13.92, with left 13.04 and top 5.04.
    double size = 0.58 * (r.width < r.height ? r.width : r.height);
    double left = (r.width - size) / 2, top = (r.height - size) / 2;
    jgraphics_set_source_jrgba(g, x->lit ? &x->blinkcolor : &x->elementcolor);
    jgraphics_ellipse(g, left, top, size, size);
    jgraphics_fill(g);
}

static void button_assist(button* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "Any Message Sends a Bang" : "Bang", 512);
}

static void button_free(button* x) {
    jbox_free(&x->box);
    // Null when box_create gives up, as the clock is made only after it.
    if (x->clock)
        freeobject(x->clock);
}

static void* button_new(symbol* name, long argc, atom* argv) {
    button* x = box_create(button_class, boxflag_growy, argc, argv);
    if (!x)
        return NULL;
    x->out = bangout(x);
    x->clock = clock_new(x, (method)button_tick);
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("button", (method)button_new, (method)button_free, sizeof(button),
                               boxflag_fixwidth, "0. 0. 24. 24.");
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", offsetof(button, bgcolor));
    class_addstyleattr(c, "elementcolor", "Button Color", "elementcolor",
                       offsetof(button, elementcolor));
    class_addstyleattr(c, "blinkcolor", "Blink Color", "color", offsetof(button, blinkcolor));

    class_addmethod(c, (method)button_bang, "bang", 0);
    // The number isn't looked at: a 0 bangs here, unlike in button_setvalueof.
    class_addmethod(c, (method)button_bang, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)button_bang, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)button_anything, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)button_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)button_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)button_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)button_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)button_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)button_setvalueof, "setvalueof", ATYPE_CANT, 0);
    // In place of box_rectargs from box_newclass, which needs four values: "10 20 24" becomes the
    // rectangle 10, 20, 24, 24.
    class_addmethod(c, (method)box_squareargs, "stdargs", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    parameter_mappable_info values = {.flags = PARAMETER_STYLE_ZEROONE};
    class_parameter_mappable(c, &values);
    button_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
