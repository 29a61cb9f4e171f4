// What the system tells about itself and this process. `zub/sysinfo.h` hands the same to externals.
//
// Any thread.
#pragma once

#include "zub/base.h"

extern "C" {
void cocoa_utils_get_sysvers(long* major, long* minor, long* patch);
long cocoa_utils_get_sysv();
symbol* cocoa_utils_get_systemversion();
long cocoa_utils_get_pid();
symbol* cocoa_utils_get_processname();
long cocoa_utils_get_processorcount();
long cocoa_utils_get_physicalmemory(); // bytes
symbol* cocoa_utils_get_hostname();
// The caller's.
struct _atomarray* cocoa_utils_get_arguments();
struct _dictionary* cocoa_utils_get_environment();

long cocoa_utils_getscrollbarpreference(); // 1: they always show. The desktop has no such setting
long cocoa_utils_pasteboardchangenumber(); // another one after each change of the clipboard
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
