/*
 * Reads and writes files and memory through one record, sysfile, which keeps a position of its own
 * and may be narrowed to a window. The basic calls branch on file->memory: memory is copied
 * directly, files go through disk_read and disk_write with an explicit offset. Copying, reading
 * whole files and the text functions are built on those calls. Text is read in a fixed order:
 * bytes, then conversion to UTF-8, then line ends, then the closing zero. Functions that write a
 * whole content finish with end_here, which cuts off what was behind it. Results are codes, and
 * counts are passed by pointer and come back as what was really done.
 */
#include "system/sysfile.h"

#include "kernel/codecs/charset.h"
#include "system/diskfile.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

// Cleared memory matters: start, length and position begin at 0, and null memory marks the record
// as a file.
static sysfile* new_record(int descriptor, uint32_t flags) {
    auto* file = (sysfile*)sysmem_newptrclear(sizeof(sysfile));
    if (file) {
        file->descriptor = descriptor;
        file->flags = flags;
    }
    return file;
}

sysfile* sysfile_new(int descriptor) {
    sysfile* file = new_record(descriptor, 0);
    if (!file)
        close(descriptor);
    return file;
}

// The handle is used in place and not copied. What happens to it at the end depends on the flags,
// in sysfile_close.
long sysfile_openhandle(sysmem_handle memory, long flags, sysfile** file) {
    *file = new_record(-1, flags | SYSFILE_HANDLE);
    if (!*file)
        return KERR_GENERIC;
    (*file)->memory = memory;
    (*file)->length = sysmem_handlesize(memory);
    return KERR_NONE;
}

// The block is wrapped in a small handle of its own, so that the other functions can reach all
// memory as *file->memory. A block can't be enlarged: the flag for growing is dropped, and a
// caller who passed it gets the record together with KERR_GENERIC.
long sysfile_openptrsize(char* bytes, uint64_t size, long flags, sysfile** file) {
    *file = nullptr;
    auto* holder = (sysmem_handle)sysmem_newptr(sizeof(char*));
    if (holder)
        *file = new_record(-1, (flags & ~SYSFILE_MEMORY_GROWS) | SYSFILE_BLOCK);
    if (!*file) {
        sysmem_freeptr(holder);
        return KERR_GENERIC;
    }
    *holder = bytes;
    (*file)->memory = holder;
    (*file)->length = size;
    return flags & SYSFILE_MEMORY_GROWS ? KERR_GENERIC : KERR_NONE;
}

// The record is freed whatever the result, so the file must not be used again even after an error.
// A handle that could grow is trimmed to the length in use, since write_memory allocates ahead.
long sysfile_close(sysfile* file) {
    long result = KERR_NONE;
    if (file->memory) {
        if (file->flags & SYSFILE_BLOCK) {
            sysmem_freeptr(file->memory); // the holder: the block is the caller's
        } else if (!(file->flags & SYSFILE_MEMORY_KEEP)) {
            if (file->flags & SYSFILE_MEMORY_FREE)
                sysmem_freehandle(file->memory);
            else if (file->flags & SYSFILE_MEMORY_GROWS)
                sysmem_resizehandle(file->memory, file->length);
        }
    } else if (file->descriptor >= 0 && !(file->flags & SYSFILE_KEEP_OPEN) &&
               close(file->descriptor) && errno != EINTR) {
        result = disk_error(errno);
    }
    // The owner is told after the file is closed, but before the record is gone.
    if (file->owner)
        getfn(file->owner, gensym("fclose"))(file->owner);
    sysmem_freeptr(file);
    return result;
}

void sysfile_setobject(sysfile* file, void* owner) {
    file->owner = owner;
}

// A block doesn't know its size: it can only get shorter.
static uint64_t memory_size(const sysfile* file) {
    return file->flags & SYSFILE_BLOCK ? file->start + file->length
                                       : sysmem_handlesize(file->memory);
}

// The start counts from the beginning of the file or memory, not from an earlier window. In memory
// of 100 bytes, start 80 with length 50 gives 20 bytes, and start 120 gives an empty window at
// 100. A block that was narrowed to bytes 10 to 30 counts as 30 long from then on.
long sysfile_subfile(sysfile* file, uint64_t start, uint64_t length) {
    if (file->memory) { // the window may come from a file that lies about its sizes
        const uint64_t size = memory_size(file);
        start = std::min(start, size);
        length = std::min(length, size - start);
    }
    file->flags |= SYSFILE_WINDOW;
    file->start = start;
    file->length = length;
    file->position = 0;
    return KERR_NONE;
}

