// Some tests run themselves once more in another process, by name. There the shard that this run
// may be would leave them out, and they would pass without having run.
#include <gtest/gtest.h>

#include <cstdlib>

namespace {
struct WholeProcesses : testing::Environment { // set up once the tests of this shard are chosen
    void SetUp() override {
        unsetenv("GTEST_TOTAL_SHARDS");
        unsetenv("GTEST_SHARD_INDEX");
    }
};
} // namespace

[[maybe_unused]] static testing::Environment* const s_whole =
    testing::AddGlobalTestEnvironment(new WholeProcesses);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
