// Calls a function when something in a folder changes. One inotify instance serves the process.
//
// Any thread may start and stop. The function runs on the notification thread with the lock held:
// it may only set a clock or the like. Once foldernotice_stop returns, it runs no more.
#pragma once

#include <string>

struct foldernotice;

// With a name, which is the one on disk: only for that file, and also while it is being written.
// Null when the system refuses; `code` is its error number then. `data` stays the caller's.
foldernotice* foldernotice_start(const std::string& folder, const std::string& name,
                                 void (*changed)(void* data), void* data, int* code);
// Whether the folder was moved or deleted: another one may stand in its place, unheard.
bool foldernotice_left(const foldernotice* notice); // null is fine, here and below
void foldernotice_stop(foldernotice* notice);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
