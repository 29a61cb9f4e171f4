// How the engine is found, started and ended. What the rest of the program asks of it stands in
// web/cweb.h.
//
// Main thread.
#pragma once

#include "web/cweb.h"

extern "C" {
bool zub_cef_isavailable(); // looks for its program, once
// Gets it ready: its process starts with the first page. 0, or -1 when it isn't available.
long zub_cef_startup();
void cweb_initclass(const char* name); // of the box
void zubcefbrowser_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
