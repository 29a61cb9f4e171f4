// The system's files, with result codes instead of errno.
//
// Any thread. Paths are those of the operating system.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// What the file system can answer besides 0 and -1.
enum {
    DISK_FULL = -34,
    DISK_IO_ERROR = -36,
    DISK_BAD_NAME = -37,
    DISK_TOO_MANY_OPEN = -42,
    DISK_NOT_FOUND = -43,
    DISK_BUSY = -47,
    DISK_EXISTS = -48,
    DISK_NO_WRITE_PERMISSION = -61, // the file was opened for reading
    DISK_READ_ONLY = -5000,
};
long disk_error(int number); // of errno; never 0
// Ends a line in the console about a write that failed: ": the disk is full", or "" when the code
// is all that is known.
const char* disk_reason(long code);

// A descriptor, or a negative code. Opens regular files only: a pipe could block for ever.
int disk_open(const std::string& path, int flags, int mode = 0666);

// Go on until all is done. *done counts what was, also on an error. A read stops at the end.
long disk_read(int descriptor, void* bytes, size_t count, uint64_t position, size_t* done);
long disk_write(int descriptor, const void* bytes, size_t count, uint64_t position, size_t* done);

// Copies everything from the start of one open file to the start of another.
long disk_copycontent(int from, int to);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
