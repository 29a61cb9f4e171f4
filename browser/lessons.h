// The lessons that packages bring.
#pragma once

extern "C" {
void lessonbrowser_harvestlessons(); // looks for all of them again
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
