/*
 * Wraps POSIX named semaphores and shared memory behind opaque handles. Names pass through
 * shared_name first, so all processes reach the same object by the same text. Creating replaces
 * what had the name before, while opening needs an existing object. Closing gives up this
 * process's access but leaves the name in place.
 */
#include "zub/sysshared.h"

#include "zub/sysmem.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <semaphore.h>
#include <string>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

// The system wants one slash, at the start: "a/b" and "/a/b" both become "/a_b".
static std::string shared_name(const char* name) {
    std::string text = *name == '/' ? name + 1 : name;
    std::ranges::replace(text, '/', '_');
    return "/" + text;
}

static long hand_out(sem_t* made, syssem** sem) {
    *sem = made == SEM_FAILED ? nullptr : (syssem*)made;
    return *sem ? 0 : -1;
}

long syssem_create(syssem** sem, const char* name, long, long value) {
    if (!sem || !name)
        return -1;
    const std::string text = shared_name(name);
    // Without this, O_EXCL would fail on a leftover name. Processes that have the old semaphore
    // open keep using that one.
    sem_unlink(text.c_str());
    return hand_out(sem_open(text.c_str(), O_CREAT | O_EXCL, 0666, unsigned(value)), sem);
}

long syssem_open(syssem** sem, const char* name, long) {
    return sem && name ? hand_out(sem_open(shared_name(name).c_str(), 0), sem) : -1;
}

long syssem_close(syssem* sem) {
    return sem ? sem_close((sem_t*)sem) : 0;
}

long syssem_wait(syssem* sem) {
    int failed = sem ? 0 : -1;
    // A signal handler can interrupt the wait, which then starts again.
    while (sem && (failed = sem_wait((sem_t*)sem)) && errno == EINTR) {
    }
    return failed;
}

// Also -1 when the count is zero and waiting would be needed.
long syssem_trywait(syssem* sem) {
    return sem ? sem_trywait((sem_t*)sem) : -1;
}

long syssem_post(syssem* sem) {
    return sem ? sem_post((sem_t*)sem) : -1;
}

// The size is kept because munmap needs the length that was mapped.
struct sysshmem {
    uint64_t size;
    void* address;
    int descriptor;
};

// A size makes a new object under the name; size 0 opens the existing one, whose size fstat then
// tells.
long sysshmem_alloc(sysshmem** mem, const char* name, uint64_t size, long flags) {
    if (!mem || !name)
        return -1;
    *mem = nullptr;
    const std::string text = shared_name(name);
    const bool readonly = flags & SYSSHMEM_READONLY;
    if (size)
        shm_unlink(text.c_str());
    const int descriptor = size       ? shm_open(text.c_str(), O_CREAT | O_EXCL | O_RDWR, 0666)
                           : readonly ? shm_open(text.c_str(), O_RDONLY, 0)
                                      : shm_open(text.c_str(), O_RDWR, 0);
    if (descriptor < 0)
        return -1;
    struct stat file;
    // ftruncate gives the new object its length, filled with zeros. An object opened before its
    // maker got this far has length 0, and mmap refuses that.
    if ((!size || !ftruncate(descriptor, off_t(size))) && !fstat(descriptor, &file)) {
        void* const address =
            mmap(nullptr, size_t(file.st_size), readonly ? PROT_READ : PROT_READ | PROT_WRITE,
                 MAP_SHARED, descriptor, 0);
        auto* const made = (sysshmem*)sysmem_newptr(sizeof(sysshmem));
        if (address != MAP_FAILED && made) {
            *made = {uint64_t(file.st_size), address, descriptor};
            *mem = made;
            return 0;
        }
        // Either of the two may have failed, so what did succeed is undone here.
        if (address != MAP_FAILED)
            munmap(address, size_t(file.st_size));
        sysmem_freeptr(made);
    }
    close(descriptor);
    return -1;
}

long sysshmem_open(sysshmem** mem, const char* name, long flags) {
    return sysshmem_alloc(mem, name, 0, flags);
}

long sysshmem_close(sysshmem* mem) {
    if (!mem)
        return -1;
    // Both steps are tried and the handle is freed even if one fails; it must not be used again.
    const bool unmapped = !munmap(mem->address, mem->size);
    const bool closed = !close(mem->descriptor);
    sysmem_freeptr(mem);
    return unmapped && closed ? 0 : -1;
}

uint64_t sysshmem_getsize(sysshmem* mem) {
    return mem ? mem->size : 0;
}

void* sysshmem_getptr(sysshmem* mem) {
    return mem ? mem->address : nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
