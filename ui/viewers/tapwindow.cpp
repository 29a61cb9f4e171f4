/*
 * Shows the table of watchpoints in one tool window at a time. tapcontroller_show builds it on
 * demand: first the patcher, then the table's box inside it, then the column widths from the
 * preferences; while that window exists, a later call only shows it again. When the view goes
 * away, its place and column widths are kept for the next window. When the patcher is freed, the
 * notification frees the controller too and s_window becomes null, so the next call builds
 * everything anew.
 */
#include "ui/viewers/tapwindow.h"

#include "graphics/windowrect.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "ui/following.h"
#include "ui/windows/toolwindow.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>

namespace {
struct tapcontroller {
    object header;
    void* obex;
    object* patcher;
    _tapviewer* viewer; // in it
};
} // namespace

static zubclass* s_class;
static tapcontroller* s_window; // null while it is closed
// Outlives each window: tapcontroller_patcherview_invis and the preference write it, make_patcher
// and make_viewer read it.
static _rect s_rect{300, 100, 565, 400};
constexpr char widths_file[] = "tapwindow.zubpref";

static void* view_of(const tapcontroller* x) {
    return x && x->patcher ? jpatcher_get_firstview(x->patcher) : nullptr;
}

void tapcontroller_redraw() {
    main_thread_only();
    if (view_of(s_window) && s_window->viewer)
        tapviewer_redraw(s_window->viewer);
}

// --- The window

static void make_patcher(tapcontroller* x) {
    x->patcher = toolwindow_newpatcher(s_rect, str_tr("Watchpoints"), "");
    if (!x->patcher)
        return;
    jcolor_linkcolor(x->patcher, "inspector_background"_sym, "locked_bgcolor"_sym);
    // tapcontroller_notify depends on this to hear that the patcher is freed; otherwise x would
    // keep a dangling pointer.
    object_attach_byptr_register(x, x->patcher, "nobox"_sym);
}

static void make_viewer(tapcontroller* x) {
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    dictionary_appendfloat(d, "fontsize"_sym, 14);
    dictionary_appendfloat(d, "rowheight"_sym, 21);
    x->viewer = (_tapviewer*)toolwindow_newbox(x->patcher, "tapviewer",
                                               {0, 0, s_rect.width, s_rect.height}, d);
    if (!x->viewer)
        error("could not make tapviewer");
}

static void restore_widths(tapcontroller* x) {
    _dictionary* widths = nullptr;
    // Zero means that the file was read. Without a dictionary the columns keep the widths they
    // have.
    if (x->viewer && !preferences_readdictionary(widths_file, &widths) && widths)
        jdataview_restorecolumnwidths(x->viewer->table, widths);
    if (widths)
        object_free(widths);
}

static void tapcontroller_patcherview_invis(tapcontroller* x, void* view) {
    // Comes first, so that the place is kept even when there is no viewer or there are no widths
    // to write.
    patcherview_get_rect(view, &s_rect);
    _dictionary* widths = nullptr;
    if (x->viewer)
        jdataview_savecolumnwidths(x->viewer->table, &widths);
    if (!widths)
        return;
    preferences_writedictionary(widths, widths_file);
    object_free(widths);
}

void tapcontroller_show() {
    main_thread_only();
    if (!s_window) {
        auto* const x = (tapcontroller*)object_alloc(s_class);
        if (!x)
            return;
        make_patcher(x);
        // s_window is still null here, so after a failure the next call starts afresh.
        if (!x->patcher) {
            object_free(x);
            return;
        }
        s_window = x;
        // If this fails the window still opens, with a null viewer; restoring, saving and
        // redrawing each test for that.
        make_viewer(x);
        restore_widths(x);
    }
    object_method(s_window->patcher, "vis"_sym);
    // Looked up after vis, as the patcher may have no view until then.
    if (void* const view = view_of(s_window))
        object_attr_setobj(view, "owner"_sym, s_window);
}

// --- Messages

static void tapcontroller_notify(tapcontroller* x, symbol*, symbol* message, void* sender, void*) {
    if (message != "free"_sym || sender != x->patcher)
        return;
    // Cleared before object_free, so that tapcontroller_free passes on null and not the patcher
    // that is already being freed.
    x->patcher = nullptr;
    x->viewer = nullptr;
    object_free(x);
}

// It has no commands of its own, and a document's would do nothing here.
static long tapcontroller_updatecommand(tapcontroller* x, symbol* name, long* handled) {
    if (handled)
        *handled = 1;
    return object_commandenabled(x, name);
}

static void tapcontroller_free(tapcontroller* x) {
    if (s_window == x)
        s_window = nullptr;
    object_freefollowed(x, x->patcher);
}

// --- Settings

static long get_rect(void*, void*, long* ac, atom** av) {
    _rect rect = s_rect;
    // An open window may have been moved since s_rect was last written, so its view is asked
    // first.
    if (void* const view = view_of(s_window))
        patcherview_get_rect(view, &rect);
    return give_rect(rect, ac, av);
}

// Changes only the stored rectangle, which the next window is made with.
static long set_rect(void*, void*, long count, atom* atoms) {
    return take_rect(count, atoms, &s_rect) ? KERR_NONE : KERR_GENERIC;
}

void tapwindow_initclass() {
    main_thread_only();
    if (s_class)
        return;
    tapviewer_initclass();
    zubclass* const c = class_new("tapcontroller", nullptr, (method)tapcontroller_free,
                                  sizeof(tapcontroller), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(tapcontroller, obex));
    class_addmethod(c, (method)tapcontroller_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)tapcontroller_patcherview_invis, "patcherview_invis", ATYPE_CANT, 0);
    class_addmethod(c, (method)tapcontroller_updatecommand, "updatecommand", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
    "tapcontroller_show"_sym->thing = (void*)tapcontroller_show;
    preferences_define("tapwindow_rect", "atom", "Wiretap Window Location", "rect", "Windows", 0,
                       (method)get_rect, (method)set_rect, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
