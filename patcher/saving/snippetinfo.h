// What a patcher's file says of the snippet that it holds: its name, tags, picture. Hangs on each
// patcher (patcher/records.h). snippets.h makes it.
#pragma once

#include "patcher/records.h"
#include "zub/jpatcher.h"

struct patchersnippet {
    patchersnippet() = default;
    ~patchersnippet();
    patchersnippet(const patchersnippet&) = delete;

    _dictionary* info = nullptr; // null for what isn't a snippet
};

inline _dictionary* patcher_snippetinfo(const _jpatcher* x) {
    return peek_record<patchersnippet>(x).info;
}

void patcher_takesnippetinfo(_jpatcher* x, _dictionary* d);
void patcher_beginsnippet(_jpatcher* x); // whose file has that kind of name, but says nothing
void patcher_appendsnippetinfo(_jpatcher* x, _dictionary* d);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
