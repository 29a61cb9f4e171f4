// Folders that are away for a while, such as those of a drive. Main thread.
#pragma once

#include <string>

// Calls `back` with the path, soon after there is a folder on disk: once, however often this one
// has asked for it.
void await_folder(const std::string& path, void (*back)(const std::string& path));

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
