// What becomes one step of undo: all that is recorded while a transaction is open. Small edits of
// one kind that follow each other soon, such as nudges, become one step, too.
#include "patcher/editing/undosteps.h"

#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "kernel/upcalls.h"
#include "parameters/mapping.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/corners.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/encapsulation.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/portorder.h"
#include "patcher/windowcalls.h"
#include "system/timerthread.h"
#include "zub/linklist.h"
#include "zub/menu.h"
#include "zub/object.h"

#include <cstring>
#include <string>
#include <utility>

static jpatchercontroller* self(const void* controller) {
    return (jpatchercontroller*)controller;
}

static void free_command(undoable_command*& command) {
    object_free(std::exchange(command, nullptr));
}

static void forget_kept(jpatchercontroller* x) {
    delete std::exchange(x->corners, nullptr);
    delete std::exchange(x->ports, nullptr);
}

void free_transaction(jpatchercontroller* x) {
    forget_kept(x);
    free_command(x->command);
}

// The file holds half of the step, and undo takes that back from the patcher alone. Until it ends,
// whoever has just saved isn't asked again.
static void count_halfsaved(jpatchercontroller* x) {
    x->contentschanged |= std::exchange(x->halfsaved, false);
}

// With `undone`, a step that the transaction continued goes, too.
static void forget_transaction(jpatchercontroller* x, bool undone) {
    forget_kept(x);
    if (x->continued && !undone)
        undomanager_putbackundoablecommand(x->undo, std::exchange(x->command, nullptr));
    else if (x->continued)
        editorlog_dropped(x, x->command);
    free_command(x->command);
    if (x->halfsaved) {
        count_halfsaved(x);
        jpatcher_updatedirty(x->patcher);
    }
    jpatcher_notifyendtransaction(x->patcher, x->view);
}

WithoutSteps::WithoutSteps(jpatchercontroller* controller)
    : x(controller), kept(x->patcher), command(std::exchange(x->command, undoable_command_new(""))),
      corners(std::exchange(x->corners, new KeptCorners(x))),
      ports(std::exchange(x->ports, new KeptPorts(x))), continued(std::exchange(x->continued, 0)),
      recorded(std::exchange(x->recorded, 0)), depth(std::exchange(x->depth, 1)) {
}

WithoutSteps::~WithoutSteps() {
    free_transaction(x);
    x->command = command;
    x->corners = corners;
    x->ports = ports;
    x->continued = continued;
    x->recorded = recorded;
    x->depth = depth;
}

static constexpr double continues_within = 200; // milliseconds
static constexpr long longest_name = 2047;

// A run of small edits of one kind, such as nudging a box, becomes one step. After an undo it
// begins a new one: what can be redone follows the step as it is.
static undoable_command* take_step_to_continue(jpatchercontroller* x, const symbol* kind,
                                               const char* name) {
    const linklistelem* const top = x->undo->undostack->head;
    const auto* const last = top ? (const undoable_command*)top->thing : nullptr;
    const bool same = name && *name && last && last->kind == kind && !strcmp(name, last->name);
    if (!same || steady_time() >= x->endtime + continues_within || x->undo->redostack->head ||
        !editorlog_maycontinue(x, last))
        return nullptr;
    return undomanager_popundoablecommand(x->undo);
}

long jpatchercontroller_begintransaction(void* controller, const char* name) {
    return begin_step(controller, ps_, name);
}

long begin_step(void* controller, symbol* kind, const char* name) {
    jpatchercontroller* const x = self(controller);
    if (x->command) {
        ++x->depth;
        return KERR_NONE;
    }
    record_waitingboxes();
    editorlog_willedit(x);
    x->command = take_step_to_continue(x, kind, name);
    if (!x->command)
        x->command = undoable_command_new(name);
    if (!x->command)
        return KERR_OUT_OF_MEMORY;
    x->command->kind = kind;
    x->continued = x->command->changes;
    x->recorded = x->command->undo_list->count;
    x->corners = new KeptCorners(x);
    x->ports = new KeptPorts(x);
    x->depth = 1;
    jpatcher_notifybegintransaction(x->patcher, x->view);
    return KERR_NONE;
}

static const char* label_of(symbol* command) {
    const symbol* const label = g_windows.jcommand_getlabel(command);
    return label ? label->name : "";
}

long jpatchercontroller_begintransaction_command(void* controller, symbol* command) {
    return begin_step(controller, command,
                      jpatchercontroller_insidetransaction(controller) ? "" : label_of(command));
}

