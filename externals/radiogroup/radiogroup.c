// radiogroup: radio buttons, of which one is chosen, or boxes that are ticked one by one.
//
// Its value is the number of the chosen button, from 0; with tick boxes a 0 or 1 for each. A click
// or a message changes and sends it, "set" changes it silently. The number of a tick box does what
// a click on it does, but a single box takes its 0 or 1.
#include "../boxes.h"

#include <stdatomic.h>
#include <stdbool.h>
#include <string.h>

enum { RADIOGROUP_MOST = 63 }; // items: each tick is a bit
enum { RADIOGROUP_ITEM = 18 }; // the usual width and height of one

typedef struct radiogroup {
    _jbox box;
    outlet* out;
    atomic_long value; // the chosen button, or the ticks
    keptvalue kept;
    long itemtype; // 1: tick boxes
    long size;
    _jrgba bgcolor;
    _jrgba activecolor;
} radiogroup;

static zubclass* radiogroup_class;

// There may have been more buttons, or ticks.
static long radiogroup_within(radiogroup* x, long value) {
    return value < 0 ? 0 : value < x->size ? value : x->size - 1;
}

static bool is_on(radiogroup* x, long item) {
    long value = x->value;
    return x->itemtype ? value >> item & 1 : radiogroup_within(x, value) == item;
}

// A value as atoms, for which there is room, and their number.
static long radiogroup_toatoms(radiogroup* x, long value, atom* atoms) {
    if (!x->itemtype) {
        atom_setlong(atoms, radiogroup_within(x, value));
        return 1;
    }
    for (long i = 0; i < x->size; ++i)
        atom_setlong(atoms + i, value >> i & 1);
    return x->size;
}

static long radiogroup_getatoms(radiogroup* x, atom* atoms) {
    return radiogroup_toatoms(x, x->value, atoms);
}

// Other threads may tick other boxes meanwhile: of the value the bits in `stay` do, and then those
// in `turn` turn over.
static void radiogroup_turn(radiogroup* x, long stay, long turn) {
    box_setsvalue(&x->kept);
    long before = x->value;
    while (!atomic_compare_exchange_weak(&x->value, &before, (before & stay) ^ turn))
        ;
    if (((before & stay) ^ turn) == before)
        return;
    jbox_redraw(&x->box);
    object_notify(x, common_sym(modified), NULL);
}

static void radiogroup_change(radiogroup* x, long value) {
    radiogroup_turn(x, 0, value);
}

static void radiogroup_setall(radiogroup* x, long argc, atom* argv) {
    long value = argc > 0 ? atom_getlong(argv) : 0;
    if (!x->itemtype) {
        if (value >= 0 && value < x->size)
            radiogroup_change(x, value);
        return;
    }
    long others = ~0L, ticks = 0; // what isn't named stays
    for (long i = 0; i < argc && i < x->size; ++i) {
        others &= ~(1L << i);
        ticks |= (long)(atom_getlong(argv + i) != 0) << i;
    }
    radiogroup_turn(x, others, ticks);
}

// The button, or the tick box that turns over.
static void radiogroup_setitem(radiogroup* x, long item) {
    if (item >= 0 && item < x->size)
        radiogroup_turn(x, x->itemtype ? ~0L : 0, x->itemtype ? 1L << item : item);
}

static void radiogroup_set(radiogroup* x, symbol* selector, long argc, atom* argv) {
    if (x->itemtype && x->size > 1 && argc == 1)
        radiogroup_setitem(x, atom_getlong(argv));
    else
        radiogroup_setall(x, argc, argv);
}

static void radiogroup_bang(radiogroup* x) {
    atom atoms[RADIOGROUP_MOST];
    long count = radiogroup_getatoms(x, atoms);
    if (count == 1)
        outlet_int(x->out, atom_getlong(atoms));
    else
        outlet_list(x->out, NULL, (short)count, atoms);
}

static void radiogroup_loadbang(radiogroup* x) {
    if (box_playsvalue(x, &x->kept))
        box_playvalue(x, (method)radiogroup_bang);
}

static void radiogroup_list(radiogroup* x, symbol* selector, long argc, atom* argv) {
    radiogroup_setall(x, argc, argv);
    radiogroup_bang(x);
}

static void radiogroup_choose(radiogroup* x, long item) {
    radiogroup_setitem(x, item);
    radiogroup_bang(x);
}

