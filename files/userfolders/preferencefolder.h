// The folder where modules keep their small files, and text preferences: files of messages that are
// sent when they are read.
//
// Any thread may ask where folders are; all else is for the main thread.
#pragma once

#include "zub/textpreferences.h"

// The folder, among those of all programs, that holds what belongs to the maker's products.
constexpr char MAKER[] = "Velloc";

extern "C" {
// The program's own, made for a file that is about to be saved there. Posts an error without it.
long preferences_savefolder(const char* name, t_pathid* id);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
