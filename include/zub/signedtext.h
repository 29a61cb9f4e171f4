// Dictionaries as text that can't be changed without its key, and the functions behind it. Any
// thread. New texts and bytes are for sysmem_freeptr.
#pragma once

#include "zub/sysmem.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;

// 32 letters; -1 without bytes.
long md5_hash(const void* bytes, long length, char** text);
// A key is two hexadecimal numbers with a comma between them. -1 when it can't be applied.
long rsakey_apply(const char* key, const void* bytes, long length, char** result,
                  long* resultlength);
long jcrypto_dictionarytosignedtext(const char* key, struct _dictionary* d, sysmem_handle text);
// Set `d` to null before and test it afterwards: 0 without a dictionary means a wrong signature.
long jcrypto_signedtexttodictionary(const char* key, const char* text, long length,
                                    struct _dictionary** d);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
