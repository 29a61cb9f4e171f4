// One job in shares that run at once: one on the calling thread, the others on threads of a pool.
//
// Any thread. A pool serves one execution at a time; tasks without a priority share one pool.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { SYSPARALLEL_MAX_WORKERS = 64 };

// Bits of a task's priority. Without any, the task uses the shared pool.
enum {
    SYSPARALLEL_PRIORITY_LOW = 0,
    SYSPARALLEL_PRIORITY_MEDIUM = 4,
    SYSPARALLEL_PRIORITY_HIGH =
        8, // threads are scheduled like the one that ran the first such task
    SYSPARALLEL_PRIORITY_PRIVATE = 0x20,
};

struct sysparallel_task;
struct sysparallel_pool;

// What a procedure is called with.
typedef struct sysparallel_worker {
    object ob;
    void* data;
    method procedure; // (worker)
    struct sysparallel_task* task;
    int64_t id;       // which share of the task
    double begintime; // milliseconds, when the task has its benchmark on
    double endtime;
} sysparallel_worker;

// Made by sysparallel_task_new only, freed with object_free.
typedef struct sysparallel_task {
    object ob;
    void* data;
    method procedure;
    int64_t active; // shares of one execution
    sysparallel_worker* workers[SYSPARALLEL_MAX_WORKERS];
    uint8_t priority;
    int8_t benchmark;
    int64_t iteration; // for the caller
    double begintime;
    double endtime;
    volatile int32_t cancelled; // for procedures to look at
    struct sysparallel_pool* pool;
    int64_t created; // how many workers there are
} sysparallel_task;

// One worker for each processor when `count` isn't positive, 64 at most. Null without a procedure.
sysparallel_task* sysparallel_task_new(void* data, method procedure, long count);
long sysparallel_task_workercount(sysparallel_task* x, long count); // 0: all
long sysparallel_task_workerproc(sysparallel_task* x, method procedure);
long sysparallel_task_data(sysparallel_task* x, void* data);
// Returns when every share has run. -1, and nothing ran, while the pool serves another execution.
long sysparallel_task_execute(sysparallel_task* x);
long sysparallel_task_cancel(sysparallel_task* x); // only sets the flag
void sysparallel_task_benchprint(sysparallel_task* x);

// A worker outside any execution.
sysparallel_worker* sysparallel_worker_new(void* data, method procedure, sysparallel_task* task);
long sysparallel_worker_execute(sysparallel_worker* x);

long sysparallel_processorcount(void);

// What object_free calls: they leave the object's own memory.
void sysparallel_task_free(sysparallel_task* x);
void sysparallel_worker_free(sysparallel_worker* x);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
