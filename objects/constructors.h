// The constructor object "#N": what old patcher files send it makes a box. Here are the
// constructors that only it calls.
#pragma once

#include "zub/base.h"

extern "C" {
void* real_new(double value);
void* unpack_new(symbol* name, long argc, atom* argv);
void* swap_new(symbol* name, long argc, atom* argv);
void* fswap_new(symbol* name, long argc, atom* argv);
void* select_new(symbol* name, long argc, atom* argv);
void* stripnote_new();
void* opened_new(symbol* type, symbol* file);
void* qpicture_new(symbol* name, long argc, atom* argv);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
