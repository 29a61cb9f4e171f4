/*
 * Counts which forbidden calls the audio thread makes, by defining the C library's functions in
 * the test program, where they are found first. Each one reports to watch(), which counts only on
 * the audio thread, and then does the real work. The counters are atomic, since a test may ask
 * while sound plays.
 */
#include "tests/audio/audiothreadrules.h"

#include "zub/systhread.h"

#include <atomic>
#include <dlfcn.h>
#include <pthread.h>
#include <sys/syscall.h>
#include <unistd.h>

// The order is that of the names below, and CALLS, being last, is their number.
enum Call { MALLOC, FREE, LOCK, READ, WRITE, CALLS };
static std::atomic<int> s_broken[CALLS];

std::string broken_audiothreadrules() {
    static const char* const names[] = {"malloc", "free", "pthread_mutex_lock", "read", "write"};
    std::string text;
    // Reading and clearing are one step, so a call made meanwhile is kept for the next question.
    for (int i = 0; i < CALLS; ++i)
        if (s_broken[i].exchange(0))
            text += (text.empty() ? "" : " ") + std::string(names[i]);
    return text;
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

// This runs inside malloc and the lock, so it must use neither or it would call itself endlessly.
static void watch(Call call) {
    if (systhread_isaudiothread())
        ++s_broken[call];
}

// In place of the C library's.
extern "C" {
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* block, size_t size);
void __libc_free(void* block);

void* malloc(size_t size) {
    watch(MALLOC);
    return __libc_malloc(size);
}

void* calloc(size_t count, size_t size) {
    watch(MALLOC);
    return __libc_calloc(count, size);
}

void* realloc(void* block, size_t size) {
    watch(MALLOC);
    return __libc_realloc(block, size);
}

void free(void* block) {
    // Freeing null does nothing and breaks no rule.
    if (block)
        watch(FREE);
    __libc_free(block);
}

int pthread_mutex_lock(pthread_mutex_t* mutex) noexcept {
    // Threads that look it up at the same time store the same pointer.
    static std::atomic<int (*)(pthread_mutex_t*)> real{nullptr};
    if (!real)
        real = (int (*)(pthread_mutex_t*))dlsym(RTLD_NEXT, "pthread_mutex_lock");
    watch(LOCK);
    return real.load()(mutex);
}

ssize_t read(int file, void* bytes, size_t count) {
    watch(READ);
    return syscall(SYS_read, file, bytes, count);
}

ssize_t write(int file, const void* bytes, size_t count) {
    watch(WRITE);
    return syscall(SYS_write, file, bytes, count);
}
}

#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
