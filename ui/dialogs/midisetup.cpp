/*
 * Shows the MIDI devices in a tool window of which there is at most one. A midisetup object ties
 * together the window's patcher and the deviceviewer box inside it, and listens to both the
 * patcher and the MIDI system. Changes of the system refill the table; when the patcher is freed,
 * the object remembers the window's place and frees itself, so the next call to midisetup_show
 * starts afresh. The "sysmidi" class gets its methods for opening and redrawing from here.
 */
#include "ui/dialogs/midisetup.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "objects/midi/sysmidi.h"
#include "patcher/saving/patcherfile.h"
#include "ui/dialogs/deviceviewer.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

struct midisetup {
    object ob;
    object* patcher;
    deviceviewer* viewer; // in it
};

static zubclass* s_class;
static midisetup* s_setup;
// Outlives the setup object, so a window that is opened again returns to its last place and size.
// The values here serve the first time.
static _rect s_rect = {300, 100, 386, 400}; // where the window was last

static void refill(midisetup* x) {
    // Runs deferred, when the box may already be gone. The pointer is therefore compared with the
    // current viewer before it is used.
    if (x->viewer && x->viewer == deviceviewer_current())
        deviceviewer_refill(x->viewer);
}

static void midisetup_notify(midisetup* x, symbol*, symbol* message, void* sender, void*) {
    if (message == "sysmidi_changed"_sym) {
        // A driver may tell it while a row of the table is being changed.
        defer_low(x, (method)refill, nullptr, 0, nullptr);
    } else if (message == "free"_sym && sender == x->patcher) {
        // The order matters: the rectangle has to be read while the patcher still exists, and x
        // must not be touched after object_free.
        jpatcher_getrect_imp(x->patcher, &s_rect, 0);
        x->patcher = nullptr;
        object_free(x);
    }
}

static void midisetup_free(midisetup* x) {
    if (void* const system = sysmidi_getinstance())
        object_detach_byptr(x, system);
    // Lets midisetup_show make a new object next time.
    s_setup = nullptr;
}

static void make_patcher(midisetup* x) {
    x->patcher = toolwindow_newpatcher(s_rect, str_tr("MIDI Setup"), "");
    if (!x->patcher)
        return;
    // Brings the "free" message on which midisetup_notify relies to clean up.
    object_attach_byptr_register(x, x->patcher, "nobox"_sym);
    if (void* const system = sysmidi_getinstance())
        object_attach_byptr(x, system);
    // The box fills the whole window: for the initial rectangle, 386 by 400 starting at 0, 0.
    x->viewer = (deviceviewer*)newobject_sprintf(
        x->patcher,
        "@zubclass deviceviewer @patching_rect 0. 0. %.6f %.6f @fontname \"%s\" @fontsize 14. "
        "@rowheight 21.",
        s_rect.width, s_rect.height, preferences_getsystemfontname()->name);
    if (!x->viewer)
        error("could not make deviceviewer");
}

void midisetup_show() {
    if (!s_class) {
        // The box class has to exist before make_patcher asks for a deviceviewer by name.
        deviceviewer_initclass();
        s_class =
            class_new("midisetup", nullptr, (method)midisetup_free, sizeof(midisetup), nullptr, 0);
        class_addmethod(s_class, (method)midisetup_notify, "notify", ATYPE_CANT, 0);
        class_register("nobox"_sym, s_class);
    }
    // An open setup is reused, so asking again just brings up the same window.
    if (!s_setup) {
        s_setup = (midisetup*)object_alloc(s_class);
        if (s_setup)
            make_patcher(s_setup);
    }
    if (s_setup && s_setup->patcher)
        object_method(s_setup->patcher, "ownervis"_sym, s_setup); // it is no document to be saved
}

void midisetup_invalidate() {
    // Draws the table again without refilling it; with no viewer there is nothing to do.
    if (deviceviewer* const viewer = deviceviewer_current())
        jdataview_redrawrow(viewer->table, nullptr);
}

void sysmidi_setup() {
    main_thread_only();
    midisetup_show();
}

static void show_setup() {
    midisetup_show();
}

static void sysmidi_open(void* x) {
    // Puts the opening off to the low-priority queue instead of making a window inside the
    // message.
    defer_low(x, (method)show_setup, nullptr, 0, nullptr);
}

void sysmidi_ui_initclass() {
    main_thread_only();
    zubclass* const c = class_findbyname("nobox"_sym, "sysmidi"_sym);
    // The class must have been registered earlier; otherwise nothing is replaced.
    if (!c)
        return;
    class_replacemethod(c, (method)sysmidi_open, "open", ATYPE_CANT, 0);
    // The plus sign turns the lambda into a plain function pointer, which can be cast to a method.
    class_replacemethod(
        c, (method) + [](void*) { midisetup_invalidate(); }, "midisetup_invalidate", ATYPE_CANT, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
