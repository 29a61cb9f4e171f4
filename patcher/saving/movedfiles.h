// When files come to lie elsewhere.
#pragma once

#include "zub/path.h"

struct _jbox;
struct _jpatcher;

// Warns at the box that its patcher file won't be found by its name when the box is made again.
void warn_unlessfound(_jbox* box, const char* filename);

// The patcher was saved to this folder. What lay beside its old file, or in the collective that it
// came in, may not lie there.
void patcher_warnofmissing(_jpatcher* x, t_pathid folder, t_pathid before);

// The collective that a device came in is gone, and what it held lies in folders now.
void jpatcher_leavevolume(_jpatcher* x, t_pathid volume);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
