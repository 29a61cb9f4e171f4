/*
 * Shows the export targets of the patcher in the active window as a toolbar menu and passes a
 * choice on to the patcher's owner. The object follows a chain: the application, then the active
 * view, then the view's owner if that exports. A change in one link takes up the links after it
 * anew: take_view calls take_exporter, which calls show_target. The target list comes separately,
 * asked for while painting until an owner gives one. Until the menu is filled from it,
 * selectTarget does nothing.
 */
#include "view/toolbars/krevtargetmenu.h"

#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "ui/following.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/toolbars/BasicMenu.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <cstddef>
#include <utility>

namespace {

class ToolbarKrevTargetMenuComponent : public ToolbarMenuComponent {
public:
    using ToolbarMenuComponent::ToolbarMenuComponent;

    void paint(juce::Graphics& g) override;
    void itemSelected() override;
    void selectTarget(const symbol* name);

private:
    // Set once the entries are in. It also promises selectTarget that there is at least the first
    // entry.
    bool filled = false;
};

struct _krevtargetmenu {
    object header;
    void* obex;
    PatcherToolbarItemComponent* item;
    _jcontrol* control;
    ToolbarKrevTargetMenuComponent* component;
    object* view;
    object* application;
    object* exporter;   // the view's owner, when it exports patchers
    _linklist* targets; // their names; null until somebody gives them
};

zubclass* s_class;

// --- What the patcher's owner knows

object* owner_of(_krevtargetmenu* x) {
    return x->view ? (object*)object_attr_getobj(x->view, "owner"_sym) : nullptr;
}

_linklist* krevtargetmenu_targetlist(_krevtargetmenu* x, _linklist** list) {
    // With a list in hand the owner stays null and is not asked again. Without an answer the
    // question stays open for the next paint.
    object* const owner = x->targets ? nullptr : owner_of(x);
    if (owner && zgetfn(owner, "gettargets"_sym))
        x->targets = (_linklist*)object_method(owner, "gettargets"_sym);
    // The "targetlist" message may want the list through a pointer; paint passes null and uses the
    // result.
    if (list)
        *list = x->targets;
    return x->targets;
}

// Does not touch the menu: the entry shown follows the exporter's "remotetarget", which comes back
// through notify.
void krevtargetmenu_setitem(_krevtargetmenu* x, const char* name) {
    atom target;
    atom_setsym(&target, gensym(name));
    if (object* const owner = owner_of(x))
        object_method_typed(owner, "krevremote"_sym, 1, &target, nullptr);
}

// Before there is a component nothing is lost, as paint reads the target itself when it fills the
// menu.
void show_target(_krevtargetmenu* x) {
    if (x->component && x->exporter)
        x->component->selectTarget(object_attr_getsym(x->exporter, "remotetarget"_sym));
}

void take_exporter(_krevtargetmenu* x) {
    object* const owner = owner_of(x);
    // Other owners may have a view too, so the class name decides whether "remotetarget" can be
    // read and followed.
    const bool exports = owner && object_classname(owner) == "krevpatcher"_sym;
    object_follow(x, x->exporter, exports ? owner : nullptr);
    show_target(x);
}

void take_view(_krevtargetmenu* x) {
    // The view must be taken first, since take_exporter finds the owner through it.
    object_follow(x, x->view, x->item->getActivePatcherview());
    take_exporter(x);
}

// --- The component

// Fills the menu as soon as the targets are known, which may be long after it was made.
void ToolbarKrevTargetMenuComponent::paint(juce::Graphics& g) {
    auto* const x = (_krevtargetmenu*)owner;
    const _linklist* const targets = filled ? nullptr : krevtargetmenu_targetlist(x, nullptr);
    if (targets) {
        filled = true;
        // The first entry stands for no target and has number 1. Each name then gets one more than
        // the entries so far: two names get 2 and 3.
        addMenuItem(juce::String::fromUTF8(str_tr("no export target")), 1);
        for (const linklistelem* e = targets->head; e; e = e->next)
            if (e->thing)
                addMenuItem(juce::String::fromUTF8(string_getptr((_string*)e->thing)),
                            (double)items.size() + 1);
        // Gives selectTarget an index to compare with: if there is no target, it ends at 0 too and
        // changes nothing.
        selected = 0;
        selectTarget(x->exporter ? object_attr_getsym(x->exporter, "remotetarget"_sym) : nullptr);
    }
    ToolbarMenuComponent::paint(g);
}

void ToolbarKrevTargetMenuComponent::selectTarget(const symbol* name) {
    if (!filled)
        return;
    // Searches from the end and stops at 0 when nothing matches or the name is null. With the
    // entries "no export target", "A", "B", the name "A" stops at 1 and an unknown one at 0. On an
    // empty menu --index would wrap round, which the test of filled prevents.
    size_t index = items.size();
    while (--index > 0 && !(name && items[index].text == juce::String::fromUTF8(name->name))) {
    }
    if ((long)index != selected)
        setSelectedItem((long)index);
}

void ToolbarKrevTargetMenuComponent::itemSelected() {
    krevtargetmenu_setitem((_krevtargetmenu*)owner, getShownText().toRawUTF8());
}

// --- The object

void* krevtargetmenu_new(PatcherToolbarItemComponent* item, _jcontrol* control) {
    auto* const x = (_krevtargetmenu*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->item = item;
    x->control = control;
    // Needs the item, which knows the active view.
    take_view(x);
    object_follow(x, x->application, "zub"_sym->thing);
    return x;
}

void krevtargetmenu_free(_krevtargetmenu* x) {
    // Stops following, so that no notification reaches the object once it is gone.
    for (object** const place : {&x->exporter, &x->view, &x->application})
        object_follow(x, *place, nullptr);
    if (x->targets)
        object_free(x->targets);
}

void krevtargetmenu_createcomponent(_krevtargetmenu* x, juce::Component** component) {
    *component = x->component = new ToolbarKrevTargetMenuComponent(x->item, x, x->control);
}

void krevtargetmenu_notify(_krevtargetmenu* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        // Comes before the other cases, as any of the three may be the one that ends.
        object_forget(sender, {&x->exporter, &x->view, &x->application});
    } else if (sender == x->exporter) {
        if (toolbarcontrol_ischange(message, data, "remotetarget"_sym))
            show_target(x);
    } else if (sender == x->view) {
        if (toolbarcontrol_ischange(message, data, "owner"_sym))
            take_exporter(x);
    } else if (toolbarcontrol_ischange(message, data, "activewindow"_sym) &&
               object_attr_getobj(x->application, "activewindow"_sym)) {
        // Only when some window is active. While none is, the menu keeps to the view it had.
        take_view(x);
    }
}

} // namespace

void krevtargetmenu_initclass() {
    zubclass* const c =
        class_new("krevtargetmenu", (method)krevtargetmenu_new, (method)krevtargetmenu_free,
                  sizeof(_krevtargetmenu), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_krevtargetmenu, obex));
    const messagerow messages[] = {
        {"createcomponent", (method)krevtargetmenu_createcomponent},
        {"notify", (method)krevtargetmenu_notify},
        {"targetlist", (method)krevtargetmenu_targetlist},
        {"setitem", (method)krevtargetmenu_setitem},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
