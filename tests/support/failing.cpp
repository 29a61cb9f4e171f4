#include "tests/support/failing.h"

#include "kernel/object/sysmem.h"

#include <cerrno>
#include <sys/syscall.h>
#include <unistd.h>

static thread_local long s_until_failure; // 0: none will fail, or it did

static bool refuse(uint64_t) {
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

static thread_local long s_writes_left = -1; // -1: no end

FullDisk::FullDisk(long n) {
    s_writes_left = n - 1;
}

FullDisk::~FullDisk() {
    s_writes_left = -1;
}

bool FullDisk::happened() const {
    return s_writes_left == -2;
}

// In place of the C library's.
extern "C" ssize_t pwrite(int file, const void* bytes, size_t count, off_t position) {
    if (s_writes_left == 0 || s_writes_left == -2) {
        s_writes_left = -2;
        errno = ENOSPC;
        return -1;
    }
    if (s_writes_left > 0)
        --s_writes_left;
    return syscall(SYS_pwrite64, file, bytes, count, position);
}
