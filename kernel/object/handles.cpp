// Blocks of memory that may move when they grow.
#include "kernel/object/sysmem.h"
#include "zub/post.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

constexpr long memory_full = -108;
constexpr long nil_handle = -109;
constexpr uint8_t locked = 0x80;

// Callers see the address of the first member.
struct handle_record {
    // Has to stay the first member: a handle is the address of this pointer, and record() casts it
    // back to the whole record.
    char* master; // the bytes, which move
    uint64_t size;
    // At least `size`, and never below 16.
    uint64_t capacity;
    uint8_t state;
};

// Even asking for a size overwrites this, so a caller that needs the error must save it first.
thread_local long t_memerror; // of the thread's last call here

handle_record* record(sysmem_handle handle) {
    return reinterpret_cast<handle_record*>(handle);
}

// Sizes beyond PTRDIFF_MAX are turned down, which also catches negative numbers converted to
// unsigned. The hook, when set, can refuse others.
bool refused(uint64_t size) {
    return size > PTRDIFF_MAX || (g_sysmem_refuse != nullptr && g_sysmem_refuse(size));
}

} // namespace

static sysmem_handle NewHandle(uint64_t size) {
    // Failure is assumed at the start and taken back at the end, so the early returns need no
    // bookkeeping.
    t_memerror = memory_full;
    ++t_sysmem_failures;
    // With at least 16 bytes malloc is never asked for 0, for which it may return null without
    // being out of memory.
    const uint64_t capacity = std::max<uint64_t>(size, 16);
    if (refused(capacity))
        return nullptr;
    auto* made = static_cast<handle_record*>(malloc(sizeof(handle_record)));
    if (made == nullptr)
        return nullptr;
    *made = {static_cast<char*>(malloc(capacity)), size, capacity, 0};
    if (made->master == nullptr) {
        free(made);
        return nullptr;
    }
    t_memerror = 0;
    --t_sysmem_failures;
    return &made->master;
}

static uint64_t GetHandleSize(sysmem_handle handle) {
    t_memerror = handle == nullptr ? nil_handle : 0;
    return handle == nullptr ? 0 : record(handle)->size;
}

// Text grows a few bytes at a time: the capacity grows by half, so that appending stays cheap. What
// comes at once mostly gets a zero byte next, for which a large block must not move.
static void SetHandleSize(sysmem_handle handle, uint64_t size) {
    t_memerror = handle == nullptr ? nil_handle : 0;
    if (handle == nullptr)
        return;
    handle_record* h = record(handle);
    // A smaller size keeps its block unless that is over 4096 bytes and less than a quarter stays
    // in use: from 8192, a size of 3000 stays put and 1000 reallocates.
    if (size > h->capacity || (h->capacity > 4096 && size < h->capacity / 4)) {
        const bool grows = size > h->capacity;
        uint64_t capacity = std::max<uint64_t>(grows ? h->capacity + h->capacity / 2 : size, 16);
        // Growing from 100 to 101 gives 150. Growing from 16 to 1000 gives 1001, as half as much
        // again is too little, and leaves room for one zero byte.
        capacity = std::max({capacity, size, grows ? size + 1 : 0});
        char* moved =
            refused(capacity) ? nullptr : static_cast<char*>(realloc(h->master, capacity));
        // A failed realloc leaves the old block valid, so size and contents stay as they were.
        // Failing to shrink is no error: the larger block simply remains.
        if (moved == nullptr && grows) {
            t_memerror = memory_full;
            ++t_sysmem_failures;
            return;
        }
        if (moved != nullptr) {
            h->master = moved;
            h->capacity = capacity;
        }
    }
    // Bytes gained by growing are not cleared; the caller has to fill them.
    h->size = size;
}

static void DisposeHandle(sysmem_handle handle) {
    t_memerror = handle == nullptr ? nil_handle : 0;
    if (handle == nullptr)
        return;
    // The bytes go first, since the pointer to them lies in the record.
    free(*handle);
    free(record(handle));
}

static uint8_t HGetState(sysmem_handle handle) {
    t_memerror = handle == nullptr ? nil_handle : 0;
    return handle == nullptr ? 0 : record(handle)->state;
}

static long MemError() {
    return t_memerror;
}

sysmem_handle sysmem_newhandle(uint64_t size) {
    sysmem_handle handle = NewHandle(size);
    if (handle != nullptr && GetHandleSize(handle) != size)
        cpost("sysmem_newhandle: allocsize %lld is not equal to requested size %lld\n",
              static_cast<long long>(GetHandleSize(handle)), static_cast<long long>(size));
    return handle;
}

sysmem_handle sysmem_newhandleclear(uint64_t size) {
    sysmem_handle handle = sysmem_newhandle(size);
    // Clears the requested bytes only, not the spare capacity behind them.
    if (handle != nullptr)
        memset(*handle, 0, size);
    return handle;
}