// The two kinds report the end differently: memory gives KERR_NONE with a count of 0, a file gives
// SYSFILE_EOF. A read that gets some bytes before the end is a success, so callers must look at
// the count.
long sysfile_read(sysfile* file, uint64_t* count, void* bytes) {
    const bool bounded = file->memory || file->flags & SYSFILE_WINDOW;
    // The inner minimum keeps the unsigned difference from wrapping when the position is behind
    // the length. For a plain file the value isn't used.
    const uint64_t left = file->length - std::min(file->position, file->length);
    if (bounded)
        *count = std::min(*count, left);
    if (file->memory) {
        if (*count)
            memcpy(bytes, *file->memory + file->start + file->position, *count);
        file->position += *count;
        return KERR_NONE;
    }
    if (bounded && !left)
        return SYSFILE_EOF;
    const uint64_t wanted = *count;
    size_t done;
    const long code =
        disk_read(file->descriptor, bytes, wanted, file->start + file->position, &done);
    file->position += done;
    *count = done;
    return code ? code : wanted && !done ? (long)SYSFILE_EOF : (long)KERR_NONE;
}

// Memory that can't grow takes what fits and still returns KERR_NONE, so a short count is the only
// sign that it is full.
static long write_memory(sysfile* file, uint64_t* count, const void* bytes) {
    if (!(file->flags & SYSFILE_MEMORY_WRITABLE)) {
        *count = 0;
        return KERR_GENERIC;
    }
    const uint64_t left = file->length - std::min(file->position, file->length);
    if (*count > left && file->flags & SYSFILE_MEMORY_GROWS) {
        // Doubling saves a resize on each small write. With a handle and length of 100, 20 bytes
        // at position 90 make the length 110 and the handle 220; the spare bytes stay outside the
        // length.
        const uint64_t length = file->position + *count;
        if (file->start + length > sysmem_handlesize(file->memory) &&
            sysmem_resizehandle(file->memory, 2 * (file->start + length))) {
            *count = 0;
            return KERR_GENERIC;
        }
        file->length = length;
    } else {
        *count = std::min(*count, left);
    }
    if (*count)
        memcpy(*file->memory + file->start + file->position, bytes, *count);
    file->position += *count;
    return KERR_NONE;
}

long sysfile_write(sysfile* file, uint64_t* count, const void* bytes) {
    if (file->memory)
        return write_memory(file, count, bytes);
    size_t done = 0;
    // The offset leaves out start, which is 0 here: files with a window are refused.
    const long code = file->flags & SYSFILE_WINDOW
                          ? (long)KERR_GENERIC
                          : disk_write(file->descriptor, bytes, *count, file->position, &done);
    file->position += done;
    *count = done;
    return code;
}

// Large files that are read once would push out of the cache what is needed again.
static void forget_pages(sysfile* file, uint64_t count) {
    // The position has already moved on, so the range begins count bytes before it: after a read
    // of 4096 that ended at 8192, it is 4096 to 8192.
    if (!file->memory)
        posix_fadvise(file->descriptor, file->start + file->position - count, count,
                      POSIX_FADV_DONTNEED);
}

long sysfile_readnocache(sysfile* file, uint64_t* count, void* bytes) {
    const long code = sysfile_read(file, count, bytes);
    forget_pages(file, *count);
    return code;
}

long sysfile_writenocache(sysfile* file, uint64_t* count, const void* bytes) {
    const long code = sysfile_write(file, count, bytes);
    forget_pages(file, *count);
    return code;
}

// A plain file is asked each time, as its record holds no length and others may have changed it.
long sysfile_geteof(sysfile* file, uint64_t* length) {
    *length = file->length;
    if (file->memory || file->flags & SYSFILE_WINDOW)
        return KERR_NONE;
    struct stat status;
    if (fstat(file->descriptor, &status)) {
        *length = 0;
        return disk_error(errno);
    }
    *length = status.st_size;
    return KERR_NONE;
}

// Memory can be set to any length up to what is allocated, also longer than now, and the position
// is pulled back to the new end. For a plain file the position stays, even if it is then behind
// the end.
long sysfile_seteof(sysfile* file, uint64_t length) {
    if (!file->memory)
        return ftruncate(file->descriptor, length) ? disk_error(errno) : (long)KERR_NONE;
    if (length > memory_size(file) - file->start)
        return KERR_GENERIC;
    file->length = length;
    file->position = std::min(file->position, length);
    return KERR_NONE;
}

