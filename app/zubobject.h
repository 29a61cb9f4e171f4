// The object bound to "zub": messages to it are messages to the application, and its attributes are
// the application's settings, the preferences among them.
#pragma once

#include "zub/base.h"

extern "C" {
void m_obj_init(); // early at start-up, after the object system
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
