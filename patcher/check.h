// Finds faults in a patcher's own books. It walks through everything: for tests, after each step.
#pragma once

#include "zub/jpatcher.h"

#include <string>

// What doesn't agree among the boxes, ids, names and cords of the patcher and of those inside it, a
// line for each; empty when all is well. Main thread.
std::string patcher_check(_jpatcher* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
