// Patchers as text that people send each other: JSON, compressed and written with letters that any
// mail or web page keeps. Any thread.
#pragma once

#include "zub/sysmem.h"

#ifdef __cplusplus
extern "C" {
#endif

// Between marker lines, which are found again in any other text. The result is always 0.
long compression_compressjson(const char* text, long length, sysmem_handle result);
long compression_compressjson_headless(const char* text, long length, sysmem_handle result);

// 0, with the text in the handle, or -1 without a marker, or when the text is damaged or too large.
// Blanks, line breaks and other characters that were put in between do no harm.
long compression_decompressjson(const char* text, long length, sysmem_handle result);
long compression_decompressjson_headless(const char* text, long length, sysmem_handle result);
long compression_istextcompressedjson(const char* text, long length); // 1 with a marker

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
