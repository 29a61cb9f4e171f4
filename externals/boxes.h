// What boxes with a face have in common. Copy this file with the one that you begin yours from.
#pragma once

#include "zub.h"

#include <stdbool.h>

// For "stdargs" where a class has no other: the line of an old text file is x, y, width, height.
static inline long box_rectargs(_dictionary* d, symbol* name, long argc, atom* argv) {
    if (argc >= 4)
        dictionary_appendatoms(d, gensym("patching_rect"), 4, argv);
    return 0;
}

// For ext_main: a class of boxes. They stand in `rect`, "x y width height", when their document
// names no other place. `flags` are those of jbox_initclass.
static inline zubclass* box_newclass(const char* name, method make, method end, long size,
                                     long flags, const char* rect) {
    zubclass* c = class_new(name, make, end, size, NULL, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, flags);
    class_attr_addattr_parse(c, "patching_rect", "default", gensym("float64"), 0, rect);
    class_addmethod(c, (method)box_rectargs, "stdargs", ATYPE_CANT, 0);
    return c;
}

// For constructors: an instance that is a box with one inlet, or null. Set up what it holds, then
// call jbox_ready. `flags` come on top of those that boxes with a face have.
static inline void* box_create(zubclass* c, long flags, long argc, atom* argv) {
    _jbox* x = object_alloc(c);
    if (!x)
        return NULL;
    if (jbox_new(x, boxflag_drawfirstin | boxflag_noborder | flags, argc, argv)) {
        object_free(x);
        return NULL;
    }
    x->firstin = &x->header;
    return x;
}

// For mouse messages: a right click is for menus and plays nothing, or it would change what sounds.
static inline int box_isrightclick(long modifiers) {
    return modifiers & MODIFIER_CONTEXTCLICK;
}

// For "anything": the message as one list, its selector first, for atombuf_free; or null.
static inline atombuf* box_wholemessage(symbol* selector, long argc, const atom* argv) {
    atombuf* all = atombuf_new(argc + 1, NULL);
    if (!all)
        return NULL;
    atom_setsym(all->atoms, selector);
    atom_copy(argc, argv, all->atoms + 1);
    return all;
}

// A whole number: what is too large for one becomes the largest.
static inline int64_t box_getlong(const atom* a) {
    return a->type == ATYPE_FLOAT && a->value.as_float >= 0x1p63 ? INT64_MAX : atom_getlong(a);
}

// The value of a control, as one word, in its document. It is saved, 0 too, once a hand or a
// message has set it after the document was opened; until then the document keeps what it has.
typedef struct keptvalue {
    int64_t saved; // in the document
    char has;      // there is one
    char set;      // since then
} keptvalue;

// For constructors, once the value is what the document says.
static inline void box_keepvalue(keptvalue* k, bool has, int64_t value) {
    *k = (keptvalue){.saved = value, .has = has};
}

// Before each change, also one that changes nothing. Any thread.
static inline void box_setsvalue(keptvalue* k) {
    if (!__atomic_load_n(&k->set, __ATOMIC_RELAXED) && !eventcontext_isloading())
        __atomic_store_n(&k->set, 1, __ATOMIC_RELAXED);
}

// For "jsave": whether a value is to be saved, which is `now` or becomes the older one. Copies take
// along what the control shows.
static inline bool box_savesvalue(const keptvalue* k, int64_t* now) {
    if (k->set)
        return true;
    if (!jpatcher_issaving())
        return k->has || *now != k->saved;
    *now = k->saved;
    return k->has;
}

// For "loadbang": a control plays the value in its document as soon as that is open, unless another
// box sets it, and says when. After a crash it is asked alone, for the last value that it had.
static inline bool box_playsvalue(void* x, const keptvalue* k) {
    const eventcontext* why = eventcontext_get();
    bool alone =
        why && why->eventclass == EVENTCONTEXT_LOADING && why->variant == EVENTVARIANT_NONE;
    // On another thread a message asks for it.
    return k->has && (alone || !systhread_ismainthread() || !jbox_io_isconnected(x, 0, 0));
}