static void radiogroup_int(radiogroup* x, long value) {
    atom a;
    atom_setlong(&a, value);
    if (x->itemtype && x->size == 1)
        radiogroup_list(x, NULL, 1, &a);
    else
        radiogroup_choose(x, value);
}

static void radiogroup_float(radiogroup* x, double value) {
    atom a;
    atom_setfloat(&a, value);
    radiogroup_int(x, atom_getlong(&a));
}

// Each item has a square at the left end of its part of the box.
static _rect item_rect(radiogroup* x, _rect r, long item) {
    double height = r.height / (double)x->size, side = height < r.width ? height : r.width;
    return (_rect){0, height * (double)item + (height - side) / 2, side, side};
}

static void radiogroup_mousedown(radiogroup* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    _rect r;
    if (jbox_get_rect_for_view(x, view, &r))
        return;
    long item = (long)(point.y / r.height * (double)x->size);
    if (item < 0 || item >= x->size)
        return;
    radiogroup_choose(x, item);
}

static void radiogroup_paint(radiogroup* x, void* view) {
    _rect r;
    t_jgraphics* g = box_fill(x, view, &x->bgcolor, &r);
    if (!g)
        return;
    jgraphics_set_source_jrgba(g, &x->activecolor);
    for (long i = 0; i < x->size; ++i) {
        _rect part = item_rect(x, r, i);
        double side = part.width * 11 / 18, left = (part.width - side) / 2;
        double top = part.y + left;
        jgraphics_set_line_width(g, 1);
        if (x->itemtype)
            jgraphics_rectangle(g, left + 0.5, top + 0.5, side - 1, side - 1);
        else
            jgraphics_ellipse(g, left + 0.5, top + 0.5, side - 1, side - 1);
        jgraphics_stroke(g);
        if (!is_on(x, i))
            continue;
        double edge = side * 3 / 11, right = left + side - edge, bottom = top + side - edge;
        if (!x->itemtype) {
            jgraphics_ellipse(g, left + edge, top + edge, side - 2 * edge, side - 2 * edge);
            jgraphics_fill(g);
            continue;
        }
        jgraphics_set_line_width(g, side * 2 / 11);
        jgraphics_move_to(g, left + edge, top + edge);
        jgraphics_line_to(g, right, bottom);
        jgraphics_move_to(g, left + edge, bottom);
        jgraphics_line_to(g, right, top + edge);
        jgraphics_stroke(g);
    }
}

static void radiogroup_assist(radiogroup* x, void* box, long kind, long index, char* text) {
    const char* out = x->itemtype ? "0 or 1 for Each Box" : "Number of the Chosen Button";
    const char* in = !x->itemtype   ? "Number Chooses a Button"
                     : x->size == 1 ? "0 or 1"
                                    : "0 or 1 for Each Box, Number Turns One Over";
    strncpy_zero(text, kind == ASSIST_INLET ? in : out, 512);
}

// --- Its state

static long radiogroup_getvalueof(radiogroup* x, long* count, atom** atoms) {
    atom value[RADIOGROUP_MOST];
    long wanted = radiogroup_getatoms(x, value);
    char made;
    if (atom_alloc_array(wanted, count, atoms, &made))
        return KERR_GENERIC;
    memcpy(*atoms, value, (size_t)(wanted < *count ? wanted : *count) * sizeof(atom));
    return KERR_NONE;
}

static long radiogroup_setvalueof(radiogroup* x, long count, atom* atoms) {
    if (count > 0)
        radiogroup_list(x, NULL, count, atoms);
    return KERR_NONE;
}

// All ticks in two numbers of 32 bits, as presets keep them.
static void radiogroup_ticks(radiogroup* x, long low, long high) {
    radiogroup_change(x, (long)((uint64_t)high << 32 | (uint32_t)low));
    radiogroup_bang(x);
}

static void radiogroup_preset(radiogroup* x) {
    long value = x->value;
    if (x->itemtype)
        preset_store("ossll", x, object_classname(x), gensym("ticks"), (int)(uint32_t)value,
                     (int)(value >> 32));
    else
        preset_int(x, radiogroup_within(x, value));
}

