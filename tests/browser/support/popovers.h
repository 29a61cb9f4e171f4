// What was settled when a panel that floats over a window was made, and no drawing shows: how it
// opens, which edges it follows, who gets the keys.
//
//     for (const std::string& line : popovers_told(plainpatcher)) ...
#pragma once

#include <string>
#include <vector>

struct _jpatcher;
struct _patcherview;

std::string popover_settings(_patcherview* view); // "animationtime f200 autodismiss l0 ..."

// Of all that are open, with the attributes in which their patchers differ from a plain one.
std::vector<std::string> popovers_told(_jpatcher* plain);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