long sysfile_getpos(sysfile* file, uint64_t* position) {
    *position = file->position;
    return KERR_NONE;
}

long sysfile_setpos(sysfile* file, long mode, int64_t offset) {
    const bool bounded = file->memory || file->flags & SYSFILE_WINDOW;
    // Mode 0 moves nothing. Unknown modes are ignored for windows and memory, while for a plain
    // file they count from the start.
    if (!mode || (bounded && (mode < SYSFILE_FROMSTART || mode > SYSFILE_FROMHERE)))
        return KERR_NONE;
    if (bounded && mode == SYSFILE_FROMHERE && file->position >= file->length)
        return KERR_NONE;

    uint64_t from = 0;
    if (mode == SYSFILE_FROMHERE)
        from = file->position;
    else if (mode == SYSFILE_FROMEND)
        if (const long code = sysfile_geteof(file, &from))
            return code;
    int64_t position;
    // A sum too large for the type becomes the largest position; it must not wrap to a negative
    // one and pass for a place before the start.
    if (__builtin_add_overflow((int64_t)from, offset, &position))
        position = INT64_MAX;
    if (!bounded) {
        if (position < 0)
            return -40; // before the start
        file->position = position;
    } else {
        // Windows and memory clamp where a plain file fails or goes beyond its end: with length
        // 100 and position 80, a move by 50 from here ends at 100, and one by -500 at 0.
        file->position = std::clamp<int64_t>(position, 0, file->length);
    }
    return KERR_NONE;
}

// Ends the file behind what was written last. Fails for a window on a file: nothing can be written
// to one, and the file around it must keep its length.
static long end_here(sysfile* file) {
    return !file->memory && file->flags & SYSFILE_WINDOW ? (long)KERR_GENERIC
                                                         : sysfile_seteof(file, file->position);
}

// A count of 0 stands for the length of the source, but copying begins at its position. With 100
// bytes and position 40, 60 are copied and the next read, which gets nothing, ends the loop. The
// destination then ends behind the copy, so older bytes there are lost.
long sysfile_spoolcopy(sysfile* source, sysfile* destination, uint64_t count) {
    if (!count)
        if (const long code = sysfile_geteof(source, &count))
            return code;
    std::array<char, 65536> chunk;
    while (count) {
        uint64_t got = std::min<uint64_t>(count, chunk.size());
        const long read = sysfile_read(source, &got, chunk.data());
        if (read && read != SYSFILE_EOF)
            return read;
        if (!got)
            break;
        uint64_t put = got;
        if (const long code = sysfile_write(destination, &put, chunk.data()))
            return code;
        if (put < got)
            return KERR_GENERIC; // a block of memory is full
        count -= got;
    }
    return end_here(destination);
}

// Fills `bytes` with up to `count` bytes. The end of the file is no error.
static long read_up_to(sysfile* file, uint64_t* count, void* bytes) {
    const long code = *count ? sysfile_read(file, count, bytes) : (long)KERR_NONE;
    return code == SYSFILE_EOF ? (long)KERR_NONE : code;
}

// Reads from the position on, but allocates for the whole length and trims afterwards: 100 bytes
// at position 30 give a handle of 70. The caller owns the handle, and gets null on failure.
long sysfile_readtohandle(sysfile* file, sysmem_handle* memory) {
    *memory = nullptr;
    uint64_t length;
    if (const long code = sysfile_geteof(file, &length))
        return code;
    sysmem_handle made = sysmem_newhandle(length);
    if (!made)
        return KERR_GENERIC;
    uint64_t got = length;
    long code = read_up_to(file, &got, *made);
    if (!code && got < length)
        code = sysmem_resizehandle(made, got);
    if (code) {
        sysmem_freehandle(made);
        return code;
    }
    *memory = made;
    return KERR_NONE;
}

long sysfile_readtoptr(sysfile* file, char** bytes) {
    *bytes = nullptr;
    uint64_t length;
    if (const long code = sysfile_geteof(file, &length))
        return code;
    // Callers take the length of the file for that of the block, so what can't be read is zero.
    auto* made = (char*)sysmem_newptrclear(length);
    if (!made)
        return KERR_GENERIC;
    if (const long code = read_up_to(file, &length, made)) {
        sysmem_freeptr(made);
        return code;
    }
    *bytes = made;
    return KERR_NONE;
}

