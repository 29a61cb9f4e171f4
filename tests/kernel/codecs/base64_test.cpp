/*
 * Encodes bytes as base64 with and without line ends, checks the size of the text and decodes it
 * again to the same bytes.
 */
#include "tests/support/kernel.h"
#include "zub/base64.h"
#include "zub/sysmem.h"

using Base64 = KernelTest;

TEST_F(Base64, GivesBytesBack) {
    std::string all(256, 0);
    for (size_t i = 0; i < all.size(); ++i)
        all[i] = (char)i;
    // 100 bytes make 34 groups of 4 letters, so 136 and the zero are 137; line ends add 3. For 256
    // bytes it is 86 groups, 345, and 6 more.
    const struct {
        std::string bytes;
        int32_t length, with_lines; // of the text and its zero
    } cases[] = {
        {"", 1, 1},
        {"abc", 5, 6},
        {all.substr(0, 100), 137, 140},
        {all, 345, 351},
    };
    for (const auto& c : cases)
        for (const long lines : {0, 1}) {
            char* text = nullptr;
            int32_t length = 0, count = 0;
            void* bytes = nullptr;
            ASSERT_EQ(b64_doencode(c.bytes.data(), (long)c.bytes.size(), &text, &length, lines), 0);
            EXPECT_EQ(length, lines ? c.with_lines : c.length);
            // The length counts the closing zero, which is no part of the code.
            ASSERT_EQ(b64_dounencode(text, length - 1, &bytes, &count, lines), 0);
            EXPECT_EQ(std::string((char*)bytes, (size_t)std::max(count, 0)), c.bytes);
            sysmem_freeptr(bytes);
            sysmem_freeptr(text);
        }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
