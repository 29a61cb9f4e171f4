// Processes that end in the middle.
#pragma once

// Ends the process at its n-th change of the disk (from 1): a write, or a name that comes, moves or
// goes. For a child of the test's process.
void end_at_disk_change(long n);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
