/*
 * Ends the program once its windows have agreed to close, clears their unsaved marks, and offers a
 * restart. The windows are reached through methods of their class, looked up by name, so quitting
 * also works before that class is loaded. wind_quit announces a quit to the workspace and takes it
 * back when the quit doesn't happen. The restart runs as two deferred calls: the first asks, and
 * the second is made only if the first button was chosen.
 */
#include "app/quit.h"

#include "app/menucommands.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/saving/recovery.h"
#include "patcher/saving/workspace.h"
#include "platform/relaunch.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/retired.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <string>

// Calls a method that the class of all windows answers itself.
static long ask_windows(symbol* selector, void* argument1, void* argument2) {
    zubclass* const windows = class_getifloaded("nobox"_sym, "jwind"_sym);
    const method function = windows ? class_method(windows, selector) : nullptr;
    // Null and method_false both count as having no such method. The result is then 0, which
    // wind_quit reads as no objection to "closeall".
    return function && function != (method)method_false
               ? (long)function(nullptr, argument1, argument2)
               : 0;
}

void wind_quit() {
    // Set while a quit is being decided, so that a second request arriving meanwhile returns
    // instead of asking the windows again.
    static bool asking;
    if (asking)
        return;
    asking = true;
    bool quits = false; // all windows have agreed
    void* const workspace = zubworkspace_getglobal();
    if (g_msg_debug_intraceloop) {
        advise_explain(str_tr("Quitting is not possible now"),
                       str_tr("Before you can quit, you need to finish debugging"), str_tr("OK"),
                       nullptr, nullptr);
    } else {
        void* const zub = "zub"_sym->thing;
        object_attr_setchar(zub, "quitting"_sym, 1);
        zubworkspace_notifymightquit(workspace);
        if (ask_windows("closeall"_sym, nullptr, nullptr)) {
            object_attr_setchar(zub, "quitting"_sym, 0);
            rescue_quitting(0);
        } else {
            quits = true;
            zubworkspace_notifywillquit(workspace);
            if (void* const application = "zubapplication"_sym->thing)
                object_method(application, "quit"_sym, 1);
        }
    }
    // Reached after a refusal and after the debugger's message: a restart planned for the end of
    // the program must not outlive a quit that didn't happen.
    if (!quits) {
        relaunch_calloff();
        zubworkspace_notifyquitcancelled(workspace);
    }
    asking = false;
}

static long clean(void*, void*, void* window) {
    if (void* const patcher = object_attr_getobj(window, "patcher"_sym)) {
        object_attr_setchar(patcher, "dirty"_sym, 0);
        if (jpatcher_is_patcher(patcher)) { // which counts its edits
            editorlog_disregarded((_jpatcher*)patcher);
            jpatcher_marksaved((_jpatcher*)patcher);
        }
    }
    return 0;
}

void wind_clean(void* window) {
    if (window)
        clean(nullptr, nullptr, window);
}

void wind_allclean() {
    ask_windows("iterate"_sym, (void*)clean, nullptr);
}

static void relaunch(void*, symbol*, long, atom*) {
    zub_relaunchzub();
}

static void ask_relaunch(void*, symbol* reason, long, atom*) {
    const long answer = advise_explain(str_tr("Restart Zub?"), str_tr(reason->name), str_tr("OK"),
                                       str_tr("Cancel"), nullptr);
    // Posted whatever the answer is. The full stop is added before the translation is looked up,
    // so this text is another key than the dialog's.
    warn("%s", str_tr((std::string(reason->name) + ".").c_str()));
    if (answer == ADVISE_FIRST)
        defer(nullptr, (method)relaunch, nullptr, 0, nullptr);
}

// The symbol keeps the text for the deferred call, when the caller's buffer may be gone.
void zub_askrelaunch(const char* reason) {
    defer(nullptr, (method)ask_relaunch, gensym(reason), 0, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
