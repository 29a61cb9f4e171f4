// Questions about addresses, which the programs that show pages ask, too. Any thread.
#pragma once

#include <string_view>

bool is_page_link(std::string_view url); // "zub:" or "zubmessage:"
// Of a file, or of a server that runs on this machine. What others wrote may not command the
// program.
bool is_local_address(std::string_view url);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
