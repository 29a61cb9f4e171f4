// Boxes that an edit makes or removes: how they are recorded, and what happens to new ones.
#pragma once

#include "patcher/boxsets/boxgroups.h"
#include "patcher/editing/controller.h"

#include <vector>

// The boxes that a patcher gets while this lives, in the order of their making.
class NewBoxes {
public:
    explicit NewBoxes(jpatchercontroller* x);
    ~NewBoxes();
    NewBoxes(const NewBoxes&) = delete;

    std::vector<atom> get() const;
    // Places, selects and records them, as the bits of "newobjects" say.
    void process(long bits) const;

private:
    jpatchercontroller* controller;
    long before; // how many the log held, which somebody else had opened; else -1
};

// Among the bits of "newobjects", beside those of zub/jpatchercontroller.h: the records are of this
// run, see Restoring.
constexpr long NEWOBJECTS_ASTHEYWERE = 0x1000;

// Together at the controller's pending position. In the layout that isn't seen they stay where
// they are.
constexpr long NEWOBJECTS_ATPOINT = 0x4000;

// The boxes' records for redo can wait. Only where the step ends with them.
constexpr long NEWOBJECTS_RECORDLATER = 0x2000;
void record_waitingboxes();                  // now
void forget_waitingboxes(const void* owner); // a step or a controller that goes

// Record messages that make the boxes again as they are now, with all cords at them and in their
// places in the stack. `list` is one of the command's two. False when there is nothing to record.
// Those for undo are about to go, unless they stay.
bool save_boxes(jpatchercontroller* x, undoable_command* command, _linklist* list, long bits,
                long count, const atom* boxes, bool stay = false);

// {"box": ...}, {"box": ...}..., as boxes are now, for "newobjects".
Arguments describe_records(const jpatchercontroller* x, long count, const atom* boxes);

// Whether the debugger needs one of them: then none may go, which it says. `key` names the step.
bool has_to_stay(jpatchercontroller* x, symbol* key, long count, const atom* boxes);

// The record of the first one in a dictionary of boxes; or null.
_dictionary* first_box(_dictionary* container);

// For the message "newoutercords": of each inlet and outlet among the boxes that has cords outside.
std::vector<Arguments> describe_outer_cords(const jpatchercontroller* x, long count,
                                            const atom* boxes);

// The same of an inlet or outlet that is cut: they come back once it is pasted into that patcher.
void outercords_keep(_jbox* box, _dictionary* d);
void outercords_bringback(_jbox* box, _dictionary* d);

// The first new box: to the box that was selected before, or into the cord.
void jpatchercontroller_autoconnectnewobjects(void* controller);

// Takes the groups of the boxes apart while these are replaced, and makes them again.
class RegroupBoxes {
public:
    RegroupBoxes(jpatchercontroller* x, long count, const atom* boxes);
    void rename(const symbol* id, symbol* now);
    void regroup();

private:
    jpatchercontroller* controller;
    boxgroups groups; // of ids, which the new boxes take over
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
