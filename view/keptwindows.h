// Windows that the user can't close.
#pragma once

#include <cstdint>

extern int8_t g_zub_nopclose; // those of documents, until the program ends

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
