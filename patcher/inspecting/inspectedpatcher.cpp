// What the inspector asks of a patcher, and the attribute of those that run in a host application.

#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/translation.h"

#include <cstdio>

extern "C" {

// The patcher is not looked at: every inspector of one gets the same place and size.
void jpatcher_inspector_rect(_jpatcher*, double* left, double* top, double* width, double* height) {
    *left = *top = 100;
    *width = 560;
    *height = 500;
}

// Bytes are scaled to the range 0 to 1, so 243 becomes about 0.953. The last number is an opaque
// alpha.
void jpatcher_inspector_color(_jpatcher*, _jrgba* color) {
    *color = {243 / 255.0, 237 / 255.0, 235 / 255.0, 1};
}

// A patcher without a name gets the translated format with nothing in place of the name. Longer
// titles are cut to 599 characters and the closing zero.
void jpatcher_inspector_title(_jpatcher* x, symbol** title) {
    char text[600];
    snprintf(text, sizeof(text), format_tr("%s inspector"), x->name ? x->name->name : "");
    *title = gensym(text);
}

void jpatcher_inspector_customize(_jpatcher*, void* inspector) {
    object_attr_setlong(inspector, "name_width"_sym, 260);
}

void jpatcher_inspector_fontattr(_jpatcher*, symbol** name, symbol** size, symbol** face) {
    *name = "fontname"_sym;
    *size = "fontsize"_sym;
    *face = "fontface"_sym;
}

void jpatcher_inspector_toolbarid(_jpatcher*, symbol** id) {
    *id = "patcherinspector"_sym;
}

// The host's.

static long jpatcher_latency_get(void*, void*, long* count, atom** atoms) {
    char allocated = 0;
    // A nonzero result goes back to the caller, and the atoms are then left unwritten.
    const long result = atom_alloc(count, atoms, &allocated);
    if (!result)
        atom_setlong(*atoms, 0);
    return result;
}

// Reports success and stores nothing, so reading latency after a write still gives 0.
static long jpatcher_latency_set() {
    return 0;
}

long jpatcher_defineattributes(void*, void* x) {
    // Has to come first, since the calls below find the attribute by the name latency.
    object_addattr(x, attribute_new("latency", "long"_sym, 0, (method)jpatcher_latency_get,
                                    (method)jpatcher_latency_set));
    object_attr_addattr_parse(x, "latency", "invisible", "long"_sym, 0, "1");
    object_attr_addattr_parse(x, "latency", "category", "symbol"_sym, 0, "\"Zub for Rondo\"");
    object_attr_addattr_parse(x, "latency", "label", "symbol"_sym, 0, "\"Defined Latency (ms)\"");
    return 0;
}

void jpatcher_saveattributes(void*, void*, _dictionary* d) {
    // Writes the same 0 that jpatcher_latency_get answers, without asking it.
    dictionary_appendlong(d, "latency"_sym, 0);
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