long jpatchercontroller_begintransaction_submenu_command(void* controller, symbol* menu,
                                                         symbol* command) {
    std::string name;
    if (!jpatchercontroller_insidetransaction(controller)) {
        const symbol* const title = g_windows.jmenu_getlabel(menu);
        const symbol* const label = g_windows.jcommand_getlabel(command);
        name = title ? title->name : "";
        if (label)
            name += std::string(" ") + label->name;
        if (long(name.size()) > longest_name)
            name.resize(whole_characters(name.c_str(), longest_name));
    }
    return begin_step(controller, command, name.c_str());
}

static const char* translated(symbol* key) {
    const char* text = "";
    return key && !g_upcalls.localize_lookupstring("transactions"_sym, key, &text) ? text : "";
}

// Plug-ins may begin the steps of these commands by the keys of their texts.
static symbol* kind_of(symbol* key) {
    const std::pair<const char*, const char*> commands[] = {{"Paste Replace", "pastereplace"},
                                                            {"Prototype", "applyprototype"},
                                                            {"Encapsulate", "encapsulate"},
                                                            {"De-encapsulate", "deencapsulate"}};
    for (const auto& [text, command] : commands)
        if (key && !strcmp(key->name, text))
            return gensym(command);
    return key ? key : ps_;
}

long jpatchercontroller_begintransaction_localized(void* controller, symbol* key) {
    return begin_step(controller, kind_of(key),
                      jpatchercontroller_insidetransaction(controller) ? "" : translated(key));
}

long jpatchercontroller_renametransaction_localized(void* controller, symbol* key) {
    undoable_command* const command = self(controller)->command;
    if (!command)
        return KERR_GENERIC;
    undoable_command_setname(command, translated(key));
    command->kind = kind_of(key);
    return KERR_NONE;
}

long jpatchercontroller_endtransaction(void* controller) {
    jpatchercontroller* const x = self(controller);
    if (x->depth <= 0)
        return KERR_GENERIC;
    if (--x->depth > 0)
        return KERR_NONE;
    ++x->depth; // what follows belongs to it
    parameter_map_settle(x->patcher);
    --x->depth;
    const auto recorded = [x] { return x->command->changes > x->continued; };
    if (recorded() || x->corners->wanted())
        x->corners->record(x);
    if (!recorded()) {
        x->ports->putBack(x);
        forget_transaction(x, false);
        return KERR_NONE;
    }
    x->ports->record(x);
    x->corners->recordOutside(x);
    forget_kept(x);
    undoable_command* const command = std::exchange(x->command, nullptr);
    undoable_command_endmerging(command);
    combine_rects(x, command);
    undomanager_pushundoablecommand(x->undo, command);
    x->endtime = steady_time();
    count_halfsaved(x);
    jpatcher_updatedirty(x->patcher);
    jpatcher_notifyendtransaction(x->patcher, x->view);
    return KERR_NONE;
}

long jpatchercontroller_canceltransaction(void* controller, long undo) {
    jpatchercontroller* const x = self(controller);
    if (!x->command)
        return KERR_GENERIC;
    if (--x->depth > 0)
        return KERR_NONE;
    const EditedPatcher kept(x->patcher);
    if (undo) {
        x->corners->record(x);
        x->ports->record(x);
        x->corners->recordOutside(x);
        ++x->undo->insideundo;
        undoable_command_undo(x->command);
        crossing_ends();
        parameter_map_settle(x->patcher);
        --x->undo->insideundo;
        corners_followboxes();
    }
    forget_transaction(x, true);
    return KERR_NONE;
}

long jpatchercontroller_wrapper_begin(void* controller, symbol* key) {
    return is_replaying(self(controller))
               ? 0
               : jpatchercontroller_begintransaction_localized(controller, key);
}

long jpatchercontroller_wrapper_end(void* controller, long drop) {
    jpatchercontroller* const x = self(controller);
    if (is_replaying(x))
        return KERR_NONE;
    if (!drop)
        jpatchercontroller_endtransaction(x);
    else if (x->depth > 0 && --x->depth == 0)
        forget_transaction(x, false);
    return KERR_NONE;
}

long jpatchercontroller_insidetransaction(void* controller) {
    return self(controller)->command != nullptr;
}

long jpatchercontroller_insideedit(void* controller) {
    return jpatchercontroller_insidetransaction(controller) || is_replaying(self(controller));
}

long jpatchercontroller_currenttransactionisempty(void* controller) {
    const undoable_command* const command = self(controller)->command;
    return !command || !command->do_list->count;
}

long Transaction::end() {
    return controller ? jpatchercontroller_endtransaction(std::exchange(controller, nullptr)) : 0;
}

void Transaction::drop() {
    if (controller)
        jpatchercontroller_wrapper_end(std::exchange(controller, nullptr), 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
