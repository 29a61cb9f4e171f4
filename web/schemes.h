// Questions about addresses, which the programs that show pages ask, too. Any thread.
#pragma once

#include <string_view>

bool is_page_link(std::string_view url); // "zub:" or "zubmessage:"
// Of a file, or of a server that runs on this machine. What others wrote may not command the
// program.
bool is_local_address(std::string_view url);

// Who wrote a page, strangers first. One with parts of several is the first one's.
enum class Author { web, machine, file };

Author author_of(std::string_view url);

// Whether a page may lead there, whatever the road: a link, a script, a form, a frame, a new
// window, a redirection or a reload. What the patcher asks for goes anywhere. Beyond this, a
// stranger's page has no server of this machine in a frame; only the engines know what is one.
bool may_lead(Author page, std::string_view url);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
