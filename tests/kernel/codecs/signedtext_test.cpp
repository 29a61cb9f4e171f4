/*
 * Signs a dictionary with a private key, opens the result with the public one, and checks that
 * altered blocks yield no dictionary. The helpers copy text out of handles and free them, so the
 * tests work with plain strings. The last tests cover the MD5 sum and the raw key operation on
 * their own.
 */
#include "kernel/codecs/signedtext.h"
#include "tests/support/kernel.h"
#include "zub/compression.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/signedtext.h"
#include "zub/symbol.h"

#include <cstring>

using SignedText = KernelTest;

// Made for these tests.
static const char* const public_key =
    "11,ba260a768084db65247d613b775a472a4080397308a097e19d2e705c105b25048fdb9e593efa5b4b";
// The number after the comma is the same in both keys, which makes them a pair; just the number
// before it differs.
static const char* const private_key =
    "57996e55e220673ea7c2881bfbee3f9b69a5c0adcbf69fdd5403cd67fc61026590b7169915bda031,"
    "ba260a768084db65247d613b775a472a4080397308a097e19d2e705c105b25048fdb9e593efa5b4b";

static std::string sign(_dictionary* d) {
    sysmem_handle text = sysmem_newhandle(0);
    EXPECT_EQ(jcrypto_dictionarytosignedtext(private_key, d, text), 0);
    std::string result = *text;
    sysmem_freehandle(text);
    return result;
}

// The value of "a", -1 without a dictionary.
static long verified(const char* key, const std::string& text, long result) {
    // Starting from null shows whether a dictionary was made at all, which the return value alone
    // does not tell.
    _dictionary* d = nullptr;
    EXPECT_EQ(jcrypto_signedtexttodictionary(key, text.data(), (long)text.size(), &d), result);
    long value = -1;
    if (d) {
        dictionary_getlong(d, gensym("a"), &value);
        object_free(d);
    }
    return value;
}

static std::string pack(const std::string& block) {
    sysmem_handle text = sysmem_newhandle(0);
    compression_compressjson(block.data(), (long)block.size(), text);
    std::string result = *text;
    sysmem_freehandle(text);
    return result;
}

TEST_F(SignedText, IsAcceptedOnlyAsItWasSigned) {
    _dictionary* const d = dictionary_new();
    dictionary_appendlong(d, gensym("a"), 5);
    const std::string text = sign(d);
    object_free(d);
    EXPECT_EQ(verified(public_key, text, 0), 5);
    // A wrong key still returns 0 and merely leaves the dictionary null, so callers have to look
    // at the pointer. Text without the marker returns -1.
    EXPECT_EQ(verified("11,c0ffee0123456789abcdef", text, 0), -1);
    EXPECT_EQ(verified(public_key, "no marker", -1), -1);

    sysmem_handle opened = sysmem_newhandle(0);
    ASSERT_EQ(compression_decompressjson(text.data(), (long)text.size(), opened), 0);
    // The size is given because the block may contain zero bytes; the last byte of the handle is
    // the closing zero.
    const std::string block(*opened, sysmem_handlesize(opened) - 1);
    sysmem_freehandle(opened);
    // Packing the unchanged block gives a text of the same length, so the refusals below come from
    // the changed byte and not from the packing.
    ASSERT_EQ(pack(block).size(), text.size());
    for (size_t i = 8; i < block.size(); ++i) {
        std::string changed = block;
        // One flipped bit in any byte after the first eight has to be enough for a refusal.
        changed[i] ^= 1;
        _dictionary* none = nullptr;
        const std::string packed = pack(changed);
        jcrypto_signedtexttodictionary(public_key, packed.data(), (long)packed.size(), &none);
        EXPECT_EQ(none, nullptr) << i;
    }
    // These blocks are empty, too short, or begin with eight bytes that are all ones or all zeros.
    // They must be refused with -1.
    for (const std::string& bad :
         {std::string(), std::string("\1\0\0", 3), std::string(8, '\xff') + "x", std::string(8, 0)})
        EXPECT_EQ(verified(public_key, pack(bad), -1), -1);
}

TEST_F(SignedText, SumsAreThoseOfMd5) {
    char* text = nullptr;
    ASSERT_EQ(md5_hash("abc", 3, &text), 0);
    EXPECT_STREQ(text, "900150983cd24fb0d6963f7d28e17f72");
    // The sum is a new string that the caller frees.
    sysmem_freeptr(text);
    // A length of 0 is refused, although MD5 defines a sum for empty input.
    EXPECT_EQ(md5_hash("abc", 0, &text), -1);
}

TEST_F(SignedText, KeysThatLeadNowhereAreRefused) {
    // The keys lack a part or the comma, contain a zero, have 1 as second number, or use letters
    // that are not hexadecimal.
    for (const char* key : {"", ",", "11", "11,", "11,0", "0,11", "11,1", "11,zz1"}) {
        char* result = nullptr;
        // The length starts at 5 so that its reset to 0 on failure can be seen.
        long length = 5;
        EXPECT_EQ(rsakey_apply(key, "abc", 3, &result, &length), -1) << key;
        EXPECT_EQ(result, nullptr);
        EXPECT_EQ(length, 0);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
