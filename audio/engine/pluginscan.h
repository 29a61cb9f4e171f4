// Finds out which audio plug-ins there are: at start-up the new ones, and all when the user asks.
// A program of its own looks into each, so none can take this one down.
#pragma once

// Main thread.
void pluginscan_init();
void pluginscan_stop();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
