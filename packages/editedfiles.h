// Files that windows show, before they are copied or moved on disk. Main thread.
#pragma once

#include <functional>
#include <set>
#include <string>

// By their paths on disk.
std::set<std::string> files_inwindows();
std::set<std::string> files_ineditors(); // texts: patchers can be told where their files go

// Asks whether to save edits of those for which `concerned` answers true: what is packed is what
// the disk has. False when the user cancels, or when one can't be saved.
bool save_editedfiles(const std::function<bool(const std::string& path)>& concerned);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
