// The colours of a host application, which objects in its devices take on. Main thread.
#pragma once

#include "zub/parameter.h"

extern "C" {
void param_global_init();
void param_global_free(); // when the program ends
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
