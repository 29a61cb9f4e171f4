/*
 * Remembers by name, for boxes in a part, the settings that changed otherwise than by an edit.
 * changedsettings_note sorts the changes: an edit takes the name off the box's list, any other
 * change puts it there once. changedsettings_of returns a copy, which stays valid when other
 * threads add names.
 */
#include "patcher/boxes/changedsettings.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "zub/jbox.h"
#include "zub/systhread.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <unordered_map>

static std::mutex s_lock;
static auto& s_changed = *new std::unordered_map<const _jbox*, std::vector<symbol*>>;
// Only goes from false to true. Until then there is nothing to remove, and edits and
// changedsettings_forget can do without the lock.
static std::atomic<bool> s_any{false}; // since the program began

// Edits are in the file, or they are undone or given up.
static bool is_edit(const _jbox* box) {
    const auto* const c = (const jpatchercontroller*)((const _jpatcher*)box->patcher)->controller;
    return jpatcher_loading_eventcontext() ||
           (c && (is_replaying(c) || jpatchercontroller_insidetransaction((void*)c)));
}

static bool is_in_part(const _jbox* box) {
    return box->patcher && owner_of_file((_jpatcher*)box->patcher)->box;
}

void changedsettings_note(_jbox* box, symbol* name) {
    if (name == "patching_rect"_sym || name == "presentation_rect"_sym)
        return; // where boxes lie is up to the file
    if (!is_in_part(box))
        return;
    // The thread is asked first, so the controller is only looked at on the main thread.
    const bool edited = systhread_ismainthread() && is_edit(box);
    if (edited && !s_any)
        return;
    const std::lock_guard hold(s_lock);
    if (edited) { // that counts from now on
        if (const auto found = s_changed.find(box); found != s_changed.end())
            std::erase(found->second, name);
        return;
    }
    s_any = true;
    std::vector<symbol*>& names = s_changed[box];
    if (std::find(names.begin(), names.end(), name) == names.end())
        names.push_back(name);
}

std::vector<symbol*> changedsettings_of(const _jbox* box) {
    const std::lock_guard hold(s_lock);
    const auto found = s_changed.find(box);
    return found == s_changed.end() ? std::vector<symbol*>() : found->second;
}

// The map knows boxes by address, so a freed one must not stay in it.
void changedsettings_forget(const _jbox* box) {
    if (!s_any)
        return;
    const std::lock_guard hold(s_lock);
    s_changed.erase(box);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
