// What steps of undo hold of boxes and their cords, entry by entry.
#pragma once

#include "zub/base.h"

#include <map>
#include <tuple>

struct _dictionary;
struct invocation;
struct jpatchercontroller;

bool is_sameentry(_dictionary* a, _dictionary* b, symbol* key); // also when neither has it
void copy_entry(_dictionary* from, _dictionary* to, symbol* key);
// An edit led from `wanted` to `left`, or the other way, and is about to be taken back. What it
// left alone becomes what is there now.
void follow_entries(_dictionary* wanted, _dictionary* left, _dictionary* now);

// Those in a message "newobjects", by their ids. None for null.
using BoxRecords = std::map<symbol*, _dictionary*>;
BoxRecords records_of(const invocation* made);
bool make_the_same(const invocation* a, const invocation* b);    // boxes of the same ids
bool makes_all(const invocation* made, const invocation* boxes); // and perhaps others

// The ids of both boxes with the numbers of their ports, from {"patchline": ...}.
using CordKey = std::tuple<symbol*, long, symbol*, long>;
CordKey key_of_cord(_dictionary* record);

// The box goes that typing has put in the place of another one. What came since without a step, as
// by scripts, is for the one that comes back now: its place, looks and cords. `was` makes the box
// as the step left it, `now` as it is.
struct BoxesWithCords {
    const invocation *boxes, *cords; // the second may be null
};
void follow_changes(jpatchercontroller* x, const BoxesWithCords& was, const BoxesWithCords& now);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
