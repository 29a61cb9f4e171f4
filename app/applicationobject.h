// The application as the kernel sees it: the object bound to "zubapplication", which owns the pump
// and runs nested event loops.
#pragma once

#include "zub/base.h"

extern "C" {
struct zubapplication;
extern zubapplication* s_the_app; // null before start-up has ended and after shut-down has begun

void zubapplication_init();

// The wake-up callbacks of the queues and the scheduler. Any thread, at any time.
void zubapplication_triggerscheddequeue();
void zubapplication_triggersysqelemdequeue();
void zubapplication_triggerschedpoll();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
