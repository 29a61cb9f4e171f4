// The classes that people place in patchers, and what they share.
#pragma once

#include "zub/base.h"

void cycle_initclass();
void dac_initclass();
void snapshot_initclass();
void sfplay_initclass();
void playlist_initclass();
void vst_initclass();

// The argument at a place, before the first "@name"; `standard` when there is none.
double argument(long argc, atom* argv, long index, double standard);
void give_assistance(char* text, const char* what);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
