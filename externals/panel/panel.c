// panel: a coloured area behind other boxes. Clicks pass through it.
#include "../boxes.h"

// Fills its rectangle with one colour and, where the border has a width, strokes a second rounded
// rectangle just inside the first. ext_main ties the attributes to offsets in the struct, and
// painting reads the fields from there each time. It also stores the class that panel_new
// allocates from, so it has to run first.
typedef struct panel {
    _jbox box;
    _jrgba bgcolor;
    _jrgba bordercolor;
    double rounded; // the corners' radius
    double border;
} panel;

static zubclass* panel_class;

static void panel_paint(panel* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(x, view, &r))
        return;
    jgraphics_set_source_jrgba(g, &x->bgcolor);
    // The call takes the width and height of the corner's oval, not its radius: a radius of 8 is
    // passed as 16.
    jgraphics_rectangle_rounded(g, 0, 0, r.width, r.height, 2 * x->rounded, 2 * x->rounded);
    jgraphics_fill(g);
    if (x->border <= 0)
        return;
    // A stroke lies half on each side of its path, so the path moves in by half the border to stay
    // within the box. With a radius of 8 and a border of 4 the inset is 2 and the corner 12, a
    // radius of 6; the stroke's outer edge is then at 8 again, like the fill. Once the border is
    // twice the radius or more, the path has square corners.
    double inset = x->border / 2, corner = x->rounded > inset ? 2 * (x->rounded - inset) : 0;
    jgraphics_set_source_jrgba(g, &x->bordercolor);
    jgraphics_set_line_width(g, x->border);
    jgraphics_rectangle_rounded(g, inset, inset, r.width - x->border, r.height - x->border, corner,
                                corner);
    jgraphics_stroke(g);
}

static void panel_getdrawparams(panel* x, void* view, _jboxdrawparams* params) {
    // A diameter, as in panel_paint, so that both give the same corners.
    params->cornersize = (float)(2 * x->rounded);
}

static void* panel_new(symbol* name, long argc, atom* argv) {
    panel* x = object_alloc(panel_class);
    if (!x)
        return NULL;
    // Without ports.
    if (jbox_new(&x->box,
                 boxflag_noborder | boxflag_growboth | boxflag_background | boxflag_noclick, argc,
                 argv)) {
        object_free(x);
        return NULL;
    }
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("panel", (method)panel_new, (method)jbox_free, sizeof(panel),
                               boxflag_noclick, "0. 0. 160. 100.");
    class_attr_addattr_parse(c, "background", "default", gensym("long"), 0, "1");
    class_addstyleattr(c, "bgcolor", "Background Color", "stripecolor", offsetof(panel, bgcolor));
    class_addstyleattr(c, "bordercolor", "Border Color", "accentcolor",
                       offsetof(panel, bordercolor));
    box_addnumber(c, "Appearance", "rounded", "float64", "Corner Radius", "8.", 0, 1000, NULL,
                  offsetof(panel, rounded));
    box_addnumber(c, "Appearance", "border", "float64", "Border Width", "0.", 0, 1000, NULL,
                  offsetof(panel, border));

    class_addmethod(c, (method)panel_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)panel_getdrawparams, "getdrawparams", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    panel_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
