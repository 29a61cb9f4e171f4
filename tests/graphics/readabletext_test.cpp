/*
 * Checks that UTF-8 passes unchanged, that a byte which isn't UTF-8 is read as a letter of an
 * older encoding, that null gives empty texts, and that only titles bring back the colon and
 * backslash.
 */
#include "graphics/readabletext.h"

#include <gtest/gtest.h>

TEST(ReadableTexts, MayComeFromOldFilesAndFromDisks) {
    const struct {
        const char *text, *readable, *title;
    } cases[] = {
        {nullptr, "", ""},
        {"gr\xc3\xbcn", "gr\xc3\xbcn", "gr\xc3\xbcn"},
        {"gr\xfcn", "gr\xc3\xbcn", "gr\xc3\xbcn"}, // of an old file
        {"a\xef\x80\xba"
         "b\xef\x81\x9c"
         "c",
         "a\xef\x80\xba"
         "b\xef\x81\x9c"
         "c",
         "a:b\\c"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(readable_text(c.text).toStdString(), c.readable);
        EXPECT_EQ(readable_title(c.text).toStdString(), c.title);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
