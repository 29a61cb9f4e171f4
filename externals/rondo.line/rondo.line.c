// rondo.line: a line between other boxes, along the top edge, or the left one where it is higher
// than wide. Clicks pass through it.
#include "../boxes.h"

#include <stdbool.h>

// Fills one thin rectangle from the top left corner of the box. Its direction isn't stored but
// follows from the box's shape at each paint, so resizing the box is enough to turn the line.
// Thickness and colour are attributes kept in the struct.
typedef struct line {
    _jbox box;
    double border; // thickness
    _jrgba linecolor;
} line;

static zubclass* line_class;

static void line_paint(line* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(x, view, &r))
        return;
    // A square box counts as lying flat. At 100 by 20 with a border of 2 the fill is 100 by 2; at
    // 20 by 100 it is 2 by 100.
    bool upright = r.height > r.width;
    jgraphics_set_source_jrgba(g, &x->linecolor);
    jgraphics_rectangle_fill_fast(g, 0, 0, upright ? x->border : r.width,
                                  upright ? r.height : x->border);
}

static void* line_new(symbol* name, long argc, atom* argv) {
    line* x = object_alloc(line_class);
    if (!x)
        return NULL;
    if (jbox_new(&x->box, boxflag_noborder | boxflag_growboth | boxflag_noclick, argc, argv)) {
        object_free(x);
        return NULL;
    }
    // Set before the attributes are read, so that a thickness in the dictionary replaces it.
    x->border = 1;
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("rondo.line", (method)line_new, (method)jbox_free, sizeof(line),
                               boxflag_noclick, "0. 0. 100. 1.");
    // The default box is only 1 high, and this minimum admits that.
    class_attr_addattr_parse(c, "patching_size", "min", gensym("float64"), 0, "1. 1.");
    class_addstyleattr(c, "linecolor", "Line Color", "patchlinecolor", offsetof(line, linecolor));
    box_addnumber(c, "Appearance", "border", "float64", "Thickness", "1.", 0, 1000, NULL,
                  offsetof(line, border));
    class_addmethod(c, (method)line_paint, "paint", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    line_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
