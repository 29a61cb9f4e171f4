/*
 * Saves a view's patcher as a template from a panel, then lets the panel go. Notifications bring
 * in the name and the option beforehand, and the mouse-up on the button reads them. A map holds
 * the open panel of a view, so that opening another one frees the former. The panel also ends when
 * its view or its own patcher is freed.
 */
#include "browser/windows/saveastemplate/saveastemplatewindow.h"

#include "browser/windows/clickselsewhere.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/watch.h"
#include "patcher/defaults/templates.h"
#include "ui/following.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/sysmem.h"

#include <unordered_map>

static zubclass* s_class;
// Made with new and not deleted, so that a panel freed while the program exits still finds the map
// to leave.
static auto& s_open = *new std::unordered_map<void*, saveastemplatewindow*>; // by view

static void save(saveastemplatewindow* x) {
    // The question about replacing can take a while, and x or its view may be gone afterwards. So
    // the watch is asked before x->view is read again.
    const ObjectWatch there(x);
    if (!x->view || !templates_mayreplace(x->name) || !there || !x->view)
        return;
    templates_savepatcher(patcherview_get_patcher(x->view), x->name, x->option);
    object_method(x->view, "commandupdate"_sym);
}

static void read_option(saveastemplatewindow* x) {
    long count = 0;
    atom* atoms = nullptr;
    object_method(x->toggle, "getvalueof"_sym, &count, &atoms);
    // The count is checked first, since without a value atoms stays null.
    x->option = count > 0 && atom_getlong(atoms) != 0;
    if (atoms)
        sysmem_freeptr(atoms);
}

// The view is the key of the map, so this has to run while x->view is still set. With no view it
// does nothing.
static void leave_view(saveastemplatewindow* x) {
    if (x->view) {
        listen_for_clicks(x->view, x, false);
        s_open.erase(x->view);
    }
}

static void dismiss(saveastemplatewindow* x) {
    if (!x->freeing)
        object_free(x);
}

static void saveastemplatewindow_notify(saveastemplatewindow* x, symbol*, symbol* message,
                                        void* sender, void* data) {
    if (message == "searchtext"_sym) {
        x->name = data ? (symbol*)data : ps_;
    } else if (message == "modified"_sym && x->toggle && sender == x->toggle) {
        read_option(x);
    } else if (message == "free"_sym) {
        // Decided before object_forget, which is handed the same fields to clear.
        const bool ends = sender == x->view || sender == x->patcher;
        if (sender == x->view)
            leave_view(x);
        object_forget(sender, {&x->view, &x->patcher, &x->savebutton, &x->toggle});
        if (ends)
            dismiss(x);
    }
}

static void saveastemplatewindow_mouseup(saveastemplatewindow* x, void* clicked) {
    const ObjectWatch there(x); // it may ask something, and anything may happen meanwhile
    // The null check keeps a click on nothing from matching a button that isn't there.
    if (clicked && clicked == x->savebutton)
        save(x);
    if (there)
        dismiss(x);
}

void saveastemplatewindow_open(saveastemplatewindow* x, object* view) {
    // Freeing the former panel erases its entry, which ends the iterator. If x were stored first,
    // that erasing would take out the entry of x instead.
    const auto former = s_open.find(view);
    if (former != s_open.end())
        object_free(former->second);
    s_open[view] = x;
    object_follow(x, x->view, view);
    if (object* const patcher = std::exchange(x->patcher, nullptr))
        object_follow(x, x->patcher, patcher);
    listen_for_clicks(view, x, true);
}

static void* saveastemplatewindow_new() {
    auto* const x = (saveastemplatewindow*)object_alloc(s_class);
    if (x)
        x->name = ps_;
    return x;
}

static void saveastemplatewindow_free(saveastemplatewindow* x) {
    // Set first: a "free" of the patcher that arrives during this would otherwise make dismiss
    // free x a second time.
    x->freeing = 1;
    leave_view(x);
    object_follow(x, x->view, nullptr);
    object_freefollowed(x, x->patcher);
}

void saveastemplatewindow_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("saveastemplatewindow", (method)saveastemplatewindow_new,
                                  (method)saveastemplatewindow_free, sizeof(saveastemplatewindow),
                                  nullptr, ATYPE_NOTHING);
    class_addmessages(c, {
                             {"notify", (method)saveastemplatewindow_notify},
                             {"clickinscreen", (method)dismiss},
                             {"clickscreen_mouseup", (method)saveastemplatewindow_mouseup},
                         });
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
