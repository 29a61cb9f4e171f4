/*
 * Makes allocations, writes and renames fail at a chosen point by counting down to it.
 * Constructors set thread-local counters and destructors reset them, so two objects of one kind on
 * a thread would share one count. Allocations are counted in a hook of the kernel's memory, disk
 * changes in functions that replace the C library's and then make the system call directly.
 */
#include "tests/support/failing.h"

#include "kernel/object/sysmem.h"
#include "tests/support/ending.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <string_view>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

static thread_local long s_until_failure; // 0: none will fail, or it did

static thread_local uint64_t s_refused; // bytes; 0: of any size

static bool refuse(uint64_t size) {
    // Other sizes neither fail nor use up the count.
    if (s_refused)
        return size == s_refused && s_until_failure && --s_until_failure == 0;
    // With 3, two calls count down to 1 and the third reaches 0 and is refused. At 0 the count
    // stops, so later ones pass.
    return s_until_failure && --s_until_failure == 0;
}

FailingAllocation::FailingAllocation(long n) {
    s_until_failure = n;
    g_sysmem_refuse = refuse;
}

FailingAllocation::~FailingAllocation() {
    g_sysmem_refuse = nullptr;
    s_until_failure = 0;
}

bool FailingAllocation::happened() const {
    return s_until_failure == 0;
}

NoRoomFor::NoRoomFor(unsigned long size) {
    s_refused = size;
    s_until_failure = 1;
    g_sysmem_refuse = refuse;
}

NoRoomFor::~NoRoomFor() {
    g_sysmem_refuse = nullptr;
    s_until_failure = 0;
    s_refused = 0;
}

bool NoRoomFor::happened() const {
    return s_until_failure == 0;
}

static thread_local long s_writes_left = -1; // -1: no end

// With 3, two writes pass and leave 0; the next fails and sets -2, which keeps all later ones
// failing until the destructor.
FullDisk::FullDisk(long n) {
    s_writes_left = n - 1;
}

FullDisk::~FullDisk() {
    s_writes_left = -1;
}

bool FullDisk::happened() const {
    return s_writes_left == -2;
}

static thread_local long s_names_left = -1; // until one can't be changed; -1: the disks do it all

SimpleDisks::SimpleDisks(long n) {
    s_names_left = n;
}

SimpleDisks::~SimpleDisks() {
    s_names_left = -1;
}

// What speaks against it, or 0.
static int refuses_name(const char* from, const char* to) {
    if (s_names_left < 0)
        return 0;
    const auto folder = [](std::string_view path) { return path.substr(0, path.rfind('/')); };
    if (folder(from) != folder(to))
        return EXDEV;
    // A count that starts at 0, or has come down to it, refuses no more names, while moves between
    // folders still fail.
    return s_names_left && --s_names_left == 0 ? ENOSPC : 0;
}

static long s_changes_left = -1; // -1: the process doesn't end

void end_at_disk_change(long n) {
    s_changes_left = n;
}

// Called before the system call, so the n-th change is not made. _exit skips destructors and exit
// handlers, and buffered output is lost, as in a crash.
static void count_change() {
    if (s_changes_left > 0 && !--s_changes_left)
        _exit(9);
}

// In place of the C library's.
extern "C" {
int mkdir(const char* path, mode_t mode) noexcept {
    count_change();
    return (int)syscall(SYS_mkdirat, AT_FDCWD, path, mode);
}
int rename(const char* from, const char* to) noexcept {
    count_change();
    if (const int refused = refuses_name(from, to)) {
        errno = refused;
        return -1;
    }
    return (int)syscall(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, 0);
}
int renameat2(int from, const char* name, int to, const char* newname, unsigned flags) noexcept {
    count_change();
    // Fails whatever the flags and uses up none of the count.
    if (s_names_left >= 0) {
        errno = EINVAL;
        return -1;
    }
    return (int)syscall(SYS_renameat2, from, name, to, newname, flags);
}
int unlink(const char* path) noexcept {
    count_change();
    return (int)syscall(SYS_unlinkat, AT_FDCWD, path, 0);
}
int unlinkat(int folder, const char* name, int flags) noexcept {
    count_change();
    return (int)syscall(SYS_unlinkat, folder, name, flags);
}
}

extern "C" ssize_t pwrite(int file, const void* bytes, size_t count, off_t position) {
    count_change();
    if (s_writes_left == 0 || s_writes_left == -2) {
        s_writes_left = -2;
        errno = ENOSPC;
        return -1;
    }
    if (s_writes_left > 0)
        --s_writes_left;
    return syscall(SYS_pwrite64, file, bytes, count, position);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
