/*
 * Parses version texts and checks their order, their parts and which texts are refused. A small
 * holder parses on construction and frees the record when it goes out of scope, so strings in the
 * record may be used just as long as the holder lives.
 */
#include "zub/semver.h"

#include <gtest/gtest.h>

#include <string>

namespace {

struct Version {
    explicit Version(const std::string& text) : result(semver_parse(text.c_str(), &record)) {}
    ~Version() { semver_free(&record); }
    // A copy would share the strings of the record, and both destructors would free them.
    Version(const Version&) = delete;

    // The record has to be declared before the result: members are initialized in this order, and
    // parsing fills the record while the result is being initialized. The other way round, the
    // empty braces would wipe out what was parsed.
    semver record = {};
    long result;
};

} // namespace

TEST(SemanticVersions, AreOrderedByTheirRules) {
    // Numeric parts compare by value, so beta.2 comes before beta.11, and they come before parts
    // with letters, so 11 precedes 1x. A version with a prerelease precedes the one without.
    const char* ascending[] = {
        "0.9",
        "1.0.0-1",
        "1.0.0-2",
        "1.0.0-20261226",
        "1.0.0-20261226103000",
        "1.0.0-alpha",
        "1.0.0-alpha.1",
        "1.0.0-alpha.beta",
        "1.0.0-beta",
        "1.0.0-beta.2",
        "1.0.0-beta.2.1",
        "1.0.0-beta.2.10",
        "1.0.0-beta.2.x",
        "1.0.0-beta.10.1",
        "1.0.0-beta.11",
        "1.0.0-beta.1x.5",
        "1.0.0-beta.2x.1",
        "1.0.0-rc.1",
        "1.0.0",
        "1.0.1",
        "1.2.0",
        "1.10.0",
        "2",
    };
    const int count = std::size(ascending);
    for (int i = 0; i < count; ++i)
        for (int j = 0; j < count; ++j) {
            const Version a(ascending[i]), b(ascending[j]);
            // The place in the list gives the expected sign: i = 3 and j = 1 give 1, equal places
            // give 0.
            EXPECT_EQ(semver_compare(a.record, b.record), (i > j) - (i < j))
                << ascending[i] << " " << ascending[j];
        }
    // Build metadata and leading zeros do not affect the order.
    for (const auto& [a, b] : {std::pair{"1.2.3+a", "1.2.3+b"}, {"1.0.0-01", "1.0.0-1"}})
        EXPECT_EQ(semver_compare(Version(a).record, Version(b).record), 0) << a;
}

TEST(SemanticVersions, AreReadWithTheirParts) {
    const Version whole("1.2.3-rc.1+build-7");
    EXPECT_EQ(whole.result, 0);
    EXPECT_STREQ(whole.record.prerelease, "rc.1");
    EXPECT_STREQ(whole.record.metadata, "build-7");
    EXPECT_EQ(Version("1.2.3+build-7").record.prerelease, nullptr);

    // Missing or empty numbers count as 0, so "1..2" is 1.0.2.
    const struct {
        std::string text;
        int major, minor, patch;
    } valid[] = {
        {"", 0, 0, 0},          {"1", 1, 0, 0},         {"1..2", 1, 0, 2},
        {"1.2.3.4.5", 1, 2, 3}, {"1.2.3.4.x", 1, 2, 3}, {std::string(49, '0') + "7", 7, 0, 0},
    };
    for (const auto& c : valid) {
        const Version version(c.text);
        EXPECT_EQ(version.result, 0) << c.text;
        EXPECT_EQ(version.record.major, c.major) << c.text;
        EXPECT_EQ(version.record.minor, c.minor) << c.text;
        EXPECT_EQ(version.record.patch, c.patch) << c.text;
    }
    for (const std::string& text :
         {std::string("1.2.x"), std::string("1.2a"), std::string("1 2"), std::string("1_2"),
          std::string("1.2.3.x"), std::string(51, '0'), "1-" + std::string(254, 'a')})
        EXPECT_EQ(Version(text).result, -1) << text;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
