/*
 * Literal bytes go through the charset calls, and the tests compare the bytes, counts, result
 * codes and posted messages that come back. Conversions return text in buffers that the caller
 * must free, so convert() and take() turn those buffers into std::string values that also hold
 * zero bytes. Expected strings carry the s suffix where a zero byte matters, because a plain
 * literal would end there. Tests that check messages read posted() right after the calls
 * concerned.
 */
#include "kernel/codecs/charset.h"
#include "tests/support/failing.h"
#include "tests/support/kernel.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <string>
#include <thread>
#include <vector>

using namespace std::string_literals;

class Charsets : public KernelTest {
protected:
    // The converted bytes, or the result code.
    static std::string convert(const char* from, const std::string& text, const char* to) {
        char* converted = nullptr;
        long length = 0;
        // A nonzero result means failure and becomes its decimal text, such as "-1". A failure
        // that still hands out a buffer gives a string that no test expects, so it can't pass
        // unnoticed.
        if (const long result = charset_convert(gensym(from), text.data(), text.size(), gensym(to),
                                                &converted, &length))
            return converted ? "text and a failure" : std::to_string(result);
        return take(converted, length);
    }

    // Takes ownership of text: the bytes are copied before the buffer is freed, and the caller
    // must not use it again. Null becomes "(null)", which shows up as a mismatch instead of a
    // crash.
    static std::string take(char* text, long length) {
        const std::string copy = text ? std::string(text, length) : "(null)";
        if (text)
            sysmem_freeptr(text);
        return copy;
    }
};

TEST_F(Charsets, ConvertTexts) {
    const struct {
        const char* from;
        std::string text;
        const char* to;
        // The length counts one closing zero byte, even for UTF-16: macroman 8A becomes C3 A4 00
        // in utf-8 and 00 E4 00 in utf-16, which is big-endian without a byte order mark. Input
        // that already ends in zero, as in the us-ascii case, doesn't get a second one.
        std::string converted;
    } cases[] = {
        {"macroman", "\x8A", "utf-8", "\u00e4\0"s},
        {"macroman", "\xC6\xF0\xDB", "utf-8", "\u2206\uf8ff\u20ac\0"s},
        {"utf-8", "\u00e4\u2206b", "macroman",
         "\x8A\xC6"
         "b\0"s},
        {"macroman", "\x8A", "utf-16", "\0\xE4\0"s},
        {"utf-16le", "\xE4\0"s, "macroman", "\x8A\0"s},
        {"macroman", "\x8A", "macroman", "\x8A\0"s},
        {"ms-ansi", "\x80", "utf-8", "\u20ac\0"s},
        {"shift_jis", "\x82\xA0", "utf-8", "\u3042\0"s},
        {"iso-8859-1", "\xE4", "utf-16be", "\0\xE4\0"s},
        {"us-ascii", "a\0"s, "utf-8", "a\0"s},
    };
    for (const auto& c : cases)
        EXPECT_EQ(convert(c.from, c.text, c.to), c.converted) << c.from << " to " << c.to;
    EXPECT_EQ(posted(), "");
}

TEST_F(Charsets, SayWhatTheyCannotConvert) {
    const char no_set[] =
        "charset: could not create new converter (bad or no character set supplied)";
    // A target that isn't a text encoding and an unknown source name fail alike, with the same
    // code and message.
    EXPECT_EQ(convert("utf-8", "a", "binary"), "-1");
    EXPECT_EQ(posted(), no_set);
    EXPECT_EQ(convert("klingon", "a", "utf-8"), "-1");
    EXPECT_EQ(posted(), no_set);
    for (const char* to : {"macroman", "us-ascii"}) {
        EXPECT_EQ(convert("utf-8", "\u0416", to), "-1"); // a letter that they lack
        EXPECT_EQ(posted(), "charset: error -1 converting character encodings");
    }
    EXPECT_EQ(convert("utf-8", "\xFF", "macroman"), "-1");
    // Empty input is a failure too, not an empty result.
    EXPECT_EQ(convert("utf-8", "", "utf-16"), "-1");
}

