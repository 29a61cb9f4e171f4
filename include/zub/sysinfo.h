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

// Permission to record. Nobody has to ask here: it is always given.
void avauthchecker_init(void);
long avauthchecker_hasaudioauthorization(void);
long avauthchecker_hasrequestedaudioauthorization(void);
void avauthchecker_requestaudioauthorization(void* x);

#ifdef __cplusplus
}
#endif
