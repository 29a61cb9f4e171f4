// "toolbarsnapshotmenu": a box that drops down the snapshots of an object. Choosing one restores
// it, choosing "New..." takes another. It shows nothing itself: it lies over what opens it.
#include "graphics/fonts.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "view/boxcontents/givetoview.h"
#include "view/toolbars/BasicMenu.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>

namespace {

constexpr long most_items = 10000, new_item = -99;

class ToolbarSnapshotMenuComponent;

struct toolbarsnapshotmenu {
    _jbox box;
    ToolbarSnapshotMenuComponent* component;
    void* componentview;
    object* view; // in which it is visible
    object* snapshots;
    char visible;
};

class ToolbarSnapshotMenuComponent : public juce::Component, public BasicMenu {
public:
    explicit ToolbarSnapshotMenuComponent(toolbarsnapshotmenu* shownBox)
        : BasicMenu(this), box(shownBox) {
        arrowMode = 2;
        textOffset = 1;
        fontHeight = find_font(systemfontsym(), 0, true, 13, false).getHeight();
        setAlwaysOnTop(true);
    }

    void mouseDown(const juce::MouseEvent& event) override { mouseDownMenu(event); }
    void itemSelected() override {
        object_method(&box->box, "itemselected"_sym, (long)getSelectedValue());
    }

private:
    toolbarsnapshotmenu* const box;
};

zubclass* s_class;

long ask(const toolbarsnapshotmenu* x, symbol* message) {
    return (long)object_method(x->snapshots, message);
}

void fill(toolbarsnapshotmenu* x) {
    if (!x->snapshots)
        return;
    object_method(x->snapshots, "updatefilesnapshots"_sym);
    if (!x->component)
        return;
    const long count = std::min(ask(x, "getnumsnapshots"_sym), most_items),
               current = ask(x, "getcurrentsnapshot"_sym);
    x->component->clearMenu();
    for (long i = 0; i < count; ++i) {
        const auto* const name = (symbol*)object_method(x->snapshots, "getsnapshotname"_sym, i);
        x->component->addMenuItem(juce::String::fromUTF8(name->name), (double)i);
    }
    x->component->setSelectedItemByValue((double)current);
    x->component->addMenuItem(juce::String::fromUTF8(str_tr("New...")), new_item);
}

void itemselected(toolbarsnapshotmenu* x, long value) {
    if (!x->snapshots || value >= most_items)
        return;
    atom atoms[2];
    if (value != new_item) {
        atom_setlong(atoms, value);
        object_method_typed(x->snapshots, "restore"_sym, 1, atoms, nullptr);
        return;
    }
    atom_setlong(atoms, ask(x, "getnumsnapshots"_sym));
    atom_setsym(atoms + 1, (symbol*)object_method(x->snapshots, "proposename"_sym,
                                                  ask(x, "getcurrentsnapshot"_sym)));
    const SnapshotEdit editing(x->snapshots);
    object_method_typed(x->snapshots, "addsnapshot"_sym, 2, atoms, nullptr);
}

// --- Views

void newpatcherview(toolbarsnapshotmenu* x, void* view) {
    x->component = give_to_view(view, x, std::make_unique<ToolbarSnapshotMenuComponent>(x));
    x->componentview = view;
    fill(x);
}

void freepatcherview(toolbarsnapshotmenu* x, void* view) {
    if (x->componentview == view)
        x->component = nullptr;
}

void patcherview_vis(toolbarsnapshotmenu* x, void* view) {
    object_follow(x, x->view, view);
}

void patcherview_invis(toolbarsnapshotmenu* x, void* view) {
    if (x->view == view)
        object_follow(x, x->view, nullptr);
}

void* notify(toolbarsnapshotmenu* x, symbol* name, symbol* message, void* sender, void* data) {
    if (message == "free"_sym && sender == x)
        x->component = nullptr; // views drop it at this message
    else if (message == "free"_sym)
        object_forget(sender, {&x->view, &x->snapshots});
    else if (message == "snapshotlistchanged"_sym && sender == x->snapshots && x->component &&
             x->view)
        fill(x);
    return jbox_notify(&x->box, name, message, sender, data);
}

// --- Attributes

long set_visible(toolbarsnapshotmenu* x, void*, long count, atom* atoms) {
    x->visible = count > 0 && atom_getlong(atoms);
    if (x->view && x->component)
        x->component->setVisible(x->visible);
    return KERR_NONE;
}

long set_snapshots(toolbarsnapshotmenu* x, void*, long count, atom* atoms) {
    object_follow(x, x->snapshots, count > 0 ? atom_getobj(atoms) : nullptr);
    fill(x);
    return KERR_NONE;
}

// --- Life

void* toolbarsnapshotmenu_new(symbol*, long argc, atom* argv) {
    auto* const x = facebox_new<toolbarsnapshotmenu>(s_class, argc, argv);
    if (!x)
        return nullptr;
    x->visible = 1;
    facebox_ready(x, argc, argv);
    return x;
}

void toolbarsnapshotmenu_free(toolbarsnapshotmenu* x) {
    for (object** const place : {&x->view, &x->snapshots})
        object_follow(x, *place, nullptr);
    jbox_free(&x->box);
}

} // namespace

void toolbarsnapshotmenu_initclass() {
    zubclass* const c =
        boxclass_new<toolbarsnapshotmenu>("toolbarsnapshotmenu", toolbarsnapshotmenu_new,
                                          toolbarsnapshotmenu_free, "0. 0. 200. 200.");
    const attributerow rows[] = {
        {.name = "visible",
         .type = "char",
         .offset = offsetof(toolbarsnapshotmenu, visible),
         .set = set_visible,
         .marks = "invisible"},
        {.name = "snapshotobject",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = offsetof(toolbarsnapshotmenu, snapshots),
         .set = set_snapshots,
         .marks = "invisible"},
    };
    class_addrows(c, rows);
    const messagerow messages[] = {
        {"newpatcherview", (method)newpatcherview},
        {"freepatcherview", (method)freepatcherview},
        {"patcherview_vis", (method)patcherview_vis},
        {"patcherview_invis", (method)patcherview_invis},
        {"itemselected", (method)itemselected},
        {"notify", (method)notify},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
