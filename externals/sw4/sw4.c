// sw4: variations of a colour, by more and more of another one. A click picks one.
#include "../colorcontrol.h"

// Shows a row of variations, each the base colour mixed with a grey by a growing amount, and sends
// the one chosen. The base stays in the control's colorinfo while sw4_choose works out number,
// amount and shown colour from it, so choosing again and again doesn't pile up changes. A list
// brings a new base and picks the first variation; a click or drag picks by position and sends the
// number as well. Painting uses the same two functions as choosing, so what is seen is what is
// sent.
typedef struct sw4 {
    colorcontrol control; // its outlet is the right one
    // The left outlet.
    outlet* numbers;
    // One of the names in transforms; sw4_vary reads it without a test for null.
    symbol* transform;
    long count;
    double min, max; // how much the first and the last variation differ
} sw4;

static zubclass* sw4_class;

// The names are written out again in the enumvals of ext_main, so a new row belongs in both
// places.
static const struct {
    const char* name;
    double level; // of the grey that is mixed in
} transforms[] = {{"mix with black", 0}, {"mix with white", 1}, {"mix with gray", 0.5}};
enum { TRANSFORMS = sizeof(transforms) / sizeof(*transforms) };

// Compares the text; null is no transform.
static bool is_transform(const symbol* name) {
    for (int i = 0; i < TRANSFORMS; ++i)
        if (name && !strcmp(name->name, transforms[i].name))
            return true;
    return false;
}

// Spreads the amounts evenly from min to max: with 5 variations from 0 to 0.6, number 2 gives 0.3.
// A single variation gets min, which also avoids a division by zero.
static double sw4_getamount(sw4* x, long number) {
    return x->count > 1 ? x->min + (x->max - x->min) * (double)number / (double)(x->count - 1)
                        : x->min;
}

// A name that isn't in the table counts as black.
static _jrgba sw4_vary(sw4* x, double amount) {
    double level = 0;
    for (int i = 0; i < TRANSFORMS; ++i)
        if (!strcmp(x->transform->name, transforms[i].name))
            level = transforms[i].level;
    // The grey takes the base's opacity, so that mixing changes the colour and not how transparent
    // it is.
    _jrgba base = x->control.info.base, grey = {level, level, level, base.alpha}, result;
    jgraphics_jrgba_interpolate(&result, &base, &grey, amount);
    return result;
}

// number has to lie between 0 and count - 1; the callers see to that.
static void sw4_choose(sw4* x, long number) {
    colorinfo info = x->control.info;
    info.transform = x->transform;
    info.number = number;
    info.amount = sw4_getamount(x, number);
    info.shown = sw4_vary(x, info.amount);
    colorcontrol_take(&x->control, &info);
}

// A colour that was varied before comes with its transform.
static void sw4_doshow(sw4* x, symbol* selector, long argc, atom* argv) {
    colorcontrol_doshow(&x->control, selector, argc, argv);
    // A shorter list carries no transform, and an unknown name must not replace one that works.
    if (argc >= COLORINFO_SIZE && is_transform(x->control.info.transform))
        x->transform = x->control.info.transform;
}

static void sw4_colorinfo(sw4* x, symbol* selector, long argc, atom* argv) {
    defer(x, (method)sw4_doshow, selector, argc, argv);
}

static void sw4_dolist(sw4* x, symbol* selector, long argc, atom* argv) {
    colorinfo info = x->control.info;
    if (!colorinfo_read(&info, argc, argv))
        return;
    // Set in the control and not in the copy, because sw4_vary reads the base from there.
    x->control.info.base = info.shown;
    // With a min above 0, even this first variation differs from the colour that came in.
    sw4_choose(x, 0);
    colorcontrol_send(&x->control);
}

static void sw4_list(sw4* x, symbol* selector, long argc, atom* argv) {
    defer(x, (method)sw4_dolist, selector, argc, argv);
}

static void sw4_mousedrag(sw4* x, void* view, _pt point, long modifiers) {
    _pt place;
    if (!colorcontrol_getplace(&x->control, view, point, modifiers, &place))
        return;
    // A place of 0.5 among 5 gives 2.5, so number 2. The right edge gives 5, one too many, and the
    // next line takes it back to 4.
    long number = (long)(place.x * (double)x->count);
    sw4_choose(x, number < x->count ? number : x->count - 1);
    colorcontrol_tell(&x->control, "coloredited");
    // The colour leaves through the right outlet before the number leaves through the left. The
    // first send can set off anything in other objects, so the second one happens only while
    // sends.from is still set. Each begin needs its end, as sends lives on this stack.
    outlet_send sends;
    outlet_sends_begin(&sends, x->numbers);
    colorcontrol_send(&x->control);
    if (sends.from)
        outlet_int(x->numbers, x->control.info.number);
    outlet_sends_end(&sends);
}

