// The long lists of a large JSON text, to be read piece by piece: the dictionaries of 10,000
// records take more memory than what is made of them, and leave nothing else in the processor's
// caches.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

struct jsonlist {
    std::string_view key;
    std::vector<std::string_view> ids;    // of the elements, which look like {"box": {"id": "a"}}
    std::vector<std::string_view> pieces; // some elements each, with the commas between them
};

// Takes those lists out of the object under `outer` which stand under the keys; where that is
// empty, out of the object that the text is. Returns the text with empty ones in their place; or
// nothing, when anything in the text isn't as JSON should be: then only reading it as a whole tells
// what is wrong.
std::string json_takelists(std::string_view text, std::string_view outer,
                           std::initializer_list<std::string_view> keys,
                           std::vector<jsonlist>& lists);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
