/*
 * Ties tree and item objects to the JUCE components that draw them. When a view opens,
 * jdatatree_patchervis makes a component, asks the owner for "getrootitem" and hangs that item in.
 * The tree stays attached to its root, so that a "free" notice clears the pointer in time. Items
 * can end from two sides: freeing the object deletes its component, and a component can have its
 * object freed through "free_cb". jdatatree_initclass must run before the first tree or item is
 * made.
 */
#include "ui/tables/jdatatree.h"

#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/tables/DataTreeComponent.h"
#include "ui/tables/demonstrations.h"
#include "view/patcherview.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <utility>

static zubclass *s_tree_class, *s_item_class;

// --- Items

jdatatreeitem* jdatatreeitem_new(symbol* name, void* data) {
    auto* const x = (jdatatreeitem*)object_alloc(s_item_class);
    if (!x)
        return nullptr;
    // Users read item->name->name without a check, so a null name is replaced.
    x->name = name ? name : ps_;
    x->data = data;
    x->component = new DataTreeItemComponent(x);
    return x;
}

// Freed by others than its component: that one goes, too, with all below.
static void jdatatreeitem_free(jdatatreeitem* x) {
    DataTreeItemComponent* const component = std::exchange(x->component, nullptr);
    if (!component)
        return;
    // Cut first, so that nothing that runs during the removal reaches the dying item through its
    // component.
    component->item = nullptr;
    // Taken out of its parent or view without being deleted there, which leaves one delete for
    // both cases. That delete takes the components below along.
    if (juce::TreeViewItem* const parent = component->getParentItem())
        parent->removeSubItem(component->getIndexInParent(), false);
    else if (juce::TreeView* const view = component->getOwnerView())
        view->setRootItem(nullptr);
    delete component;
}

static void jdatatreeitem_free_cb(jdatatreeitem* x) {
    object_post(x, "freeing jdatatreeitem (callback from Component)");
    object_free(x);
}

void jdatatreeitem_append(jdatatreeitem* parent, jdatatreeitem* item) {
    if (parent && parent->component && item && item->component)
        parent->component->addSubItem(item->component);
}

jdatatreeitem* jdatatreeitem_parent(const jdatatreeitem* item) {
    // Items don't store their parent; the components know it. The cast below holds because
    // jdatatreeitem_append adds nothing but DataTreeItemComponents.
    const juce::TreeViewItem* const parent =
        item && item->component ? item->component->getParentItem() : nullptr;
    return parent ? ((const DataTreeItemComponent*)parent)->item : nullptr;
}

// --- The tree

jdatatree* jdatatree_new() {
    return (jdatatree*)object_alloc(s_tree_class);
}

static void leave_root(jdatatree* x) {
    // The pointer is null before the detaching starts, so a call that comes back here does
    // nothing.
    if (x->root)
        object_detach_byptr(x, std::exchange(x->root, nullptr));
}

void jdatatree_patcherinvis(jdatatree* x) {
    x->component = nullptr;
    leave_root(x);
}

// Views may outlive it.
static void jdatatree_free(jdatatree* x) {
    DataTreeComponent::forget(x);
    leave_root(x);
}

static void jdatatree_notify(jdatatree* x, symbol*, symbol* message, void* sender, void*) {
    if (message == "free"_sym && sender == x->root)
        leave_root(x);
}

void jdatatree_setrootitem(jdatatree* x, jdatatreeitem* item) {
    if (!x->component)
        return;
    const bool shown = item && item->component;
    // The same item set again stays attached; otherwise the old root is let go before the new one
    // is taken.
    if (x->root != item || !shown)
        leave_root(x);
    x->component->setRootItem(shown ? item->component : nullptr);
    if (!shown || x->root == item)
        return;
    x->root = item;
    object_attach_byptr_register(x, item, "nobox"_sym);
}

void jdatatree_showroot(jdatatree* x, long on) {
    if (x->component)
        x->component->setRootItemVisible(on != 0);
}

void jdatatree_patchervis(jdatatree* x, void* patcherview) {
    x->component = new DataTreeComponent(x);
    patcherview_setcontainedcomponent(patcherview, x->owner, x->component);
    // Needs x->component, as jdatatree_setrootitem does nothing without one.
    jdatatree_setrootitem(x, (jdatatreeitem*)object_method(x->owner, "getrootitem"_sym));
    if (x->component)
        x->component->callbacks = x->callbacks;
}

extern "C" void jdatatree_initclass() {
    if (s_tree_class)
        return;
    s_tree_class = class_new("jdatatree", (method)jdatatree_new, (method)jdatatree_free,
                             sizeof(jdatatree), nullptr, ATYPE_CANT, 0);
    class_addmessages(s_tree_class, {{"notify", (method)jdatatree_notify}});
    class_register("nobox"_sym, s_tree_class);
    s_item_class = class_new("jdatatreeitem", (method)jdatatreeitem_new, (method)jdatatreeitem_free,
                             sizeof(jdatatreeitem), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(s_item_class, offsetof(jdatatreeitem, obex));
    class_addmessages(s_item_class, {{"free_cb", (method)jdatatreeitem_free_cb}});
    class_register("nobox"_sym, s_item_class);
    jdatatreetest_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
