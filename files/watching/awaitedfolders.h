// Folders that are away for a while, such as those of a drive. Main thread.
#pragma once

#include <functional>
#include <string>

// Calls `back` once, soon after there is a folder at the path, on disk. Somebody may await it
// already: then this one isn't called.
void await_folder(const std::string& path, std::function<void()> back);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
