// Snippets: files with boxes to drop into a patcher, and what is known about them: their name,
// tags, a picture.
#pragma once

#include "zub/jdrag.h"

typedef struct _dictionary _dictionary;

extern "C" {
// Describes boxes, or all of the patcher, as files of snippets do. Without a view: the first one.
long jpatcher_getsnippetinfo(void* patcher, void* view, _dictionary* info, long count, atom* boxes);

// --- Dropping files

long jpatcher_wantsdrag_snippet(void* patcher, _jdrag* drag); // 1 when it may be dropped there
long jpatcher_snippet_drop(void* patcher, _jdrag* drag, long index, void* view, const char* file);
void jpatcher_drag_url(void* patcher, _jdrag* drag, long index);
long jpatcher_wantsdrag_url(void* patcher, _jdrag* drag, long index, void* text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
