// For tests that need the running kernel: starts it once for the whole program, and collects the
// lines that it posts.
//
//     using Registry = KernelTest;
//     TEST_F(Registry, RefusesASecondNameSpace) {
//         ...
//         EXPECT_EQ(posted(), "object_register: object already registered in ...");
#pragma once

#include "tests/support/start_kernel.h"
#include "zub/base.h"

#include <gtest/gtest.h>

#include <string>

class KernelTest : public testing::Test {
protected:
    void SetUp() override;
    void TearDown() override;

    // The lines since the last call (or the start of the test), joined by line feeds.
    std::string posted();
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
