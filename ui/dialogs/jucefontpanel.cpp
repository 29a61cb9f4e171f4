/*
 * Keeps a single font panel: an object that owns a FontPanelComponent and the window around it.
 * The window is given this object as its owner, and the attributes and messages registered here
 * describe the panel to it: bounds, title, background, component and commands. Undo and redo go on
 * to whatever fontpanel_getcontroller names. The instance is made on first need, by showing,
 * enabling or setting a selection, and a quit task frees it.
 */
#include "ui/dialogs/jucefontpanel.h"

#include "graphics/context.h"
#include "graphics/readabletext.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "ui/dialogs/FontPanelComponent.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/windows/ownercommands.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <utility>

// Owns both pointers; jucefontpanel_free releases them. The window may be null if it couldn't be
// made, while the component is there from construction until the object is freed.
struct jucefontpanel {
    object ob;
    FontPanelComponent* component;
    object* window;
};

static zubclass* s_class;
static jucefontpanel* s_instance;

// --- Attributes, for its window

static long get_windowrect(jucefontpanel* x, void*, long* ac, atom** av) {
    juce::Rectangle<int> r = x->component->getScreenBounds();
    // A component that was never placed sits at 0, 0, which would put the window into the corner
    // of the screen. It reports 100, 100 with its own size instead; a panel that is showing at 0,
    // 0 keeps that position.
    if (!x->component->isShowing() && r.getPosition() == juce::Point<int>())
        r.setPosition(100, 100);
    return give_atoms(4, ac, av, [r](atom* a) {
        const int values[] = {r.getX(), r.getY(), r.getWidth(), r.getHeight()};
        for (int i = 0; i < 4; ++i)
            atom_setfloat(a + i, values[i]);
    });
}

static long set_windowrect(jucefontpanel* x, void*, long count, atom* atoms) {
    if (count < 4)
        return KERR_GENERIC;
    // Fractions are rounded outwards so that nothing is cut off: 10.5, 20, 100, 50 becomes x 10
    // and width 101, since the right edge at 110.5 moves to 111.
    x->component->setBounds(juce::Rectangle<double>(atom_getfloat(atoms), atom_getfloat(atoms + 1),
                                                    atom_getfloat(atoms + 2),
                                                    atom_getfloat(atoms + 3))
                                .getSmallestIntegerContainer());
    return KERR_NONE;
}

static long get_bgcolor(jucefontpanel*, void*, long* ac, atom** av) {
    // Looked up at every request, so the answer follows the current colours.
    const _jrgba color = jrgba_from_juce_color(interface_color("toolbar_background_active"_sym));
    return give_atoms(4, ac, av, [&](atom* a) { jrgba_to_atoms(&color, a); });
}

static long get_title(jucefontpanel*, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [](atom* a) { atom_setsym(a, gensym(str_tr("Fonts"))); });
}

// The setter of attributes that are worked out when read: there is nothing to store, so setting
// them is an error.
static long refuse(jucefontpanel*, void*, long, atom*) {
    return KERR_GENERIC;
}

// --- Messages

static void getcomponent(jucefontpanel* x, juce::Component** component) {
    *component = x->component;
}

static void notify(jucefontpanel* x, symbol*, symbol* message, void*, void* data) {
    // Only a change of the attribute "colortheme" matters; data is the attribute and is asked for
    // its name. The component is null while it is being deleted.
    if (message == "attr_modified"_sym && x->component && data &&
        (symbol*)object_method(data, "getname"_sym) == "colortheme"_sym)
        x->component->notifyColorThemeChanged();
}

static long updatecommand(jucefontpanel*, symbol* command, long* handled) {
    // Every command is claimed as handled, whatever the result. The return value says whether it
    // is enabled: undo and redo as their controller decides, close always, others not.
    if (handled)
        *handled = 1;
    if (command == "undo"_sym || command == "redo"_sym)
        return patcherstep_isenabled(fontpanel_getcontroller(command), command);
    return command == "close"_sym;
}

static void step(jucefontpanel*, symbol* command, long, atom*, atom*) {
    patcherstep_run(fontpanel_getcontroller(command), command);
    // The step may have changed the very font that the panel shows.
    fontpanel_refresh();
}

// --- Life

static void free_instance() {
    // The pointer is cleared before the object is freed, so nothing called meanwhile can pick up a
    // half-freed instance.
    if (jucefontpanel* const x = std::exchange(s_instance, nullptr))
        object_free(x);
}

