// What the first bytes of a file tell about its type. Any thread.
#pragma once

void filesniffers_init(); // those for the usual types
void filesniffers_clear();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
