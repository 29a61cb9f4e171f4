// What is being typed in text editor windows, for the list of open patchers (see recovery.h): after
// a crash it stands in an open editor again, and has yet to be saved. Main thread.
#pragma once

struct object;
struct _dictionary;
struct _jpatcher;

// The object takes what is being typed in its editor.
void openeditors_take(object* owner);
// All objects that are saved with the patcher do.
void openeditors_takeall(_jpatcher* x);

long openeditors_count();
// Adds the texts of objects in the document, or with null those of files, as "texts". How many.
long openeditors_append(_jpatcher* document, _dictionary* d);
// Opens editors for them, a little later.
void openeditors_restore(_jpatcher* document, _dictionary* d);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
