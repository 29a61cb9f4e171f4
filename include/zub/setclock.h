// Settable clocks: time bases by name that objects like "setclock" drive. A null one stands for the
// scheduler.
#pragma once

#include "zub/clock.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct setclock setclock;

setclock* setclock_find(symbol* name); // null when the name is bound to none
void setclock_delay(setclock* x, struct clock* c, long delay);
void setclock_fdelay(setclock* x, struct clock* c, double delay);
void setclock_unset(setclock* x, struct clock* c);
long setclock_gettime(setclock* x);
double setclock_fgettime(setclock* x);
void setclock_getftime(setclock* x, double* time);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
