// What becomes one step of undo. Steps are begun and ended by messages and by `Transaction`
// (controller.h).
#pragma once

struct jpatchercontroller;

void free_transaction(jpatchercontroller* x); // that is open when the controller goes

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
