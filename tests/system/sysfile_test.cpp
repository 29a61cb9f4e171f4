/*
 * Checks that files on disk, in a block of memory and in a growing handle answer to the same
 * calls, down to the result codes at their ends. The tests prepare bytes, open them as a sysfile,
 * move, read, write or convert, and compare the code and the bytes that remain. Small helpers
 * carry text into and out of handles and turn a read into one comparable string. Files are closed
 * before their contents are read back, as closing can still change a handle. Several tests make
 * memory, the disk or a descriptor fail on purpose.
 */
#include "system/diskfile.h"
#include "system/sysfile.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"

#include <fcntl.h>
#include <string>
#include <unistd.h>

namespace {

using SysFile = FolderTest;

// No closing zero is added; the length is the size of the handle. The caller has to free it.
sysmem_handle handle_of(const std::string& text) {
    sysmem_handle handle = sysmem_newhandle(text.size());
    text.copy(*handle, text.size());
    return handle;
}

// Copies by size, so zeros inside the text survive, and then frees the handle, which must not be
// used afterwards.
std::string take(sysmem_handle handle) {
    std::string text(*handle, sysmem_handlesize(handle));
    sysmem_freehandle(handle);
    return text;
}

uint64_t position(sysfile* file) {
    // A place that no test expects, so a call that leaves it untouched is noticed.
    uint64_t at = 99;
    EXPECT_EQ(sysfile_getpos(file, &at), 0);
    return at;
}

// The result code and the bytes.
std::string read_some(sysfile* file, uint64_t count) {
    // The count goes in as the bytes wanted and comes back as the bytes read. Asking for 10 where
    // 2 are left gives "0:ij".
    std::string bytes(count, '?');
    const long code = sysfile_read(file, &count, bytes.data());
    return std::to_string(code) + ":" + bytes.substr(0, count);
}

const std::string long_line(65535, 'x'); // a line end behind it crosses the block size

} // namespace

TEST_F(SysFile, MemoryEndsWithoutAnError) {
    char bytes[] = "abcdefghij";
    sysfile* file;
    ASSERT_EQ(sysfile_openptrsize(bytes, 10, 0, &file), 0);
    // The rows build on each other. Mode 1 counts from the start, 2 from the end and 3 from the
    // present place, and results stay within 0 to 10: 4 + 3 is 7, and 7 + 9 stops at 10. A step of
    // -4 in mode 3 leaves 10 as it is, and the unknown mode 7 moves nothing.
    const struct {
        long mode, offset;
        uint64_t position;
    } moves[] = {{2, -3, 7}, {2, -30, 0}, {2, 5, 10}, {3, -4, 10}, {1, 4, 4},
                 {3, 3, 7},  {3, 9, 10},  {1, -1, 0}, {1, 8, 8},   {7, 1, 8}};
    for (const auto& move : moves) {
        sysfile_setpos(file, move.mode, move.offset);
        EXPECT_EQ(position(file), move.position) << move.mode << " " << move.offset;
    }
    EXPECT_EQ(read_some(file, 10), "0:ij");
    EXPECT_EQ(read_some(file, 10), "0:");
    // Opened without flags, the memory is not writable.
    uint64_t count = 1;
    EXPECT_EQ(sysfile_write(file, &count, "x"), -1);
    sysfile_close(file);
}

TEST_F(SysFile, MemoryGrowsWithWhatIsWritten) {
    for_each_failing_allocation([] {
        sysmem_handle memory = sysmem_newhandle(0);
        sysfile* file = nullptr;
        // The allocation that fails may already be one of these two; then there is nothing to
        // test, and only a handle that was made has to be freed.
        if (!memory ||
            sysfile_openhandle(memory, SYSFILE_MEMORY_WRITABLE | SYSFILE_MEMORY_GROWS, &file))
            return memory ? sysmem_freehandle(memory) : void();
        uint64_t count = 10, length = 0;
        const long code = sysfile_write(file, &count, "0123456789");
        sysfile_geteof(file, &length);
        // A write that fails for want of memory must leave the file empty, not half written.
        EXPECT_EQ(length, code ? 0 : 10);
        // Writing 10 bytes makes the handle 20 long, with room to spare; closing cuts it to the 10
        // that were written, as the next lines show.
        EXPECT_EQ(sysmem_handlesize(memory), code ? 0 : 20);
        sysfile_close(file);
        EXPECT_EQ(take(memory), code ? "" : "0123456789");
    });
}

