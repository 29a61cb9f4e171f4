// The box "bpatcher". Main thread.
#pragma once

#include "zub/base.h"

#include <vector>

struct _dictionary;
struct _jbox;
struct _jpatcher;

// Edits made by hand in files that a box doesn't show any more, as messages let it show others.
// They go along where the box is made anew.
void bpatcher_keeppages(_jbox* box, _dictionary* d);
void bpatcher_bringbackpages(_jbox* box, _dictionary* d);

// The same for the list of open patchers, from which they come back after a crash: with those of
// all boxes in the document. False: there are none.
bool bpatcher_appendpages(_jpatcher* document, _dictionary* d);
void bpatcher_restorefiles(_jpatcher* document, _dictionary* d); // first: what each box showed
void bpatcher_restorepages(_jpatcher* document, _dictionary* d);
long bpatcher_countpages(); // of all documents

// The document closes: they become documents of their own, whose windows ask. The ids of these. So
// do edits that only undo still has, as those of a part whose box was deleted.
std::vector<symbol*> bpatcher_openpages(_jpatcher* document);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
