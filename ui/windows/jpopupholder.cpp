// "jpopupholder": holds a patcher view as a window object does, but shows it in a popover. Made by
// the view, with the view and a dictionary of attributes.
#include "graphics/context.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/windows/JPopupHolderComponent.h"
#include "view/patcherview.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <type_traits>
#include <utility>

// Lets a patcher view drive a popover through messages and attributes, which end in a
// JPopupHolderComponent. jpopupholder_new makes the component from the view, gives it the view's
// rectangle, applies the dictionary's attributes and then places it. Number attributes are members
// of the component's settings, read and written by two templates, and a write is followed by an
// effect on the component. The owner view is attached to, so set_ownerview, the notify message and
// the free method have to keep that pointer and the attachment in step. jpopupholder_initclass
// must run first, since new objects are allocated from s_class.
static zubclass* s_class;

// The component belongs to this record and is deleted with it. autodismiss is the one attribute
// kept here and not in the component's settings.
struct jpopupholder {
    object header;
    void* obex;
    _patcherview* view;
    JPopupHolderComponent* component;
    int8_t autodismiss;
};

// --- Attributes: settings of the component. Each change has an effect on it.

static void keep(JPopupHolderComponent&) {
}

// Effects run after the new value is stored, so the painting that follows finds it.
static void redraw(JPopupHolderComponent& component) {
    component.repaint();
}

// The setting is a pointer to member in the template argument, so an attribute row needs no code
// of its own.
template <auto setting> static long get_number(jpopupholder* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) {
        const auto value = x->component->settings.*setting;
        // The answer has the kind of the member: a bool that is true gives the integer 1, a float
        // setting gives a float.
        if constexpr (std::is_floating_point_v<decltype(value)>)
            atom_setfloat(a, value);
        else
            atom_setlong(a, value);
    });
}

template <auto setting, auto effect>
static long set_number(jpopupholder* x, void*, long count, atom* atoms) {
    // Without atoms the setting keeps its value and the effect doesn't run.
    if (count < 1)
        return KERR_GENERIC;
    auto& value = x->component->settings.*setting;
    // decltype(value) is a reference here, hence bool&. A bool takes any non-zero number as true,
    // so 2 switches it on. Other members get the float cast to their own type; an integer one
    // would store 2.9 as 2.
    if constexpr (std::is_same_v<decltype(value), bool&>)
        value = atom_getlong(atoms) != 0;
    else
        value = (std::remove_reference_t<decltype(value)>)atom_getfloat(atoms);
    effect(*x->component);
    return KERR_NONE;
}

static void show_clickscreen(JPopupHolderComponent& component) {
    component.setupClickScreenComponent();
}

static void follow_edges(JPopupHolderComponent& component) {
    component.followedEdgesChanged();
}

static void change_floating(JPopupHolderComponent& component) {
    component.floatsChanged();
}

static long set_thickness(jpopupholder* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    // Written through the component's setter, unlike the other sizes, though its row reads it
    // straight from the settings.
    x->component->setBorderThickness((float)atom_getfloat(atoms));
    return KERR_NONE;
}

static long get_color(jpopupholder* x, void*, long* ac, atom** av) {
    return give_atoms(4, ac, av, [x](atom* a) {
        const _jrgba color = jrgba_from_juce_color(x->component->settings.bordercolor);
        jrgba_to_atoms(&color, a);
    });
}

static long set_color(jpopupholder* x, void*, long count, atom* atoms) {
    // Three atoms are enough. The count is passed on below, so that three values can be told from
    // four.
    if (count < 3)
        return KERR_GENERIC;
    _jrgba color;
    atoms_to_jrgba(count, atoms, &color);
    x->component->settings.bordercolor = juce_color_from_jrgba(color);
    x->component->repaint();
    return KERR_NONE;
}

static object* ownerview_of(jpopupholder* x) {
    return x->component->settings.ownerview;
}

static long set_ownerview(jpopupholder* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    // A reference into the settings: the assignment below stores the new owner there.
    object*& kept = x->component->settings.ownerview;
    // The old owner is let go before its pointer is overwritten, as afterwards nobody could detach
    // from it. A null object is accepted and leaves the holder with no owner and no attachment.
    if (kept)
        object_detach_byptr(x, kept);
    kept = (object*)atom_getobj(atoms);
    if (kept)
        object_attach_byptr_register(x, kept, "nobox"_sym); // it may go first
    return KERR_NONE;
}

static symbol* toolbarcmd_of(jpopupholder* x) {
    return x->component->settings.toolbarcmd;
}

static long set_toolbarcmd(jpopupholder* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    x->component->settings.toolbarcmd = atom_getsym(atoms);
    return KERR_NONE;
}

