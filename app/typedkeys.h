// The object that tells others of each typed key.
#pragma once

#include "zub/keys.h"

extern "C" {
long global_eventnotifier_init(); // 1 when it stands
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
