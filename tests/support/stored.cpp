/*
 * Compares text with what a file holds and tells the differences line by line, or writes the file
 * when the environment asks for that. Both texts are cut into lines and walked side by side; where
 * they part, the nearest place at which they agree again decides which lines went and which came.
 */
#include "tests/support/stored.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <limits>
#include <sstream>
#include <utility>

bool stores_anew() {
    return getenv("ZUB_STORE_ANEW") != nullptr;
}

std::string read_file(const std::filesystem::path& name) {
    std::ostringstream text;
    // A file that can't be opened reads as empty text, so all lines of the new text count as
    // differences.
    text << std::ifstream(name).rdbuf(); // no exception when it goes meanwhile, as threads' do
    return text.str();
}

std::vector<std::string> lines_of(const std::string& text) {
    std::vector<std::string> all;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);)
        all.push_back(line);
    return all;
}

// The lines that differ, each with those that it belongs to, and how many there are.
static std::pair<std::string, long> compare(const std::string& before, const std::string& after,
                                            long most) {
    constexpr long reach = 200;
    const std::vector<std::string> was = lines_of(before), is = lines_of(after);
    const long wasCount = (long)was.size(), isCount = (long)is.size();
    std::vector<std::string> above; // what the line belongs to
    std::string differences;
    long count = 0, a = 0, b = 0;
    const auto tell = [&](const char* sign, const std::string& line) {
        // Counting goes on past the limit, so the number is right even when the text stops early.
        if (++count > most)
            return;
        for (const std::string& each : above)
            differences += "  " + each + "\n";
        // Lines that follow under the same parents don't repeat them.
        above.clear();
        differences += sign + line + "\n";
    };
    const auto enter = [&](const std::string& line) {
        const size_t indent = line.find_first_not_of(' ');
        // Lines indented as far or further are done with: after "a", "  b" and "  c", only "a" and
        // "  c" are left.
        while (!above.empty() && above.back().find_first_not_of(' ') >= indent)
            above.pop_back();
        above.push_back(line);
    };
    while (a < wasCount || b < isCount) {
        if (a < wasCount && b < isCount && was[(size_t)a] == is[(size_t)b]) {
            enter(is[(size_t)b]);
            ++a, ++b;
            continue;
        }
        // The nearest lines that are the same again: what is before them went and came.
        long gone = wasCount - a, came = isCount - b;
        // The sum is how many lines are skipped in both texts together, k of them in the old one,
        // so the smallest change is found first. From B C to X C, a sum of 1 finds nothing; a sum
        // of 2 with k = 1 meets at C, which tells "- B" and "+ X". When nothing agrees within the
        // reach, the rest of both texts counts as changed.
        for (long sum = 1; sum < reach; ++sum)
            for (long k = std::max(0l, sum - (isCount - b - 1));
                 k <= std::min(sum, wasCount - a - 1); ++k)
                if (was[(size_t)(a + k)] == is[(size_t)(b + sum - k)]) {
                    gone = k;
                    came = sum - k;
                    // Ends the outer loop too.
                    sum = reach;
                    break;
                }
        for (; gone; --gone)
            tell("- ", was[(size_t)a++]);
        for (; came; --came)
            tell("+ ", is[(size_t)b++]);
    }
    return {differences, count};
}

std::string changes(const std::string& before, const std::string& after) {
    return compare(before, after, std::numeric_limits<long>::max()).first;
}

void expect_stored(const std::filesystem::path& file, const std::string& now) {
    // The test passes without a comparison then.
    if (stores_anew()) {
        std::ofstream(file) << now;
        return;
    }
    const auto [differences, count] = compare(read_file(file), now, 20);
    EXPECT_EQ(count, 0) << file << " (ZUB_STORE_ANEW=1 writes it anew)\n" << differences;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
