// filldemo: shows a colour or a gradient. With "editmode" the ends of the gradient can be dragged:
// their direction is its angle, and their distance how much of the box it takes.
//
// Its value is "bgcolor", which comes and goes as a dictionary (fill.h).
#include "../boxes.h"

#include <math.h>
#include <stdbool.h>
#include <string.h>

// Draws a fill in a box and lets the mouse turn and stretch its gradient. All of it works on
// x->fill: the attribute, a saved patcher and a drag change it, and painting, saving and sending
// read it. A press puts the end it hits in x->grabbed, a drag turns the pointer's place into angle
// and proportion, and the release lets go. Getting, sending and loading share the dictionary
// x->value and clear it first, so they have to stay on one thread.
typedef struct filldemo {
    _jbox box;
    outlet* out;
    _fillspec fill;
    _dictionary* value; // what "bgcolor" answers, on the main thread only
    char editmode;
    int grabbed; // 1 or -1: which end
} filldemo;

static zubclass* filldemo_class;

enum { KNOB = 5 }; // radius of an end

static const double radians = 3.14159265358979323846 / 180;

// --- The fill

static long filldemo_getfill(filldemo* x, void* attribute, long* count, atom** atoms) {
    // Another thread could clear the shared dictionary while a send is filling it, so it gets an
    // error instead of a value.
    if (!systhread_ismainthread())
        return KERR_GENERIC;
    char allocated;
    long result = atom_alloc_array(1, count, atoms, &allocated);
    if (result)
        return result;
    dictionary_clear(x->value);
    fillspec_setdictionary(&x->fill, x->value);
    // The atom points to the object's own dictionary: the next get or bang changes what the caller
    // holds.
    return atom_setobj(*atoms, x->value);
}

static long filldemo_setfill(filldemo* x, void* attribute, long count, atom* atoms) {
    // One dictionary sets the fill from its entries, three or more atoms set a plain colour and
    // end a gradient. Anything else leaves the fill as it was, without an error.
    _dictionary* d = count == 1 ? atom_getobjclass(atoms, gensym("dictionary")) : NULL;
    if (d) {
        fillspec_fromdictionary(&x->fill, d);
    } else if (count >= 3) {
        x->fill.gradient = 0;
        atoms_to_jrgba(count, atoms, &x->fill.color);
    }
    jbox_redraw(&x->box);
    return KERR_NONE;
}

static void filldemo_send(filldemo* x, symbol* selector, long argc, atom* argv) {
    atom value;
    dictionary_clear(x->value);
    fillspec_setdictionary(&x->fill, x->value);
    atom_setobj(&value, x->value);
    outlet_anything(x->out, gensym("bgcolor"), 1, &value);
}

static void filldemo_bang(filldemo* x) {
    // A bang may come on another thread, and sending refills the shared dictionary.
    defer(x, (method)filldemo_send, NULL, 0, NULL);
}

// --- Its ends

static _pt filldemo_getend(filldemo* x, const _rect* r, int which) {
    double angle = x->fill.angle * radians;
    // From the middle to an end, less the knob's radius so that the knob stays inside. In a box of
    // 198 by 198 with proportion 1 this is 99 - 5 = 94, so at angle 0 end 1 lies at (193, 99).
    double reach = x->fill.proportion * fmin(r->width, r->height) / 2 - KNOB;
    // At least one radius, or small proportions would let the ends meet or change sides. The sign
    // of `which` puts end -1 opposite.
    reach = (reach > KNOB ? reach : KNOB) * which;
    // y grows downwards in the view but angles turn upwards, hence the minus: at 90 degrees end 1
    // is at the top.
    return (_pt){r->width / 2 + cos(angle) * reach, r->height / 2 - sin(angle) * reach};
}

static bool is_near(_pt a, _pt b) {
    return hypot(a.x - b.x, a.y - b.y) <= 2 * KNOB;
}

