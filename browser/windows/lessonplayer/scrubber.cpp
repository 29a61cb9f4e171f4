// "scrubber": a thin slider without a face but its knob, which shows and sets a place in a film.
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/patcherview.h"

#include <algorithm>
#include <numbers>

namespace {

// Keeps a place between 0 and 1 and draws it as a round knob. The mouse handlers go through track,
// which turns a pointer position into the value, redraws and notifies with the name of the mouse
// event, so that a listener can tell a press from a drag or a release. Listeners read the place
// with getvalue. A place that arrives through set is clamped and redrawn, but no notification is
// sent from there.
struct scrubber {
    _jbox box;
    double value; // from 0 to 1
};

zubclass* s_class;
// Width of the knob in pixels. Its centre travels from 3.5 to the width less 3.5.
constexpr double knob = 7;

void scrubber_getvalue(scrubber* x, double* value) {
    *value = x->value;
}

void scrubber_set(scrubber* x, symbol*, long count, atom* atoms) {
    if (count < 1)
        return;
    x->value = std::clamp(atom_getfloat(atoms), 0., 1.);
    jbox_redraw(&x->box);
}

void track(scrubber* x, void* view, _pt at, symbol* message) {
    _rect rect;
    // A box no wider than the knob leaves no travel, and the division below would be by zero or
    // less.
    if (jbox_get_rect_for_view(x, view, &rect) || rect.width <= knob)
        return;
    // The inverse of the sum in scrubber_paint: in a box 200 wide, x = 100 gives 96.5 / 193 = 0.5,
    // and 0.5 is painted at 100 again.
    x->value = std::clamp((at.x - knob / 2) / (rect.width - knob), 0., 1.);
    jbox_redraw(&x->box);
    object_notify(x, message, nullptr);
}

void scrubber_mousedown(scrubber* x, void* view, _pt at, long) {
    track(x, view, at, "mousedown"_sym);
}

void scrubber_mousedrag(scrubber* x, void* view, _pt at, long) {
    track(x, view, at, "mousedrag"_sym);
}

void scrubber_mouseup(scrubber* x, void* view, _pt at, long) {
    track(x, view, at, "mouseup"_sym);
}

void scrubber_paint(scrubber* x, void* view) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    _rect rect;
    if (!g || jbox_get_rect_for_view(x, view, &rect))
        return;
    _jrgba color{1, 1, 1, 1};
    jcolor_getcolor("zubwindow_posttext"_sym, &color, nullptr);
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_arc(g, (rect.width - knob) * x->value + knob / 2, rect.height / 2, knob / 2, 0,
                  2 * std::numbers::pi);
    jgraphics_fill(g);
}

void* scrubber_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<scrubber>(s_class, count, atoms);
    if (x)
        facebox_ready(x, count, atoms);
    return x;
}

} // namespace

void scrubber_initclass() {
    zubclass* const c = s_class =
        boxclass_new<scrubber>("scrubber", scrubber_new, jbox_free, "0 0 200 10");
    // set takes a list of atoms, hence its type; it ignores an empty one.
    const messagerow messages[] = {
        {"mousedown", (method)scrubber_mousedown}, {"mousedrag", (method)scrubber_mousedrag},
        {"mouseup", (method)scrubber_mouseup},     {"paint", (method)scrubber_paint},
        {"getvalue", (method)scrubber_getvalue},   {"set", (method)scrubber_set, {ATYPE_GIMME}},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