TEST_F(SysFile, WindowHidesTheRestOfTheFile) {
    write("collective", std::string(100, '-') + std::string(50, 'w') + "rest");
    sysfile* file;
    ASSERT_EQ(path_opensysfile("collective", id(), &file, SYSFILE_READ), 0);
    // The window begins at byte 100, and from here on places and the length count from there:
    // place 0 is the first w.
    sysfile_subfile(file, 100, 50);
    uint64_t length;
    EXPECT_EQ(sysfile_geteof(file, &length), 0);
    EXPECT_EQ(length, 50);
    EXPECT_EQ(position(file), 0);
    EXPECT_EQ(read_some(file, 80), "0:" + std::string(50, 'w'));
    // At the end a file on disk reports -39, where memory reports 0 and no bytes.
    EXPECT_EQ(read_some(file, 80), "-39:");
    sysfile_close(file);

    // Nothing is written to a window, and so nothing is cut behind it.
    const std::string before = read("collective");
    ASSERT_EQ(path_opensysfile("collective", id(), &file, SYSFILE_READWRITE), 0);
    sysfile_subfile(file, 100, 50);
    // With an empty text nothing is written first, so a wrong cut would be the only change to the
    // file.
    sysmem_handle nothing = sysmem_newhandle(0);
    EXPECT_EQ(sysfile_writetextfile(file, nothing, TEXT_LF), -1);
    sysmem_freehandle(nothing);
    sysfile_close(file);
    EXPECT_EQ(read("collective"), before);

    char block[] = "0123456789";
    ASSERT_EQ(sysfile_openptrsize(block, 10, 0, &file), 0);
    sysfile_subfile(file, 6, 1000); // more than there is
    EXPECT_EQ(read_some(file, 80), "0:6789");
    // Starting from 1, a step of INT64_MAX exceeds the largest signed number. It must stop at the
    // end, which is 10 - 6 = 4, and not wrap round.
    EXPECT_EQ(sysfile_setpos(file, SYSFILE_FROMSTART, 1), 0);
    EXPECT_EQ(sysfile_setpos(file, SYSFILE_FROMHERE, INT64_MAX), 0);
    EXPECT_EQ(position(file), 4);
    sysfile_subfile(file, 1000, 1);
    EXPECT_EQ(read_some(file, 80), "0:");
    sysfile_close(file);
}

TEST_F(SysFile, ReadsText) {
    // Line ends of three kinds become the one asked for, or stay without a flag; CR wins over CRLF
    // when both are set. Byte order marks are removed, UTF-16 and Mac Roman become UTF-8, and
    // binary data is refused. TEXT_UNCONVERTED keeps the bytes, and TEXT_ZERO adds a zero that
    // counts in the size.
    const struct {
        std::string bytes;
        long flags;
        std::string text; // "!" when it is refused
    } cases[] = {
        {"a\r\nb\rc\n", TEXT_LF, "a\nb\nc\n"},
        {"a\r\nb\rc\n", TEXT_CRLF, "a\r\nb\r\nc\r\n"},
        {"a\r\nb", TEXT_CR | TEXT_CRLF, "a\rb"},
        {"a\r\nb", 0, "a\r\nb"},
        {long_line + "\r\nb", TEXT_LF, long_line + "\nb"},
        {"\xEF\xBB\xBF"
         "caf\xC3\xA9",
         0, "caf\xC3\xA9"},
        {"caf\x8E", 0, "caf\xC3\xA9"}, // Mac Roman
        {std::string("\xFF\xFE"
                     "a\0\r\0\n\0b\0",
                     10),
         TEXT_CRLF, "a\r\nb"},
        {std::string("\x7F"
                     "ELF\0\0\1\2\3\0\0\0\0\0\0\0",
                     16),
         0, "!"},
        {"caf\x8E", TEXT_UNCONVERTED, "caf\x8E"},
        {"ab", TEXT_ZERO, std::string("ab\0", 3)},
        {"", TEXT_LF, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes.substr(0, 20));
        write("text", c.bytes);
        sysfile* file;
        ASSERT_EQ(path_opensysfile("text", id(), &file, SYSFILE_READ), 0);
        sysmem_handle text = sysmem_newhandle(0);
        const bool refused = sysfile_readtextfile(file, text, 0, c.flags);
        sysfile_close(file);
        // The handle is taken even after a refusal, so that it is freed in both cases.
        const std::string got = take(text);
        EXPECT_EQ(refused ? "!" : got, c.text);
    }
}

TEST_F(SysFile, TextMayBeCutInsideACharacter) {
    write("text", "caf\xC3\xA9 au lait");
    sysfile* file;
    ASSERT_EQ(path_opensysfile("text", id(), &file, SYSFILE_READ), 0);
    sysmem_handle text = sysmem_newhandle(0);
    // Four bytes end between C3 and A9, the two halves of the last letter. The lone half is
    // dropped, and must not be taken for a sign of Mac Roman.
    EXPECT_EQ(sysfile_readtextfile(file, text, 4, 0), 0);
    sysfile_close(file);
    EXPECT_EQ(take(text), "caf");
}

