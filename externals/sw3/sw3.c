// sw3: the tones of one hue, more saturated to the right and brighter upwards. A click or a drag
// picks one.
#include "../colorcontrol.h"

// Shows a field of saturation and brightness for one hue and turns a position in it into a colour.
// The mouse changes the tone and keeps the hue, a list changes the hue and mostly keeps the tone,
// and both end in sw3_edit. The control's hue, saturation and brightness are kept beside the RGB
// colour, because grey and black can't give them back.
typedef struct sw3 {
    colorcontrol control;
    double linewidth; // of the cross at the present tone
} sw3;

static zubclass* sw3_class;

// Makes the tone a new base without variation, stores it and sends it.
static void sw3_edit(sw3* x, double hue, double saturation, double brightness, double alpha) {
    colorinfo info = x->control.info;
    jgraphics_jrgba_fromhsb(&info.shown, hue, saturation, brightness, alpha);
    info.base = info.shown;
    info.number = 0;
    info.amount = 0;
    // Comes before the three values below are set, so that they have the last word.
    colorcontrol_take(&x->control, &info);
    // What the colour itself has lost: black has no saturation.
    x->control.hue = hue;
    x->control.saturation = saturation;
    x->control.brightness = brightness;
    colorcontrol_send(&x->control);
}

// Hue and opacity come from the list. On black or grey one would see nothing of the new hue.
static void sw3_dolist(sw3* x, symbol* selector, long argc, atom* argv) {
    colorinfo info = x->control.info;
    if (!colorinfo_read(&info, argc, argv))
        return;
    double hue, saturation, brightness;
    jgraphics_jrgba_gethsb(&info.shown, &hue, &saturation, &brightness);
    // Grey and black have no hue of their own, so the present one stays.
    if (saturation <= 0 || brightness <= 0)
        hue = x->control.hue;
    // The list's own saturation and brightness are dropped. With a present tone of 0.5 and 0.8,
    // pure green arrives as hue 1/3 at 0.5 and 0.8; if the present tone is grey or black, it
    // arrives as pure green.
    bool visible = x->control.saturation > 0 && x->control.brightness > 0;
    sw3_edit(x, hue, visible ? x->control.saturation : 1, visible ? x->control.brightness : 1,
             info.shown.alpha);
}

static void sw3_list(sw3* x, symbol* selector, long argc, atom* argv) {
    defer(x, (method)sw3_dolist, selector, argc, argv);
}

static void sw3_mousedrag(sw3* x, void* view, _pt point, long modifiers) {
    _pt place;
    // Places count downwards but brightness upwards: (0.25, 0.1) gives saturation 0.25 and
    // brightness 0.9.
    if (colorcontrol_getplace(&x->control, view, point, modifiers, &place))
        sw3_edit(x, x->control.hue, place.x, 1 - place.y, x->control.info.shown.alpha);
}

static void sw3_mousedown(sw3* x, void* view, _pt point, long modifiers) {
    object_notify(x, gensym("drag_start"), NULL);
    sw3_mousedrag(x, view, point, modifiers);
}

// Fills the whole box, whatever the direction: the line from the origin to (endx, endy) sets where
// the two colours lie. Only the size in r is used.
static void fill_gradient(t_jgraphics* g, const _rect* r, double endx, double endy, _jrgba from,
                          _jrgba to) {
    t_jpattern* pattern = jgraphics_pattern_create_linear(0, 0, endx, endy);
    jgraphics_pattern_add_color_stop_rgba(pattern, 0, from.red, from.green, from.blue, from.alpha);
    jgraphics_pattern_add_color_stop_rgba(pattern, 1, to.red, to.green, to.blue, to.alpha);
    jgraphics_set_source(g, pattern);
    jgraphics_rectangle(g, 0, 0, r->width, r->height);
    jgraphics_fill(g);
    jgraphics_pattern_destroy(pattern);
}

static void sw3_paint(sw3* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(x, view, &r))
        return;
    const _jrgba white = {1, 1, 1, 1}, black = {0, 0, 0, 1}, clear = {0, 0, 0, 0};
    _jrgba pure;
    jgraphics_jrgba_fromhsb(&pure, x->control.hue, 1, 1, 1);
    // White to the pure hue first, then black laid over it from top to bottom; the other way round
    // the black would be covered. For red at 0.5 and 0.5, the first gives (1, 0.5, 0.5) and the
    // second halves it to (0.5, 0.25, 0.25), which is just that tone.
    fill_gradient(g, &r, r.width, 0, white, pure);
    fill_gradient(g, &r, 0, r.height, clear, black);
    double left = x->control.saturation * r.width, top = (1 - x->control.brightness) * r.height;
    double width = x->linewidth;
    // Black lines on bright, pale tones, white ones elsewhere: brightness 0.9 with saturation 0.2
    // gets black.
    double light = x->control.brightness > 0.6 && x->control.saturation < 0.6 ? 0 : 1;
    jgraphics_set_source_rgba(g, light, light, light, 0.8);
    // Half the width goes to each side, so the cross stays centred on the tone however thick it
    // is.
    jgraphics_rectangle_fill_fast(g, left - width / 2, 0, width, r.height);
    jgraphics_rectangle_fill_fast(g, 0, top - width / 2, r.width, width);
}

static void sw3_assist(sw3* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, kind == ASSIST_INLET ? "A Color Brings Its Hue" : "Chosen Color", 512);
}

static void* sw3_new(symbol* name, long argc, atom* argv) {
    sw3* x = colorcontrol_create(sw3_class, argc, argv);
    if (!x)
        return NULL;
    x->control.out = outlet_new(x, NULL);
    // Before colorcontrol_load, so that a given linewidth replaces it.
    x->linewidth = 1;
    colorcontrol_load(&x->control, argc, argv);
    jbox_ready(&x->control.box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c =
        class_new("sw3", (method)sw3_new, (method)jbox_free, sizeof(sw3), NULL, ATYPE_GIMME, 0);
    colorcontrol_initclass(c, "0. 0. 200. 60.");
    box_addnumber(c, "Appearance", "linewidth", "float64", "Width of the Cross", "1.", 0, 20, NULL,
                  offsetof(sw3, linewidth));
    class_addmethod(c, (method)sw3_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)sw3_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw3_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw3_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)sw3_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    sw3_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
