// Groups of boxes that are selected and moved together. A patcher keeps a list of them, and views
// draw an outline around each. A box may be in several groups. Main thread.
//
// What the user does goes through the editing controller, which calls the functions named after the
// view and can undo it.
#pragma once

#include "zub/jpatcher.h"

#include <vector>

struct _dictionary;

struct _jboxgroup {
    object header;
    void* obex;
    long number;   // from 1, in the patcher's list
    long attached; // 1 once it is in that list
    _linklist* boxes;
    _linklist* components; // its outlines, one for each view that has shown it
    long age;              // higher in newer groups
    struct qelem* refresh; // the outlines follow once when many boxes move
};

// All groups that have something in common with these boxes, or with each other through a box that
// two of them share: what a change may touch.
struct BoxGroup {
    long place;              // in the patcher's list, from 0
    std::vector<atom> boxes; // their ids, as they may go
};
using boxgroups = std::vector<BoxGroup>;
boxgroups boxgroups_around(_jpatcher* patcher, long count, const atom* boxes);
// Boxes that were made anew since, under their ids, are in them again. No group may have gone.
void boxgroups_takeback(_jpatcher* patcher, const boxgroups& groups);

extern "C" {
void jboxgroup_initclass();
_jboxgroup* jboxgroup_new(symbol* name, long count, atom* atoms);
void jboxgroup_free(_jboxgroup* x);

// The caller frees the arrays of these with sysmem_freeptr. -1 without boxes.
void jboxgroup_getboxes(_jboxgroup* x, long* count, atom** atoms);
long jboxgroup_boxes_forgroup(_jboxgroup* x, long* count, atom** atoms);
long jboxgroup_boxes_forbox(_jbox* box, long* count, atom** atoms); // of its newest group
long jboxgroup_boxisgrouped(_jbox* box);
_jboxgroup* jboxgroup_newestforbox(_jbox* box); // or null
long jboxgroup_intersects_selection(_jboxgroup* x, void* view);

void jboxgroup_appendbox(_jboxgroup* x, _jbox* box, long flags);
// 1 when that ended the group, which needs two boxes.
long jboxgroup_removebox(_jboxgroup* x, _jbox* box, void* view);
void jpatcher_freegroup(_jpatcher* patcher, _jboxgroup* x);
// All views of the patcher show it.
long jboxgroup_newforpatcherview(void* view, _jpatcher* patcher, long count, atom* atoms);
// The same where a group was in the list: those behind it stay the newer ones. Beyond the end:
// last.
long jboxgroup_newat(_jpatcher* patcher, long place, long count, atom* atoms);
long jpatcher_newboxgroup(_jpatcher* patcher, symbol* selector, long count, atom* atoms);

// New lists, which own nothing; null when there is no such group. The newest comes first.
_linklist* patcherview_getgroupsforboxes(void* view, long count, const atom* atoms);
void patcherview_iterategroupsforboxes(void* view, method fn, void* data, long count,
                                       const atom* atoms);
long patcherview_removalwoulddeletegroup(void* view, long count, const atom* atoms,
                                         _linklist** groups);

// What the controller's edits do. 0, or -1 when nothing changed.
long patcherview_creategroup_withboxes(void* view, long count, atom* atoms);
long patcherview_appendtogroup_withboxes(void* view, long count, atom* atoms, long* addedcount,
                                         atom** added);
long patcherview_removefromgroup_withboxes(void* view, long count, atom* atoms, long* groupcount,
                                           atom** groupboxes);
// The same where there may be no view.
long jpatcher_appendtogroup(_jpatcher* patcher, long count, atom* atoms, long* addedcount,
                            atom** added);
long jpatcher_removefromgroup(_jpatcher* patcher, long count, atom* atoms, long* groupcount,
                              atom** groupboxes);

// Edits that can be undone: before boxes go, of the selection, and of what was just pasted.
long patcherview_freegroup_withboxes(void* view, long count, atom* atoms);
long jpatcher_freegroup_withboxes(_jpatcher* patcher, long count, atom* atoms); // no view needed
long patcherview_appendtogroup(void* view);
long patcherview_newgroup_fromnewobjects(void* view);

// Files and the clipboard.
void jboxgroup_appendtodictionary(void* patcher, _dictionary* d);
void jpatcher_appendgroupstodictionary(_jpatcher* patcher, _dictionary* d, long count,
                                       const atom* boxes); // those of these boxes alone
void patcherview_appendgroupstodictionary(void* view, _dictionary* d, long count,
                                          const atom* boxes);
void jboxgroup_restorefromdictionary(void* patcher, _dictionary* d);

// Views.
void jboxgroup_attach_patcherview(void* view);
void jboxgroup_init_patcherview(_jboxgroup* x, void* view);

// The groups that are made from "begin" to "end", of all patchers.
void jboxgroup_beginlognewgroups();
long jboxgroup_loggedgroupscount();
long jboxgroup_boxes_forloggedgroup(long index, long* count, atom** atoms);
void jboxgroup_endlognewgroups();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
