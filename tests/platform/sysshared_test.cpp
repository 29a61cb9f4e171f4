/*
 * Checks memory and semaphores that processes share by name. A forked child opens them by the same
 * name, and the two sides take turns through semaphores. Other tests look at what is left after
 * closing, at waits that signals interrupt, at calls that must fail and at who may write. The
 * names carry the process id where a test makes something it uses, so that two runs don't meet,
 * and the tests unlink their files under /dev/shm themselves.
 */
#include "tests/support/kept.h"
#include "zub/sysshared.h"

#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <cstring>
#include <fstream>
#include <iterator>
#include <linux/capability.h>
#include <string>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// The other process only uses what it may after a fork.
TEST(SysShared, IsTheSameInTwoProcesses) {
    const std::string name = "/zub/test" + std::to_string(getpid());
    sysshmem* memory = nullptr;
    syssem *there = nullptr, *back = nullptr;
    // The process's mask would take bits from the mode of new files: 022 would turn 0666 into
    // 0644. It is put back once the files that are looked at below exist.
    const mode_t mask = umask(0);
    ASSERT_EQ(sysshmem_alloc(&memory, name.c_str(), 4096, 0), 0);
    ASSERT_EQ(syssem_create(&there, (name + "a").c_str(), 0, 0), 0);
    umask(mask);
    ASSERT_EQ(syssem_create(&back, (name + "b").c_str(), 0, 0), 0);
    // It starts at 0, so there is nothing to take, and the call returns at once instead of
    // waiting.
    EXPECT_EQ(syssem_trywait(there), -1);
    // As other programs find them.
    for (const char* file : {"/dev/shm/zub_test", "/dev/shm/sem.zub_test"}) {
        struct stat found {};
        // The name /zub/test becomes zub_test in the file system: the first slash goes and the
        // inner one turns into an underscore. Semaphores have "sem." in front, and the one looked
        // at here ends in "a".
        EXPECT_EQ(
            stat((file + std::to_string(getpid()) + (strstr(file, "sem") ? "a" : "")).c_str(),
                 &found),
            0);
        EXPECT_EQ(found.st_mode & 0777, 0666u) << file;
    }
    syssem* twice = nullptr;
    // The last argument is the count it starts with: two takes succeed and the third fails.
    ASSERT_EQ(syssem_create(&twice, (name + "c").c_str(), 0, 2), 0);
    EXPECT_EQ(syssem_trywait(twice) + syssem_trywait(twice), 0);
    EXPECT_EQ(syssem_trywait(twice), -1);
    syssem_close(twice);
    const pid_t child = fork();
    if (child == 0) {
        sysshmem* same = nullptr;
        syssem* mine = nullptr;
        // An expectation that failed in the child wouldn't reach the parent's results, so the
        // child tells by its exit code. It leaves with _exit, which skips the clean-up that
        // belongs to the parent.
        if (sysshmem_open(&same, name.c_str(), 0) || sysshmem_getsize(same) != 4096 ||
            syssem_open(&mine, (name + "a").c_str(), 0))
            _exit(1);
        // The child waits here until the parent has written the first byte. It copies that to the
        // last byte of the 4096 and posts, and after that the parent looks.
        syssem_wait(mine);
        char* const text = (char*)sysshmem_getptr(same);
        text[4095] = text[0];
        syssem_post(back);
        _exit(0);
    }
    *(char*)sysshmem_getptr(memory) = 'x';
    // Comes after the write above, because the child reads as soon as it is let through.
    EXPECT_EQ(syssem_post(there), 0);
    EXPECT_EQ(syssem_wait(back), 0);
    EXPECT_EQ(((char*)sysshmem_getptr(memory))[4095], 'x');
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);

    sysshmem* readonly = nullptr;
    ASSERT_EQ(sysshmem_open(&readonly, name.c_str(), SYSSHMEM_READONLY), 0);
    EXPECT_EQ(*(char*)sysshmem_getptr(readonly), 'x');
    EXPECT_EQ(sysshmem_close(readonly), 0);
    EXPECT_EQ(sysshmem_close(memory), 0);
    // A new one of the name begins empty.
    ASSERT_EQ(sysshmem_alloc(&memory, name.c_str(), 10, 0), 0);
    EXPECT_EQ(*(char*)sysshmem_getptr(memory), 0);
    EXPECT_EQ(sysshmem_getsize(memory), 10u);
    sysshmem_close(memory);
    syssem_close(there);
    syssem_close(back);
    // Some of these combinations don't exist; unlink then just fails.
    for (const char* each : {"/dev/shm/zub_test", "/dev/shm/sem.zub_test"})
        for (const char* end : {"", "a", "b", "c"})
            unlink((each + std::to_string(getpid()) + end).c_str());
}

