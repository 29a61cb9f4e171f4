// Locks a view, so that its boxes are played, or unlocks it for editing, and switches between the
// two layouts of its patcher.
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/views/obtrusiveerrors.h"
#include "view/bubbles/PointerHints.h"
#include "view/canvas/PatcherComponent.h"
#include "view/commands/viewcommands.h"
#include "view/patcherview_attributes.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/menu.h"
#include "zub/object_attr.h"
#include "zub/translation.h"

long patcherview_setlocked(_patcherview* x, long count, atom* atoms) {
    const bool locked = count > 0 && atom_getlong(atoms);
    if (locked == (x->locked != 0) || (!locked && (jpatcher_get_noedit(x->patcher) || x->box)))
        return 0; // a box is there to be played
    const Busy busy(x);
    x->canvas->endEdit();
    if (!busy.there())
        return 0;
    x->locked = locked;
    PointerHints::stopExplaining();                // it may say how to unlock
    jpatcher_notifyzubworkspacechange(x->patcher); // after a crash it comes back so
    patcherview_invalidatetoolbar(x);
    x->canvas->modeChanged();
    if (busy.there() && tell_boxes(x, "patcherview_notify_locked"_sym))
        object_attr_touch(x, "bgcolor"_sym);
    return 0;
}

// The boxes glide to their places in the other layout.
void PatcherComponent::presentationChanged() {
    zoomController.animationTime = view->patcher->boxanimatetime;
    zoomController.notifyZoom(&reference);
    zoomController.animationTime = 0;
    modeChanged();
}

long patcherview_setpresentation(_patcherview* x, long count, atom* atoms) {
    const bool on = count > 0 && atom_getlong(atoms);
    if (on == (x->presentation != 0))
        return 0;
    x->presentation = on;
    jpatcher_notifyzubworkspacechange(x->patcher);
    const Busy busy(x);
    patcherview_invalidatetoolbar(x);
    x->canvas->presentationChanged();
    if (busy.there())
        tell_boxes(x, "patcherview_notify_presentation"_sym);
    return 0;
}

// --- Commands

_jpatcher* patcherview_shownobject(const _patcherview* x) {
    _jpatcher* holder = x->patcher;
    while (holder && !holder->path)
        holder = jpatcher_getparentpatcher(holder);
    return holder && jpatcher_getparentpatcher(holder) ? holder : nullptr;
}

static const char* in_collective() {
    return str_tr("A collective is there to be played. It stays locked.");
}

static const char* in_original() {
    return str_tr("This is an object in another patcher. It is edited in its original.");
}

void patcherview_endlocknote(_jpatcher* patcher) {
    for (const char* const text : {in_collective(), in_original()})
        jpatcher_withdraw(patcher, text);
}

// Where nothing can be edited, the lock says why.
static void toggle_lock(_patcherview* x, const ViewCommand&, long) {
    _jpatcher* const patcher = x->patcher;
    if (!jpatcher_get_noedit(patcher))
        object_attr_setchar(x, "locked"_sym, !x->locked);
    else if (patcher_collective((_jpatcher*)jpatcher_get_toppatcher(patcher)))
        jpatcher_notice(patcher, nullptr, in_collective());
    else
        jpatcher_error_obtrusive(patcher, nullptr, in_original(), str_tr("Open Original"),
                                 "patcher:openoriginal", nullptr);
}

static long can_lock(_patcherview* x, const ViewCommand&) {
    jmenu_command_setstate("lock"_sym, x->locked);
    return !jpatcher_get_noedit(x->patcher) || patcherview_shownobject(x) ||
           patcher_collective((_jpatcher*)jpatcher_get_toppatcher(x->patcher));
}

static void toggle_presentation(_patcherview* x, const ViewCommand&, long) {
    object_attr_setchar(x, "presentation"_sym, !x->presentation);
}

// Nobody can add boxes to the presentation, and none is in it: as in the program's own windows.
static bool would_hide_all(const _patcherview* x) {
    void* box = jpatcher_get_noedit(x->patcher) ? jpatcher_get_firstobject(x->patcher) : nullptr;
    if (!box)
        return false;
    while (box && !jbox_get_presentation(box))
        box = jbox_get_nextobject(box);
    return !box;
}

static long can_present(_patcherview* x, const ViewCommand&) {
    jmenu_command_setstate("presentation"_sym, x->presentation);
    return x->presentation || !would_hide_all(x);
}

std::span<const ViewCommand> lock_commands() {
    static const ViewCommand rows[] = {
        {"lock", toggle_lock, can_lock},
        {"presentation", toggle_presentation, can_present},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
