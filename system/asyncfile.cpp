/*
 * Queues reads, writes, closes and length requests for files and serves them in their order on a
 * single thread. asyncfile_makerequest puts a request into a ring under one mutex;
 * asyncfile_threadproc takes it out, lets the mutex go, does the work and calls the callback. A
 * caller that sets ASYNCFILE_WAIT sleeps until its request is done, another one gets the result in
 * its params later. A request carries the number of its file in the table of open files, so that
 * one that outlives its file gets -1 and touches no freed record.
 */
#include "zub/asyncfile.h"

#include "zub/path.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <array>
#include <condition_variable>
#include <mutex>
#include <unordered_map>

namespace {
// The ring holds copies of this, but params stays the caller's and has to live until the callback
// has run or the wait is over.
struct request {
    asyncfile_params* params;
    uint64_t file; // which use of the file's address it means
    bool* done;    // of a caller that waits
};

struct filethread {
    static constexpr long capacity = 4096;

    std::mutex lock; // guards the members below
    std::condition_variable work;
    std::condition_variable changed; // a request is done, or was taken out of the ring
    std::array<request, capacity> ring;
    // The place of the oldest request. With head 4095 and count 2, the requests are in places 4095
    // and 0.
    long head = 0;
    long count = 0;
    bool sleeping = false; // the thread: waking it takes longer than the rest of a request
    long awaiting = 0;     // callers that wait for room, or for their requests
    systhread* thread = nullptr;
    // Stays true when the thread could not be created, so that asyncfile_init tries it once and
    // requests then get -1.
    bool started = false;
    bool ending = false;
    // Callers free a file's record while others may still ask for it: only what is in here is read.
    std::unordered_map<asyncfile*, uint64_t> open;
    uint64_t opened = 0;
};
} // namespace

static filethread& thread_state() {
    static auto* const x = new filethread;
    return *x;
}

static thread_local bool t_isfilethread;

// 0 stands for a file that isn't open: asyncfile_create counts `opened` up before it uses it, so
// real numbers start at 1.
static uint64_t use_of(const filethread& t, asyncfile* file) {
    const auto found = t.open.find(file);
    return found == t.open.end() ? 0 : found->second;
}

static long transfer(asyncfile_params* p, sysfile* file) {
    long result = sysfile_setpos(file, SYSFILE_FROMSTART, int64_t(p->position));
    if (result)
        p->count = 0;
    else if (p->kind == ASYNCFILE_READ)
        result = sysfile_readnocache(file, &p->count, p->buffer);
    else
        result = sysfile_writenocache(file, &p->count, p->buffer);
    p->done = p->count;
    return result;
}

static long serve(asyncfile_params* p) {
    sysfile* const file = p->file->file;
    switch (p->kind) {
    case ASYNCFILE_READ:
    case ASYNCFILE_WRITE:
        return transfer(p, file);
    case ASYNCFILE_CLOSE:
        // Cleared before closing, so that requests behind this one fail in is_open and don't reach
        // a closed file.
        p->file->file = nullptr;
        return sysfile_close(file);
    case ASYNCFILE_GETEOF:
        return sysfile_geteof(file, &p->position);
    case ASYNCFILE_SETEOF:
        return sysfile_seteof(file, p->position);
    }
    return -1;
}

// The number is compared before the record is read, which may be freed. If a file had number 7 and
// its address now belongs to number 8, a request made for 7 is refused.
static bool is_open(const filethread& t, const request& r) {
    return r.file && use_of(t, r.params->file) == r.file && r.params->file->file;
}

// On the file thread, without the lock. Nobody else closes a file as long as it runs.
static void run(asyncfile_params* p, bool isopen) {
    p->result = isopen ? serve(p) : -1;
    // Last, since the callback may free the params: neither this function nor asyncfile_threadproc
    // reads them afterwards.
    if (p->callback)
        p->callback(p);
}

static void* asyncfile_threadproc(void*) {
    systhread_set_name("zub files");
    t_isfilethread = true;
    filethread& t = thread_state();
    std::unique_lock hold(t.lock);
    for (;;) {
        t.sleeping = true;
        t.work.wait(hold, [&] { return t.count > 0; });
        t.sleeping = false;
        const request r = t.ring[t.head];
        t.head = (t.head + 1) % filethread::capacity;
        --t.count;
        const bool last = r.params->kind == ASYNCFILE_TERMINATE, isopen = is_open(t, r);
        const bool awaited = t.awaiting;
        hold.unlock();
        if (awaited)
            t.changed.notify_all(); // there is room
        if (!last)
            run(r.params, isopen);
        hold.lock();
        // `done` is on the stack of the waiting caller, which can't return before it has the mutex
        // back.
        if (r.done) {
            *r.done = true;
            t.changed.notify_all();
        }
        if (last)
            return nullptr;
    }
}