static void radiogroup_jsave(radiogroup* x, _dictionary* d) {
    atom atoms[RADIOGROUP_MOST];
    int64_t value = x->value;
    if (box_savesvalue(&x->kept, &value))
        dictionary_appendatoms(d, common_sym(value), radiogroup_toatoms(x, value, atoms), atoms);
}

// Items stay as high as they are: the box grows with their number.
static void radiogroup_grow(radiogroup* x, double factor) {
    _size patching, presentation;
    jbox_get_patching_size(x, &patching);
    jbox_get_presentation_size(x, &presentation);
    patching.height *= factor;
    presentation.height *= factor;
    jbox_set_patching_size(x, &patching);
    if (x->box.presentation)
        jbox_set_presentation_size(x, &presentation);
}

static void radiogroup_dogrow(radiogroup* x, symbol* selector, long argc, atom* factor) {
    radiogroup_grow(x, atom_getfloat(factor));
}

// For "Fix Width", and for a group that has just been typed.
static void radiogroup_bfixwidth(radiogroup* x, symbol* selector, long argc, atom* argv) {
    void* view = NULL;
    _size size = {RADIOGROUP_ITEM, RADIOGROUP_ITEM * (double)x->size};
    if (jbox_whichviewrect(&x->box, argc, argv, &view) == gensym("patching_rect"))
        jbox_set_patching_size(x, &size);
    else
        jbox_set_presentation_size(x, &size);
}

static long radiogroup_setsize(radiogroup* x, void* attribute, long count, atom* atoms) {
    long before = x->size;
    if (count > 0)
        x->size = atom_getlong(atoms);
    if (x->size != before && x->box.state & jboxstate_ready) {
        atom factor;
        atom_setfloat(&factor, (double)x->size / (double)before);
        defer(x, (method)radiogroup_dogrow, NULL, 1, &factor);
    }
    return KERR_NONE;
}

static void* radiogroup_new(symbol* name, long argc, atom* argv) {
    radiogroup* x = box_create(radiogroup_class, boxflag_growboth, argc, argv);
    if (!x)
        return NULL;
    x->out = outlet_new(x, NULL);
    x->size = 2;
    _dictionary* d = object_dictionaryarg(argc, argv);
    attr_dictionary_process(x, d);
    long count = 0;
    atom* value = NULL;
    bool has = !dictionary_getatoms(d, common_sym(value), &count, &value);
    if (has)
        radiogroup_setall(x, count, value);
    box_keepvalue(&x->kept, has, x->value);
    // One that was typed or placed by a script has no size of its own yet, but that of two items.
    if (dictionary_hasentry(d, gensym("patching_position")))
        radiogroup_grow(x, (double)x->size / 2);
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("radiogroup", (method)radiogroup_new, (method)jbox_free,
                               sizeof(radiogroup), boxflag_fixwidth, "0. 0. 18. 36.");
    box_addnumber(c, "Appearance", "itemtype", "long", "Item Type", "0", 0, 1, NULL,
                  offsetof(radiogroup, itemtype));
    class_attr_addattr_parse(c, "itemtype", "style", gensym("symbol"), 0, "enumindex");
    class_attr_addattr_parse(c, "itemtype", "enumvals", gensym("atom"), 0,
                             "\"Radio Buttons\" \"Check Boxes\"");
    box_addnumber(c, "Appearance", "size", "long", "Number of Items", "2", 1, RADIOGROUP_MOST,
                  (method)radiogroup_setsize, offsetof(radiogroup, size));
    box_markbasic(c, "size");
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", offsetof(radiogroup, bgcolor));
    class_addstyleattr(c, "activecolor", "Active Color", "color",
                       offsetof(radiogroup, activecolor));

    class_addmethod(c, (method)radiogroup_bang, "bang", 0);
    class_addmethod(c, (method)radiogroup_loadbang, "loadbang", 0);
    class_addmethod(c, (method)radiogroup_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)radiogroup_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)radiogroup_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)radiogroup_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)radiogroup_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)radiogroup_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)radiogroup_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)radiogroup_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)radiogroup_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)radiogroup_ticks, "ticks", ATYPE_LONG, ATYPE_LONG, 0);
    class_addmethod(c, (method)radiogroup_preset, "preset", 0);
    class_addmethod(c, (method)radiogroup_bfixwidth, "bfixwidth", ATYPE_GIMME, 0);
    class_addmethod(c, (method)radiogroup_jsave, "jsave", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    radiogroup_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