TEST_F(SysFile, WritesTextAndCutsTheFileBehindIt) {
    // A zero at the end of the text is not written. When writing, TEXT_UNCONVERTED turns all three
    // kinds of line end into LF, whereas no flags leave them alone.
    const struct {
        std::string text;
        long flags;
        std::string bytes;
    } cases[] = {
        {std::string("a\nb\0", 4), TEXT_CRLF, "a\r\nb"},
        {"a\r\nb\rc", TEXT_UNCONVERTED, "a\nb\nc"},
        {"a\r\nb", 0, "a\r\nb"},
        {long_line + "\r\nb", TEXT_CRLF, long_line + "\r\nb"},
        {"", TEXT_LF, ""},
    };
    for (const auto& c : cases) {
        // The old contents, 131070 bytes, are longer than any text written here, so a missing cut
        // would leave x behind it.
        write("text", long_line + long_line);
        sysfile* file;
        ASSERT_EQ(path_createsysfile("text", id(), 0, &file), 0);
        sysmem_handle text = handle_of(c.text);
        EXPECT_EQ(sysfile_writetextfile(file, text, c.flags), 0);
        sysmem_freehandle(text);
        sysfile_close(file);
        EXPECT_EQ(read("text"), c.bytes);
    }
}

TEST_F(SysFile, CopyingStopsWhenTheDiskIsFull) {
    write("from", std::string(200000, 'x'));
    for_each_full_disk([&](const FullDisk& full) {
        sysfile *from, *to;
        ASSERT_EQ(path_opensysfile("from", id(), &from, SYSFILE_READ), 0);
        ASSERT_EQ(path_createsysfile("to", id(), 0, &to), 0);
        const long code = sysfile_spoolcopy(from, to, 0);
        // The copy has to report an error exactly when the disk refused something; a silent short
        // copy and a false alarm both fail.
        EXPECT_EQ(code != 0, full.happened());
        sysfile_close(from);
        sysfile_close(to);
    });
    EXPECT_EQ(read("to"), read("from"));
}

TEST_F(SysFile, EmptySourceCutsTheDestination) {
    write("from", "");
    write("to", "abcdef");
    sysfile *from, *to;
    ASSERT_EQ(path_opensysfile("from", id(), &from, SYSFILE_READ), 0);
    ASSERT_EQ(path_opensysfile("to", id(), &to, SYSFILE_READWRITE), 0);
    // The copy starts at the present place and cuts behind what it wrote. With nothing to write,
    // the cut falls at 2 and leaves "ab".
    sysfile_setpos(to, SYSFILE_FROMSTART, 2);
    EXPECT_EQ(sysfile_spoolcopy(from, to, 0), 0);
    sysfile_close(from);
    sysfile_close(to);
    EXPECT_EQ(read("to"), "ab");
}

TEST_F(SysFile, TellsWhatTheSystemRefuses) {
    write("text", "abc");
    // Opened for writing only, so that reading is refused by the system itself.
    sysfile* const file = sysfile_new(open((folder / "text").c_str(), O_WRONLY | O_CLOEXEC));
    const sysmem_handle text = sysmem_newhandle(0);
    EXPECT_EQ(sysfile_readtextfile(file, text, 0, 0), -1);
    sysmem_freehandle(text);
    // Both pointers begin as something other than null, to show that a failed read resets them and
    // leaves nothing to free.
    sysmem_handle all = (sysmem_handle)this;
    char* bytes = (char*)this;
    EXPECT_EQ(sysfile_readtohandle(file, &all), DISK_NO_WRITE_PERMISSION);
    EXPECT_EQ(sysfile_readtoptr(file, &bytes), DISK_NO_WRITE_PERMISSION);
    EXPECT_TRUE(!all && !bytes);
    // Closed behind the file's back, so the calls that follow, the final close included, meet a
    // descriptor that no longer exists.
    close(file->descriptor);
    uint64_t length = 7;
    EXPECT_EQ(sysfile_geteof(file, &length), DISK_NO_WRITE_PERMISSION);
    EXPECT_EQ(length, 0u);
    EXPECT_EQ(sysfile_setpos(file, SYSFILE_FROMEND, 0), DISK_NO_WRITE_PERMISSION);
    EXPECT_EQ(sysfile_close(file), DISK_NO_WRITE_PERMISSION);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
