// Puts the patchers' functions where the kernel asks for them.
#pragma once

void patcher_fillupcalls();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
