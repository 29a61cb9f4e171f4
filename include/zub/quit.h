// What is done before the program ends, and questions that the user has to answer first.
//
// Main thread, but for ouchstring.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Quit tasks run once, the newest first. Removing takes the newest one that fits.
void quittask_install(method function, void* argument);
void quittask_remove(method function);
void quittask_remove2(method function, void* argument);

// Asks all windows to close, then ends the program, unless one refuses.
void wind_quit(void);
void wind_allclean(void); // marks every patcher as not modified

// The answers of alerts.
enum {
    ADVISE_FIRST = 1,
    ADVISE_THIRD = 2,
    ADVISE_SECOND = 3,
};

// A warning with one button. Any thread: one from another thread is dropped while another waits.
void ouchstring(const char* format, ...) __attribute__((format(printf, 1, 2)));
// "Yes", "No" and "Cancel", which is the third.
long advise(const char* format, ...) __attribute__((format(printf, 1, 2)));
// The second and third button may be null. 0 without a message.
long advise_explain(const char* message, const char* explanation, const char* button1,
                    const char* button2, const char* button3);
// On a window: "Save", "Cancel" (the second) and "Don't Save".
long wind_advise(void* window, const char* format, ...) __attribute__((format(printf, 2, 3)));
long wind_advise_explain(void* window, const char* message, const char* explanation,
                         const char* button1, const char* button2, const char* button3);
void wind_nosave(void); // the next wind_advise can't save
void wind_nocancel(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
