// Puts names and typed text into SQL. Any thread.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// For a LIKE pattern between single quotes, which like_escape has to follow.
std::string escape_forlike(std::string_view text);
const char* like_escape(std::string_view escaped); // " ESCAPE '\' ", or " " when it needs none

// For between quotes of the same kind.
std::string escape_singlequotes(std::string_view text);
std::string escape_doublequotes(std::string_view text);

std::vector<std::string> split(std::string_view text, std::string_view separator); // none is empty
std::string unquote(std::string text);                                             // of both kinds
void trim(std::string& text);
