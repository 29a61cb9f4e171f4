// What a collective holds becomes files again: how each entry stands to the file of its name that
// is found on disk, and which of the two stays. Main thread.
#pragma once

#include "packages/collective.h"

enum {
    XPCOLL_MERGE_TOPLEVEL = 1,      // the top-level entry takes part
    XPCOLL_MERGE_INSIDEPROJECT = 2, // nothing outside of the project's folder is replaced
};

extern "C" {
// Looks for the files. An action that was chosen holds until its file changes. Bit 0: there are
// entries of low priority, bit 1: one of them has no file.
long xpcoll_initmerge(xpcoll* x, long flags);

// A conflict is an entry whose file on disk is another one.
long xpcentry_isconflict(const xpcentry* entry);
long xpcentry_mergeaction(const xpcentry* entry);
void xpcentry_setmergeaction(xpcentry* entry, long action);
long xpcoll_numconflicts(xpcoll* x);
long xpcoll_numunresolvedconflicts(xpcoll* x); // nobody has said which one stays
long xpcoll_nummergeaction(xpcoll* x, long action);

// Writes the files into the folder `name` in `parent`, which is made when it is missing. What it
// replaces, and what the chosen files on disk stand in for, goes to the folder "discarded" in it
// first. 0, or -1 after errors that name the files: the others were written.
long xpcoll_merge(xpcoll* x, void* patcher, t_pathid parent, const char* name, long flags);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
