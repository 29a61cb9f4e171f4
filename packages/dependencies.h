// What a patcher needs: lists of its files, and the window that settles which of two files of one
// name is meant. Main thread.
#pragma once

#include "zub/base.h"

#include <string>
#include <vector>

extern "C" {
enum {
    DEPENDENCY_FLAG_EXPLICIT = 0x1,       // the author of the list's own patcher named it
    DEPENDENCY_FLAG_FROMONLYFOLDER = 0x2, // nobody but a folder needs it
    DEPENDENCY_FLAG_USAGEFLAG1 = 0x4,     // bit 0 of an object's report
    DEPENDENCY_FLAG_PACKAGE = 0x10,
    DEPENDENCY_FLAG_FOLDER = 0x20,
    DEPENDENCY_FLAG_USAGEFLAG4 = 0x40, // bit 2 of an object's report
    DEPENDENCY_FLAG_FOLDEROPTION = 0x1000,
    DEPENDENCY_FLAG_CONSOLIDATED = 0x8000,  // lies in a folder of the list, and leaves it
    DEPENDENCY_FLAG_NAMESAKE = 0x10000,     // another file of that name, elsewhere, is needed, too
    DEPENDENCY_FLAG_FROMONLYPAGE = 0x20000, // only web pages show it, which have it beside them
};

// Filled, or null without memory. The entries are objects of the class "dependency" with the
// attributes "name", "type", "sources", "flags" and "path"; a refresh frees them. The list goes
// before its patcher.
void* dependencylist_new(void* patcher);
void dependencylist_refresh(void* list);
long dependencylist_getsize(void* list);
void* dependencylist_getindex(void* list, long index); // or null
// The first entry with that name, which may lack a suffix of one of the types.
void* dependencylist_getnamed(void* list, symbol* name, const uint32_t* types, long count);
void dependencylist_funall(void* list, method fn, void* argument); // fn(entry, argument)
// How many a collective takes: flag 1 leaves out plug-ins that ship with the program.
long dependencylist_getfilteredsize(void* list, long flags);
// 1 for an entry that such a collective leaves out, else 0.
long dependencylist_isexcludedfromcollective(void* entry, long flags);
struct _jpatcher* dependencylist_getpatcher(void* list);
// The patcher and all it needs, into a collective that is being written. An error was posted when
// this fails, unless the user has cancelled. First it asks about what can't go in; with flag 4
// somebody has asked. That stays out.
long dependencylist_buildcollective(void* list, void* collective, long flags);

void resolveconflicts_show(void* patcher);
}

// What can't go into a collective: files that can't be found, or share their name with others, and
// missing objects. Each is a line for people.
std::vector<std::string> dependencylist_problems(void* list, long flags);
// Names them all in one dialog and in the console. False when the user cancels.
bool collective_goeson(void* client, const std::vector<std::string>& problems);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
