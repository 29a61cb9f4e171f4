/*
 * Text is compressed, altered the way it might be on its travels, and unpacked again to see
 * whether it comes back whole or is refused. packed() and unpacked() wrap the handle-based calls
 * so that tests deal only in strings, and long_text() supplies enough data to fill many lines.
 * Refused input must give -1 and leave the result empty.
 */
#include "tests/support/kernel.h"
#include "tests/support/texts.h"
#include "zub/compression.h"

#include <algorithm>
#include <string>

using CompressedText = KernelTest;

namespace {
// Owns a handle for one call's output and frees it at the end of the scope, also when a check
// fails.
struct Text {
    sysmem_handle handle = sysmem_newhandle(0);
    ~Text() { sysmem_freehandle(handle); }
    // An empty handle has no text to read. Otherwise the content is read up to its first zero
    // byte, so it has to be terminated.
    std::string get() const { return sysmem_handlesize(handle) ? *handle : ""; }
};
} // namespace

static std::string packed(const std::string& text, bool framed = true) {
    Text result;
    (framed ? compression_compressjson
            : compression_compressjson_headless)(text.c_str(), (long)text.size(), result.handle);
    return result.get();
}

// Returns the output even after a failure, so that callers can check that nothing was left in it.
static std::string unpacked(const std::string& text, long expected = 0) {
    Text result;
    EXPECT_EQ(compression_decompressjson(text.c_str(), (long)text.size(), result.handle), expected);
    return result.get();
}

// The numbers jump about (0, 7919, 5831 and so on) and repeat only after 10007 items, which keeps
// the packed form long. The JSON is never closed, so the round trip also shows that the text
// needn't be complete JSON.
static std::string long_text() {
    std::string text = "{ \"boxes\" : [ ";
    for (int i = 0; i < 20000; ++i)
        text += std::to_string(i * 7919 % 10007) + ", ";
    return text;
}

TEST_F(CompressedText, HasShortLinesBetweenMarkers) {
    const std::string text = packed(long_text());
    EXPECT_TRUE(text.starts_with("<pre><code>\r----------begin_zub5_patcher----------\r"));
    EXPECT_TRUE(text.ends_with("\r-----------end_zub5_patcher-----------\r</code></pre>\r"));
    size_t longest = 0;
    for (size_t start = 0, end; (end = text.find('\r', start)) != text.npos; start = end + 1) {
        EXPECT_GT(end, start); // no empty line
        longest = std::max(longest, end - start);
    }
    // The marker lines have 38 characters, so the longest line is one of data, and it must be
    // exactly 60 long.
    EXPECT_EQ(longest, 60u);
}

// Forums, mails and editors put things around and between the lines.
TEST_F(CompressedText, SurvivesWhatPeopleDoToIt) {
    // The short text and the long one go through the same changes.
    for (const std::string& text : {std::string("{}"), long_text()}) {
        const std::string sent = packed(text);
        const struct {
            const char* what;
            std::string got;
        } cases[] = {
            {"as it was", sent},
            {"other line ends", replaced(sent, "\r", "\r\n")},
            {"one line", replaced(sent, "\r", " ")},
            {"quoted in a reply",
             "> Look at this:\n> " + replaced(sent, "\r", "\n> ") + "\nThanks!"},
            {"indented, in quotes", "\"\t" + replaced(sent, "\r", "\n\t ") + "\""},
            {"without markup",
             replaced(replaced(sent, "<pre><code>\r", ""), "</code></pre>\r", "")},
        };
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what);
            EXPECT_EQ(unpacked(c.got), text);
        }
        Text result;
        const std::string bare = packed(text, false);
        // The headless form has no line breaks, and its own call unpacks it without markers.
        EXPECT_EQ(bare.find('\r'), bare.npos);
        compression_decompressjson_headless(bare.c_str(), (long)bare.size(), result.handle);
        EXPECT_EQ(result.get(), text);
    }
}

TEST_F(CompressedText, IsKnownByItsMarker) {
    const std::string marker = "----------begin_zub5_patcher----------";
    const auto known = [](const std::string& text) {
        return compression_istextcompressedjson(text.c_str(), (long)text.size());
    };
    EXPECT_EQ(known("-----" + marker + "\n"), 1); // more hyphens than needed
    EXPECT_EQ(known(marker), 0);                  // nothing follows
    EXPECT_EQ(known("{}"), 0);
    EXPECT_EQ(compression_istextcompressedjson(nullptr, 5), 0);
    EXPECT_EQ(unpacked("{}", -1), "");
}

// The text says how long it is, and may lie.
TEST_F(CompressedText, IsNotBelievedWhenDamaged) {
    // Headless text starts with the size, followed by a dot and the data. Keeping everything from
    // the dot on allows another size to be put in front of intact data.
    const std::string marker = "----------begin_zub5_patcher----------\r",
                      good = packed("{}", false);
    const std::string rest = good.substr(good.find('.'));
    // In turn: far too large, too large even for 64 bits, negative, missing and zero.
    for (const char* size : {"4000000000", "99999999999999999999", "-1", "", "0"})
        EXPECT_EQ(unpacked(marker + size + rest, -1), "") << size;
    const std::string text = packed(long_text());
    // Half of the data could still yield some text, but a partial result must not be handed out.
    EXPECT_EQ(unpacked(text.substr(0, text.size() / 2), -1), ""); // cut off
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
