// Which file defines an object, and which helps with it; and the documents used last.
//
// Main thread. File names are without suffix. Free new arrays with sysmem_freeptr.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _linklist;

typedef struct nametab_entry {
    symbol* objectname;
    symbol* filename;
    symbol* helpname;
    symbol* helptab; // the tab of the help file to show; may be null or empty
} nametab_entry;

void nametab_init(void);
void nametab_add(symbol* objectname, symbol* filename, symbol* helpname, symbol* helptab);

// 1 when the object is registered, else 0 and its own name.
long nametab_filename(char* filename, symbol* objectname); // FILE_NAME_SIZE bytes
long nametab_helpname(char* helpname, symbol* objectname); // 256 bytes; 0 and empty
symbol* nametab_helptab(symbol* objectname);               // or null
symbol* nametab_filename_for_helpname(symbol* helpname);   // or null

// What a file defines. Its name may have a suffix.
long nametab_objectname(const char* filename, symbol** objectname); // 1 when it is registered
struct _linklist* nametab_oblist(const char* filename, symbol** stripped); // or null
long nametab_objectcount(const char* filename);                            // their number + 1
void nametab_makealiases(symbol* filename);
void nametab_makealias(nametab_entry* entry);

// Object names that begin with or hold a text of two characters or more. For less, the results stay
// as they are.
void nametab_getmatches(const char* text, long* count, symbol*** matches, long prefixonly);

// --- Help by category

void nametab_defineclassnamehelpcategory(void* zub, symbol* classname, symbol* category);
void nametab_definetexthelpcategory(void* zub, symbol* text, symbol* category);
void nametab_definetaghelpcategory(void* zub, symbol* tag, symbol* category);
void nametab_definegeneralhelpcategory(void* zub, symbol* name, symbol* category);
void nametab_definehelpnameforcategory(void* zub, symbol* category, symbol* helpfile,
                                       symbol* helpitem);
void nametab_entriesforcategory(symbol* category, struct _linklist* files, struct _linklist* items);
void nametab_generalhelpforbox(void* box, long* count, symbol*** files, symbol*** items);

// --- Recent items

void recent_init(void);
long recent_initializing(void); // 1 until then
void recent_add(const char* name, short path, uint32_t type, long flag);
void recent_filemoved(const char* name, short from, short to);
void recent_recentfile(void* zub, symbol* type, symbol* pathname, long time);
void recent_enumerate(void* menu, void* command);
void recent_project_enumerate(void* menu, void* command);
void recent_fromcmd(long menuitem);
void recent_project_fromcmd(long menuitem);
void recent_fromname(symbol* pathname);
void recent_project_fromname(symbol* pathname);
void recent_getlist(long* count, atom** pathnames);
void recent_project_getlist(long* count, atom** pathnames);
void recent_save(void);
uint64_t recent_openfile(const char* name, short path, uint32_t type); // the time in seconds

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
