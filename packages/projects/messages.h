// What the class "project" answers. The tree of the project window asks in messages, so that any
// object can take the place of a project.
#pragma once

#include "packages/projects/records.h"

// Declares the calls by which a project is asked and told things: listings for the tree, menus and
// drops, numbered search folders, and reports of needed files. An item is addressed by its
// category together with its name, so the caller needs no pointer to the item itself. Answers that
// don't fit in a return value come back through pointers that the caller supplies.
void project_add_messages(zubclass* c); // and commands
void project_add_attributes(zubclass* c);

// --- For the tree: categories and names of items

long project_getnumitemsforcategory(_project* x, catref* category);
// The names come back as one array of atoms with its length in count, so the two have to be read
// together.
long project_getitemsforcategory(_project* x, catref* category, long* count, atom** names);
long project_getexplicititemsforcategory(_project* x, catref* category, long* count, atom** names);
// Each atom holds an implicititem: free them with sysmem_freeptr.
long project_getimplicititemsforcategoryitem(_project* x, catref* category, symbol* name,
                                             long* count, atom** items);
// Each value is a bit of its own, so one long can hold several: a missing item at the top level
// has 1 + 8 = 9, and 9 & ITEM_MISSING still gives 8. A further flag has to be the next free bit,
// 64, to stay apart from these.
enum {
    ITEM_TOPLEVEL = 1,
    ITEM_EXPLICIT = 2,
    ITEM_LOCAL = 4,
    ITEM_MISSING = 8,
    ITEM_LOCALCHANGED = 16,
    ITEM_MARKED = 32,
};
dataspec* project_getitemincategory(_project* x, catref* category, symbol* name, const char** text,
                                    const char** kind, long* flags);
void project_getcategoryheadername(_project* x, catref* category, const char** text);
void* project_getcategoryheadericon(_project* x, catref* category, void** icon);
void project_getitempathname(_project* x, catref* category, symbol* name, const char** text);
void project_categoryitemdoubleclicked(_project* x, catref* category, symbol* name);
void project_categoryitemselected(_project* x, catref* category, symbol* name);
void project_headeritemselected(_project* x, catref* category);
void project_regenerate_cacheselection(_project* x, catref* category, symbol* name);
void project_regenerate_restoreselection(_project* x);
void project_linkaction(_project* x, long count, atom* atoms);

// --- Menus, and what is dropped

long project_candropfiles(_project* x, catref* category, symbol* item, long count, atom* paths);
long project_dropfiles(_project* x, catref* category, symbol* item, long count, atom* paths);
long project_item_acceptsdrag(_project* x, catref* category, symbol* item, void* drag);
long project_item_dragdrop(_project* x, catref* category, symbol* before, void* drag);
long project_getdragdescription(_project* x, catref* category, symbol* name, symbol** text,
                                symbol** kind);
// Hands out the labels as an array of symbols with its length in count. The choice goes to
// project_contextualmenuresult as a bare index with the same category and name, so the order of
// the labels is all that ties the two calls together.
long project_getcontextualmenu(_project* x, catref* category, symbol* name, long* count,
                               symbol*** labels);
void project_contextualmenuresult(_project* x, catref* category, symbol* name, long index);
// The same pair of calls for a header, where the category alone says what the menu belongs to.
long project_getheadercontextualmenu(_project* x, catref* category, long* count, symbol*** labels);
void project_headercontextualmenuresult(_project* x, catref* category, long index);
void project_deleteitem(_project* x, catref* category, symbol* name);

// --- The search folders, by number from 1

void project_pathslot_getname(_project* x, long slot, symbol** name);
void project_pathslot_setname(_project* x, long slot, symbol* name);
void project_pathslot_getpath(_project* x, long slot, symbol** path);
void project_pathslot_setpath(_project* x, long slot, symbol* path);
void project_pathslot_getflags(_project* x, long slot, long* flags);
void project_pathslot_setflags(_project* x, long slot, long flags);
long project_pathslot_isfirst(_project* x, long slot);
long project_pathslot_getprefsize(_project* x);
void project_pathslot_addslot(_project* x, long slot, symbol* path, long flags, symbol* label);
void project_pathslot_removeslot(_project* x, long slot);
char** project_pathslot_listpaths(_project* x);
long project_getsearchpath(_project* x, long* count, t_pathid** ids);

// --- What objects report as needed

void project_fileusage_addfile(_project* x, long flags, symbol* name, long folder);
void project_fileusage_addfiletype(_project* x, long flags, symbol* name, long folder,
                                   symbol* type);
void project_fileusage_addfilename(_project* x, long flags, symbol* name);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
