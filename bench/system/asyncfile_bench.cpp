// Streaming a file through the file thread, as players do, against reading the same blocks at once.
#include "bench/support/yardstick.h"
#include "zub/asyncfile.h"
#include "zub/path.h"
#include "zub/sysfile.h"

#include <atomic>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <unistd.h>
#include <vector>

namespace {
// 1,024 blocks of 65,536 bytes make a file of 64 MiB; the 16 buffers together take 1 MiB.
constexpr size_t block = 65536, blocks = 1024, buffers = 16;

struct testfile {
    // The process id keeps processes that run at the same time from sharing, or removing, each
    // other's file.
    std::string path =
        (std::filesystem::temp_directory_path() / ("zub_bench" + std::to_string(getpid())))
            .string();
    testfile() {
        std::ofstream(path) << std::string(block * blocks, 'x');
        sync(); // what isn't written yet can't leave the cache
    }
    ~testfile() { unlink(path.c_str()); }
};

const testfile& file() {
    static const testfile made;
    return made;
}

// Counts finished reads. It is global because the callback captures nothing.
std::atomic<size_t> s_done;

void read_queued(benchmark::State& state) {
    path_init();
    char name[PATH_NAME_SIZE], rest[FILE_NAME_SIZE];
    t_pathid folder = 0;
    asyncfile* opened = nullptr;
    path_fromabsolutesystempath(file().path.c_str(), name);
    if (path_frompathname(name, &folder, rest) ||
        asyncfile_create(rest, folder, SYSFILE_READ, 0, &opened, 0)) {
        state.SkipWithError("can't open the file");
        return;
    }
    std::vector<char> bytes(block * buffers);
    // One request per block, since all 1,024 may be waiting at once. They live outside the loop
    // and must stay in place until their callbacks have run.
    std::vector<asyncfile_params> requests(blocks);
    for (auto _ : state) {
        // Can start again from 0, because the wait below ends only when every read of the last
        // round has been counted.
        s_done = 0;
        for (size_t i = 0; i < blocks; ++i) {
            requests[i] = {};
            requests[i].file = opened;
            // Buffers are used in turn: block 17 goes to buffer 1, at byte 65,536. Later blocks
            // overwrite earlier ones, and nobody looks at the contents.
            requests[i].buffer = bytes.data() + i % buffers * block;
            requests[i].count = block;
            requests[i].position = i * block;
            requests[i].callback = [](asyncfile_params*) {
                // Only the callback that counts the last block wakes the waiting thread.
                if (++s_done == blocks)
                    s_done.notify_one();
            };
            asyncfile_read(&requests[i]);
        }
        // wait returns at once if the count has moved on from done, so a last block that finishes
        // between the load and the wait is not missed. The loop then reads the count again.
        for (size_t done; (done = s_done) < blocks;)
            s_done.wait(done);
    }
    asyncfile_close(opened);
}

void read_directly(benchmark::State& state) {
    const int descriptor = open(file().path.c_str(), O_RDONLY);
    std::vector<char> bytes(block * buffers);
    for (auto _ : state)
        for (size_t i = 0; i < blocks; ++i) {
            const off_t place = off_t(i * block);
            benchmark::DoNotOptimize(
                pread(descriptor, bytes.data() + i % buffers * block, block, place));
            // Drops the block from the page cache, so that the next iteration has to read it from
            // the file again.
            posix_fadvise(descriptor, place, block, POSIX_FADV_DONTNEED);
        }
    close(descriptor);
}

YARDSTICK("queued reads of a file", read_queued, "pread, posix_fadvise", read_directly, 1.2);
} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
