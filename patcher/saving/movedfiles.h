// When files come to lie elsewhere.
#pragma once

#include "zub/path.h"

struct _jpatcher;

// The collective that a device came in is gone, and what it held lies in folders now.
void jpatcher_leavevolume(_jpatcher* x, t_pathid volume);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