TEST_F(Charsets, ConvertAllOrNothingWhenMemoryRunsOut) {
    for (const char* to : {"utf-8", "utf-16"})
        for_each_failing_allocation([&] {
            const std::string converted = convert("macroman", "\x8A", to);
            // Both full results are three bytes long, C3 A4 00 and 00 E4 00, so one size check
            // serves both targets. Anything else, such as "(null)" or text beside a failure code,
            // has another size and fails.
            EXPECT_TRUE(converted == "-4" || converted == "-1" || converted.size() == 3)
                << converted;
        });
}

TEST_F(Charsets, ConvertMacRomanOnAnyThread) {
    std::string all;
    // Starts at 1 because the calls below get length -1 and find the end by the zero byte.
    for (int byte = 1; byte < 256; ++byte)
        all += (char)byte;
    std::vector<std::thread> threads;
    // The threads share the text by reference and only read it. They must be joined before it goes
    // out of scope.
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 200; ++round) {
                char* utf8 = charset_macromantoutf8(all.c_str(), -1, nullptr);
                long length;
                char* back = charset_utf8tomacroman(utf8, -1, &length);
                // The length includes the terminator, so 255 characters come back as 256 bytes.
                EXPECT_EQ(take(back, length), all + '\0');
                sysmem_freeptr(utf8);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    // This compares symbols, not characters, so it relies on gensym giving the same symbol for the
    // same text.
    EXPECT_EQ(charset_macromantoutf8_sym(gensym("\x8A")), gensym("\u00e4"));
    EXPECT_EQ(charset_macromantoutf8_sym(gensym("a")), gensym("a"));
}

TEST_F(Charsets, RecogniseUtf8) {
    // The two answers are independent: "A\0B" is plain ASCII but not valid, since a zero may only
    // stand at the end. C0 80 is an overlong form and F5 would start a character beyond U+10FFFF.
    // The longer texts put the deciding byte at index 8 or later, so a check of the first eight
    // bytes alone would get them wrong.
    const struct {
        std::string text;
        long valid, ascii;
    } cases[] = {
        {"\u20ac", 1, 0},
        {"ABC", 1, 1},
        {"", 1, 1},
        {"\xC3", 0, 0},
        {"\xC3"
         "A",
         0, 0},
        {"\xC0\x80", 0, 0},
        {"\xF5\x80\x80\x80", 0, 0},
        {"A\0B"s, 0, 1},
        {"AB\0"s, 1, 1},
        {"0123456789\u00e4 0123456789", 1, 0},
        {"0123456789 0123456\xE4 0123456789", 0, 0},
        {"0123456789\0 0123456789"s, 0, 1},
        {"01234567\x80", 0, 0},
    };
    for (const auto& c : cases) {
        // Neither 0 nor 1, so an answer that was never written is noticed.
        long ascii = 7;
        EXPECT_EQ(charset_isvalidutf8(c.text.data(), c.text.size(), &ascii), c.valid) << c.text;
        EXPECT_EQ(ascii, c.ascii) << c.text;
    }
    // With length -1 the text ends at the zero, and the bad byte behind it isn't looked at.
    EXPECT_EQ(charset_isvalidutf8("A\0\xFF", -1, nullptr), 1);
    EXPECT_EQ(charset_isvalidutf8(nullptr, -1, nullptr), 0);
}

TEST_F(Charsets, GuessWhatAFileIsWrittenIn) {
    // A byte order mark decides first, even though the text after it holds a zero byte. Without
    // one, zeros make the content binary, even two of them among a hundred letters, and high bytes
    // that aren't valid UTF-8 count as macroman.
    const struct {
        std::string text;
        const char* encoding;
    } cases[] = {
        {"\xFF\xFE"
         "A\0"s,
         "utf-16le"},
        {"\xFE\xFF\0A"s, "utf-16be"},
        {"gr\u00fcn", "utf-8"},
        {"gr\x9Fn", "macroman"},
        {"\x9F", "macroman"},
        {"\x9F\0\0\x01"s, "binary"},
        {std::string(100, '\x9F'), "macroman"},
        {"\0\x9F\x9F\0"s + std::string(100, 'a'), "binary"},
    };
    for (const auto& c : cases)
        EXPECT_STREQ(charset_whichencoding(c.text.data(), c.text.size(), nullptr)->name,
                     c.encoding);
}