long sysmem_resizehandle(sysmem_handle handle, uint64_t size) {
    SetHandleSize(handle, size);
    // Saved here and restored below, because GetHandleSize resets the error.
    const long failed = MemError();
    if (GetHandleSize(handle) != size)
        cpost("sysmem_resizehandle: allocsize %lld is not equal to requested size %lld\n",
              static_cast<long long>(GetHandleSize(handle)), static_cast<long long>(size));
    t_memerror = failed;
    return failed;
}

uint64_t sysmem_handlesize(sysmem_handle handle) {
    return GetHandleSize(handle);
}

void sysmem_freehandle(sysmem_handle handle) {
    DisposeHandle(handle);
}

void sysmem_hlock(sysmem_handle handle) {
    if (handle != nullptr)
        record(handle)->state |= locked;
}

void sysmem_hunlock(sysmem_handle handle) {
    if (handle != nullptr)
        record(handle)->state &= ~locked;
}

// Returns the earlier lock bit, 0x80 or 0, which can be passed back as `lock` to restore the
// state.
long sysmem_lockhandle(sysmem_handle handle, long lock) {
    const long before = HGetState(handle) & locked;
    if (lock != 0)
        sysmem_hlock(handle);
    else
        sysmem_hunlock(handle);
    return before;
}

// Makes room for `count` bytes at the offset, moving what follows. The bytes to insert may lie in
// the handle itself, which the resize moves.
static long insert(const char* bytes, sysmem_handle handle, uint64_t offset, uint64_t count) {
    const uint64_t size = GetHandleSize(handle);
    const bool inside = bytes >= *handle && bytes < *handle + size;
    // Kept as an offset, because the pointer is stale once the resize has moved the block.
    const uint64_t from = inside ? bytes - *handle : 0;
    if (count > PTRDIFF_MAX - size)
        return memory_full;
    if (const long failed = sysmem_resizehandle(handle, size + count))
        return failed;
    // Read anew from the handle after the resize. The tail is then moved before anything is
    // written over it.
    char* place = *handle + offset;
    memmove(place + count, place, size - offset);
    if (!inside) {
        memcpy(place, bytes, count);
    } else {
        // The part of the source behind the place has moved along.
        const uint64_t before = from < offset ? std::min(count, offset - from) : 0;
        // Inserting "bcd" from "abcdef" at offset 2 has from = 1 and before = 1: the "b" is still
        // in its place, while "cd" is now found 3 bytes further on. The result is "abbcdcdef".
        memmove(place, *handle + from, before);
        memmove(place + before, *handle + from + before + count, count - before);
    }
    // A successful insertion leaves the handle unlocked, even if it was locked before.
    sysmem_hunlock(handle);
    return 0;
}

// Appends. An empty insertion counts as an error here, just like a null pointer.
long sysmem_ptrandhand(const void* bytes, sysmem_handle handle, uint64_t count) {
    if (bytes == nullptr || handle == nullptr || count == 0)
        return -1;
    return insert(static_cast<const char*>(bytes), handle, GetHandleSize(handle), count);
}

long sysmem_ptrbeforehand(const void* bytes, sysmem_handle handle, uint64_t count) {
    if (bytes == nullptr || handle == nullptr || count == 0)
        return -1;
    return insert(static_cast<const char*>(bytes), handle, 0, count);
}

long sysmem_appendtextptrtohand(const char* text, sysmem_handle handle) {
    if (text == nullptr || handle == nullptr)
        return -1;
    const uint64_t size = GetHandleSize(handle);
    const bool terminated = size > 0 && (*handle)[size - 1] == 0;
    // In front of the present terminator, so that there is one in the end.
    if (terminated)
        return *text == 0 ? 0 : insert(text, handle, size - 1, strlen(text));
    // Takes the text's own zero byte along. In the case above it is left out: "ab" with its
    // terminator plus "cd" grows from 3 to 5 bytes and keeps the old terminator at the end.
    return insert(text, handle, size, strlen(text) + 1);
}

long sysmem_nullterminatehandle(sysmem_handle handle) {
    if (handle == nullptr)
        return -1;
    const uint64_t size = GetHandleSize(handle);
    // Looks at the last byte only, so calling this again doesn't add a second zero.
    if (size > 0 && (*handle)[size - 1] == 0)
        return 0;
    if (const long failed = sysmem_resizehandle(handle, size + 1))
        return failed;
    (*handle)[size] = 0;
    return 0;
}

sysmem_handle newhandle(long size) {
    return sysmem_newhandle(size);
}

long growhandle(sysmem_handle handle, long size) {
    // Reduces the different error codes to -1.
    return sysmem_resizehandle(handle, size) == 0 ? 0 : -1;
}

void disposhandle(sysmem_handle handle) {
    sysmem_freehandle(handle);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
