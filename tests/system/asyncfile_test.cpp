/*
 * Tests files whose requests are carried out by one thread that all of them share. Several tests
 * stop that thread inside a callback: occupy returns once it is there, and s_goon lets it go on,
 * so what is asked in between surely still waits. s_last tells the test that the last awaited
 * callback has run. Requests without ASYNCFILE_WAIT are used after the call returns, so they and
 * their buffers must last until then.
 */
#include "kernel/quittasks.h"
#include "tests/support/blockedthread.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/nothreads.h"
#include "zub/asyncfile.h"
#include "zub/sysfile.h"

#include <atomic>
#include <fstream>
#include <pthread.h>
#include <semaphore>
#include <vector>

namespace {
std::atomic<int> s_called;
std::binary_semaphore s_begun(0), s_goon(0), s_last(0);
asyncfile* s_closing;

class AsyncFile : public FolderTest {
protected:
    // The expectation doesn't stop a test: if the file can't be made, null comes back.
    asyncfile* open(const char* name, long permission = SYSFILE_READ) {
        asyncfile* file = nullptr;
        EXPECT_EQ(asyncfile_create(name, id(), permission, 0x54455854, &file, 5), 0);
        return file;
    }
    static asyncfile_params request(asyncfile* file, void* buffer, uint64_t count,
                                    uint64_t position = 0) {
        asyncfile_params p = {};
        p.file = file;
        p.buffer = buffer;
        p.count = count;
        p.position = position;
        p.flags = ASYNCFILE_WAIT;
        return p;
    }
    // The file thread does nothing else until s_goon.
    void occupy(asyncfile* file) {
        // Static, since the thread is still inside the callback of this request when occupy
        // returns.
        static asyncfile_params p;
        p = request(file, nullptr, 0);
        p.flags = 0;
        p.callback = [](asyncfile_params*) {
            s_begun.release();
            s_goon.acquire();
        };
        ASSERT_EQ(asyncfile_read(&p), 0);
        // Without this the test could go on before the thread has reached the callback, and its
        // requests might be done at once.
        s_begun.acquire();
    }
};
} // namespace

TEST_F(AsyncFile, WritesAndReadsAnywhere) {
    asyncfile* const file = open("sound", SYSFILE_READWRITE);
    EXPECT_EQ(file->word, 5);
    EXPECT_EQ(file->permission, SYSFILE_READWRITE);
    char text[] = "abcdef", back[8] = {};
    // Six bytes from position 2 end at 8, which is the length asked for below.
    asyncfile_params p = request(file, text, 6, 2);
    // Static, so that the callback can reach it without a capture.
    static char thread[16];
    p.callback = [](asyncfile_params*) {
        pthread_getname_np(pthread_self(), thread, sizeof thread);
    };
    ASSERT_EQ(asyncfile_write(&p), 0);
    EXPECT_STREQ(thread, "zub files");
    int threads = 0; // one for all files
    // A second file is opened before the threads are counted, as one that had a thread of its own
    // would show here. Linux lists the threads of a process in /proc/self/task, with their names
    // in "comm".
    asyncfile_close(open("other", SYSFILE_READWRITE));
    for (const auto& each : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string name;
        std::getline(std::ifstream(each.path() / "comm"), name);
        threads += name == "zub files";
    }
    EXPECT_EQ(threads, 1);
    EXPECT_EQ(p.result, 0);
    EXPECT_EQ(p.done, 6u);
    uint64_t length = 0;
    EXPECT_EQ(asyncfile_geteof(file, &length), 0);
    EXPECT_EQ(length, 8u);
    // Cut to 5, the file holds two bytes of the gap and "abc". From position 3 just "bc" is left,
    // so of the 8 bytes asked for 2 come, and count says so.
    EXPECT_EQ(asyncfile_seteof(file, 5), 0);
    p = request(file, back, 8, 3);
    ASSERT_EQ(asyncfile_read(&p), 0);
    EXPECT_EQ(p.count, 2u);
    EXPECT_STREQ(back, "bc");
    p = request(file, back, 8, 99);
    ASSERT_EQ(asyncfile_read(&p), 0);
    EXPECT_EQ(p.result, SYSFILE_EOF);
    asyncfile_close(file);
    asyncfile* missing = nullptr;
    EXPECT_NE(asyncfile_create("missing", id(), SYSFILE_READ, 0, &missing, 0), 0);
    EXPECT_EQ(missing, nullptr);
}

