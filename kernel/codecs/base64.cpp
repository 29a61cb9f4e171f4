// Base64, with lines or without.
#include "zub/base64.h"

#include "zub/sysmem.h"

#include <openssl/bio.h>
#include <openssl/evp.h>

#include <algorithm>
#include <climits>
#include <cstring>

// A base64 filter over a chain's end, which it frees with itself.
static BIO* filter(BIO* memory, long lines) {
    BIO* const b64 = memory ? BIO_new(BIO_f_base64()) : nullptr;
    if (!b64) {
        // Without a filter the memory end has no owner, so it is freed here; BIO_free takes null,
        // which covers the case where the memory end itself could not be made.
        BIO_free(memory);
        return nullptr;
    }
    // Left alone, the filter breaks its output into lines and expects lines when it reads; the
    // flag makes both directions treat the text as one unbroken line.
    if (!lines)
        BIO_set_flags(b64, BIO_FLAGS_BASE64_NO_NL);
    return BIO_push(b64, memory);
}

long b64_doencode(const void* bytes, long length, char** text, int32_t* textlength, long lines) {
    *text = nullptr;
    *textlength = 0;
    BIO* const chain = filter(BIO_new(BIO_s_mem()), lines);
    if (!chain || length > INT_MAX / 2)
        return BIO_free_all(chain), KERR_OUT_OF_MEMORY;
    // The filter encodes groups of three bytes and may hold back a rest of one or two. The flush
    // writes that rest with its padding, so it has to come before the size is taken.
    BIO_write(chain, bytes, (int)length);
    (void)BIO_flush(chain);
    char* made = nullptr;
    // The pointer is borrowed from the chain, which is why the chain is freed after the copy. The
    // extra cleared byte becomes the final zero and is counted: 3 bytes without lines make 4
    // letters and a length of 5.
    const long size = BIO_get_mem_data(chain, &made);
    *text = (char*)sysmem_newptrclear((uint64_t)size + 1);
    if (*text) {
        if (size)
            memcpy(*text, made, (size_t)size);
        *textlength = (int32_t)size + 1;
    }
    BIO_free_all(chain);
    return *text ? KERR_NONE : KERR_OUT_OF_MEMORY;
}

long b64_dounencode(const char* text, long length, void** bytes, int32_t* count, long lines) {
    *bytes = nullptr;
    *count = 0;
    BIO* const chain =
        length <= INT_MAX ? filter(BIO_new_mem_buf(text, (int)length), lines) : nullptr;
    *bytes = sysmem_newptrclear((uint64_t)std::max(length, 1l));
    // Four letters give at most three bytes, so a block of the text's length is large enough.
    if (chain && *bytes)
        *count = BIO_read(chain, *bytes, (int)length);
    BIO_free_all(chain);
    return *bytes ? KERR_NONE : KERR_OUT_OF_MEMORY;
}

long b64_encode_nonl(const void* bytes, long length, char** text, int32_t* textlength) {
    return b64_doencode(bytes, length, text, textlength, 0);
}

long b64_unencode_nonl(const char* text, long length, void** bytes, int32_t* count) {
    return b64_dounencode(text, length, bytes, count, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
