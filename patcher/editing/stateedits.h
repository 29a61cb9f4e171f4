// Undoable edits of snapshots. Their owners do the work; the controller records it.
//
// Dictionaries stay the caller's. Main thread. Results are 0 or those of the owner, else -1.
#pragma once

#include "patcher/snapshots/snapshotlist.h"

struct _dictionary;
struct invocation;

extern "C" {
// --- Snapshots of an object, which answers "snapshotlist" with its list

long jpatchercontroller_replacesnapshot(void* object, symbol* id, _dictionary* snapshot);
long jpatchercontroller_addsnapshot(void* object, _dictionary* snapshot, long position);
long jpatchercontroller_deletesnapshot(void* object, symbol* id, long position);
long jpatchercontroller_movesnapshot(void* object, symbol* id, long position);
long jpatchercontroller_namesnapshot(void* object, symbol* id, symbol* before, symbol* now);
long jpatchercontroller_autosavesnapshot(void* object, long on);
// All at once, as the list gives them. No file goes or comes back with them.
long jpatchercontroller_setsnapshots(void* object, _dictionary* all);

// The same as messages that can be kept and sent later: the caller's.
invocation* jpatchercontroller_replacesnapshotinvocation(void* object, symbol* id,
                                                         _dictionary* snapshot);
invocation* jpatchercontroller_addsnapshotinvocation(void* object, _dictionary* snapshot,
                                                     long position);
invocation* jpatchercontroller_deletesnapshotinvocation(void* object, symbol* id, long position);
invocation* jpatchercontroller_movesnapshotinvocation(void* object, symbol* id, long position);
invocation* jpatchercontroller_namesnapshotinvocation(void* object, symbol* id, symbol* before,
                                                      symbol* now);

// Boxes that were cut are here now, and undo takes their states back.
void jpatchercontroller_movestates(void* controller, const BoxMoves& moves);

// --- Dependencies are no part of what can be undone: these record nothing and return -1

long jpatchercontroller_adddependency(void* controller, symbol* name, symbol* type);
long jpatchercontroller_removedependencyat(void* controller, long index);
long jpatchercontroller_cleardependencies(void* controller);
}

// What steps of the patcher hold of its own snapshots, for whoever changes those in its list.
std::vector<_dictionary*> jpatchercontroller_recordedsnapshots(void* patcher, long since);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
