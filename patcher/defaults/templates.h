// Templates: patchers from which new ones take their settings. They lie in the folders "templates"
// of packages and in the user's "Templates". Of two with one name, the user's own counts, or else
// the first that is found. Main thread.
#pragma once

#include "zub/path.h"

#include <vector>

struct _dictionary;

const std::vector<t_pathid>& template_folders(); // as they were when last looked for

extern "C" {
// For each name space of classes, the template of new patchers; the empty symbol stands for none.
symbol* templates_getdefaultname(symbol* key);
void templates_setdefaultname(symbol* name, symbol* key); // "<none>" in the user's language, too

void templates_enumerate(void* menu, void* command); // as items of a menu; finds new folders
// "<none>" and all names, sorted; free the array with sysmem_freeptr. None when there are no files.
void templates_getfilenames(long* count, symbol*** names);
// The same as the getter of an attribute.
long preferences_attr_gettemplate_enum(void* x, void* attribute, long* count, atom** atoms);
// Writes the file's name, for which there are FILE_NAME_SIZE bytes, and its folder. 0 or -1.
long templates_find(symbol** name, char* file, t_pathid* folder);

// The settings, without what lies in the patcher.
void templates_applyattributes(void* patcher, symbol** name);
void templates_applyattributesfrompatcherdictionary(void* patcher, _dictionary* d);

t_pathid templates_getlibrarypath(); // of the user's own, made when it is missing; or 0
void templates_savepatcher(void* patcher, symbol* name,
                           long setdefault); // replaces one of that name
long templates_mayreplace(symbol* name);     // asks the user first, if there is one

// A new patcher with all that the template holds, without a file; null when there is none.
void* templates_loaddefault(symbol* key);
void* templates_load(symbol* name);  // or its whole path name
void* templates_loaditem(long item); // of the menu
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
