/*
 * Makes texts and named values comparable in tests: one function puts one substring in place of
 * another, the other lists in what two maps differ.
 */
#include "tests/support/texts.h"

// The search goes on behind what was put in, so an "old" inside "now" is not found again: "aa"
// with "a" for "ab" gives "abab" and ends.
std::string replaced(std::string text, const std::string& old, const std::string& now) {
    if (!old.empty())
        for (size_t at = 0; (at = text.find(old, at)) != text.npos; at += now.size())
            text.replace(at, old.size(), now);
    return text;
}

std::vector<std::string> changed(const std::map<std::string, std::string>& before,
                                 const std::map<std::string, std::string>& now) {
    std::map<std::string, std::string> all = before;
    // insert leaves names that are already there alone, so the union holds each name once, in
    // sorted order. It may hold the old value, which is why the lines below take theirs from "is".
    all.insert(now.begin(), now.end());
    std::vector<std::string> lines;
    for (const auto& [name, value] : all) {
        const auto was = before.find(name), is = now.find(name);
        if (is == now.end())
            lines.push_back(name + " is gone");
        else if (was == before.end() || was->second != is->second)
            lines.push_back(name + ": " + is->second);
    }
    return lines;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
