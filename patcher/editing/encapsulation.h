// The records with which boxes are packed into a subpatcher and unpacked again, for whoever undoes
// that (repacking.cpp). Boxes keep their ids on the way where these are free.
#pragma once

#include "kernel/object/owned.h"
#include "patcher/editing/controller.h"

#include <map>
#include <vector>

using Record = Owned<_dictionary>;
using BoxIds = std::map<symbol*, symbol*>; // inside the subpatcher, and outside of it

// The dictionaries in a list of "boxes" or "lines", without what is around each.
std::vector<_dictionary*> records_in(_dictionary* d, symbol* list, symbol* each);
Record wrapped(symbol* key, Record record);

std::vector<_jpatchline*> lines_of(const _jpatcher* patcher); // the oldest first

_jpatcher* packed_patcher(_jbox* box); // that can be unpacked; or null
std::vector<_jbox*> packed_boxes(const _jpatcher* inner, const BoxIds& known); // without new ports

// Steps of undo in packed boxes may know those that stay by their ids: no new box gets these.
void reserve_idsaround(const jpatchercontroller* x, _jpatcher* inner);

// The cords of the boxes in a subpatcher, as they lie once it is unpacked: those among them, and
// those that lead out of it and into it. `by`: how far a box lies from its place inside.
std::vector<Record> cords_among(const _jpatcher* inner, const BoxIds& ids, const _pt& by);
std::vector<Record> cords_through(const jpatchercontroller* x, _jbox* box, const BoxIds& ids);

// The styles that boxes follow come out with them, and go again: "holdstyles" and "dropstyles" with
// a record as in files. Null when there are none, or none that `x` lacks.
Record styles_in(_jpatcher* inner);
Record new_styles(_jpatcher* x, _dictionary* styles);
// Of the styles in `d`, which the running step brings. Before anything else is recorded that
// follows them.
void record_newstyles(jpatchercontroller* x, _dictionary* d);

// Around what is recorded of packing and unpacking: undo and redo take the boxes across as they are
// by then. `by`: how far a box lies from its place inside.
class RecordedCrossing {
public:
    RecordedCrossing(jpatchercontroller* x, bool out, symbol* holder, const BoxIds& ids, _pt by);
    ~RecordedCrossing();
    RecordedCrossing(const RecordedCrossing&) = delete;

private:
    jpatchercontroller* const x;
    const bool out;
    symbol* const holder;
    const BoxIds ids;
    const _pt by;
};

void crossing_ends(); // undo or redo has run

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
