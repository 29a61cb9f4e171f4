// textbutton: a button with a text. It sends a bang when the mouse is released over it.
#include "../boxes.h"

#include <stdbool.h>

// Draws a rounded button with one line of text and sends a bang when a press ends over it. The
// mouse methods only keep `hovered` and `pressed` and ask for a redraw; textbutton_paint picks the
// text's colour from these two. A press begins in mousedown, follows the pointer in mousedrag and
// is settled in mouseup. A bang at the inlet goes straight to the outlet and leaves the looks
// alone.
enum { TEXTBUTTON_RADIUS = 6 };

typedef struct textbutton {
    // Stays first: the box functions get the button's own address as that of a box.
    _jbox box;
    outlet* out;
    symbol* text;
    // `pressed` is true while the button is held down with the pointer over the box, not for the
    // whole drag.
    bool hovered, pressed;
    _jrgba bgcolor;
    _jrgba textcolor;
    _jrgba selectioncolor; // of the text under the mouse
    _jrgba color;          // of the text while it is pressed
} textbutton;

static zubclass* textbutton_class;

static void textbutton_bang(textbutton* x) {
    outlet_bang(x->out);
}

// Without an argument the text becomes the empty symbol, not null, because textbutton_paint reads
// its name without a test.
static long textbutton_settext(textbutton* x, void* attr, long argc, atom* argv) {
    x->text = argc > 0 ? atom_getsym(argv) : gensym("");
    jbox_redraw(&x->box);
    return 0;
}

// --- The mouse

static bool textbutton_isinside(textbutton* x, void* view, _pt point) {
    _rect r;
    return !jbox_get_rect_for_view(&x->box, view, &r) && point.x >= 0 && point.y >= 0 &&
           point.x < r.width && point.y < r.height;
}

static void textbutton_mouseenter(textbutton* x, void* view, _pt point, long modifiers) {
    x->hovered = true;
    jbox_redraw(&x->box);
}

// Leaves `pressed` alone: during a press that is up to mousedrag and mouseup.
static void textbutton_mouseleave(textbutton* x, void* view, _pt point, long modifiers) {
    x->hovered = false;
    jbox_redraw(&x->box);
}

static void textbutton_mousedown(textbutton* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    x->pressed = true;
    jbox_redraw(&x->box);
    // Tells whoever is attached to the box about the press; the bang itself waits for mouseup.
    object_notify(x, gensym("mousedown"), NULL);
}

// Dragging out of the box lifts the press and dragging back in restores it, so a click can be
// called off by letting go outside.
static void textbutton_mousedrag(textbutton* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    x->pressed = textbutton_isinside(x, view, point);
    jbox_redraw(&x->box);
}

// The right button may go up last, when it was pressed meanwhile. Receivers may free the box:
// sending comes last.
static void textbutton_mouseup(textbutton* x, void* view, _pt point, long modifiers) {
    if (!x->pressed)
        return;
    x->pressed = false;
    jbox_redraw(&x->box);
    // Looked at once more, since the button may go up at another point than the last drag
    // reported.
    if (textbutton_isinside(x, view, point))
        textbutton_bang(x);
}

// --- Looks

static void textbutton_paint(textbutton* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(&x->box, view, &r))
        return;
    jgraphics_set_source_jrgba(g, &x->bgcolor);
    // The corners are given by their full width and height, so a radius of 6 becomes 12.
    // textbutton_getdrawparams has to give the same value.
    jgraphics_rectangle_rounded(g, 0, 0, r.width, r.height, 2 * TEXTBUTTON_RADIUS,
                                2 * TEXTBUTTON_RADIUS);
    jgraphics_fill(g);

    t_jfont* font = jbox_createfont(&x->box);
    t_jtextlayout* layout = jtextlayout_create();
    // Leaves 4 free on the left and on the right: a box 100 wide has 92 for its text. What doesn't
    // fit is cut off with an ellipsis.
    jtextlayout_set(layout, x->text->name, font, 4, 0, r.width - 8, r.height, 4 | 32,
                    TEXTLAYOUT_ONELINE | TEXTLAYOUT_ELLIPSIS);
    // A press wins over hovering, as both are true while the button is held down over the box.
    jtextlayout_settextcolor(layout, x->pressed   ? &x->color
                                     : x->hovered ? &x->selectioncolor
                                                  : &x->textcolor);
    jtextlayout_draw(layout, g);
    // The font and the layout are made for each painting and have to be given back each time.
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

// The view draws its ring around the same shape.
static void textbutton_getdrawparams(textbutton* x, void* view, _jboxdrawparams* params) {
    params->cornersize = 2 * TEXTBUTTON_RADIUS;
}

static void textbutton_assist(textbutton* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "Bang Is Passed On" : "Bang When Clicked", 512);
}

static void* textbutton_new(symbol* name, long argc, atom* argv) {
    textbutton* x = box_create(textbutton_class, 0, argc, argv);
    if (!x)
        return NULL;
    // Set before the attributes are processed, so that a saved text replaces it and a box without
    // one still has a text to paint.
    x->text = gensym("Button");
    x->out = bangout(x);
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    // Comes when the outlet, the text and the colours are in place, as the box may be used from
    // here on.
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c =
        box_newclass("textbutton", (method)textbutton_new, (method)jbox_free, sizeof(textbutton),
                     boxflag_fontattr | boxflag_fixwidth, "0. 0. 100. 22.");
    box_addfontstyle(c);
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", offsetof(textbutton, bgcolor));
    class_addstyleattr(c, "textcolor", "Text Color", "textcolor_inverse",
                       offsetof(textbutton, textcolor));
    class_addstyleattr(c, "selectioncolor", "Text Color Under the Mouse", "textcolor_inverse",
                       offsetof(textbutton, selectioncolor));
    class_addstyleattr(c, "color", "Text Color While Pressed", "color",
                       offsetof(textbutton, color));
    // Reading the attribute takes the field at this offset; setting it goes through
    // textbutton_settext, which also redraws.
    class_addattr(c, attr_offset_new("text", gensym("symbol"), 0, NULL, (method)textbutton_settext,
                                     offsetof(textbutton, text)));
    class_attr_addattr_parse(c, "text", "label", gensym("symbol"), 0, "Text");
    class_attr_addattr_parse(c, "text", "category", gensym("symbol"), 0, "Appearance");
    class_attr_addattr_parse(c, "text", "style", gensym("symbol"), 0, "text_onesymbol");
    // Has the text saved with the patcher, from where textbutton_new gets it back through its
    // dictionary.
    class_attr_addattr_parse(c, "text", "save", gensym("long"), 0, "1");

    class_addmethod(c, (method)textbutton_bang, "bang", 0);
    class_addmethod(c, (method)textbutton_mouseenter, "mouseenter", ATYPE_CANT, 0);
    class_addmethod(c, (method)textbutton_mouseleave, "mouseleave", ATYPE_CANT, 0);
    class_addmethod(c, (method)textbutton_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)textbutton_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)textbutton_mouseup, "mouseup", ATYPE_CANT, 0);
    class_addmethod(c, (method)textbutton_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)textbutton_getdrawparams, "getdrawparams", ATYPE_CANT, 0);
    class_addmethod(c, (method)textbutton_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    // textbutton_new creates its boxes from this class, so it has to be set before the first one.
    textbutton_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
