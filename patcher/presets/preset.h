// The preset box, which keeps the states of other objects.
#pragma once

#include <map>

struct _dictionary;
struct _jpatcher;
struct symbol;

// In the record of a preset's box: the boxes that it knows have other ids now.
void preset_rename(_dictionary* record, const std::map<symbol*, symbol*>& ids);

// For the presets of a patcher whose boxes go into the subpatcher of this box: their ids in there,
// and those that they had.
void presets_pack(_jpatcher* patcher, symbol* holder, const std::map<symbol*, symbol*>& ids);

extern "C" void* vpreset_new(long number); // as old files make it

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