// Not in this program either.
TEST(SysShared, LeavesNothingBehind) {
    const std::string name = "zub_kept" + std::to_string(getpid());
    sysshmem* memory = nullptr;
    const auto use = [&] {
        ASSERT_EQ(sysshmem_alloc(&memory, name.c_str(), 5000, 0), 0);
        EXPECT_EQ(sysshmem_close(memory), 0);
    };
    EXPECT_FALSE(keeps_something(use));
    std::ifstream places("/proc/self/maps");
    // The kernel lists mapped files here by path, so a mapping that outlived its close would show
    // the name.
    const std::string all{std::istreambuf_iterator<char>(places), {}};
    EXPECT_EQ(all.find(name), all.npos);
    unlink(("/dev/shm/" + name).c_str());
}

// A signal that comes meanwhile ends no wait.
TEST(SysShared, WaitsUntilSomebodyPosts) {
    const std::string name = "zub_waits" + std::to_string(getpid());
    syssem* sem = nullptr;
    ASSERT_EQ(syssem_create(&sem, name.c_str(), 0, 0), 0);
    // The semaphore exists, so it is the missing place for the result that makes this fail.
    EXPECT_EQ(syssem_open(nullptr, name.c_str(), 0), -1);
    static std::atomic<int> signals;
    signals = 0;
    // The flags stay zero, without SA_RESTART, so the signal can break off a blocking call, and
    // syssem_wait has to go on waiting by itself.
    struct sigaction act {
    }, before;
    act.sa_handler = [](int) { ++signals; };
    sigaction(SIGUSR1, &act, &before);
    std::atomic<bool> over = false;
    std::atomic<pid_t> id = 0;
    std::thread waiting([&] {
        id = gettid();
        EXPECT_EQ(syssem_wait(sem), 0);
        over = true;
    });
    // The third word of a thread's stat line is its state, and S means that it sleeps. The three
    // reads go into one string, which ends up with the third.
    const auto sleeps = [&] {
        std::ifstream file("/proc/self/task/" + std::to_string(id) + "/stat");
        std::string state;
        file >> state >> state >> state;
        return state == "S";
    };
    // Each round waits until the thread sleeps, sends the signal and waits until the handler has
    // counted it. Looking at "over" keeps the loops from running forever if the wait ended too
    // soon.
    for (int i = 0; i < 3; ++i) {
        while (!over && !(id && sleeps()))
            std::this_thread::yield();
        pthread_kill(waiting.native_handle(), SIGUSR1);
        while (!over && signals <= i)
            std::this_thread::yield();
    }
    EXPECT_FALSE(over);
    EXPECT_EQ(syssem_post(sem), 0);
    waiting.join();
    // Signal handlers belong to the whole process, so the former one is put back.
    sigaction(SIGUSR1, &before, nullptr);
    syssem_close(sem);
    unlink(("/dev/shm/sem." + name).c_str());
}

TEST(SysShared, FailsWithoutOne) {
    sysshmem* memory = nullptr;
    syssem* semaphore = nullptr;
    EXPECT_EQ(syssem_open(&semaphore, "/zub/there is none", 0), -1);
    EXPECT_EQ(sysshmem_open(&memory, "/zub/there is none", 0), -1);
    // Four failures of -1 add up to -4; one success that gives 0 would show in the sum.
    EXPECT_EQ(syssem_create(nullptr, "/zub/x", 0, 0) + syssem_create(&semaphore, nullptr, 0, 0) +
                  sysshmem_alloc(nullptr, "/zub/x", 10, 0) +
                  sysshmem_alloc(&memory, nullptr, 10, 0),
              -4);
    EXPECT_EQ(semaphore, nullptr);
    EXPECT_EQ(memory, nullptr);
    EXPECT_EQ(syssem_wait(nullptr) + syssem_trywait(nullptr) + syssem_post(nullptr), -3);
    EXPECT_EQ(syssem_close(nullptr), 0);
    EXPECT_EQ(sysshmem_close(nullptr), -1);
    EXPECT_EQ(sysshmem_getsize(nullptr), 0u);
    EXPECT_EQ(sysshmem_getptr(nullptr), nullptr);
    // More than there can be.
    memory = (sysshmem*)&semaphore;
    EXPECT_EQ(sysshmem_alloc(&memory, "/zub/toomuch", 1ull << 62, 0), -1);
    EXPECT_EQ(memory, nullptr);
    EXPECT_FALSE(keeps_something([&] { sysshmem_alloc(&memory, "/zub/toomuch", 1ull << 62, 0); }));
    unlink("/dev/shm/zub_toomuch");
}

