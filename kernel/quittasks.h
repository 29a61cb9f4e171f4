// Quit tasks: see zub/quit.h for how they are installed.
#pragma once

#include "zub/quit.h"

extern "C" void quittask_exec(); // runs and forgets them all

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
