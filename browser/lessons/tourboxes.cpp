// What the authors of tours put into stops: "tourmask" lights something, "tourbutton" leads on,
// "tourpatcher" scripts the tour's window and "tourlistener" tells of cords.
#include "browser/lessons/tour.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/startupclasses.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <utility>
#include <vector>

namespace {

// Provides the boxes that make up a tour's stops. Masks and buttons draw a dashed outline in
// unlocked views and turn clicks into notifications that carry a symbol; tourguide_notify gets
// them because add_box attaches the guide to each such box. A tourpatcher forwards its messages to
// an object made inside the guide's window patcher. A tourlistener enters itself in the guide's
// list and sends out what the guide tells it. These last two look for their guide just once, when
// they are made.
struct tourbutton {
    _jbox box;
    symbol* identifier;
    int8_t unlockedclick; // also while its patcher is edited
};

struct tourpatcher {
    object header;
    object* receiver; // a "thispatcher" of the tour's window; null without a tour
};

} // namespace

struct tourlistener {
    object header;
    outlet* out;
    _tourguide* guide; // which frees it before it goes; or null
};

static zubclass *s_mask, *s_button, *s_patcher, *s_listener;

// --- Boxes that are only seen by authors

template <class Box> static Box* new_box(zubclass* c, long count, atom* atoms) {
    // Without a dictionary among the arguments no box is made. A nonzero answer from jbox_new
    // means failure; the half-made object is then freed here, so callers only have to check for
    // null.
    auto* const x = object_dictionaryarg(count, atoms) ? (Box*)object_alloc(c) : nullptr;
    if (x && jbox_new(&x->box, boxflag_noborder | boxflag_growboth, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    // The box is its own object, so firstin points back at its own header.
    if (x)
        x->box.firstin = &x->box.header;
    return x;
}

static void paint_outline(void* box, void* view, const symbol* text, double dash) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    _rect rect;
    if (!g || patcherview_get_locked(view) || jbox_get_rect_for_view(box, view, &rect))
        return;
    constexpr _jrgba black{0, 0, 0, 1};
    // One length serves for both dash and gap: a mask passes 4 for four on and four off, a button
    // passes 2, which tells them apart on the canvas.
    double dashes[2] = {dash, dash};
    jgraphics_set_source_jrgba(g, &black);
    jgraphics_set_line_width(g, 1);
    jgraphics_set_dash(g, dashes, 2, 0);
    jgraphics_rectangle(g, 0, 0, rect.width, rect.height);
    jgraphics_stroke(g);
    // Both constructors put ps_ in before they read the attributes, so a box that was given no
    // name ends here with the outline alone.
    if (text == ps_)
        return;
    // Font and layout are made anew for each painting, so both have to be destroyed before the
    // method ends.
    t_jfont* const font = jfont_create(systemfontsym()->name, 0, 0, 11);
    t_jtextlayout* const layout = jtextlayout_create();
    jtextlayout_set(layout, text->name, font, 0, 0, rect.width, rect.height, 36, 0);
    jtextlayout_settextcolor(layout, &black);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

// --- tourmask

static void mask_paint(tourmask* x, void* view) {
    paint_outline(x, view, x->command, 4);
}

// Notifies whatever clickenabled says, since only mask_mousedown checks that. The guide passes the
// command on to its window's view, except when it is null or ps_.
static void mask_toolbarmousedown(tourmask* x, void*, _pt, long) {
    object_notify(x, "tourmask_mousedown"_sym, x->command);
}

static void mask_mousedown(tourmask* x, void* view, _pt at, long modifiers) {
    if (x->clickenabled)
        mask_toolbarmousedown(x, view, at, modifiers);
}

static void* mask_new(symbol*, long count, atom* atoms) {
    auto* const x = new_box<tourmask>(s_mask, count, atoms);
    if (!x)
        return nullptr;
    // Set before the attributes are read, so a dictionary without "command" still leaves a symbol
    // that painting can compare and print.
    x->command = ps_;
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    jbox_ready(&x->box);
    // Comes after the attributes, because the guide reads them when it adds a box. While a stop is
    // being loaded this finds no guide on the patcher yet, and tourguide_loadpatcher adds the box
    // later; so no box is added twice.
    tourguide_boxcomesback(&x->box);
    return x;
}

// --- tourbutton

static void button_paint(tourbutton* x, void* view) {
    // A button that takes clicks in an unlocked patcher shows no outline even there.
    if (!x->unlockedclick)
        paint_outline(x, view, x->identifier, 2);
}

// The guide has no branch for this message; it acts on "tour_mouseup", so the tour moves when the
// mouse is released.
static void button_mousedown(tourbutton* x, void*, _pt, long) {
    object_notify(x, "tour_mousedown"_sym, x->identifier);
}

static void button_mouseup(tourbutton* x, void*, _pt, long) {
    object_notify(x, "tour_mouseup"_sym, x->identifier);
}

constexpr long arrow = 1, pointing_hand = 6;

template <long cursor> static void button_cursor(tourbutton*, void*, _pt, long) {
    jmouse_setcursor(cursor);
}

static long button_wantsunlocked(tourbutton* x, void*, _pt, long) {
    return x->unlockedclick;
}

static void* button_new(symbol*, long count, atom* atoms) {
    auto* const x = new_box<tourbutton>(s_button, count, atoms);
    if (!x)
        return nullptr;
    x->identifier = ps_;
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    jbox_ready(&x->box);
    // As in mask_new, this must follow the attributes: add_box looks at the identifier for the
    // prefix "pv_".
    tourguide_boxcomesback(&x->box);
    return x;
}

// --- tourpatcher

static void* tourpatcher_new() {
    auto* const x = (tourpatcher*)object_alloc(s_patcher);
    symbol* const current = "#P"_sym;
    const _tourguide* const guide = tourguide_of(current->thing);
    // Without a guide, or before its window exists, the object is still made; it then has no
    // receiver and drops its messages.
    if (!x || !guide || !guide->patcher)
        return x;
    // The new object takes its patcher from "#P", so that points to the tour's window while it is
    // made, instead of to the stop being loaded. Both bindings are put back afterwards, or the
    // boxes loaded next would end up with the wrong ones.
    void* const before = std::exchange(current->thing, guide->patcher);
    void* const scripted = "#Q"_sym->thing;
    x->receiver = (object*)object_new_typed("box"_sym, "thispatcher"_sym, 0, nullptr);
    current->thing = before;
    "#Q"_sym->thing = scripted; // the new one took it, but isn't being loaded
    return x;
}

static void tourpatcher_anything(tourpatcher* x, symbol* message, long count, atom* atoms) {
    if (x->receiver)
        object_method_typed(x->receiver, message, count, atoms, nullptr);
}

static void tourpatcher_free(tourpatcher* x) {
    object_free(x->receiver);
}

// --- tourlistener

static void* tourlistener_new() {
    auto* const x = (tourlistener*)object_alloc(s_listener);
    if (!x)
        return nullptr;
    x->out = outlet_new(x, nullptr);
    // During loading "#P" may be a patcher inside the stop that has no guide stored; tourguide_of
    // then falls back on the guide bound for the loading.
    x->guide = tourguide_of("#P"_sym->thing);
    if (x->guide)
        x->guide->parts->listeners.push_back(x);
    return x;
}

static void tourlistener_free(tourlistener* x) {
    // The guide may have cleared its list already, as it does before it frees a stop; erasing what
    // isn't there does nothing. The guide's parts must still exist at this point.
    if (x->guide)
        std::erase(x->guide->parts->listeners, x);
}

static void send_later(tourlistener* x, symbol* message, long count, atom* atoms) {
    outlet_anything(x->out, message, (short)count, atoms);
}

void tourlistener_hear(tourlistener* x, symbol* what, _jbox* from, _jbox* to) {
    atom names[2];
    for (int i = 0; i < 2; ++i) {
        _jbox* const box = i ? to : from;
        symbol* const name = jbox_get_varname(box);
        // A box without a scripting name goes by its class. A cord from a box named "source" to an
        // unnamed button box gives the names "source" and "button", in this order.
        atom_setsym(names + i, name && *name->name ? name : object_classname(jbox_get_object(box)));
    }
    // Queued, so the outlet doesn't fire in the middle of the notification about the cord.
    defer_low(x, (method)send_later, what, 2, names);
}

// --- Classes

void tourboxes_initclasses() {
    zubclass* c = s_mask = boxclass_new<tourmask>("tourmask", mask_new, jbox_free, "0. 0. 50. 50.");
    class_addrow(c, {.name = "command",
                     .type = "symbol",
                     .offset = offsetof(tourmask, command),
                     .category = "Behavior",
                     .label = "Command",
                     .marks = "save paint"});
    // Unlike "command" this isn't marked "paint", since mask_paint doesn't read it. The button's
    // "unlockedclick" is marked, because it decides whether there is an outline.
    class_addrow(c, {.name = "clickenabled",
                     .type = "char",
                     .offset = offsetof(tourmask, clickenabled),
                     .category = "Behavior",
                     .label = "Click Enabled",
                     .style = "onoff",
                     .marks = "save"});
    const messagerow maskmessages[] = {
        {"paint", (method)mask_paint},
        {"mousedown", (method)mask_mousedown},
        {"toolbarmousedown", (method)mask_toolbarmousedown},
    };
    class_addmessages(c, maskmessages);
    class_register("box"_sym, c);

    c = s_button = boxclass_new<tourbutton>("tourbutton", button_new, jbox_free, "0. 0. 50. 50.");
    class_addrow(c, {.name = "identifier",
                     .type = "symbol",
                     .offset = offsetof(tourbutton, identifier),
                     .category = "Behavior",
                     .label = "Identifier",
                     .marks = "save paint"});
    class_addrow(c, {.name = "unlockedclick",
                     .type = "char",
                     .offset = offsetof(tourbutton, unlockedclick),
                     .category = "Behavior",
                     .label = "Unlocked Click",
                     .style = "onoff",
                     .marks = "save paint",
                     .standard = "0"});
    const messagerow buttonmessages[] = {
        {"paint", (method)button_paint},
        {"mousedown", (method)button_mousedown},
        {"mouseup", (method)button_mouseup},
        {"mouseenter", (method)button_cursor<pointing_hand>},
        {"mouseleave", (method)button_cursor<arrow>},
        {"wantsunlockedinteraction", (method)button_wantsunlocked},
    };
    class_addmessages(c, buttonmessages);
    class_register("box"_sym, c);

    c = s_patcher = class_new("tourpatcher", (method)tourpatcher_new, (method)tourpatcher_free,
                              sizeof(tourpatcher), nullptr, 0);
    class_addmethod(c, (method)tourpatcher_anything, "anything", ATYPE_GIMME, 0);
    class_register("box"_sym, c);

    c = s_listener = class_new("tourlistener", (method)tourlistener_new, (method)tourlistener_free,
                               sizeof(tourlistener), nullptr, 0);
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
