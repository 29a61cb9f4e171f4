#pragma once

struct _jpatcher;

// A part of another patcher is read from its file again, once it counts as saved. Main thread.
void jpatcher_giveupedits(_jpatcher* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
