// Undoable edits of mappings, and of the parameter banks of a device. The owners of that data do
// the work; the patcher's controller records it.
//
// The dictionaries are those of parameter_map.h, and stay the caller's. Main thread. Results are 0
// or those of the owner, else -1.
#pragma once

#include "zub/base.h"

struct _dictionary;

extern "C" {
// Around several changes, or changes of other things that belong to a mapping. `key` stands
// for its name in the Undo menu; jpatchercontroller_wrapper_end ends it.
void jpatchercontroller_mapping_begin(void* controller, symbol* key);
long jpatchercontroller_mapping_state(void* controller, _dictionary* all); // replaces them
long jpatchercontroller_mapping_update(void* controller, _dictionary* before, _dictionary* now);
// Without `apply` the change has been made already, and is only recorded.
long jpatchercontroller_mapping_create(void* controller, _dictionary* mapping, long apply);
long jpatchercontroller_mapping_delete(void* controller, _dictionary* mapping, long apply);
// Whether an edit of the patcher, or of one around it, is being made, undone or redone.
bool jpatchercontroller_isedited(void* patcher);
// What such an edit brings along: a mapping goes with its parameter, or follows its range.
void jpatchercontroller_mapping_lost(void* patcher, _dictionary* mapping);
void jpatchercontroller_mapping_followed(void* patcher, _dictionary* before, _dictionary* now);
}

// A parameter has another name, also in what steps would bring back. One that is gone may have had
// the new name: it goes by the other one until it is back. What was recorded before `since` is
// about others.
void mappings_renamerecorded(void* patcher, symbol* from, symbol* to, long since);

// Undo or redo has run a step: mappings that went with it at other times may have changed since.
void mappings_forgetlost(void* patcher);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