static void filldemo_mousedrag(filldemo* x, void* view, _pt point, long modifiers) {
    _rect r;
    if (!x->grabbed || jbox_get_rect_for_view(x, view, &r))
        return;
    // Seen from the middle, with y upwards. Multiplying by -1 mirrors the other end, so both are
    // reckoned as end 1: end -1 dragged to (5, 99) in a box of 198 gives dx = 94 and angle 0.
    double dx = (point.x - r.width / 2) * x->grabbed, dy = (r.height / 2 - point.y) * x->grabbed;
    double angle = atan2(dy, dx) / radians;
    // The reverse of the reach in filldemo_getend, so the end stays under the pointer: 2 * (94 +
    // 5) / 198 = 1. Change both together.
    double proportion = 2 * (hypot(dx, dy) + KNOB) / fmin(r.width, r.height);
    x->fill.explicitpoints = 0;
    // atan2 gives -180 to 180, the fill keeps 0 to 360: -90 becomes 270.
    x->fill.angle = angle < 0 ? angle + 360 : angle;
    // A pointer outside the box still turns the gradient, but can't stretch it any further.
    x->fill.proportion = proportion > 1 ? 1 : proportion;
    jbox_redraw(&x->box);
    object_notify(x, gensym("fill_dictionary_changed"), NULL);
    filldemo_bang(x);
}

static void filldemo_mousedown(filldemo* x, void* view, _pt point, long modifiers) {
    _rect r;
    // Cleared before the checks, so that a press that hits no end leaves the drags after it
    // without effect.
    x->grabbed = 0;
    if (box_isrightclick(modifiers) || !x->editmode || !x->fill.gradient ||
        jbox_get_rect_for_view(x, view, &r))
        return;
    // End 1 is tried first. When the ends are close, a press can be near both, and then end 1 is
    // taken.
    for (int which = 1; which >= -1 && !x->grabbed; which -= 2)
        if (is_near(point, filldemo_getend(x, &r, which)))
            x->grabbed = which;
    if (x->grabbed)
        object_notify(x, gensym("drag_start"), NULL);
}

static void filldemo_mouseup(filldemo* x, void* view, _pt point, long modifiers) {
    // Only a press that caught an end has sent "drag_start", so only that one gets its "drag_end".
    if (x->grabbed)
        object_notify(x, gensym("drag_end"), NULL);
    x->grabbed = 0;
}

// --- Looks

static void filldemo_paint(filldemo* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(x, view, &r))
        return;
    _rect inside = {0, 0, r.width, r.height};
    jgraphics_attr_fillrect(x, gensym("bgcolor"), g, &inside);
    if (!x->fill.gradient)
        return;
    _pt from = filldemo_getend(x, &r, -1), to = filldemo_getend(x, &r, 1);
    for (int edge = 1; edge >= 0; --edge) { // dark below light: seen on every colour
        jgraphics_set_source_rgba(g, !edge, !edge, !edge, edge ? 0.6 : 1);
        jgraphics_set_line_width(g, edge ? 3 : 1);
        jgraphics_move_to(g, from.x, from.y);
        jgraphics_line_to(g, to.x, to.y);
        jgraphics_stroke(g);
    }
    const _pt ends[] = {from, to};
    // In the order of `ends`: color1 belongs to end -1, color2 to end 1.
    const _jrgba* colors[] = {&x->fill.color1, &x->fill.color2};
    for (int i = 0; i < 2; ++i) {
        // From the outside in, each disc covering the middle of the last: dark with radius 5,
        // white with 4, the end's own colour with 3.
        for (int ring = 2; ring >= 0; --ring) {
            double radius = KNOB - 2 + ring;
            jgraphics_set_source_rgba(g, ring == 1, ring == 1, ring == 1, ring == 1 ? 1 : 0.6);
            if (!ring)
                jgraphics_set_source_jrgba(g, colors[i]);
            jgraphics_ellipse(g, ends[i].x - radius, ends[i].y - radius, 2 * radius, 2 * radius);
            jgraphics_fill(g);
        }
    }
}

static void filldemo_assist(filldemo* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "Bang Sends the Fill" : "\"bgcolor\" and the Fill",
                 512);
}

// --- Life

static void filldemo_jsave(filldemo* x, _dictionary* d) {
    fill_appendtodictionary(&x->fill, gensym("bgcolor"), d);
}

