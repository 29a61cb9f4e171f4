// The files of web pages. A page names its pictures, styles and scripts by where they lie beside
// it, so these go wherever it goes.
//
// Any thread. Paths are those of the disk.
#pragma once

#include <string>
#include <string_view>
#include <vector>

bool is_webpage(std::string_view name);

// What the text of a page, a style or a script may name, from its own folder. Words that look like
// files are among it.
std::vector<std::string> names_inpage(std::string_view text);

// The files that a page shows and links to, with what these name in turn: by their places below the
// folder of the page.
std::vector<std::string> files_ofpage(const std::string& page);

// Puts them beside a copy of the page. What is there already stays.
void bring_pagefiles(const std::string& page, const std::string& copy);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
