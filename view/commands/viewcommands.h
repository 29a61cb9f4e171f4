// The commands of menus, shortcuts and toolbars that a view answers, and when it does.
//
// Whatever edits the patcher is a message to its controller (editcommands.cpp): a command whose
// message the controller doesn't know is disabled.
#pragma once

#include "view/patcherview.h"

#include <span>

struct ViewCommand {
    const char* name;
    // `value` is what the command brings: 0 or 1 for switches, the chosen item's id for lists.
    void (*run)(_patcherview* x, const ViewCommand& command, long value);
    long (*enabled)(_patcherview* x, const ViewCommand& command); // also sets the check mark
    const char* message = nullptr;                                // to the controller
    int least = 0; // so many boxes, or cords, must be selected
};

// Whether the box in which the user types there has the command itself, as texts have "copy".
bool patcherview_boxanswers(_patcherview* x, const symbol* command);

// The patcher in front beside a tool in the sidebar. Null when the view is no such tool.
_patcherview* patcherview_besidetool(const _patcherview* view);
std::span<const ViewCommand> lock_commands(); // and the presentation
// The patcher from a file that is an object in another patcher, when the view shows it or what lies
// in it. Or null.
_jpatcher* patcherview_shownobject(const _patcherview* x);
std::span<const ViewCommand> edit_commands();
std::span<const ViewCommand> sidebar_commands();
std::span<const ViewCommand> find_commands();
std::span<const ViewCommand> mapping_commands();
void patcherview_openhelp(_patcherview* x, _jbox* box);              // or says what it knows of it
void patcherview_insertincenter(_patcherview* x, symbol* classname); // a new box or object
// The contents of a file, as a step of undo that is named after a command.
void patcherview_insertsnippet(_patcherview* x, const char* pathname, symbol* command);
void patcherview_insertobj(_patcherview* x, long count, atom* atoms, double left, double top);
void patcherview_insertat(_patcherview* x, symbol* classname, _pt where, long bits);
void patcherview_addcommands(zubclass* c);
void patcherview_addmappingmessages(zubclass* c);
bool patcherview_endmapping(_patcherview* x);      // false when nothing is mapped
bool patcherview_dismissfloating(_patcherview* x); // what a click beside it closes; false: none
void patcherview_addaudiocommands(zubclass* c);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