static void jucefontpanel_free(jucefontpanel* x) {
    // Also covers an object that is freed other than through free_instance; the next request then
    // makes a new one.
    if (s_instance == x)
        s_instance = nullptr;
    if (void* const zub = "zub"_sym->thing)
        object_detach_byptr(x, zub);
    // The window goes before the component, because it has this object as its owner and the
    // getters for its attributes use the component without a check.
    if (object* const window = std::exchange(x->window, nullptr))
        object_free(window);
    delete std::exchange(x->component, nullptr);
}

static void* jucefontpanel_new() {
    auto* const x = (jucefontpanel*)object_alloc(s_class);
    if (!x)
        return nullptr;
    object_register("nobox"_sym, symbol_unique(), x);
    // Has to exist before the window is made: the window gets this object as owner, and
    // get_windowrect would follow a null pointer.
    x->component = new FontPanelComponent;
    atom owner;
    atom_setobj(&owner, x);
    x->window = (object*)object_new_typed("nobox"_sym, "jwind"_sym, 1, &owner);
    if (x->window) {
        object_attr_setchar(x->window, "floating"_sym, 1);
        object_method(x->window, "retain"_sym);
    }
    // Subscribes to the application object, whose "attr_modified" messages reach notify.
    if (void* const zub = "zub"_sym->thing)
        object_attach_byptr_register(x, zub, "nobox"_sym);
    return x;
}

void jucefontpanel_initclass() {
    main_thread_only();
    // May be called repeatedly; the class is built once.
    if (s_class)
        return;
    zubclass* const c = class_new("jucefontpanel", (method)jucefontpanel_new,
                                  (method)jucefontpanel_free, sizeof(jucefontpanel), nullptr, 0);
    class_addmethod(c, (method)getcomponent, "getcomponent", ATYPE_CANT, 0);
    class_addmethod(c, (method)notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)updatecommand, "updatecommand", ATYPE_CANT, 0);
    for (const char* command : {"undo", "redo"})
        class_addmethod(c, (method)step, command, ATYPE_GIMMEBACK, 0);
    class_addattr(c, attribute_new("windowrect", "float64"_sym, 0, (method)get_windowrect,
                                   (method)set_windowrect));
    class_addattr(c,
                  attribute_new("bgcolor", "float64"_sym, 0, (method)get_bgcolor, (method)refuse));
    class_addattr(c, attribute_new("title", "symbol"_sym, 0, (method)get_title, (method)refuse));
    class_register("nobox"_sym, c);
    s_class = c;
}

void* jucefontpanel_getinstance() {
    main_thread_only();
    if (!s_instance) {
        jucefontpanel_initclass();
        s_instance = (jucefontpanel*)jucefontpanel_new();
        // Installed together with the instance. The task does nothing if the instance is already
        // gone by then.
        quittask_install((method)free_instance, nullptr);
    }
    return s_instance;
}

void jucefontpanel_show(long on) {
    main_thread_only();
    // Hiding a panel that doesn't exist must not create it.
    if (!on && !s_instance)
        return;
    auto* const x = (jucefontpanel*)jucefontpanel_getinstance();
    if (x && x->window)
        object_method(x->window, on ? "vis"_sym : "invis"_sym);
}

long jucefontpanel_isvisible() {
    main_thread_only();
    return s_instance && s_instance->component->isShowing();
}

void jucefontpanel_enable(long on) {
    main_thread_only();
    ((jucefontpanel*)jucefontpanel_getinstance())->component->setEnabled(on != 0);
}

void jucefontpanel_setselection(const char* fontname, const _jrgba*, long fixedwidthonly,
                                long mixed, double size) {
    main_thread_only();
    symbol *family = ""_sym, *style = ""_sym;
    // Splits a full font name into family and typeface. A null name counts as an empty one.
    jfont_normalizefontname(fontname ? fontname : "", &family, &style);
    auto* const x = (jucefontpanel*)jucefontpanel_getinstance();
    // Empty strings and a size of 0 stand for "no single value". With mixed at 5 (1 + 4), the name
    // and the size are left blank and only the typeface shows. The colour is ignored.
    x->component->setSelection(mixed & 1 ? juce::String() : readable_text(family->name),
                               mixed & 2 ? juce::String() : readable_text(style->name),
                               mixed & 4 ? 0 : (float)size, fixedwidthonly != 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
