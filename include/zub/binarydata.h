// Bytes as a text in a dictionary: a list of their number, a type that the caller chooses, and the
// text. Any thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;
struct _atomarray;

// 0, or -1 when memory runs out.
long binarydata_appendtodictionary(const void* bytes, uint64_t count, symbol* key, symbol* type,
                                   struct _dictionary* d);
// 0 with new bytes for sysmem_freeptr. -1, null and 0 for what is no such list.
long atomarray_decodebinarydata(struct _atomarray* x, void** bytes, uint64_t* count, symbol** type);

// Up to 32 bits, the lowest first, from any bit on. Past `size` bytes there are zeros, and nothing
// is stored.
uint32_t getBitRange(const uint8_t* bytes, uint64_t size, uint64_t firstbit, long count);
void setBitRange(uint8_t* bytes, uint64_t size, uint64_t firstbit, long count, uint32_t value);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
