// What the controls that pick a colour have in common. They hand colour information on, each to the
// next: a base colour, the colour that is shown, the transform that leads from one to the other,
// the number of the variation and its amount, in eleven atoms.
//
// "colorinfo" with these atoms only shows a colour. As a list they are an edit, which is sent on,
// and so is any other list of three or four numbers from 0 to 1.
#pragma once

#include "boxes.h"

#include <stdbool.h>
#include <string.h>

typedef struct colorinfo {
    _jrgba base, shown;
    symbol* transform;
    long number;
    double amount;
} colorinfo;

enum { COLORINFO_SIZE = 11 };

static inline bool colorinfo_read(colorinfo* info, long argc, const atom* argv) {
    if (argc < 3)
        return false;
    _jrgba color;
    atoms_to_jrgba(argc < 4 ? argc : 4, argv, &color);
    jgraphics_clip_rgba(&color);
    info->base = info->shown = color;
    info->number = 0;
    info->amount = 0;
    if (argc < COLORINFO_SIZE)
        return true;
    atoms_to_jrgba(4, argv + 4, &color);
    jgraphics_clip_rgba(&color);
    info->shown = color;
    info->transform = atom_getsym(argv + 8);
    info->number = atom_getlong(argv + 9);
    info->amount = atom_getfloat(argv + 10);
    return true;
}

static inline void colorinfo_write(const colorinfo* info, atom* atoms) {
    jrgba_to_atoms(&info->base, atoms);
    jrgba_to_atoms(&info->shown, atoms + 4);
    atom_setsym(atoms + 8, info->transform);
    atom_setlong(atoms + 9, info->number);
    atom_setfloat(atoms + 10, info->amount);
}

// Begins the record of each control.
typedef struct colorcontrol {
    _jbox box;
    outlet* out;
    colorinfo info;
    double hue, saturation, brightness; // of the colour shown; a grey keeps the hue before it
} colorcontrol;

static inline bool same_tone(const _jrgba* a, const _jrgba* b) {
    return a->red == b->red && a->green == b->green && a->blue == b->blue;
}

static inline void colorcontrol_take(colorcontrol* x, const colorinfo* info) {
    colorinfo before = x->info;
    x->info = *info;
    double hue;
    jgraphics_jrgba_gethsb(&info->shown, &hue, &x->saturation, &x->brightness);
    if (x->saturation > 0 && x->brightness > 0)
        x->hue = hue;
    jbox_redraw(&x->box);
    if (!jrgba_compare(&before.shown, &info->shown))
        object_notify(x, common_sym(modified), NULL);
}

// When the colour is there already, only its opacity counts: a receiver may have sent it back
// without its base colour and its transform.
static inline void colorcontrol_doshow(colorcontrol* x, symbol* selector, long argc, atom* argv) {
    colorinfo info = x->info;
    if (!colorinfo_read(&info, argc, argv))
        return;
    if (same_tone(&info.shown, &x->info.shown)) {
        x->info.shown.alpha = x->info.base.alpha = info.shown.alpha;
        jbox_redraw(&x->box);
    } else {
        colorcontrol_take(x, &info);
    }
}

static inline void colorcontrol_colorinfo(colorcontrol* x, symbol* selector, long argc,
                                          atom* argv) {
    defer(x, (method)colorcontrol_doshow, selector, argc, argv);
}

static inline void colorcontrol_send(colorcontrol* x) {
    atom atoms[COLORINFO_SIZE];
    colorinfo_write(&x->info, atoms);
    outlet_list(x->out, NULL, COLORINFO_SIZE, atoms);
}

// With the colour information as data.
static inline void colorcontrol_tell(colorcontrol* x, const char* message) {
    atom atoms[COLORINFO_SIZE];
    colorinfo_write(&x->info, atoms);
    object_notify(x, gensym(message), atoms);
}

static inline void colorcontrol_mouseup(colorcontrol* x, void* view, _pt point, long modifiers) {
    object_notify(x, gensym("drag_end"), NULL);
}

// How far along the box the mouse is, from 0 to 1. False when it picks nothing: for a right click,
// or when the view is gone.
static inline bool colorcontrol_getplace(colorcontrol* x, void* view, _pt point, long modifiers,
                                         _pt* place) {
    _rect r;
    if (box_isrightclick(modifiers) || jbox_get_rect_for_view(x, view, &r))
        return false;
    place->x = point.x < 0 ? 0 : point.x > r.width ? 1 : point.x / r.width;
    place->y = point.y < 0 ? 0 : point.y > r.height ? 1 : point.y / r.height;
    return true;
}

// --- The value is what a list holds

static inline long colorcontrol_getvalueof(colorcontrol* x, long* count, atom** atoms) {
    char allocated;
    if (atom_alloc_array(COLORINFO_SIZE, count, atoms, &allocated) || *count < COLORINFO_SIZE)
        return KERR_GENERIC;
    colorinfo_write(&x->info, *atoms);
    return KERR_NONE;
}

static inline long colorcontrol_setvalueof(colorcontrol* x, long count, atom* atoms) {
    object_method_typed(x, gensym("list"), count, atoms, NULL);
    return KERR_NONE;
}

static inline void colorcontrol_jsave(colorcontrol* x, _dictionary* d) {
    atom atoms[COLORINFO_SIZE];
    colorinfo_write(&x->info, atoms);
    dictionary_appendatoms(d, common_sym(value), COLORINFO_SIZE, atoms);
}

// --- Life

// Null, or a box with one outlet, and black. The class sets up the rest and calls jbox_ready.
static inline void* colorcontrol_create(zubclass* c, long argc, atom* argv) {
    colorcontrol* x = box_create(c, boxflag_growboth, argc, argv);
    if (!x)
        return NULL;
    x->info.transform = gensym("");
    x->info.base.alpha = x->info.shown.alpha = 1;
    return x;
}

static inline void colorcontrol_load(colorcontrol* x, long argc, atom* argv) {
    _dictionary* d = object_dictionaryarg(argc, argv);
    attr_dictionary_process(x, d);
    long count = 0;
    atom* atoms = NULL;
    colorinfo info = x->info;
    if (!dictionary_getatoms(d, common_sym(value), &count, &atoms) &&
        colorinfo_read(&info, count, atoms))
        colorcontrol_take(x, &info);
}

static inline void colorcontrol_initclass(zubclass* c, const char* rect) {
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_attr_addattr_parse(c, "patching_rect", "default", gensym("float64"), 0, rect);
    class_addmethod(c, (method)colorcontrol_colorinfo, "colorinfo", ATYPE_GIMME, 0);
    class_addmethod(c, (method)colorcontrol_colorinfo, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)colorcontrol_mouseup, "mouseup", ATYPE_CANT, 0);
    class_addmethod(c, (method)colorcontrol_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)colorcontrol_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)colorcontrol_jsave, "jsave", ATYPE_CANT, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