// The colour is the attribute's; the rest stands beside it.
static void filldemo_load(filldemo* x, _dictionary* d) {
    const char* keys[] = {"type", "color1", "color2", "angle", "proportion", "pt1", "pt2"};
    dictionary_clear(x->value);
    for (int i = 0; i < 7; ++i) {
        // Made anew in each round, because strcat writes into it. The longest,
        // "bgcolor_proportion", takes 19 of the 32 bytes.
        char key[32] = "bgcolor_";
        long count = 0;
        atom* atoms = NULL;
        // What wasn't saved is left out of the dictionary.
        if (dictionary_getatoms(d, gensym(strcat(key, keys[i])), &count, &atoms) || count < 1)
            continue;
        if (count == 1)
            dictionary_appendatom(x->value, gensym(keys[i]), atoms);
        else
            dictionary_appendatoms(x->value, gensym(keys[i]), count, atoms);
    }
    fillspec_fromdictionary(&x->fill, x->value);
}

static void filldemo_free(filldemo* x) {
    jbox_free(&x->box);
    if (x->value)
        object_free(x->value);
}

static void* filldemo_new(symbol* name, long argc, atom* argv) {
    filldemo* x = box_create(filldemo_class, boxflag_growboth, argc, argv);
    if (!x)
        return NULL;
    x->out = outlet_new(x, NULL);
    x->value = dictionary_new();
    // The defaults come before the saved values, which may replace them.
    x->fill.proportion = 1;
    x->fill.color = x->fill.color1 = (_jrgba){0, 0, 0, 1};
    x->fill.color2 = (_jrgba){1, 1, 1, 1};
    _dictionary* d = object_dictionaryarg(argc, argv);
    attr_dictionary_process(x, d);
    // After the attributes: a plain "bgcolor" among them turns the gradient off, and this reads
    // the saved type and the rest.
    filldemo_load(x, d);
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("filldemo", (method)filldemo_new, (method)filldemo_free,
                               sizeof(filldemo), 0, "0. 0. 198. 198.");
    class_addattr(c, attribute_new("bgcolor", gensym("atom"), 0, (method)filldemo_getfill,
                                   (method)filldemo_setfill));
    class_attr_setfill(c, "bgcolor");
    class_attr_addattr_parse(c, "bgcolor", "label", gensym("symbol"), 0, "Fill");
    class_attr_addattr_parse(c, "bgcolor", "category", gensym("symbol"), 0, "Color");
    // These are read and written straight at their offsets, two of them inside the fill, so no
    // setter runs; "paint" has the box redrawn.
    const struct {
        const char *name, *type, *label;
        long offset;
    } attributes[] = {
        {"angle", "float64", "Angle", offsetof(filldemo, fill.angle)},
        {"proportion", "float64", "\"Blend Point\"", offsetof(filldemo, fill.proportion)},
        {"editmode", "char", "\"Ends Can Be Dragged\"", offsetof(filldemo, editmode)},
    };
    for (int i = 0; i < 3; ++i) {
        const char* name = attributes[i].name;
        class_addattr(c, attr_offset_new(name, gensym(attributes[i].type), 0, NULL, NULL,
                                         attributes[i].offset));
        class_attr_addattr_parse(c, name, "label", gensym("symbol"), 0, attributes[i].label);
        class_attr_addattr_parse(c, name, "category", gensym("symbol"), 0, "Appearance");
        class_attr_addattr_parse(c, name, "paint", gensym("long"), 0, "1");
    }
    class_attr_addattr_parse(c, "editmode", "style", gensym("symbol"), 0, "onoff");
    // Angle and proportion need no "save" here: filldemo_jsave writes them with the fill.
    class_attr_addattr_parse(c, "editmode", "save", gensym("long"), 0, "1");

    class_addmethod(c, (method)filldemo_bang, "bang", 0);
    class_addmethod(c, (method)filldemo_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)filldemo_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)filldemo_mouseup, "mouseup", ATYPE_CANT, 0);
    class_addmethod(c, (method)filldemo_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)filldemo_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)filldemo_jsave, "jsave", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    filldemo_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
