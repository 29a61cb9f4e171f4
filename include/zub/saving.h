// What objects need to know of the file that their patcher is read from and written to. Main
// thread.
#pragma once

#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;

// The folder of that file, in "jsave" and "appendtodictionary": names of files can be written as
// they are found from there. 0 when the box is described for something else, such as the clipboard
// or undo, and names have to hold everywhere.
t_pathid jpatcher_getsavefolder(void);
// There, for the whole name of a file or folder, the one that holds on other machines, too: what
// lies in the folder of the patcher's file is named from there, what lies in the user's home folder
// begins with "~/". Copies, which may go to another patcher, get the whole name.
struct symbol* jpatcher_savename(struct symbol* name);
// 1 while the file is written, or the log that brings the patcher back after a crash.
long jpatcher_issaving(void);

// --- Data that all objects of one name share, as the lists of colls, while each file has its own
//
// What is open stays when another file brings data of the same name. That file keeps its own, and
// they are saved again, until somebody edits the data from there. Its window says so.

enum { SHAREDDATA_NEW, SHAREDDATA_EMPTY, SHAREDDATA_FILLED };

// In the constructor: whether the object takes from "#D" what stands there for it. `state` tells
// what others have open under this name, `append` writes that as it would be saved. `keys` are all
// entries that it may write, and null at the end; or null when "#D" holds none of them.
long shareddata_take(void* x, struct symbol* name, long state,
                     void (*append)(void* x, struct _dictionary* d), const char* const* keys);
// In the constructor, for data in a file that the object names: whether that may replace what
// others have open under this name. Not when those belong to another document: the file stays as it
// is, and the window says so, as above. `state` and `keys` as there.
long shareddata_takefile(void* x, struct symbol* name, long state, const char* const* keys);
// In "appendtodictionary": 1 when the file has data of its own, which stand in `d` then.
long shareddata_append(void* x, struct symbol* name, struct _dictionary* d);
long shareddata_isown(void* x, struct symbol* name); // the same question alone
// Somebody has edited the data through this object: they belong to its file from now on.
void shareddata_edited(void* x, struct symbol* name);
// The same when no hand did it, but a clock or a device: the file keeps its own data, if it has
// any, until somebody saves it and is asked which ones it shall hold.
void shareddata_changed(void* x, struct symbol* name);
// Which of the two tells of a change that is made now: by a hand, or by whatever nobody knows. Any
// thread. What comes while a document opens is neither.
enum { SHAREDDATA_UNCHANGED, SHAREDDATA_CHANGED, SHAREDDATA_EDITED };
long shareddata_kindofedit(void);

// For contents that the patcher doesn't keep, in "appendprogress", beside them: whose they are.
void shareddata_appendowner(void* x, struct symbol* name, struct _dictionary* d);
// In "takeprogress", when others have the name: if another document has taken it since, the entries
// of these `keys` are data of the file's own, and saved until somebody edits the data from there.
void shareddata_keep(void* x, struct symbol* name, struct _dictionary* d, const char* const* keys);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