static void add_attributes(zubclass* c) {
    using S = PopupHolderSettings;
    // A row with an offset and no functions works on the field of the record itself. SETTING uses
    // one name for both the attribute and the member of PopupHolderSettings, so renaming a member
    // there also renames the attribute that patchers and dictionaries use.
    const attributerow rows[] = {
        {.name = "ownerview",
         .type = "object",
         .get = get_value<ownerview_of>,
         .set = set_ownerview},
        {.name = "toolbarcmd",
         .type = "symbol",
         .get = get_value<toolbarcmd_of>,
         .set = set_toolbarcmd},
        {.name = "autodismiss", .type = "char", .offset = offsetof(jpopupholder, autodismiss)},
#define SETTING(NAME, TYPE, EFFECT)                                                                \
    {.name = #NAME, .type = TYPE, .get = get_number<&S::NAME>, .set = set_number<&S::NAME, EFFECT>}
        SETTING(followownerview, "char", keep),
        SETTING(ignorekeypresses, "char", keep),
        SETTING(positioninsidetoolbar, "char", keep),
        SETTING(drawarrow, "char", redraw),
        SETTING(floats, "char", change_floating),
        SETTING(candragbackground, "char", keep),
        SETTING(clickscreenshouldblockmouse, "char", show_clickscreen),
        SETTING(bordercornersize, "float32", redraw),
        SETTING(toolbaroffset, "float32", redraw),
        SETTING(animationtime, "float32", keep),
        SETTING(animationgrowpos, "char", keep),
        SETTING(followedges, "char", follow_edges),
#undef SETTING
        {.name = "borderthickness",
         .type = "float32",
         .get = get_number<&S::borderthickness>,
         .set = set_thickness},
        {.name = "bordercolor", .type = "float32", .get = get_color, .set = set_color},
    };
    class_addrows(c, rows);
}

// --- What views ask of their holder

static void jpopupholder_vis(jpopupholder* x) {
    // The component learns of autodismiss only here, so a change made while the popover is open
    // counts from the next vis.
    x->component->vis(x->autodismiss != 0);
}

// The next popover of the patcher begins where this one ended.
static void jpopupholder_invis(jpopupholder* x) {
    _rect rect{};
    x->component->getrect(&rect);
    // Nothing is stored for a popover that is already hidden, so a second invis leaves defrect
    // alone. The question has to come before the call that hides it.
    if (x->view->patcher && x->component->isVisible())
        object_attr_set_rect(x->view->patcher, "defrect"_sym, &rect);
    x->component->invis();
}

static void jpopupholder_getrect(jpopupholder* x, _rect* rect) {
    x->component->getrect(rect);
}

static void jpopupholder_setrect(jpopupholder* x, const _rect* rect) {
    x->component->setrect(rect);
}

// The program moves the owner's window or the popover itself: that isn't to be followed.
static void jpopupholder_willsetwindowrect(jpopupholder* x) {
    x->component->removeWindowFollower();
}

// The other half of willsetwindowrect. Without it the popover would no longer follow its owner's
// window after the move.
static void jpopupholder_didsetwindowrect(jpopupholder* x) {
    x->component->addWindowFollower();
}

static void jpopupholder_getdefaultfocuscomponent(jpopupholder* x, juce::Component** component) {
    *component = x->component->getWantsKeyboardFocus() ? x->component : nullptr;
}

// The peer is null as long as the component isn't in a window on the desktop.
static void jpopupholder_getcomponentpeer(jpopupholder* x, juce::ComponentPeer** peer) {
    *peer = x->component->getPeer();
}

static void jpopupholder_helpok(jpopupholder*, char* ok) {
    *ok = 0;
}

static void jpopupholder_notify(jpopupholder* x, symbol*, symbol* message, void* sender, void*) {
    // Forgetting the pointer keeps set_ownerview and jpopupholder_free from detaching from an
    // object that no longer exists. The component is tested because it is null once the free
    // method has begun to delete it.
    if (message == "free"_sym && x->component && x->component->settings.ownerview == sender)
        x->component->settings.ownerview = nullptr;
}

// --- Life

static void* jpopupholder_new(symbol*, long count, atom* atoms) {
    // The first atom must hold the view. Without one nothing is allocated and the caller gets
    // null.
    auto* const view = count > 0 ? (_patcherview*)atom_getobj(atoms) : nullptr;
    auto* const x = view ? (jpopupholder*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    x->view = view;
    x->component = new JPopupHolderComponent(view);
    _rect rect{};
    patcherview_get_rect(view, &rect);
    x->component->setrect(&rect);
    // The attributes' setters use the component without a test, so it has to exist by now.
    if (void* const settings = count > 1 ? atom_getobj(atoms + 1) : nullptr)
        attr_dictionary_process(x, (_dictionary*)settings);
    // Comes last, when an owner view, a toolbar command and an offset from the dictionary are
    // already in the settings.
    x->component->positionNearToolbarButton();
    return x;
}

static void jpopupholder_free(jpopupholder* x) {
    // Detaching needs the pointer in the settings, which go away with the component.
    if (x->component && x->component->settings.ownerview)
        object_detach_byptr(x, x->component->settings.ownerview);
    // The field is null before the destructor starts, so a notice that arrives during the deletion
    // finds no component.
    delete std::exchange(x->component, nullptr);
}

void jpopupholder_initclass() {
    // Further calls do nothing: s_class is set at the end, once the class is registered.
    if (s_class)
        return;
    zubclass* const c =
        class_new("jpopupholder", (method)jpopupholder_new, (method)jpopupholder_free,
                  sizeof(jpopupholder), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(jpopupholder, obex));
    add_attributes(c);
    const messagerow messages[] = {
        {"notify", (method)jpopupholder_notify},
        {"vis", (method)jpopupholder_vis},
        {"invis", (method)jpopupholder_invis},
        {"getrect", (method)jpopupholder_getrect},
        {"setrect", (method)jpopupholder_setrect},
        {"willsetwindowrect", (method)jpopupholder_willsetwindowrect},
        {"didsetwindowrect", (method)jpopupholder_didsetwindowrect},
        {"getdefaultfocuscomponent", (method)jpopupholder_getdefaultfocuscomponent},
        {"getcomponentpeer", (method)jpopupholder_getcomponentpeer},
        {"paintsbackground", method_true},
        {"helpok", (method)jpopupholder_helpok},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
