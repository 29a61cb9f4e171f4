// The files of web pages. A page names its pictures, styles and scripts by where they lie beside
// it, so these go wherever it goes.
//
// Any thread. Paths are those of the disk.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

bool is_webpage(std::string_view name);
std::string name_inaddress(std::string_view address); // as it stands on disk

// The files that a page shows and links to, with what these name in turn: by their places below the
// folder of the page. `bring` may put each there before it is looked for.
std::vector<std::string>
files_ofpage(const std::string& page,
             const std::function<void(const std::string& below)>& bring = {});

// Puts them beside a copy of the page. What is there already stays.
void bring_pagefiles(const std::string& page, const std::string& copy);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
