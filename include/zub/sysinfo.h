// The machine, the process and the user's language.
//
// Any thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

void sysinfo_acquire(void);    // reads the application's name; once, at start-up
void sysinfo_getappname(void); // binds it to "__#appname#__"

// "Linux", its kernel's release and the machine. The text lasts until the next call.
const char* sysinfo_getosversionstring(void);
// The version that packages ask for. It says nothing about the kernel.
void sysinfo_getosversion(long* major, long* minor, long* patch);
void sysinfo_gestalt_get_sysvers(long* major, long* minor, long* patch);
long sysinfo_gestalt_get_sysv(void);             // two decimal digits a byte
symbol* sysinfo_gestalt_get_systemversion(void); // as text
long sysinfo_gestalt_get_pid(void);
symbol* sysinfo_gestalt_get_processname(void);
long sysinfo_gestalt_get_processorcount(void);
long sysinfo_gestalt_get_physicalmemory(void); // bytes
symbol* sysinfo_gestalt_get_hostname(void);
// The caller's: strings, the program first, and an entry for each variable.
struct _atomarray* sysinfo_gestalt_get_arguments(void);
struct _dictionary* sysinfo_gestalt_get_environment(void);

// Permission to record from the microphone ("soun") or a camera ("vide"). Nobody has to ask here:
// it is always given, and a request says nothing.
void avauthchecker_init(void);
long avauthchecker_hasauthorizationformediatype(symbol* mediatype);
long avauthchecker_hasrequestedauthorizationformediatype(symbol* mediatype);
void avauthchecker_requestaccessformediatype(void* x, symbol* mediatype);
// The same for the microphone.
long avauthchecker_hasaudioauthorization(void);
long avauthchecker_hasrequestedaudioauthorization(void);
void avauthchecker_requestaudioauthorization(void* x);
void avauthchecker_warnaudiocapturedenied(void); // does nothing

void sparkle_checkforupdates(void); // does nothing

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
