// Snippets that the user keeps, and those in the file database.
#pragma once

#include "patcher/saving/snippets.h"
#include "zub/path.h"

typedef struct _dictionary _dictionary;
struct symbol;

extern "C" {
void snippet_init();

// --- Saving boxes. Main thread

t_pathid snippet_getuserfolder(); // 0 when there is none yet
long snippet_pathisreadonly(t_pathid folder);
// Writes the selected boxes of the view into the user's folder, under the name or a similar one. 0
// when there is a file. The id in the file database is -1: nothing has put the file there yet.
long patcherview_savesnippetwithname(void* view, const char* name, long flags, long* id);
void favoritesave_initclass();

// --- In the file database

long snippet_file_to_dbid(const char* file, t_pathid folder); // 0: none
// By "id" or "name". The file's name has room for FILE_NAME_SIZE bytes. -1 when there is none.
long snippet_locate(_dictionary* wanted, char* file, t_pathid* folder);
long snippet_exists_forobjectname(const char* name); // an example of the object: 1 or 0
void snippet_showbrowserforname(const char* file);
void snippet_showbrowserforid(long id);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