TEST_F(AsyncFile, TakesSoManyRequestsAndNoMore) {
    write("sound", "abc");
    asyncfile* const file = open("sound");
    // Counted while "other" is not yet open, so the number must be the same again once it is
    // closed.
    const long files = held().files;
    asyncfile* const other = open("sound");
    occupy(file);
    s_called = 0;
    // One more than the 4096 requests that fit. Its size is fixed before addresses of its bytes
    // are handed out.
    std::vector<char> bytes(4097);
    // The vector may move its requests while it grows, so none is handed over before all are in
    // it.
    std::vector<asyncfile_params> requests;
    for (char& each : bytes) {
        requests.push_back(request(file, &each, 1, 1));
        requests.back().flags = 0;
        requests.back().callback = [](asyncfile_params*) {
            if (++s_called == 4096)
                s_last.release();
        };
    }
    for (size_t i = 0; i < 4096; ++i)
        ASSERT_EQ(asyncfile_read(&requests[i]), 0) << i;
    EXPECT_EQ(asyncfile_read(&requests[4096]), -1);
    EXPECT_EQ(asyncfile_read(nullptr), -1);
    // The queue is full, so closing has to wait. It does so in a thread of its own, because this
    // one must first release s_goon to make room.
    BlockedThread closes([=] { asyncfile_close(other); }); // waits for room
    s_goon.release();
    s_last.acquire();
    closes.join();
    EXPECT_EQ(held().files, files);
    // Byte 1 of "abc" is "b", which 4096 requests fetched. The refused one left its zero.
    EXPECT_EQ(std::string(bytes.data(), 4097), std::string(4096, 'b') + '\0');
    asyncfile_close(file);
}

// The file is closed from a callback, while others still ask for it. A new one may then have the
// same address.
TEST_F(AsyncFile, ReadsNothingForAFileThatWasClosed) {
    write("sound", "abc");
    s_closing = open("sound");
    asyncfile* const other = open("sound");
    char untouched[2] = "x";
    occupy(other);
    // Asks for no bytes: the request is there for its callback, which closes the file while "late"
    // still waits behind it.
    asyncfile_params closes = request(s_closing, untouched + 1, 0);
    closes.flags = 0;
    closes.callback = [](asyncfile_params* p) { asyncfile_close(p->file); };
    asyncfile_params late = request(s_closing, untouched, 1);
    late.flags = 0;
    s_called = 0;
    late.callback = [](asyncfile_params*) {
        ++s_called;
        s_last.release();
    };
    ASSERT_EQ(asyncfile_read(&closes), 0);
    ASSERT_EQ(asyncfile_read(&late), 0);
    // Both requests are in the queue by now. Released earlier, the thread might close the file
    // before "late" was even asked.
    s_goon.release();
    s_last.acquire();
    EXPECT_EQ(late.result, -1);
    EXPECT_EQ(s_called, 1);
    EXPECT_STREQ(untouched, "x");
    asyncfile_close(other);
}

// Nothing starts it later: callers go on without.
TEST_F(AsyncFile, AnswersWithoutAThread) {
    write("sound", "abc");
    const auto ask = [&] {
        // Ends the thread, so that opening a file has to start one, which NoThreads then refuses.
        quittask_exec(); // of an earlier test
        posted();
        const NoThreads refused;
        asyncfile* const file = open("sound");
        uint64_t length = 0;
        const bool good = posted() == "asyncfile thread could not be created: 11" &&
                          asyncfile_geteof(file, &length) == -1 && length == uint64_t(-1) &&
                          asyncfile_close(file) == 0;
        // Ends the child at once with the answer as its status, past destructors and exit
        // handlers.
        _exit(good ? 0 : 1);
    };
    // This style runs the test program anew for the child. A plain fork would take over just the
    // calling thread of a process that has several.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(ask(), testing::ExitedWithCode(0), "");
}

TEST_F(AsyncFile, AnswersAfterItsThreadHasEnded) {
    write("sound", "abc");
    asyncfile* const file = open("sound");
    // The file is still open when its thread ends, so later calls must answer with -1 instead of
    // waiting for it.
    quittask_exec();
    uint64_t length = 0;
    EXPECT_EQ(asyncfile_geteof(file, &length), -1);
    EXPECT_EQ(length, uint64_t(-1));
    EXPECT_EQ(asyncfile_close(file), 0);
    asyncfile_close(open("sound")); // starts it again
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