// With `insist`, waits for room.
static long asyncfile_makerequest(asyncfile_params* p, bool insist = false) {
    // The result tells only whether the request was accepted; whether the work succeeded is in
    // p->result. A full ring refuses a request unless `insist` is set.
    if (!p)
        return -1;
    filethread& t = thread_state();
    std::unique_lock hold(t.lock);
    const bool waits = p->flags & ASYNCFILE_WAIT;
    if (waits && t_isfilethread) { // it would wait for itself
        const bool isopen = is_open(t, {p, use_of(t, p->file), nullptr});
        hold.unlock();
        run(p, isopen);
        return 0;
    }
    if (!t.thread || (t.ending && p->kind != ASYNCFILE_TERMINATE))
        return -1;
    const auto has_room = [&] { return t.count < filethread::capacity; };
    if (insist && !has_room()) {
        ++t.awaiting;
        t.changed.wait(hold, has_room);
        --t.awaiting;
    }
    if (!has_room())
        return -1;
    bool done = false;
    t.ring[(t.head + t.count) % filethread::capacity] = {p, use_of(t, p->file),
                                                         waits ? &done : nullptr};
    ++t.count;
    if (waits) {
        t.work.notify_one();
        t.changed.wait(hold, [&] { return done; });
        return 0;
    }
    // Read under the mutex: a thread that is awake looks at `count` again before it sleeps, so it
    // needs no call.
    const bool wake = t.sleeping;
    hold.unlock();
    if (wake)
        t.work.notify_one();
    return 0;
}

static void asyncfile_terminate() {
    filethread& t = thread_state();
    {
        std::lock_guard hold(t.lock);
        if (!t.thread || t.ending)
            return;
        // New requests are refused from here on. The terminating one goes behind those already in
        // the ring, which are still served.
        t.ending = true;
    }
    asyncfile_params last = {};
    last.kind = ASYNCFILE_TERMINATE;
    last.flags = ASYNCFILE_WAIT;
    asyncfile_makerequest(&last, true);
    systhread_join(t.thread, nullptr);
    std::lock_guard hold(t.lock);
    t.thread = nullptr;
    t.started = t.ending = false;
    // asyncfile_close may be waiting for `thread` to become null.
    t.changed.notify_all();
}

void asyncfile_init() {
    filethread& t = thread_state();
    {
        std::lock_guard hold(t.lock);
        if (t.started)
            return;
        t.started = true;
        if (const long failed =
                systhread_create((method)asyncfile_threadproc, nullptr, 0, 0, 0, &t.thread)) {
            t.thread = nullptr;
            error("asyncfile thread could not be created: %d", int(failed));
        }
    }
    quittask_install((method)asyncfile_terminate, nullptr);
}

long asyncfile_create(const char* name, short path, long permission, uint32_t type,
                      asyncfile** file, int32_t word) {
    asyncfile_init();
    *file = nullptr;
    sysfile* opened = nullptr;
    const long failed = permission & SYSFILE_WRITE
                            ? path_createsysfile(name, path, type, &opened)
                            : path_opensysfile(name, path, &opened, permission);
    if (failed)
        return failed;
    auto* const x = (asyncfile*)sysmem_newptr(sizeof(asyncfile));
    if (!x) {
        sysfile_close(opened);
        return KERR_OUT_OF_MEMORY;
    }
    *x = {opened, word, int32_t(permission)};
    filethread& t = thread_state();
    std::lock_guard hold(t.lock);
    t.open[x] = ++t.opened;
    *file = x;
    return 0;
}

long asyncfile_read(asyncfile_params* params) {
    if (params)
        params->kind = ASYNCFILE_READ;
    return asyncfile_makerequest(params);
}

long asyncfile_write(asyncfile_params* params) {
    if (params)
        params->kind = ASYNCFILE_WRITE;
    return asyncfile_makerequest(params);
}

static asyncfile_params waiting_request(asyncfile* file, int32_t kind) {
    asyncfile_params p = {};
    p.file = file;
    p.kind = kind;
    p.flags = ASYNCFILE_WAIT;
    // What the caller sees if the request is refused: asyncfile_seteof and asyncfile_geteof don't
    // look at what asyncfile_makerequest returns.
    p.result = -1;
    return p;
}

long asyncfile_close(asyncfile* file) {
    if (!file)
        return 0;
    filethread& t = thread_state();
    asyncfile_params p = waiting_request(file, ASYNCFILE_CLOSE);
    const long refused = asyncfile_makerequest(&p, true);
    std::unique_lock hold(t.lock);
    // Of two threads that close the same file, the one that finds it in the table frees the
    // record.
    if (!t.open.erase(file))
        return 0; // somebody else was faster
    // Without the file thread, the file is closed here, but only once that thread is gone: it may
    // still be working on earlier requests.
    if (refused) {
        t.changed.wait(hold, [&] { return !t.thread; }); // it is ending
        if (file->file)
            sysfile_close(file->file);
    }
    hold.unlock();
    sysmem_freeptr(file);
    return 0;
}

long asyncfile_seteof(asyncfile* file, uint64_t length) {
    asyncfile_params p = waiting_request(file, ASYNCFILE_SETEOF);
    p.position = length;
    asyncfile_makerequest(&p);
    return p.result;
}

long asyncfile_geteof(asyncfile* file, uint64_t* length) {
    asyncfile_params p = waiting_request(file, ASYNCFILE_GETEOF);
    asyncfile_makerequest(&p);
    *length = p.result ? uint64_t(-1) : p.position;
    return p.result;
}

asyncfile_params* asyncfile_params_new() {
    return (asyncfile_params*)sysmem_newptrclear(sizeof(asyncfile_params));
}

void asyncfile_params_default(asyncfile_params* params) {
    *params = {};
}

void asyncfile_params_free(asyncfile_params* params) {
    sysmem_freeptr(params);
}

// The function pointer serves as the object itself, so asyncfile_callback_free has nothing to
// release.
void* asyncfile_callback_new(void* callback) {
    return callback;
}

void asyncfile_callback_free(void*) {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
