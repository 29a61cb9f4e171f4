// What the owners of windows answer about their commands.
#pragma once

#include "zub/base.h"

// The method "updatecommand": the view knows the commands that the owner doesn't.
long owner_updatecommand(void* x, symbol* command, long* handled);

// Whether x can run the command now. The owner is asked first; `handled` tells that it answered.
long commandenabled_withowner(void* x, object* owner, symbol* name, long* handled);

// "undo" and "redo" of a patcher, for its views and for windows that edit it from outside. Menus
// say which step it is. The controller may be null.
long patcherstep_isenabled(void* controller, symbol* command);
void patcherstep_run(void* controller, symbol* command);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
