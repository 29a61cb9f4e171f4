// Dictionaries in YAML files, as far as the plug-in "yaml" is there: else -1. Main thread.
#pragma once

#include "zub/base.h"

struct _dictionary;

#ifdef __cplusplus
extern "C" {
#endif

// 0 with a dictionary for the caller, or an error code.
long dictionary_read_yaml(const char* name, short path, struct _dictionary** d);
long dictionary_write_yaml(struct _dictionary* d, const char* name, short path);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
