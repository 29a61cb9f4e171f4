// What a window says in its bar after a crash, until the edits that came back are undone.
#pragma once

constexpr char restored_notice[] = "Unsaved changes were restored! Revert or undo to rollback.";

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