// Lets the control send that value. What it reaches can tell it from a "loadbang" box's bang.
static inline void box_playvalue(void* x, method send) {
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, NULL, x);
    ((void (*)(void*))send)(x);
    eventcontext_end();
}

// Whether a message is what another control plays so, in this patcher or in one inside it. One that
// opens as it was saved isn't changed by that.
static inline bool box_hearsplayed(void* x) {
    const eventcontext* why = eventcontext_get();
    for (; why && why->eventclass == EVENTCONTEXT_LOADING && why->variant == EVENTVARIANT_NONE;
         why = why->previous) {
        if (!why->object || !class_is_ui(object_class(why->object)))
            continue;
        _jpatcher* patcher = jbox_get_patcher(why->object);
        while (patcher && patcher != jbox_get_patcher(x))
            patcher = jpatcher_get_parentpatcher(patcher);
        return patcher != NULL;
    }
    return false;
}

// Begins to paint: fills the box and gets its size. Null: there is nothing to paint on.
static inline t_jgraphics* box_fill(void* x, void* view, const _jrgba* color, _rect* r) {
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(x, view, r))
        return NULL;
    jgraphics_set_source_jrgba(g, color);
    jgraphics_rectangle_fill_fast(g, 0, 0, r->width, r->height);
    return g;
}

// For "oksize" of a box with one line of text, at least that wide: the height comes from the font.
static inline void box_fitline(void* x, _rect* rect, double narrowest) {
    t_jfont* font = jbox_createfont(x);
    jfont_extents_data line = {0};
    jfont_extents(font, &line);
    jfont_destroy(font);
    rect->height = (double)(long)(line.height + 8.999);
    if (rect->width < narrowest)
        rect->width = narrowest;
}

// For "stdargs" of a square box: the line of an old text file is x, y, size.
static inline long box_squareargs(_dictionary* d, symbol* name, long argc, atom* argv) {
    if (argc >= 3) {
        atom rect[] = {argv[0], argv[1], argv[2], argv[2]};
        dictionary_appendatoms(d, gensym("patching_rect"), 4, rect);
    }
    return 0;
}

// The same of a box as high as its text: x, y, width.
static inline long box_widthargs(_dictionary* d, symbol* name, long argc, atom* argv) {
    if (argc >= 3) {
        atom rect[] = {argv[0], argv[1], argv[2], {.type = ATYPE_LONG}};
        dictionary_appendatoms(d, gensym("patching_rect"), 4, rect);
    }
    return 0;
}

// A number from `min` to `max` that people set, a "long" or "float64". The inspector shows it,
// files keep it, and a change redraws the box. `set` may be null.
static inline void box_addnumber(zubclass* c, const char* category, const char* name,
                                 const char* type, const char* label, const char* standard,
                                 double min, double max, method set, long offset) {
    void* attribute = attr_offset_new(name, gensym(type), 0, NULL, set, offset);
    attr_addfilterset_clip(attribute, min, max, 1, 1);
    class_addattr(c, attribute);
    class_attr_addattr_format(c, name, "label", gensym("symbol"), 0, "z", label);
    class_attr_addattr_parse(c, name, "category", gensym("symbol"), 0, category);
    class_attr_addattr_parse(c, name, "default", gensym(type), 0, standard);
    class_attr_addattr_parse(c, name, "save", gensym("long"), 0, "1");
    class_attr_addattr_parse(c, name, "paint", gensym("long"), 0, "1");
}

// Among the first that the inspector shows.
static inline void box_markbasic(zubclass* c, const char* name) {
    class_attr_addattr_parse(c, name, "basic", gensym("long"), 0, "1");
}

// The values of a slider.
static inline void box_addrange(zubclass* c, long min, long size) {
    box_addnumber(c, "Value", "size", "long", "Number of Values (Range)", "128", 1, 1e9, NULL,
                  size);
    box_addnumber(c, "Value", "min", "long", "Minimum", "0", -1e9, 1e9, NULL, min);
    box_markbasic(c, "size");
    box_markbasic(c, "min");
}

// The font follows the patcher's.
static inline void box_addfontstyle(zubclass* c) {
    class_attr_setstyle(c, "fontname");
    class_attr_setstyle(c, "fontface");
    class_attr_setstyle(c, "fontsize");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
