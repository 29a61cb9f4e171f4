// Whether a patcher counts as edited, and who hears when that changes.

#include "patcher/editedmark.h"

#include "files/loading/startupfiles.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "zub/eventcontext.h"

#include <utility>

static long is_dirty(_jpatcher* x) {
    const auto* const controller = (jpatchercontroller*)x->controller;
    return controller && (controller->contentschanged || is_typed(controller) ||
                          jpatchercontroller_topserialnumber(x->controller) != x->savedserial);
}

// Somebody has typed or stored something in an open collective, and no file holds it.
struct unsavedwork {
    bool isthere = false;
};

long jpatcher_getdirty(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !x->cansave)
        return 0;
    if (patcher_collective(x))
        return peek_record<unsavedwork>(x).isthere;
    return peek_record<ReadFile>(x).lost ||
           jpatcher_traverse_flags(x, (method)is_dirty, nullptr, nullptr, PT_SKIPFILES);
}

void jpatcher_updatedirty(void* patcher) {
    for (auto* x = (_jpatcher*)patcher; x; x = jpatcher_getparentpatcher(x)) {
        jpatcher_patchernotify(x, "dirty"_sym);
        if (x->path)
            return;
    }
}

void patcher_markedited(_jpatcher* x, _jbox* box) {
    auto* const controller = x ? (jpatchercontroller*)jpatcher_get_controller(x) : nullptr;
    if (!controller)
        return;
    editorlog_contentschanged(controller, box);
    if (!std::exchange(controller->contentschanged, true))
        jpatcher_updatedirty(x);
}

// What opening does is no edit.
void jbox_contentschanged(_jbox* x) {
    if (!eventcontext_isloading())
        patcher_markedited((_jpatcher*)x->patcher, x);
}

// Copies of a file go on with theirs when that is read anew.
static bool is_copy(_jpatcher* x) {
    const _jpatcher* const file = owner_of_file(x);
    return file->box && !file->editedabstraction;
}

bool patcher_hasfileedits(_jpatcher* x) {
    return !is_copy(x) && jpatcher_getdirty(x);
}

void patcher_changedbymessage(_jpatcher* x, _jbox* box) {
    if (!eventcontext_isloading() && !is_copy(x))
        patcher_markedited(x, box);
}

void patcher_editedbyhand(_jpatcher* x) {
    while (x && !x->path)
        x = jpatcher_getparentpatcher(x);
    if (x && x->box && !std::exchange(x->editedabstraction, 1) && jpatcher_getdirty(x))
        jpatcher_updatedirty(x); // what else has changed there counts from now on
}

void jbox_editedbyhand(_jbox* x) {
    patcher_editedbyhand((_jpatcher*)x->patcher);
    jbox_contentschanged(x);
}

// A standalone opens nothing but its collective: a patcher that was saved would help nobody.
void patcher_storedbyhand(_jpatcher* x) {
    _jpatcher* const file = x ? owner_of_file(x) : nullptr;
    if (!file || !patcher_collective(file) || single_check() ||
        peek_record<unsavedwork>(file).isthere)
        return;
    record_of<unsavedwork>(file).isthere = true;
    jpatcher_updatedirty(file);
}

void jbox_storedbyhand(_jbox* x) {
    patcher_storedbyhand((_jpatcher*)x->patcher); // first: then it is written down for a crash
    jbox_editedbyhand(x);
}

void patcher_workissaved(_jpatcher* x) {
    if (peek_record<unsavedwork>(x).isthere)
        record_of<unsavedwork>(x).isthere = false;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
