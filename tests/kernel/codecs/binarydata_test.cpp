/*
 * Checks how bytes are kept as atoms and how single bits are reached. Bytes go into a dictionary
 * as a list of count, kind and text and have to come back the same; lists made by hand show which
 * counts and letters are refused. The bit functions count from the lowest bit of the first byte
 * and must leave the bits around a range alone.
 */
#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/atomarray.h"
#include "zub/binarydata.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <array>

using BinaryData = KernelTest;

TEST_F(BinaryData, ComesBackFromADictionary) {
    _dictionary* const d = dictionary_new();
    std::string bytes;
    // The bytes grow by one each round. As 37 is odd, size * 37 goes through all 256 byte values
    // before one repeats. The key stays the same, so the newest list has to replace the one
    // before.
    for (int size = 1; size < 300; ++size) {
        bytes += (char)(size * 37);
        symbol* const key = gensym("bytes");
        ASSERT_EQ(binarydata_appendtodictionary(bytes.data(), bytes.size(), key, gensym("kind"), d),
                  0);
        void* list = nullptr;
        ASSERT_EQ(dictionary_getatomarray(d, key, &list), 0);
        void* back;
        uint64_t count;
        symbol* type;
        ASSERT_EQ(atomarray_decodebinarydata((_atomarray*)list, &back, &count, &type), 0);
        EXPECT_EQ(std::string((char*)back, count), bytes);
        EXPECT_EQ(type, gensym("kind"));
        sysmem_freeptr(back);
    }
    object_free(d);
}

TEST_F(BinaryData, ReadsItsOwnLettersOnly) {
    // In "AA" each letter gives six bits worth 1, the second set six places higher: 1 + (1 << 6)
    // is 0x41. Bytes that the letters don't reach are zero, and letters past the count are left
    // over.
    const struct {
        long count;
        const char* text;
        int result;
        std::string bytes;
    } cases[] = {
        {1, "AA", 0, "\x41"}, // the lowest bits first
        {3, "AA", 0, std::string("\x41\0\0", 3)},
        {1, "AAAAAAAA", 0, "\x41"},
        {2, "AA/", -1, ""},
        {2, "AA==", -1, ""},
        {0, "AA", -1, ""},
        {-5, "AA", -1, ""},
        {INT64_MAX, "AA", -1, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        _string* const text = string_new(c.text);
        atom atoms[] = {long_atom(c.count), symbol_atom("t"), typed_atom(ATYPE_OBJ, (long)text)};
        _atomarray* const list = atomarray_new(3, atoms);
        void* back;
        uint64_t count;
        symbol* type;
        // A refused list has to set back and count too, since both are read below.
        EXPECT_EQ(atomarray_decodebinarydata(list, &back, &count, &type), c.result);
        EXPECT_EQ(std::string((char*)back, count), c.bytes);
        if (back)
            sysmem_freeptr(back);
        object_free(list);
        object_free(text);
    }
}

TEST_F(BinaryData, ReachesAnyBits) {
    // With first 6 and count 6, the value 1 sets bit 6 and clears bits 7 to 11, so 0xFF 0xFF
    // becomes 0x7F 0xF0. Counts of 0 and -1 change nothing and read as 0.
    const struct {
        uint64_t first;
        long count;
        uint32_t value;
        std::array<uint8_t, 5> stored; // into bytes of 0xFF
    } cases[] = {
        {0, 8, 0x5A, {0x5A, 0xFF, 0xFF, 0xFF, 0xFF}},
        {6, 6, 0x01, {0x7F, 0xF0, 0xFF, 0xFF, 0xFF}},
        {4, 32, 0x12345678, {0x8F, 0x67, 0x45, 0x23, 0xF1}},
        {36, 4, 0, {0xFF, 0xFF, 0xFF, 0xFF, 0x0F}},
        {3, 0, 0, {0xFF, 0xFF, 0xFF, 0xFF, 0xFF}},
        {3, -1, 0, {0xFF, 0xFF, 0xFF, 0xFF, 0xFF}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.first);
        std::array<uint8_t, 5> bytes;
        bytes.fill(0xFF);
        setBitRange(bytes.data(), 5, c.first, c.count, c.value);
        EXPECT_EQ(bytes, c.stored);
        EXPECT_EQ(getBitRange(bytes.data(), 5, c.first, c.count), c.value);
    }
    uint8_t bytes[] = {0xFF, 0xFF};
    setBitRange(bytes, 1, 4, 8, 0); // what is past the end stays
    EXPECT_EQ(bytes[0], 0x0F);
    EXPECT_EQ(bytes[1], 0xFF);
    // Bits past the end read as zeros.
    EXPECT_EQ(getBitRange(bytes, 1, 0, 32), 0x0Fu);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