TEST_F(Charsets, WalkByCharacters) {
    long bytes;
    EXPECT_EQ(charset_utf8_count("\U0001f600a", &bytes), 2);
    EXPECT_EQ(bytes, 5);
    // Three bytes and then two of an unfinished character: the fragment counts as one character,
    // and its bytes are included in the total.
    EXPECT_EQ(charset_utf8_count("\u0904\xE2\x82", &bytes), 2); // the second is cut short
    EXPECT_EQ(bytes, 5);
    EXPECT_EQ(charset_utf8_count(nullptr, nullptr), 0);

    // The characters start at bytes 0, 1, 3 and 6, and the terminator is at 10. Three steps
    // forward thus reach 6, and two steps back from there reach 1, an offset of -5. Walking too
    // far stops at the terminator.
    const char text[] = "a\u00e4\u20ac\U0001f600";
    long offset = 99;
    EXPECT_EQ(charset_utf8_offset(text, 3, &offset), text + 6);
    EXPECT_EQ(offset, 6);
    EXPECT_EQ(charset_utf8_offset(text + 6, -2, &offset), text + 1);
    EXPECT_EQ(offset, -5);
    EXPECT_EQ(charset_utf8_offset(text, 99, nullptr), text + 10);
}

TEST_F(Charsets, EncodeForAddresses) {
    char encoded[64];
    // Slash, question mark and equals sign stay as they are, so a whole address can be passed,
    // while a tilde is escaped.
    for (const auto& [text, expected] : {std::pair{"a b", "a%20b"},
                                         {"\xE9", "%E9"},
                                         {"a/b?c=d", "a/b?c=d"},
                                         {"{~}", "%7B%7E%7D"}}) {
        EXPECT_EQ(charset_urlencode(text, encoded), 0);
        EXPECT_STREQ(encoded, expected);
    }
}

TEST_F(Charsets, ComposeLetters) {
    char* composed = nullptr;
    long size = 0;
    // A result of 0 means there is nothing to hand out: the text is already composed or isn't
    // valid UTF-8. The output pointer then stays untouched.
    EXPECT_EQ(zubstring_conform("ASCII", 5, &composed, &size), 0);
    EXPECT_EQ(zubstring_conform("\xFF\xFE", 2, &composed, &size), 0);
    EXPECT_EQ(zubstring_conform("\xED\xA0\x80", 3, &composed, &size), 0); // half a surrogate pair
    EXPECT_EQ(composed, nullptr);
    ASSERT_EQ(zubstring_conform("e\u0301", 3, &composed, &size), 1);
    EXPECT_EQ(take(composed, size), "\u00e9\0"s);
    // One letter becomes three.
    ASSERT_EQ(zubstring_conform("\U0001d160", 4, &composed, &size), 1);
    // Four bytes grow to twelve plus the terminator, so the result can be longer than the input.
    EXPECT_EQ(take(composed, size), "\U0001d158\U0001d165\U0001d16e\0"s);
}

TEST_F(Charsets, ExchangeUtf16WithThePlatform) {
    long count;
    uint16_t* units = UTF8ToUnicode("a\U0001f600", &count);
    // The count is in 16-bit units without the terminator: one for the letter and two for the
    // surrogate pair, so 3 here. One more is read to check the closing zero.
    EXPECT_EQ(std::u16string((char16_t*)units, count + 1), u"a\U0001f600\0"s);
    long length;
    // Length 0 means up to the terminating zero unit, not empty text.
    char* text = UnicodeToUTF8(units, 0, &length);
    EXPECT_EQ(take(text, length + 1), "a\U0001f600\0"s);
    sysmem_freeptr(units);
    EXPECT_EQ(posted(), "");

    const uint16_t half_pair[] = {0xD800, 0};
    EXPECT_EQ(UnicodeToUTF8(half_pair, 1, &length), nullptr);

    // The bad byte becomes an asterisk and the rest survives, but a message is posted. The literal
    // is split because B would otherwise be read as part of the hex escape.
    units = UTF8ToUnicode("A\xFF"
                          "B",
                          &count);
    EXPECT_EQ(std::u16string((char16_t*)units, count), u"A*B");
    sysmem_freeptr(units);
    EXPECT_EQ(posted(), "Attempting to convert non UTF-8 characters");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
