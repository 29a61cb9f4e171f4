/*
 * Wraps a JUCE colour selector in a box, with one component in each view that shows it and one
 * colour shared by them. A change in a component reaches the listener, which sets the box's
 * "color" attribute; the setter stores it and shows it in the components of all views. The
 * notification of that attribute then tells the panel, if one was set. A colour that arrives as a
 * list or attribute takes the same way, so the attribute is the one place through which the colour
 * changes.
 */
#include "ui/colour/colorselector.h"

#include "graphics/context.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "system/mainthread.h"
#include "ui/colour/JColourSelector.h"
#include "view/boxcontents/showninviews.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <utility>

// Null until the class is registered; colorselector_new needs it.
static zubclass* s_class;

namespace {

struct colorselector;

// One listener serves the components of all views, and points back to the box that owns it.
class ColorSelectorListener : public juce::ChangeListener {
public:
    explicit ColorSelectorListener(colorselector* selectorBox) : box(selectorBox) {}
    void changeListenerCallback(juce::ChangeBroadcaster* source) override;

private:
    colorselector* const box;
};

// The struct itself is passed on as an object, so the box must remain its first member.
struct colorselector {
    _jbox box;
    ShownInViews<ColourSelectorWithSwatches>* shown;
    ColorSelectorListener* listener;
    _jrgba color;
    object* panel; // hears of changes
};

// The cast holds because this listener is added to no other kind of broadcaster. Setting the
// attribute, rather than the field, is what brings the other views and the panel up to date.
void ColorSelectorListener::changeListenerCallback(juce::ChangeBroadcaster* source) {
    const _jrgba color =
        jrgba_from_juce_color(((ColourSelectorWithSwatches*)source)->getCurrentColour());
    object_attr_setjrgba(box, "color"_sym, &color);
}

} // namespace

static void show_color(colorselector* x) {
    x->shown->each([x](ColourSelectorWithSwatches& component) {
        component.setCurrentColour(juce_color_from_jrgba(x->color), true);
    });
}

// Stores first, as show_color reads the field and not the atoms. The components are touched by way
// of the main thread, whichever thread sets the attribute.
static long set_color(colorselector* x, void* attribute, long count, atom* atoms) {
    const long result = jgraphics_attr_setrgba(x, attribute, count, atoms);
    MainThread<show_color>::call(x);
    return result;
}

// Attaches to the panel in order to hear when it is freed. Null just lets go of the present one,
// as colorselector_free does.
static void colorselector_setpanel(colorselector* x, object* panel) {
    if (x->panel)
        object_detach_byptr(x, x->panel);
    x->panel = panel;
    if (panel)
        object_attach_byptr_register(x, panel, "nobox"_sym);
}

// Fewer than four numbers are ignored, and of more only the first four count: "1 0 0 1 5" sets
// opaque red.
static void set_list(colorselector* x, symbol*, long count, atom* atoms) {
    if (count >= 4)
        object_attr_setvalueof(x, "color"_sym, 4, atoms);
}

// Deferred, so that the attribute isn't set from within the message.
static void colorselector_list(colorselector* x, symbol* selector, long count, atom* atoms) {
    defer(x, (method)set_list, selector, count, atoms);
}

// The listener is added before the component is moved into shown, because made is empty
// afterwards. The new component then gets the box's colour.
static void colorselector_newpatcherview(colorselector* x, void* view) {
    auto made = std::make_unique<ColourSelectorWithSwatches>(31, 4, 7);
    made->setEmbedded(true);
    made->addChangeListener(x->listener);
    x->shown->add(view, x, std::move(made));
    show_color(x);
}

// A view without a component gives null, and there is nothing to undo.
static void colorselector_freepatcherview(colorselector* x, void* view) {
    if (ColourSelectorWithSwatches* const component = x->shown->remove(view))
        component->removeChangeListener(x->listener);
}

static void* colorselector_notify(colorselector* x, symbol* name, symbol* message, void* sender,
                                  void* data) {
    // Forgets a panel that is being freed, so that nothing is sent to it or detached from it
    // later.
    if (sender == x->panel && message == "free"_sym)
        x->panel = nullptr;
    // Only the box's own "color" counts here; the panel gets a pointer to the field, which the
    // setter has already filled.
    if (sender == x && x->panel && message == "attr_modified"_sym &&
        object_method(data, "getname"_sym) == "color"_sym)
        object_method(x->panel, "colorchanged"_sym, &x->color);
    return jbox_notify(&x->box, name, message, sender, data);
}

static void colorselector_free(colorselector* x) {
    jbox_free(&x->box);
    colorselector_setpanel(x, nullptr);
    delete x->listener;
    delete x->shown;
}

// set_color reaches into shown, so that has to exist before any colour is set. The listener and
// the white default are in place before facebox_ready gets the arguments.
static void* colorselector_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<colorselector>(s_class, count, atoms, [](colorselector* x) {
        x->shown = new ShownInViews<ColourSelectorWithSwatches>;
    });
    if (!x)
        return nullptr;
    x->listener = new ColorSelectorListener(x);
    x->color = {1, 1, 1, 1};
    facebox_ready(x, count, atoms);
    return x;
}

// Calling it again does nothing, since s_class is set at the end.
void colorselector_initclass() {
    if (s_class)
        return;
    zubclass* const c = boxclass_new<colorselector>("colorselector", colorselector_new,
                                                    colorselector_free, "0. 0. 300. 420.");
    // The four values are the four doubles of _jrgba, starting at the field's offset.
    class_addrow(c, {.name = "color",
                     .type = "float64",
                     .offset = offsetof(colorselector, color),
                     .set = set_color,
                     .size = 4,
                     .category = "Color",
                     .label = "Color",
                     .style = "rgba",
                     .marks = "paint save"});
    const messagerow messages[] = {
        {"list", (method)colorselector_list, ATYPE_GIMME},
        {"setpanel", (method)colorselector_setpanel},
        {"newpatcherview", (method)colorselector_newpatcherview},
        {"freepatcherview", (method)colorselector_freepatcherview},
        {"notify", (method)colorselector_notify},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
