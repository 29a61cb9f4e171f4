// toggle: a switch that sends 1 and 0.
//
// A click or a bang turns it over, a number sets it, and all of these send the new state. "set"
// changes it silently.
#include "../boxes.h"

#include <stdatomic.h>
#include <stdbool.h>

typedef struct toggle {
    _jbox box;
    outlet* out;
    atomic_bool on;
    atomic_bool waits; // for its turn to get its last value back after a crash
    keptvalue kept;
    _jrgba bgcolor;
    _jrgba uncheckedcolor;
    _jrgba checkedcolor;
} toggle;

static zubclass* toggle_class;

static void toggle_change(toggle* x, bool on) {
    box_setsvalue(&x->kept);
    if (atomic_exchange(&x->on, on) == on)
        return;
    jbox_redraw(&x->box);
    object_notify(x, common_sym(modified), NULL);
}

// Documents open as they were saved, also where a cord leads from one switch to another.
static bool toggle_stays(toggle* x) {
    return x->waits || (x->kept.has && box_hearsplayed(x));
}

static void toggle_turn(toggle* x, bool on) {
    toggle_change(x, on);
    outlet_int(x->out, on);
}

static void toggle_int(toggle* x, long value) {
    if (!toggle_stays(x))
        toggle_turn(x, value != 0);
}

static void toggle_float(toggle* x, double value) {
    toggle_int(x, value != 0);
}

static void toggle_bang(toggle* x) {
    toggle_int(x, !x->on);
}

static void toggle_send(toggle* x) {
    outlet_int(x->out, x->on);
}

// Documents open as they were saved: what is seen is what is played, also when another box leads to
// it.
static void toggle_loadbang(toggle* x) {
    if (x->kept.has)
        box_playvalue(x, (method)toggle_send);
}

// While controls get their last values back: messages change nothing. Returns whether it has a
// value to play.
static long toggle_awaitturn(toggle* x, long waits) {
    x->waits = waits && x->kept.has;
    return x->waits;
}

static void toggle_set(toggle* x, symbol* selector, long argc, atom* argv) {
    if (!toggle_stays(x))
        toggle_change(x, argc > 0 && atom_getfloat(argv) != 0);
}

static void toggle_mousedown(toggle* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    toggle_bang(x);
}

static void toggle_paint(toggle* x, void* view) {
    _rect r;
    t_jgraphics* g = box_fill(x, view, &x->bgcolor, &r);
    if (!g)
        return;

    double size = r.width < r.height ? r.width : r.height;
    double middle = r.width / 2, half = 0.21 * size;
    jgraphics_set_source_jrgba(g, x->on ? &x->checkedcolor : &x->uncheckedcolor);
    jgraphics_set_line_width(g, 0.12 * size);
    jgraphics_set_line_cap(g, 1);
    jgraphics_move_to(g, middle - half, r.height / 2 - half);
    jgraphics_line_to(g, middle + half, r.height / 2 + half);
    jgraphics_move_to(g, middle + half, r.height / 2 - half);
    jgraphics_line_to(g, middle - half, r.height / 2 + half);
    jgraphics_stroke(g);
}

static void toggle_assist(toggle* x, void* box, long kind, long index, char* text) {
    strncpy_zero(
        text, kind == ASSIST_INLET ? "Bang Turns Over, Number Sets" : "1 When On, 0 When Off", 512);
}

static long toggle_getvalueof(toggle* x, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "x", (int64_t)x->on);
}

static long toggle_setvalueof(toggle* x, long count, atom* atoms) {
    x->waits = false; // snapshots and presets know better
    if (count > 0)
        toggle_turn(x, atom_getfloat(atoms) != 0);
    return KERR_NONE;
}

static void toggle_preset(toggle* x) {
    preset_int(x, x->on);
}

static void toggle_jsave(toggle* x, _dictionary* d) {
    int64_t value = x->on;
    if (box_savesvalue(&x->kept, &value))
        dictionary_appendlong(d, common_sym(value), value);
}

static void* toggle_new(symbol* name, long argc, atom* argv) {
    toggle* x = box_create(toggle_class, boxflag_growy, argc, argv);
    if (!x)
        return NULL;
    x->out = intout(x);
    _dictionary* d = object_dictionaryarg(argc, argv);
    attr_dictionary_process(x, d);
    long on;
    dictionary_getdeflong(d, common_sym(value), &on, 0);
    x->on = on != 0;
    box_keepvalue(&x->kept, dictionary_hasentry(d, common_sym(value)), x->on);
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("toggle", (method)toggle_new, (method)jbox_free, sizeof(toggle),
                               boxflag_fixwidth, "0. 0. 24. 24.");
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", offsetof(toggle, bgcolor));
    class_addstyleattr(c, "uncheckedcolor", "Unchecked Color", "elementcolor",
                       offsetof(toggle, uncheckedcolor));
    class_addstyleattr(c, "checkedcolor", "Checked Color", "color", offsetof(toggle, checkedcolor));

    class_addmethod(c, (method)toggle_bang, "bang", 0);
    class_addmethod(c, (method)toggle_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)toggle_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)toggle_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)toggle_loadbang, "loadbang", 0);
    class_addmethod(c, (method)toggle_awaitturn, "awaitturn", ATYPE_CANT, 0);
    class_addmethod(c, (method)toggle_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)toggle_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)toggle_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)toggle_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)toggle_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)toggle_preset, "preset", 0);
    class_addmethod(c, (method)toggle_jsave, "jsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)box_squareargs, "stdargs", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    parameter_mappable_info values = {.flags = PARAMETER_STYLE_ZEROONE};
    class_parameter_mappable(c, &values);
    toggle_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
