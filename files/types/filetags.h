// What the system knows about a file beyond its content: type, creator and date of creation, in one
// extended attribute. Where the file system keeps none, they are 0 and nothing is stored.
//
// Any thread. Links are followed.
#pragma once

#include <cstdint>
#include <string>

struct filetags {
    uint32_t type = 0;
    uint32_t creator = 0;
    uint64_t created = 0; // seconds since 1904; 0: as the file system says
};

filetags filetags_read(const std::string& path);
void filetags_write(int descriptor, const filetags& tags);
// False when the file may not be changed.
bool filetags_write(const std::string& path, const filetags& tags);
void filetags_copy(int from, int to);

// Between 1904 and 1970.
constexpr uint64_t SECONDS_TO_1970 = 2082844800;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
