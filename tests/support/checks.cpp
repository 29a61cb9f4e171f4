// Functions tell in all tests when their callers break what they promise.
#include "kernel/checks.h"

static const bool s_on = g_checks = true;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
