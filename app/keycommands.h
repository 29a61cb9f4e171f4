// The single keys of the patcher editor. A command record is an array of atoms (atomarray): the
// number of arguments, 0, the message, and the arguments. The messages of the object "zub" define
// and find them.
#pragma once

#include "zub/base.h"

extern "C" {
symbol* interface_lookupinsertobj(symbol* classname); // the key that makes such a box, or null
long interface_keycommand_enabled(void* command, symbol* name_space); // of the patcher's classes
}
void keycommands_fromcommands(); // once the menus are read

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
