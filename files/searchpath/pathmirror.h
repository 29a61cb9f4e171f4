// The search path of a program that is controlled from another one.
#pragma once

extern "C" {
void remotezubpathsync_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
