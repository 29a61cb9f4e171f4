/*
 * Keeps a file's tags in one extended attribute of 16 bytes, swapped to big-endian on writing and
 * back on reading. Tags that are all 0 aren't stored: both writers then remove the attribute, and
 * reading gives zeros again.
 */
#include "files/types/filetags.h"

#include <cerrno>
#include <endian.h>
#include <sys/xattr.h>

constexpr char ATTRIBUTE[] = "user.zub.tags";

// Big-endian, so that a disk can move between machines.
struct stored_tags {
    uint32_t type, creator;
    uint64_t created;
};
// The struct is stored byte for byte, so padding would change the format.
static_assert(sizeof(stored_tags) == 16);

static stored_tags to_stored(const filetags& tags) {
    return {htobe32(tags.type), htobe32(tags.creator), htobe64(tags.created)};
}

static bool worth_storing(const filetags& tags) {
    return tags.type || tags.creator || tags.created;
}

filetags filetags_read(const std::string& path) {
    stored_tags stored;
    // A missing attribute gives -1, and one of another length doesn't match either; both read as
    // zeros.
    if (getxattr(path.c_str(), ATTRIBUTE, &stored, sizeof stored) != sizeof stored)
        return {};
    return {be32toh(stored.type), be32toh(stored.creator), be64toh(stored.created)};
}

void filetags_write(int descriptor, const filetags& tags) {
    const stored_tags stored = to_stored(tags);
    if (worth_storing(tags))
        fsetxattr(descriptor, ATTRIBUTE, &stored, sizeof stored, 0);
    else
        fremovexattr(descriptor, ATTRIBUTE);
}

bool filetags_write(const std::string& path, const filetags& tags) {
    const stored_tags stored = to_stored(tags);
    const int failed = worth_storing(tags)
                           ? setxattr(path.c_str(), ATTRIBUTE, &stored, sizeof stored, 0)
                           : removexattr(path.c_str(), ATTRIBUTE);
    // ENODATA means there was nothing to remove, ENOTSUP that the file system keeps no attributes.
    // Neither counts as a failure.
    return !failed || errno == ENOTSUP || errno == ENODATA;
}

void filetags_copy(int from, int to) {
    stored_tags stored;
    if (fgetxattr(from, ATTRIBUTE, &stored, sizeof stored) == sizeof stored)
        fsetxattr(to, ATTRIBUTE, &stored, sizeof stored, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
