// What undo and redo know: invocations (messages that were recorded), undoable commands (the steps:
// invocations that do and undo the same) and the undo manager (the steps that were done, and those
// that were undone). The patcher's controller records and replays them.
//
// Main thread.
#pragma once

#include "zub/base.h"

#include <unordered_map>
#include <vector>

struct _dictionary;
struct _linklist;

// Owns the objects in its atoms: monikers, records of boxes and cords, texts.
struct invocation {
    object ob;
    object* receiver;
    symbol* message;
    long count;
    atom* atoms;
    long number;     // grows from one to the next: when its atoms were recorded
    long refreshed;  // by which run of undo or redo
    bool withbefore; // cords of the boxes that the message before it makes
};

// Whether two invocations set the same thing, so that one of them is enough.
using invocation_match = long (*)(const invocation* a, const invocation* b);
// What invocations that match have in common, so that they are found without a search; or null.
using invocation_key = const void* (*)(const invocation* x);
using mergetable = std::unordered_map<const void*, invocation*>;

struct undoable_command {
    object ob;
    char* name;   // which the menus show
    symbol* kind; // a command or a key of the "transactions"; empty where a plug-in gave a name
    long serialnumber;
    long changes; // how often something was recorded for redo
    _linklist* do_list;
    _linklist* undo_list; // what was recorded last comes first
    mergetable* do_merge; // only while it is recorded, as the next one
    mergetable* undo_merge;
    symbol* category;
    long log; // the number of the file that tells of it
};

struct undomanager {
    object ob;
    object* owner;
    _linklist* undostack; // the top is the first, as in the next one
    _linklist* redostack;
    long serialnumber;         // given last
    long savedserialnumber;    // stands for an empty undo stack
    undoable_command* current; // while it is undone or redone
    long runs;                 // how often something was
    object* reference;         // as in records of the patcher, see keptsteps.h; or null
    int8_t insideundo;
    int8_t insideredo;
    int8_t insideload;
};

extern "C" {
void undomanager_initclass(); // and the other two

// --- Invocations. The objects in the atoms are the invocation's from then on, also when the result
// is null.
invocation* invocation_new(void* receiver, symbol* message, long count, const atom* atoms);
void invocation_free(invocation* x);
invocation* invocation_clone(const invocation* x);
void invocation_invoke(invocation* x);
const invocation* invocation_running(); // the innermost one; or null
long invocation_lastnumber();
// A message to an editor. It may hold more atoms than others can, as people select everything.
void tell_editor(void* x, symbol* message, long count, atom* atoms);

// --- Commands
undoable_command* undoable_command_new(const char* name);
void undoable_command_free(undoable_command* x);
void undoable_command_setname(undoable_command* x, const char* name);
void undoable_command_set_category(undoable_command* x, symbol* category);

// Takes the invocation over, which may be null. `list` is one of the command's two. Where it
// matches one that is there, the new one takes its place (MERGE_NEWEST) or is dropped. For
// redo, one without `match` parts what was recorded before it from what follows.
enum { MERGE_BYLIST = 1, MERGE_NEWEST = 2, MERGE_OLDEST = 4 }; // by list: the newest for "do" only
void undoable_command_add_invocation(undoable_command* x, _linklist* list, long flags,
                                     invocation* added, invocation_match match, invocation_key key);
void undoable_command_add_do_invocation(undoable_command* x, invocation* added,
                                        invocation_match match, invocation_key key);
void undoable_command_add_undo_invocation(undoable_command* x, invocation* added,
                                          invocation_match match, invocation_key key);
void undoable_command_insert_undo_invocation(undoable_command* x, long place, invocation* added);
// Copies to the head of the undo list.
void undoable_command_append_command_undo_invocations(undoable_command* x,
                                                      const undoable_command* other);
void undoable_command_endmerging(undoable_command* x);
void undoable_command_do(undoable_command* x);
void undoable_command_undo(undoable_command* x);
void undoable_command_appendtodictionary(const undoable_command* x, _dictionary* d);
undoable_command* undoable_command_new_fromdictionary(_dictionary* d, void* receiver);

// --- The undo manager
undomanager* undomanager_new(void* owner);
void undomanager_free(undomanager* x);
void undomanager_pushundoablecommand(undomanager* x, undoable_command* command);
undoable_command* undomanager_popundoablecommand(undomanager* x); // to continue it; or null
void undomanager_putbackundoablecommand(undomanager* x, undoable_command* command); // unchanged
long undomanager_undo(undomanager* x);
long undomanager_redo(undomanager* x);
long undomanager_canundo(const undomanager* x);
long undomanager_canredo(const undomanager* x);
const char* undomanager_topundoname(const undomanager* x);
const char* undomanager_topredoname(const undomanager* x);
symbol* undomanager_topundocategory(const undomanager* x);
symbol* undomanager_topredocategory(const undomanager* x);
long undomanager_topserialnumber(const undomanager* x);
long undomanager_insideundo(const undomanager* x);
long undomanager_inside_undo_or_redo(const undomanager* x);
long undomanager_inside_loadfromlogfile(const undomanager* x);
undoable_command* undomanager_currentcommand(const undomanager* x);

// --- The editor log, which editorlog.h describes.
void undomanager_updatelogfile(undomanager* x); // a little later, once
// Under "undo"; with `all` every step. -1 when there is nothing to write, or nothing to read.
long undomanager_appendtodictionary(undomanager* x, _dictionary* d, long all);
long undomanager_fromdictionary(undomanager* x, _dictionary* d);
void undomanager_loadfromlogfile(undomanager* x);
}

// The messages of these names in all steps that can be undone or redone, for whoever is about to
// change what they hold. Not those of the step that is just recorded or run, and none that are
// older than `since`.
std::vector<invocation*> undomanager_recorded(const undomanager* x,
                                              const std::vector<symbol*>& messages, long since);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
