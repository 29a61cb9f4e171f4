// What tests do with texts that tell of results.
#pragma once

#include <map>
#include <string>
#include <vector>

// With "now" wherever "old" stood, unless that is empty.
std::string replaced(std::string text, const std::string& old, const std::string& now);

// Of what has names: "name: value" where it is another one, and "name is gone".
std::vector<std::string> changed(const std::map<std::string, std::string>& before,
                                 const std::map<std::string, std::string>& now);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