static void sw4_mousedown(sw4* x, void* view, _pt point, long modifiers) {
    object_notify(x, gensym("drag_start"), NULL);
    sw4_mousedrag(x, view, point, modifiers);
}

// The caller gets a new array; without memory it gets null and a count of 0.
static void sw4_gettransforms(sw4* x, long* count, symbol*** names) {
    *names = sysmem_newptr(TRANSFORMS * sizeof(symbol*));
    *count = *names ? TRANSFORMS : 0;
    for (long i = 0; i < *count; ++i)
        (*names)[i] = gensym(transforms[i].name);
}

static void sw4_paint(sw4* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(x, view, &r))
        return;
    enum { GAP = 4, RING = 2 };
    // There is one gap fewer than variations, hence the GAP added before dividing. For 5 in a
    // width of 200 each gets 36.8, and the last runs from 163.2 to 200.
    double width = (r.width + GAP) / (double)x->count - GAP;
    for (long i = 0; i < x->count; ++i) {
        double left = (double)i * (width + GAP);
        _jrgba color = sw4_vary(x, sw4_getamount(x, i));
        // Painted opaque, so that the variations can be told apart even when the colour is nearly
        // transparent.
        color.alpha = 1;
        jgraphics_set_source_jrgba(g, &color);
        // The inset leaves room for the ring, so all the fields have the same size, chosen or not.
        jgraphics_rectangle_fill_fast(g, left + RING, RING, width - 2 * RING, r.height - 2 * RING);
        if (i != x->control.info.number)
            continue;
        jcolor_getcolor(gensym("patcher_box_selection"), &color, NULL);
        jgraphics_set_source_jrgba(g, &color);
        jgraphics_set_line_width(g, RING);
        // A stroke lies half on each side of its path: moved in by 1, the line of width 2 covers
        // just the free border.
        jgraphics_rectangle(g, left + RING / 2., RING / 2., width - RING, r.height - RING);
        jgraphics_stroke(g);
    }
}

static void sw4_assist(sw4* x, void* box, long kind, long index, char* text) {
    const char* outlets[] = {"Number of the Chosen Variation", "Chosen Color"};
    // Comparing with 1 keeps the access inside the array for any index.
    strncpy_zero(text, kind == ASSIST_INLET ? "A Color to Vary" : outlets[index == 1], 512);
}

static void* sw4_new(symbol* name, long argc, atom* argv) {
    sw4* x = colorcontrol_create(sw4_class, argc, argv);
    if (!x)
        return NULL;
    // Outlets are made from right to left, so the colour's comes first.
    x->control.out = outlet_new(x, NULL);
    x->numbers = intout(x);
    // All defaults precede colorcontrol_load. min has none here, as it relies on starting at 0.
    x->transform = gensym(transforms[0].name);
    x->count = 5;
    x->max = 0.6;
    colorcontrol_load(&x->control, argc, argv);
    jbox_ready(&x->control.box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c =
        class_new("sw4", (method)sw4_new, (method)jbox_free, sizeof(sw4), NULL, ATYPE_GIMME, 0);
    colorcontrol_initclass(c, "0. 0. 200. 30.");
    // At least 1, because sw4_paint divides by it.
    box_addnumber(c, "Appearance", "count", "long", "Number of Variations", "5", 1, 100, NULL,
                  offsetof(sw4, count));
    box_addnumber(c, "Appearance", "min", "float64", "Least Change", "0.", 0, 1, NULL,
                  offsetof(sw4, min));
    box_addnumber(c, "Appearance", "max", "float64", "Greatest Change", "0.6", 0, 1, NULL,
                  offsetof(sw4, max));
    class_addattr(
        c, attr_offset_new("transform", gensym("symbol"), 0, NULL, NULL, offsetof(sw4, transform)));
    class_attr_addattr_parse(c, "transform", "label", gensym("symbol"), 0, "Change");
    class_attr_addattr_parse(c, "transform", "category", gensym("symbol"), 0, "Appearance");
    class_attr_addattr_parse(c, "transform", "style", gensym("symbol"), 0, "enum");
    class_attr_addattr_parse(c, "transform", "enumvals", gensym("atom"), 0,
                             "\"mix with black\" \"mix with white\" \"mix with gray\"");
    // The inner quotes keep a name with blanks together as one symbol.
    class_attr_addattr_parse(c, "transform", "default", gensym("symbol"), 0, "\"mix with black\"");
    class_attr_addattr_parse(c, "transform", "save", gensym("long"), 0, "1");
    class_attr_addattr_parse(c, "transform", "paint", gensym("long"), 0, "1");
    class_addmethod(c, (method)sw4_colorinfo, "colorinfo", ATYPE_GIMME, 0);
    class_addmethod(c, (method)sw4_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)sw4_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw4_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw4_gettransforms, "gettransforms", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw4_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw4_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    sw4_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
