// Puts names and typed text into SQL, and takes typed text apart. Any thread.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

// For a LIKE pattern between single quotes, which like_escape has to follow.
std::string escape_forlike(std::string_view text);
const char* like_escape(std::string_view escaped); // " ESCAPE '\' ", or " " when it needs none

// Append "column LIKE 'startword%'" for an escaped word. The second one does it for each of the
// starts and for a word behind an underscore, joined by OR, without a blank at the end.
void append_like(std::string& sql, const char* column, const char* start, const std::string& word);
void append_likes(std::string& sql, const char* column, std::initializer_list<const char*> starts,
                  const std::string& word);

// What stands behind LIKE for all that lies in a folder.
std::string like_folder(const std::string& folder);

// For between quotes of the same kind.
std::string escape_singlequotes(std::string_view text);
std::string escape_doublequotes(std::string_view text);

std::vector<std::string> split(std::string_view text, std::string_view separator); // none is empty
std::string unquote(std::string text);                                             // of both kinds
void trim(std::string& text);

std::string lowercase(std::string text); // ASCII letters only
// Whether the text, or a word behind a blank in it, begins so. The start is in lower case.
bool has_word(const std::string& text, const std::string& start);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
