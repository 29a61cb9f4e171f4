// Patchers and their files: one watcher for each file, whoever shows it. Main thread.
#pragma once

struct _jpatcher;

// Whether the file of the document in which the patcher is was last written here: by another window
// or copy of it.
bool jpatcher_fileiswrittenhere(_jpatcher* x);

extern "C" {
void filewatchermanager_initclass();
void filewatcherclient_initclass();
void* filewatcherclient_new(void* owner, long path, const char* name);
void filewatcherclient_start(void* client);
void filewatcherclient_stop(void* client);
void filewatcherclient_notifyothers(void* client); // of the same file, which changed
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
