// The device of a host application that a patcher runs in.
#pragma once

#include "zub/base.h"

struct _dictionary;
struct _jpatcher;

extern "C" {
void* jpatcher_get_plugdevice(void* patcher, void** device); // or null, as `device` may be
long jpatcher_is_in_rondo(void* patcher);
long jpatcher_is_in_zubtilde(void* patcher);
long jpatcher_count_in_rondo();        // how many there are, with those inside others. Main thread
long jpatcher_holdskdev(_jpatcher* x); // a device's own patcher, with its project
// What the file says of a device whose patcher is being loaded; else null.
_dictionary* patcher_deviceinfo(_jpatcher* x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
