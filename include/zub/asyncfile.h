// Files that are read and written on a thread of their own, in the order of the requests, so that
// nobody waits for the disk. What is read and written here isn't kept in the system's file cache.
//
// Any thread. A request's record and buffer belong to the file thread until the request is done:
// its callback then runs there, and may make new requests, or close the file.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct sysfile;

typedef struct asyncfile {
    struct sysfile* file; // null once closed
    int32_t word;         // the caller's
    int32_t permission;
} asyncfile;

enum {
    ASYNCFILE_READ = 1,
    ASYNCFILE_WRITE = 2,
    ASYNCFILE_CLOSE = 3,
    ASYNCFILE_GETEOF = 4,
    ASYNCFILE_SETEOF = 5,
    ASYNCFILE_TERMINATE = 116,
};

enum { ASYNCFILE_WAIT = 1 }; // the call returns when the request is done

typedef struct asyncfile_params {
    asyncfile* file;
    int32_t kind;
    int32_t flags;
    uint64_t count; // bytes wanted, then bytes done
    uint64_t done;  // the same
    void* buffer;
    uint64_t position;                                 // from the start of the file; or its length
    void (*callback)(struct asyncfile_params* params); // may be null
    void* word;                                        // the caller's
    int64_t result; // 0, -1 for a file that is closed, or an error number of the file system
} asyncfile_params;

ZUB_STATIC_ASSERT(sizeof(asyncfile) == 16);
ZUB_STATIC_ASSERT(sizeof(asyncfile_params) == 72);
ZUB_STATIC_ASSERT(offsetof(asyncfile_params, flags) == 12);
ZUB_STATIC_ASSERT(offsetof(asyncfile_params, buffer) == 32);
ZUB_STATIC_ASSERT(offsetof(asyncfile_params, callback) == 48);
ZUB_STATIC_ASSERT(offsetof(asyncfile_params, result) == 64);

void asyncfile_init(void);

// With SYSFILE_WRITE or SYSFILE_READWRITE the file is made when it is missing.
long asyncfile_create(const char* name, short path, long permission, uint32_t type,
                      asyncfile** file, int32_t word);
// 0, or -1 when the request isn't taken: 4096 wait already.
long asyncfile_read(asyncfile_params* params);
long asyncfile_write(asyncfile_params* params);
// Waits until the file is closed. Requests for it that are made meanwhile end with -1.
long asyncfile_close(asyncfile* file);
long asyncfile_seteof(asyncfile* file, uint64_t length);
long asyncfile_geteof(asyncfile* file, uint64_t* length); // -1 when it can't be told

asyncfile_params* asyncfile_params_new(void);
void asyncfile_params_default(asyncfile_params* params);
void asyncfile_params_free(asyncfile_params* params);
void* asyncfile_callback_new(void* callback); // the callback itself
void asyncfile_callback_free(void* callback);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
