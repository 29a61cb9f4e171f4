// What is kept of open patchers to bring them back after a crash: their files, windows and the logs
// of their unsaved edits. Main thread.
#pragma once

#include "kernel/object/watch.h"
#include "patcher/walkedpatcher.h"
#include "zub/jpatcher.h"

#include <string>
#include <vector>

extern "C" {
// Of a document with a window; else nothing is added.
void jpatcher_getzubworkspacedata(_jpatcher* x, _dictionary* d);

// Opens what such a dictionary tells of, or, without `restore`, deletes the logs that it names.
void jpatcher_restorefromzubworkspace(_dictionary* d, long restore);
// Whether that opens nothing, as the file that the edits build on isn't there.
bool jpatcher_restorelacksfile(_dictionary* d);
// Into a patcher that was opened.
void jpatcher_restorefromzubworkspace_initpatcher(_jpatcher* x, _dictionary* d);
// Each new patcher inside another one asks whether something is kept for it.
void jpatcher_restorefromzubworkspace_initsubpatcher(_jpatcher* x);
void jpatcher_notifyzubworkspacechange(_jpatcher* x);
}

// The windows of a patcher in a box, and of those inside it, outlast the patcher: while this lives,
// the box may read its file anew. The window in which somebody works stays in front.
class KeptWindows {
public:
    explicit KeptWindows(_jpatcher* x);
    ~KeptWindows();
    KeptWindows(const KeptWindows&) = delete;

private:
    struct entry {
        std::string path;
        struct _dictionary* views;
    };
    static long add(_jpatcher* x, KeptWindows* kept);

    _jpatcher* const top;
    const WalkedPatcher walked;
    const ObjectWatch front; // the window
    std::vector<entry> entries;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
