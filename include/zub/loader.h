// Files become patchers and objects.
//
// The loadbangs of everything that a load makes go out once, when the outermost load ends.
//
// Main thread. Results are the object that was made, or null after a line in the console; unless a
// comment says otherwise. Paths are path identifiers. Type 0: the file tells.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;
struct _hashtab;

// --- Objects by class name

// An object of a loaded class, of a plug-in, or the patcher in a file of that name.
void* newload(symbol* classname, long argc, atom* argv);
void loader_setpath(uint32_t type, short path); // where the next newload finds its file

// --- Documents

void* menuload(void); // asks the user
void* menuload_doload(const char* name, short path, uint32_t dialogtype, uint32_t type);
long dropload(const char* name, short path); // 1 when it was opened, else 0
void dropload_markready(void);               // does nothing: dropped files never wait
void* fileload(const char* name, short path);
void* fileload_type(const char* name, short path, uint32_t type);
void* fileload_unique(const char* name, short path, uint32_t type, long reuse);
void* fileload_extended(const char* name, short path, uint32_t type, long argc, atom* argv,
                        long* flags);

// Found along the search path. `reuse` and `unique`: an open window of that file will do.
void* stringload(const char* name);
void* stringload_unique(const char* name, long reuse);
void* nameload(const char* name, long argc, atom* argv, long vis);
void* nameload_unique(const char* name, long argc, atom* argv, long vis, long unique);
void* nameload_unique_internal(const char* name, short path, uint32_t type, long argc, atom* argv,
                               long vis, long unique);
void* loader_findtoplevelwindow(const char* name, short path); // the patcher of an open window

// Start-up files.
void* primload(const char* name, short path);
void* primload_type(const char* name, short path, uint32_t type);

// A patcher inside another one.
void* intload(const char* name, short path, long ignored, long argc, atom* argv, long textfallback);
void* intload_type(const char* name, short path, uint32_t type, long ignored, long argc, atom* argv,
                   long textfallback);

// --- The loader itself. argv holds the values of "#0" to "#9".

// With `textfallback` a text file that is no patcher opens in the text editor.
void* lowload_type(const char* name, short path, uint32_t type, long argc, atom* argv,
                   long textfallback);
void lowload_postload(void* x, long nested);
long loader_damagedfiles(void); // how many could not be read since the start
extern char g_loader_inlowload;
extern char g_zub_no_unlock; // 1 while a file of a collective loads: what it makes stays closed
void* loader_loadkdev(const char* name, short path); // a device file

long loadbang_suspend(void); // how often it is suspended now
void loadbang_resume(void);
// While this is 0, Command and Shift held together keep loadbangs quiet.
extern char g_zub_nolbdisable;

void loader_startrecursecheck(void);        // before each load that isn't part of another one
long loader_checkrecurse(const char* name); // 1 when that name is loading
void loader_collapserecurse(void);
long loader_setdisablesetoldreadatom(long disabled); // the state before

long jpatcher_dictionaryfile_isjpatcher(const char* name, short path); // 1 or 0
void* jpatcher_load(const char* name, short path, long argc, atom* argv);
void* jpatcher_load_namespace(const char* name, short path, long argc, atom* argv,
                              const char* name_space);
void* jpatcher_load_frombuffer(const char* name, short path, const char* text, long length,
                               long argc, atom* argv);
void* jpatcher_load_frombuffer_namespace(const char* name, short path, const char* text,
                                         long length, long argc, atom* argv,
                                         const char* name_space);
// `d` holds the patcher's dictionary under "patcher". It stays the caller's.
void* jpatcher_load_fromdictionary(const char* name, short path, struct _dictionary* d, long argc,
                                   atom* argv);
void* jpatcher_load_fromdictionary_namespace(const char* name, short path, struct _dictionary* d,
                                             long argc, atom* argv, const char* name_space);
void* lowload_jpatcher_frombuffer(const char* text, long length);
void* lowload_jpatcher_frombuffer_withobexprototype(const char* text, long length,
                                                    struct _hashtab* prototype);
// The file that a name in an object box stands for: the first one along the search path that holds
// a plug-in or a patcher, as far as `kinds` has those. What else has that name, as the text file
// that a "coll" wrote, isn't in its way, and nothing is in the way of a plug-in that came with the
// program but another plug-in. 0 when there is one. `name` has room for PATH_NAME_SIZE.
long loader_locateobject(symbol* classname, long kinds, char* name, short* path, uint32_t* type);
extern long g_loader_depth; // patcher files that are being read inside each other

// Between these a file that is loaded again isn't parsed again.
void jpatcher_bulk_load_begin(void);
void jpatcher_bulk_load_end(void);

// --- Plug-ins: bundles whose code registers classes. 0 or an error code.

long external_load(const char* name, short path, symbol* classname);
long external_bundleload(void* memory, const char* name, const char* classname, short path);
long external_fragload(const char* name, short path);
void external_loadfailset(short path, const char* name);
long external_loadfailcheck(short path, const char* name); // 1 when it failed a moment ago
void external_loadfailclear(void);
void* extload(const char* name, short path, symbol* classname, long argc, atom* argv);

// An instance of a class that is loaded, its name in any letter case. `found` may be 1 without one.
void* auxtable_search(long* found, symbol* classname, long argc, atom* argv);
// These load the class when needed.
void* auxtable_checkname(const char* name, long argc, atom* argv);
symbol* auxtable_checksym(symbol* classname);

long force_install(const char* classname); // obsolete: only says so in the console
void Install(void);                        // does nothing

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
