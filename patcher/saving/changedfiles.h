#pragma once

struct _jpatcher;

// A part of another patcher is read from its file again, once it counts as saved. Main thread.
void jpatcher_giveupedits(_jpatcher* x);

// Takes away the notice that parts keep their edits, once none of them differs from a newer file.
void parts_withdrawkept(_jpatcher* top);

// False while another program writes it. The console says what is wrong.
bool patcherfile_iswhole(const char* name, short path);

// Whether its file is there, and holds a whole patcher that can be read just now.
bool jpatcher_canreread(_jpatcher* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
