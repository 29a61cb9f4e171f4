/*
 * Opens regular files and moves bytes at given positions, so the descriptor's own offset is
 * neither used nor changed. System errors become DISK codes, and 0 means success for reading,
 * writing and copying.
 */
#include "system/diskfile.h"

#include <cerrno>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

long disk_error(int number) {
    switch (number) {
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
        return DISK_FULL;
    case EIO:
        return DISK_IO_ERROR;
    case ENAMETOOLONG:
        return DISK_BAD_NAME;
    case EMFILE:
    case ENFILE:
        return DISK_TOO_MANY_OPEN;
    case ENOENT:
    case ENOTDIR:
        return DISK_NOT_FOUND;
    case ENOTEMPTY:
    case EBUSY:
    case ETXTBSY:
        return DISK_BUSY;
    case EEXIST:
        return DISK_EXISTS;
    case EBADF:
        // Writing to a descriptor that was opened for reading only gives EBADF.
        return DISK_NO_WRITE_PERMISSION;
    case EACCES:
    case EPERM:
    case EROFS:
        return DISK_READ_ONLY;
    default:
        return -1;
    }
}

const char* disk_reason(long code) {
    return code == DISK_FULL        ? ": the disk is full"
           : code == DISK_READ_ONLY ? ": no permission"
           : code == DISK_BAD_NAME  ? ": the name is too long"
                                    : "";
}

int disk_open(const std::string& path, int flags, int mode) {
    // O_NONBLOCK keeps the call from waiting for the other end of a pipe, and O_NOCTTY keeps a
    // terminal from becoming the controlling one. Both matter before fstat can turn such files
    // away.
    const int descriptor = open(path.c_str(), flags | O_CLOEXEC | O_NONBLOCK | O_NOCTTY, mode);
    if (descriptor < 0)
        return disk_error(errno);
    struct stat status;
    if (!fstat(descriptor, &status) && S_ISREG(status.st_mode))
        return descriptor;
    close(descriptor);
    return -1;
}

long disk_read(int descriptor, void* bytes, size_t count, uint64_t position, size_t* done) {
    *done = 0;
    while (*done < count) {
        const ssize_t got =
            pread(descriptor, (char*)bytes + *done, count - *done, position + *done);
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0)
            return disk_error(errno);
        // The end of the file is no error: the result is 0 and `*done` is less than `count`.
        if (!got)
            break;
        *done += got;
    }
    return 0;
}

long disk_write(int descriptor, const void* bytes, size_t count, uint64_t position, size_t* done) {
    *done = 0;
    while (*done < count) {
        const ssize_t put =
            pwrite(descriptor, (const char*)bytes + *done, count - *done, position + *done);
        if (put < 0 && errno == EINTR)
            continue;
        // A write of nothing counts as a full disk; trying again could loop forever.
        if (put <= 0)
            return put ? disk_error(errno) : (long)DISK_FULL;
        *done += put;
    }
    return 0;
}

// Copies from position 0 in steps of 262144 bytes: 600000 bytes take two full steps, one of 75712
// and an empty read that ends it. A longer target keeps its tail.
long disk_copycontent(int from, int to) {
    constexpr size_t chunk = 1 << 18;
    const auto buffer = std::make_unique_for_overwrite<char[]>(chunk);
    for (uint64_t position = 0;;) {
        size_t got, put;
        if (const long code = disk_read(from, buffer.get(), chunk, position, &got))
            return code;
        if (!got)
            return 0;
        if (const long code = disk_write(to, buffer.get(), got, position, &put))
            return code;
        position += got;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
