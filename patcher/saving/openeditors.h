// What is being typed in text editor windows, for the list of open patchers (see recovery.h): after
// a crash it stands in an open editor again, and has yet to be saved. Main thread.
#pragma once

#include "zub/atom.h"
#include "zub/base.h"

#include <functional>

struct _dictionary;
struct _jbox;
struct _jpatcher;

// The objects that are saved with the patcher take what is being typed in their editors.
void openeditors_take(_jpatcher* x);
// The same for boxes that are about to be copied.
void openeditors_takefrom(_jpatcher* x, long count, const atom* boxes);

// The same for all patchers with a file of their own in it, itself as well. Those that were edited
// in place and have no window, as undo brings them back, get one, which can ask. `concerned`: only
// for those.
void openeditors_showedits(_jpatcher* x,
                           const std::function<bool(const _jpatcher*)>& concerned = nullptr);

// These boxes are about to go: objects that have their contents in common with others leave them
// what is being typed. The boxes that stay show it, and undo has nothing to bring back.
void openeditors_leave(_jpatcher* x, long count, const atom* boxes);
bool openeditors_isshared(object* owner);

// Whether something is typed in the editor of a box for which the test is true.
bool openeditors_any(const std::function<bool(const _jbox* box)>& test);

long openeditors_count();
// Adds the texts of objects in the document, or with null those of files, as "texts". How many.
long openeditors_append(_jpatcher* document, _dictionary* d);
// Says in the windows of such texts why a crash would take them, as a code of diskfile.h; 0: they
// are kept.
void openeditors_tellfailure(long code);
// Opens editors for them.
void openeditors_restore(_jpatcher* document, _dictionary* d);

// The same where an edit makes an object anew, which takes its editor with it (see passage.h): the
// text goes along in what the object goes on with. False when there is none. `goeson`: so do
// contents that files don't hold.
bool openeditors_keep(object* owner, _dictionary* progress, bool goeson);
void openeditors_bringback(object* owner, _dictionary* progress);

// An editor in which nothing is typed.
bool openeditors_isopen(object* owner);
void openeditors_openagain(object* owner); // behind the window in front, unless it is there

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
