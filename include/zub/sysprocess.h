// Other processes: starting, finding, watching and ending them. Any thread, but for what concerns
// windows.
//
// Identifiers below 1 name no process: every function refuses them.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Starts a program, or the one in a bundle. Arguments are parted by blanks. Double quotes, or a
// backslash before each, keep blanks inside one; empty arguments are dropped. The identifier of the
// process; 0: there is no such program, -1: it can't be started.
long sysprocess_launch(const char* path, const char* arguments);
long sysprocess_launch_withflags(const char* path, const char* arguments, long flags); // unused
// Into a buffer of PATH_NAME_SIZE bytes. 1 for a bundle, whose program may be missing (empty).
long sysprocess_execpath(const char* path, char* program);

// Ends a process at once. 0 for one that this process started; -1 for others, though they end, too.
long sysprocess_kill(long pid);
long sysprocess_isrunning(long pid);
// The status of a child that has ended is handed out once.
long sysprocess_isrunning_with_returnvalue(long pid, int* status);
long sysprocess_getid(const char* path); // 0: nobody runs it
long sysprocess_getcurrentid(void);
// The program's file, for sysmem_freeptr, or null. The result is always -1.
long sysprocess_getpath(long pid, char** path);
long sysprocess_fitsarch(long pid); // not 0 for 64 bits

long sysprocess_activate(long pid); // brings its front window forward; -1: it has none
long sysprocess_isfront(void);

// An object that calls callback(argument) once the process has ended, on a thread of its own.
// Freeing it before keeps it from calling.
void* sysprocesswatcher_new(long pid, method callback, void* argument);
void sysprocesswatcher_initclass(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
