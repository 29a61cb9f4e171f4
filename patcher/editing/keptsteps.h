// Steps of undo of a patcher that went with its box, or gave way to another one there. The record
// in the step that did this refers to them: undo makes the patcher anew, and it goes on with them.
// They go with the last record that does so.
//
// Main thread.
#pragma once

#include "kernel/object/owned.h"

#include <vector>

struct _dictionary;
struct _jpatcher;
struct jpatchercontroller;

// To what goes along with the patcher's box (see passage.h), or to the patcher's own record.
void steps_append(const _jpatcher* x, _dictionary* d);
// The controller goes.
void steps_keep(jpatchercontroller* x);
// Into the patcher that took its place. Does nothing when it held other contents at last.
void steps_take(_jpatcher* x, _dictionary* d);

// Which part a record tells of: of all that undo has of that one, the record that was made last
// says whether it has unsaved edits. And the patcher that goes on from there.
void steps_appendpart(_jpatcher* x, _dictionary* d);
void steps_takepart(_jpatcher* x, _dictionary* d);
void steps_partsaved(const _jpatcher* x);

// The document closes, and its steps go, also those of patchers inside. Unsaved edits of files that
// only these hold, as the boxes have gone or show others: each once, in records as undo has them.
std::vector<Owned<_dictionary>> steps_lostedits(_jpatcher* document);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
