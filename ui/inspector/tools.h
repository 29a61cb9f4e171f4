// What the commands of inspectors do with a row, and the clipboard of values. Each change is one
// step of undo. Main thread.
#pragma once

#include "ui/inspector/jinspector.h"

#include <functional>
#include <initializer_list>

struct _dictionary;

// Whether any of them has it: adding it would replace that one.
bool objectlist_anyhasattr(const objectlist* x, symbol* name);

// Runs a change of attributes that these objects alone have, and records it.
void objectlist_changeown(objectlist* x, std::initializer_list<symbol*> names,
                          const std::function<void()>& change);

extern "C" {
attreditor* jinspector_tool_addinstance(jinspector* x); // a new attribute of the inspected objects
void jinspector_tool_removeinstance(jinspector* x, attreditor* row);
void jinspector_tool_revert(jinspector* x, attreditor* row);
void jinspector_tool_default(jinspector* x, attreditor* row);
void jinspector_tool_settonamedvalue(jinspector* x, attreditor* row); // the user's default
void jinspector_tool_settofrozenvalue(jinspector* x, attreditor* row);
void jinspector_tool_freeze(jinspector* x, attreditor* row, long on);

void jinspector_copy(jinspector* x); // the text that is selected, or the selected row's value
void jinspector_paste(jinspector* x);
// Pastes {name: value}: under the same name any value, else the first that fits.
void objectlist_apply(objectlist* x, symbol* name, struct _dictionary* attributes);
long dictionary_applyattributes(struct _dictionary* attributes, void* object, symbol* name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
