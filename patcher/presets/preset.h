// The preset box, which keeps the states of other objects.
#pragma once

extern "C" void* vpreset_new(long number); // as old files make it

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
