// The type of a file, four characters in a number: filetype("TEXT").
#pragma once

#include <cstdint>

constexpr uint32_t filetype(const char (&code)[5]) {
    return (uint32_t)(uint8_t)code[0] << 24 | (uint32_t)(uint8_t)code[1] << 16 |
           (uint32_t)(uint8_t)code[2] << 8 | (uint8_t)code[3];
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
