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

#ifdef __cplusplus
}
#endif
