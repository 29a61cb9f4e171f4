// File kinds: groups of file types that look alike to the user, such as "patcher" and "helpfile".
// A kind may have children that hold for files in a folder of a given name.
//
// Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _linklist;

typedef struct filekind {
    object ob;
    symbol* name;
    struct filekind* parent;
    char showextension;
    symbol* definedfoldername;
    struct _linklist* children;
    struct _linklist* pairs; // of suffix and type
    symbol* iconfile;
} filekind;

void filekind_initclass(void);
filekind* filekind_new(symbol* name);
void filekind_free(filekind* kind);
void filekind_shutdown(void);
long filekind_add(symbol* kind, symbol* suffix, symbol* type);
void* filekind_define(void* receiver, symbol* selector, long argc, atom* argv);
void filekind_dump(void);

// 0 when there is a kind, else -1; the name is "file" or "folder" then.
long filekind_getname(const char* name, short path, symbol** kind);
long filekind_getobj(const char* name, short path, filekind** kind);
long filekind_getname_fromfilename(const char* name, uint32_t type, symbol** kind);
void filekind_gettypeandsuffix(const char* name, short path, symbol** type, symbol** suffix);

// New arrays; free them with sysmem_freeptr.
long filekind_getfiletypes(symbol* kind, long* count, uint32_t** types, char* hassuffixes);
void filekind_getnames(long* count, symbol*** names); // sorted

void filekind_seticonfileforname(symbol* kind, symbol* iconfile);
symbol* filekind_geticonfileforname(symbol* kind); // null when there is no such kind

// The picture of a kind, or else the image file that is named after it; null when there is neither.
// Without a kind, the picture for files of no kind. Free it with jgraphics_surface_destroy.
struct t_jsurface* filekind_nametoicon(symbol* kind);

// What keeps the pictures.
typedef struct filekind_ui filekind_ui;
void filekind_ui_initclass(void);
filekind_ui* filekind_ui_new(symbol* kind);
void filekind_ui_free(filekind_ui* icon);
void filekind_ui_shutdown(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
