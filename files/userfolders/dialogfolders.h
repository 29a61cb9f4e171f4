// The folders of file dialogs, kept from one run of the program to the next, and switches that
// messages to "zub" set.
#pragma once

#include "zub/filedialog.h"

extern "C" {
extern long g_zub_testing_dialogsuppress; // no dialog is shown: all count as cancelled
extern int8_t g_zub_setdlgtofilepath;     // save dialogs start in the document's folder

void fileutils_init();
void fileutils_saveprefs();
void fileutils_setdialogpath(void* zub, symbol* key, symbol* folder);
void fileutils_savedialogpath(uint32_t key, t_pathid folder, char cancelled);
long fileutils_getdialogpath(uint32_t key, t_pathid* folder); // -1 when there is none

// What the loader of a device file says about it, to whoever runs below that loader; else null.
struct _dictionary* fileutils_get_kdev_info();
// Whether a patcher is the one of the device file that is being loaded: the first that asks. Null
// takes that answer back, and asks whether one is being loaded at all.
long fileutils_is_lowload_kdev(void* patcher);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
