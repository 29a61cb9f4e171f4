// Which data a file gets when two open ones have some under one name: see include/zub/saving.h.
#pragma once

#include <string>

struct _jpatcher;

// Those that the patcher's file has, as "coll songs", while others are open, which a clock or a
// device has changed from here. Empty: there are none about which nobody has decided.
std::string shareddata_undecided(_jpatcher* x);
void shareddata_decide(_jpatcher* x, bool own); // about these

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
