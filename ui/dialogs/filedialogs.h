// The dialogs for files and folders. They are the framework's own, as the desktop's may be missing.
//
// Main thread. They run an event loop. 0 when something was chosen, else the outputs stay as they
// were. Type 'fold' among the types stands for folders; no types (a count of -1) for every file.
#pragma once

#include "zub/base.h"

#include <cstdint>

struct _linklist;

bool has_display(); // without one, every dialog counts as cancelled

long filedialog_open(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
                     short start, const char* message, const char* prompt);
long filedialog_save(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
                     short start, const char* proposed, const char* prompt, const char* message,
                     long autosuffix);
long filedialog_folder(short* path, short start);
// A list of chosenfile, which frees them; null when nothing was chosen.
long filedialog_several(_linklist** list, short start, const uint32_t* types, long count,
                        bool files, bool folders);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
