// Bytes as a text of letters and digits that any file can hold. Any thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// The result is a new block for sysmem_freeptr. 0, or KERR_OUT_OF_MEMORY without a result.

// The length counts the final zero.
long b64_encode_nonl(const void* bytes, long length, char** text, int32_t* textlength);
// A text that isn't base64 gives fewer bytes, or a count of 0 or less.
long b64_unencode_nonl(const char* text, long length, void** bytes, int32_t* count);
// The same, but with a line feed behind every 64 letters when `lines` is set.
long b64_doencode(const void* bytes, long length, char** text, int32_t* textlength, long lines);
long b64_dounencode(const char* text, long length, void** bytes, int32_t* count, long lines);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
