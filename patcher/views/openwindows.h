// The patchers that have windows. Main thread.
#pragma once

#include "zub/jpatcher.h"

#include <functional>
#include <string>
#include <vector>

// The first window, from the last one opened on, for which the test answers true: its patcher.
_jpatcher* patcher_inwindow(const std::function<bool(_jpatcher* x, void* window)>& test);

// A file that a window shows, by its path on disk.
struct shownfile {
    std::string path;
    object* document; // that shows it: a view, or a text editor
    void* window;
};
std::vector<shownfile> files_shown();

// Shows the file that an object comes from. It opens unlocked, as people go there to edit it. With
// `reuse` an open one comes to the front.
void patcher_openfile(object* user, symbol* name, short path, uint32_t type, bool reuse);

extern "C" {
// A document with this file. Any folder when `path` is 0.
_jpatcher* jpatcher_windowalreadyopen(symbol* filename, long path);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
