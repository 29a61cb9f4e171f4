// What tells collectives of one name apart. Any thread.
#pragma once

#include "files/types/filetype.h"

#include <cstdint>
#include <string>

// The chunk at the end of a collective that names it: this, its length of 16, and 8 bytes.
constexpr uint32_t COLLECTIVE_IDENTITY = filetype("iden");

// Stays when it is copied or built anew. Older ones hold none, and have their size. 0: the file
// can't be read, or is none.
uint64_t collective_identity(const std::string& diskpath);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
