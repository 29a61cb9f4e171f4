// What tells a file from a later one of the same name. Any thread.
#pragma once

#include <cstdint>
#include <string>

struct FileStamp {
    int64_t size = -1, seconds = 0, nanoseconds = 0; // of its last change. Without a file: -1

    explicit operator bool() const { return size >= 0; }
    bool operator==(const FileStamp&) const = default;
};

FileStamp filestamp(const char* name, short path);
FileStamp filestamp(const std::string& diskpath);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
