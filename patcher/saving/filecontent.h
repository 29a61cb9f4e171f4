// What a patcher's file holds, on its way to the file.
#pragma once

#include "zub/jpatcher.h"

// As jpatcher_appendtodictionary, only to be written as JSON: boxes and cords are text already.
// Holding them all as dictionaries at once takes twenty times as much memory as their file.
long jpatcher_appendforfile(_jpatcher* x, _dictionary* target);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