// ---- Text

constexpr long ANY_LINE_END = TEXT_LF | TEXT_CR | TEXT_CRLF | TEXT_NATIVE;

// If several flags are set, LF wins over CR and CR over CRLF. The native ending is a single line
// feed.
static std::string_view line_end(long flags) {
    return flags & TEXT_LF ? "\n" : flags & TEXT_CR ? "\r" : flags & TEXT_CRLF ? "\r\n" : "\n";
}

// One byte behind the line end that `at` points to.
static const char* behind_line_end(const char* at, const char* end) {
    return *at == '\r' && at + 1 < end && at[1] == '\n' ? at + 2 : at + 1;
}

static bool is_line_end(char c) {
    return c == '\n' || c == '\r';
}

// All three kinds of line end are recognised, also mixed in one text. The one-byte case works in
// place, since the output never overtakes the input: "a\r\nb\n" shrinks from 5 bytes to 4. The
// handle keeps its size there, and read_text trims it.
static long convert_line_ends(sysmem_handle text, uint64_t* length, std::string_view ending) {
    const char* from = *text;
    const char* end = from + *length;
    if (ending.size() == 1) {
        char* to = *text;
        while (from < end) {
            const bool broken = is_line_end(*from);
            const char* next = broken ? behind_line_end(from, end) : from + 1;
            *to++ = broken ? ending[0] : *from;
            from = next;
        }
        *length = to - *text;
        return KERR_NONE;
    }

    uint64_t longer = 0;
    while (from < end) {
        const bool broken = is_line_end(*from);
        longer += broken ? ending.size() : 1;
        from = broken ? behind_line_end(from, end) : from + 1;
    }
    if (sysmem_resizehandle(text, longer))
        return KERR_GENERIC;
    // From the end, so that nothing is overwritten before it is read.
    const char* start = *text;
    // Pointers are taken anew because resizing may have moved the memory.
    from = start + *length;
    char* to = *text + longer;
    while (from > start) {
        const char c = *--from;
        if (!is_line_end(c)) {
            *--to = c;
            continue;
        }
        // Going backwards, a pair shows its line feed first. It has to count as one here as in the
        // first pass, or the text would not end exactly at the start of the memory.
        if (c == '\n' && from > start && from[-1] == '\r')
            --from;
        to -= ending.size();
        memcpy(to, ending.data(), ending.size());
    }
    *length = longer;
    return KERR_NONE;
}

// The bytes of an unfinished character at the end of a text that was cut anywhere.
static uint64_t unfinished_character(const char* text, uint64_t length) {
    // Looks back for the byte that begins the last character and compares its length with what is
    // there. E2 82 at the end gives 2, as E2 needs three bytes; E2 82 AC is complete and gives 0.
    // Three steps are enough, since a fourth byte would complete even the longest character.
    for (uint64_t back = 1; back <= std::min<uint64_t>(length, 3); ++back) {
        const unsigned char c = text[length - back];
        if (c >= 0xC0)
            return back < (c >= 0xF0 ? 4u : c >= 0xE0 ? 3u : 2u) ? back : 0;
        if (c < 0x80)
            return 0;
    }
    return 0;
}

static long convert_to_utf8(sysmem_handle text, uint64_t* length, bool cut) {
    // The encoding is judged without the torn character, which could make good UTF-8 look like
    // something else. The result drops it too, but text in another encoding is converted at its
    // full length.
    const uint64_t whole = *length - (cut ? unfinished_character(*text, *length) : 0);
    symbol* encoding = charset_whichencoding(*text, whole, nullptr);
    if (encoding == ps_binary)
        return KERR_GENERIC;
    if (encoding != ps_utf_8) {
        charset_converter* converter = charset_converter_new(encoding, ps_utf_8);
        if (!converter)
            return KERR_GENERIC;
        char* converted = nullptr;
        long count = 0;
        long code = charset_converter_convert(converter, *text, *length, &converted, &count);
        freeobject(converter);
        if (!code && !(code = sysmem_resizehandle(text, count)))
            memcpy(*text, converted, count);
        sysmem_freeptr(converted);
        if (code)
            return KERR_GENERIC;
        *length = count;
    } else {
        *length = whole;
    }
    // The byte order mark is removed after conversion, so that it goes whichever encoding it came
    // from.
    if (*length >= 3 && !memcmp(*text, "\xEF\xBB\xBF", 3)) {
        *length -= 3;
        memmove(*text, *text + 3, *length);
    }
    return KERR_NONE;
}