// As the system finds it: a write of our own would end the test.
static bool can_write(sysshmem* memory) {
    int ends[2];
    if (pipe(ends))
        return false;
    // Where the memory can't be written, the system's read fails with an error instead of a
    // signal. It runs only if the byte went into the pipe, as it would otherwise wait for one.
    const bool can = write(ends[1], "y", 1) == 1 && read(ends[0], sysshmem_getptr(memory), 1) == 1;
    close(ends[0]);
    close(ends[1]);
    return can;
}

TEST(SysShared, IsWrittenOnlyByThoseWhoAskedForIt) {
    const std::string name = "zub_readonly" + std::to_string(getpid());
    const std::string file = "/dev/shm/" + name;
    // The flag binds the handle and not the memory: what was made read-only can still be opened
    // for writing, and the other way round.
    for (const long made : {0L, (long)SYSSHMEM_READONLY}) {
        sysshmem* memory = nullptr;
        ASSERT_EQ(sysshmem_alloc(&memory, name.c_str(), 100, made), 0);
        EXPECT_EQ(can_write(memory), !made);
        for (const long opened : {0L, (long)SYSSHMEM_READONLY}) {
            SCOPED_TRACE("made with " + std::to_string(made) + ", opened with " +
                         std::to_string(opened));
            sysshmem* same = nullptr;
            ASSERT_EQ(sysshmem_open(&same, name.c_str(), opened), 0);
            EXPECT_EQ(sysshmem_getsize(same), 100u);
            EXPECT_EQ(can_write(same), !opened);
            EXPECT_EQ(sysshmem_close(same), 0);
        }
        EXPECT_EQ(sysshmem_close(memory), 0);
    }
    // What may only be read, by a process without the rights that root has over files.
    ASSERT_EQ(chmod(file.c_str(), 0444), 0);
    const pid_t child = fork();
    if (child == 0) {
        // Root may open files against their mode, so the child gives up its capabilities. This
        // version of the call takes two data blocks, and process 0 means the caller.
        __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
        __user_cap_data_struct none[2]{};
        sysshmem* same = nullptr;
        if (syscall(SYS_capset, &header, none))
            _exit(1);
        // To open it for writing must fail and leave the pointer null; to open it for reading must
        // then work. The exit codes tell which step went wrong.
        if (!sysshmem_open(&same, name.c_str(), 0) || same)
            _exit(2);
        _exit(sysshmem_open(&same, name.c_str(), SYSSHMEM_READONLY) ? 3 : 0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), 0);
    // A child that a signal ended can show exit code 0 as well, so this makes sure that it exited
    // by itself.
    EXPECT_TRUE(WIFEXITED(status));
    unlink(file.c_str());
}

TEST(SysShared, FailsWithoutWhatItNeeds) {
    sysshmem* memory = nullptr;
    syssem* sem = nullptr;
    EXPECT_EQ(sysshmem_open(&memory, "zub no such memory", 0), -1);
    EXPECT_EQ(memory, nullptr);
    EXPECT_EQ(syssem_open(&sem, "zub no such semaphore", 0), -1);
    EXPECT_EQ(sem, nullptr);
    EXPECT_EQ(syssem_create(&sem, nullptr, 0, 0), -1);
    EXPECT_EQ(syssem_close(nullptr), 0);
    EXPECT_EQ(syssem_wait(nullptr), -1);
    EXPECT_EQ(sysshmem_close(nullptr), -1);
    EXPECT_EQ(sysshmem_getsize(nullptr), 0u);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
