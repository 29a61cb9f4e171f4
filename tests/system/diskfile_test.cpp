// The system's files: what is opened, and what comes of reads and writes that break off.
#include "system/diskfile.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

using DiskFiles = FolderTest;

TEST_F(DiskFiles, AreOnlyThoseThatHaveAnEnd) {
    write("plain", "0123456789");
    id("sub");
    // Opening a pipe for reading normally waits for a writer, so disk_open has to refuse it
    // without hanging the test.
    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
    const struct {
        std::string name;
        int flags, code; // 0: opens
    } cases[] = {
        {"plain", O_RDONLY, 0},
        {"pipe", O_RDONLY, -1},
        {"sub", O_RDONLY, -1},
        {"missing", O_RDONLY, DISK_NOT_FOUND},
        {"plain/below", O_RDONLY, DISK_NOT_FOUND},
        {"plain", O_WRONLY | O_CREAT | O_EXCL, DISK_EXISTS},
        {std::string(300, 'x'), O_RDONLY, DISK_BAD_NAME},
        {"new", O_WRONLY | O_CREAT, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const int descriptor = disk_open(folder / c.name, c.flags, 0640);
        // Any descriptor from 0 up counts as 0 here, while error codes are negative and stay as
        // they are.
        EXPECT_EQ(std::min(descriptor, 0), c.code);
        if (descriptor < 0)
            continue;
        // The descriptor must close when another program is started, or that would inherit it.
        EXPECT_TRUE(fcntl(descriptor, F_GETFD) & FD_CLOEXEC);
        close(descriptor);
    }
    struct stat made;
    ASSERT_EQ(stat((folder / "new").c_str(), &made), 0);
    EXPECT_EQ(made.st_mode & 0777, 0640u);
}

TEST_F(DiskFiles, TellHowFarTheyCame) {
    write("plain", "0123456789");
    const int reads = disk_open(folder / "plain", O_RDONLY),
              writes = disk_open(folder / "plain", O_WRONLY);
    char bytes[20] = "";
    size_t done = 7;
    EXPECT_EQ(disk_read(reads, bytes, 4, 3, &done), 0);
    EXPECT_EQ(std::string(bytes, done), "3456");
    // Asks for 20 bytes where two are left. Reaching the end is no error: the code is 0 and done
    // says 2.
    EXPECT_EQ(disk_read(reads, bytes, 20, 8, &done), 0); // to the end
    EXPECT_EQ(std::string(bytes, done), "89");
    EXPECT_EQ(disk_read(writes, bytes, 4, 0, &done), DISK_NO_WRITE_PERMISSION);
    // A refused read must reset done, which still held 2 from the one before.
    EXPECT_EQ(done, 0u);
    EXPECT_EQ(disk_write(writes, "abc", 3, 9, &done), 0);
    EXPECT_EQ(done, 3u);
    EXPECT_EQ(disk_write(reads, "abc", 3, 9, &done), DISK_NO_WRITE_PERMISSION);
    EXPECT_EQ(done, 0u);
    // Three bytes written at 9 replace the last digit and make the file two longer.
    EXPECT_EQ(read("plain"), "012345678abc");
    close(reads);
    close(writes);
}

// Wherever both were read and written before.
TEST_F(DiskFiles, AreCopiedWhole) {
    std::string text;
    // Letters repeat every 23, which fits no block size that is a power of two, so a block lost or
    // copied twice shifts the text.
    for (int i = 0; i < 600'000; ++i)
        text += char('a' + i % 23);
    write("from", text);
    for_each_full_disk([&](const FullDisk& full) {
        // Each round starts with an empty target, so nothing from a broken copy can help the next.
        write("to", "");
        const int from = disk_open(folder / "from", O_RDONLY),
                  to = disk_open(folder / "to", O_RDWR);
        // The copy must start at the beginning of the file even though the descriptor stands at 5.
        lseek(from, 5, SEEK_SET);
        const long code = disk_copycontent(from, to);
        EXPECT_EQ(code, full.happened() ? DISK_FULL : 0);
        close(from);
        EXPECT_EQ(disk_copycontent(from, to), DISK_NO_WRITE_PERMISSION); // it is closed
        close(to);
    });
    // Compared as a bool, so that a failure doesn't print 600,000 letters.
    EXPECT_TRUE(read("to") == text);
    const int from = disk_open(folder / "from", O_RDONLY),
              same = disk_open(folder / "to", O_RDONLY);
    // The second argument is the target, and it was opened for reading alone.
    EXPECT_EQ(disk_copycontent(same, from), DISK_NO_WRITE_PERMISSION);
    close(from);
    close(same);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
