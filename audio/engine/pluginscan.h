// Finds out which audio plug-ins there are: at start-up the new ones, and all when the user asks.
// A program of its own looks into each, so none can take this one down.
#pragma once

#include <string>

// Main thread.
void pluginscan_init();
void pluginscan_stop();

// Looks into a plug-in of which nobody knows whether it can be loaded. That may take long.
void pluginscan_begin(const std::string& file);
bool pluginscan_isat(const std::string& file); // also as one of all
bool pluginscan_runs();                        // it may find more
void pluginscan_settold(void (*told)());       // who hears each time that it got on

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