// Characters are converted before line ends: in UTF-16 a line end is no single byte.
static long read_text(sysfile* file, sysmem_handle text, uint64_t max, long flags) {
    uint64_t length;
    if (sysfile_geteof(file, &length))
        return KERR_GENERIC;
    // The limit applies only when no line ends are to be converted; with any of those flags the
    // whole text is read.
    const bool cut = max && max < length && !(flags & ANY_LINE_END);
    if (cut)
        length = max;
    if (sysmem_resizehandle(text, length) || read_up_to(file, &length, *text))
        return KERR_GENERIC;
    if (!(flags & TEXT_UNCONVERTED) && length && convert_to_utf8(text, &length, cut))
        return KERR_GENERIC;
    if (flags & ANY_LINE_END && convert_line_ends(text, &length, line_end(flags)))
        return KERR_GENERIC;
    const bool zero = flags & TEXT_ZERO;
    // The zero counts in the size of the handle: "ab" with TEXT_ZERO gives 3 bytes.
    // sysfile_writetextfile_low leaves one such zero out again.
    if (sysmem_resizehandle(text, length + zero))
        return KERR_GENERIC;
    if (zero)
        (*text)[length] = 0;
    return KERR_NONE;
}

long sysfile_readtextfile(sysfile* file, sysmem_handle text, uint64_t max, long flags) {
    // read_text resizes the handle several times, so it is unlocked meanwhile and gets its former
    // state back, also after a failure.
    const long locked = sysmem_lockhandle(text, 0);
    const long code = read_text(file, text, max, flags);
    sysmem_lockhandle(text, locked);
    return code;
}

long sysfile_readtextfile_low(sysfile* file, sysmem_handle text, uint64_t max, long flags) {
    return sysfile_readtextfile(file, text, max, flags | TEXT_UNCONVERTED);
}

// Turns a short write into an error, which sysfile_write itself reports only through the count.
static long write_whole(sysfile* file, const char* bytes, uint64_t count) {
    uint64_t done = count;
    const long code = count ? sysfile_write(file, &done, bytes) : (long)KERR_NONE;
    return code ? code : done < count ? (long)KERR_GENERIC : (long)KERR_NONE;
}

long sysfile_writetextfile(sysfile* file, sysmem_handle text, long flags) {
    return sysfile_writetextfile_low(file, text, flags) ? KERR_GENERIC : KERR_NONE;
}

long sysfile_writetextfile_low(sysfile* file, sysmem_handle text, long flags) {
    const char* from = *text;
    const char* end = from + sysmem_handlesize(text);
    if (from < end && !end[-1])
        --end;
    // Without flags the bytes go out unchanged, and line ends stay as they are in memory.
    if (!flags) {
        if (const long code = write_whole(file, from, end - from))
            return code;
    } else {
        const std::string_view ending = line_end(flags);
        std::array<char, 65536> chunk;
        size_t filled = 0;
        while (from < end) {
            if (is_line_end(*from)) {
                memcpy(&chunk[filled], ending.data(), ending.size());
                filled += ending.size();
                from = behind_line_end(from, end);
            } else {
                chunk[filled++] = *from++;
            }
            // Written out as soon as another line end might not fit. With CRLF that is from 65535
            // bytes on, so a step, which adds two bytes at most, can't run over the chunk.
            if (filled + ending.size() > chunk.size() || from == end) {
                if (const long code = write_whole(file, chunk.data(), filled))
                    return code;
                filled = 0;
            }
        }
    }
    return end_here(file);
}

// Returns 0 on success and 1 after posting an error, and sets text and size only on success. The
// caller then owns the handle. No zero is added, so the size is that of the text.
long readtohandle(const char* name, short path, sysmem_handle* text, long* size) {
    sysfile* file = nullptr;
    if (path_opensysfile(name, path, &file, SYSFILE_READ)) {
        error("%s: can't open", name);
        return 1;
    }
    sysmem_handle made = sysmem_newhandle(0);
    const bool read = made && !sysfile_readtextfile(file, made, 0, TEXT_LF);
    sysfile_close(file);
    if (!made) {
        error("Not enough memory to open %s", name);
        return 1;
    }
    if (!read) {
        error("%s: read failed", name);
        sysmem_freehandle(made);
        return 1;
    }
    *text = made;
    *size = sysmem_handlesize(made);
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
