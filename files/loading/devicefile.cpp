// Reads and writes the chunks of device files: a tag of four characters, the length with its lowest
// byte first, then the data.
#include "zub/devicefile.h"

#include "files/paths/pathfiles.h"
#include "files/types/filetype.h"
#include "files/userfolders/dialogfolders.h"
#include "system/diskfile.h"
#include "zub/dictionary.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

// devicefile_write puts the chunks in this order, and the annotation may be absent.
constexpr uint32_t KIND = filetype("ampf"), ANNOTATION = filetype("anno"),
                   PATCHER = filetype("ptch");
constexpr uint32_t KINDS[] = {filetype("aaaa"), filetype("mmmm"), filetype("iiii")};

// --- Reading

static bool read_bytes(sysfile* file, void* bytes, uint64_t count) {
    // Judged by the number of bytes that came, not by the returned code, so a short read is a
    // failure in any case.
    uint64_t done = count;
    sysfile_read(file, &done, bytes);
    return done == count;
}

// The first character lands in the highest byte, as in filetype, so the results compare directly.
// Needs four readable bytes.
static uint32_t tag_at(const uint8_t* bytes) {
    return (uint32_t)bytes[0] << 24 | (uint32_t)bytes[1] << 16 | (uint32_t)bytes[2] << 8 | bytes[3];
}

// Searches forward from the file's position for the tag passed in; 0 accepts the next chunk of any
// kind. tag is overwritten with what was found, so it has to be set again before another call. The
// caller frees data, which is null after a failure.
long loader_loadkdev_nextblock_oftype(sysfile* file, uint32_t* tag, uint32_t* length,
                                      sysmem_handle* data) {
    const uint32_t wanted = *tag;
    uint64_t position = 0, end = 0;
    uint8_t header[8];
    *data = nullptr;
    while (read_bytes(file, header, sizeof header)) {
        *tag = tag_at(header);
        *length = (uint32_t)header[7] << 24 | (uint32_t)header[6] << 16 | (uint32_t)header[5] << 8 |
                  header[4];
        // With the position at 60 and the end at 100, a length of 50 is refused. Testing position
        // against end first keeps the subtraction from wrapping around.
        if (sysfile_getpos(file, &position) || sysfile_geteof(file, &end) || position > end ||
            *length > end - position)
            return KERR_GENERIC; // compared before memory is asked for
        if (wanted && *tag != wanted) {
            // Goes to the next header. Each round passes at least the 8 bytes of one, so the loop
            // ends.
            sysfile_setpos(file, SYSFILE_FROMSTART, (int64_t)(position + *length));
            continue;
        }
        const sysmem_handle found = sysmem_newhandle(*length);
        if (found && read_bytes(file, *found, *length)) {
            *data = found;
            return KERR_NONE;
        }
        if (found)
            sysmem_freehandle(found);
        return KERR_GENERIC;
    }
    return KERR_GENERIC;
}

// What loads the device may ask for its kind.
static void tell_kind(const void* bytes, uint32_t length) {
    _dictionary* const info = fileutils_get_kdev_info();
    // A chunk that is too short gives 0, which is none of KINDS, so nothing is stored for it.
    const uint32_t kind = length >= 4 ? tag_at((const uint8_t*)bytes) : 0;
    if (info && std::find(std::begin(KINDS), std::end(KINDS), kind) != std::end(KINDS))
        dictionary_appendlong(info, gensym("kdevtype"), kind);
}

// The search only goes forward, so the kind has to stand before the patcher. A file without a kind
// is refused, even if a patcher is in it.
long loader_loadkdev_tohandle(const char* name, short path, sysmem_handle* data) {
    *data = nullptr;
    sysfile* file = nullptr;
    if (path_opensysfile(name, path, &file, SYSFILE_READ) || !file) {
        error("can't open the device \"%s\"", name);
        return KERR_GENERIC;
    }
    uint32_t tag = KIND, length = 0;
    sysmem_handle kind = nullptr;
    if (!loader_loadkdev_nextblock_oftype(file, &tag, &length, &kind)) {
        tell_kind(*kind, length);
        sysmem_freehandle(kind);
        tag = PATCHER;
        // An empty patcher chunk is freed and treated like a missing one, so success always means
        // that there is data.
        if (!loader_loadkdev_nextblock_oftype(file, &tag, &length, data) && !length) {
            sysmem_freehandle(*data);
            *data = nullptr;
        }
    }
    sysfile_close(file);
    if (!*data)
        error("can't read \"%s\": it is damaged, or no device", name);
    return *data ? KERR_NONE : KERR_GENERIC;
}

// --- Writing

uint32_t devicefile_kind(const symbol* name) {
    const std::string_view text = name ? name->name : "";
    return text == "midi" || text == "m"         ? filetype("mmmm")
           : text == "instrument" || text == "i" ? filetype("iiii")
                                                 : filetype("aaaa");
}

// The two halves run in opposite byte order: a length of 258 is written as 2, 1, 0, 0 after the
// tag's four characters. It has to be below 4 GB, which devicefile_write checks for the patcher.
static void append_header(std::string& bytes, uint32_t tag, uint64_t length) {
    for (int shift = 24; shift >= 0; shift -= 8)
        bytes += (char)(tag >> shift);
    for (int shift = 0; shift < 32; shift += 8)
        bytes += (char)(length >> shift);
}

long devicefile_write(const char* name, short path, uint32_t kind, const char* annotation,
                      const void* patcher, uint64_t size) {
    if (!patcher || !size || size > UINT32_MAX) // a part of a patcher is none
        return KERR_GENERIC;
    std::string head;
    append_header(head, KIND, 4);
    for (int shift = 24; shift >= 0; shift -= 8)
        head += (char)(kind >> shift);
    if (annotation && *annotation) {
        // The terminator is part of the chunk, so "abc" has a length of 4.
        append_header(head, ANNOTATION, strlen(annotation) + 1);
        head.append(annotation, strlen(annotation) + 1);
    }
    append_header(head, PATCHER, size);
    // The head is written first and the patcher directly behind it, from the caller's memory
    // without a copy. Without annotation the head is 12 bytes for the kind and 8 for the patcher's
    // header, so the patcher starts at 20; with "abc" it starts at 32.
    return path_replacecontent(name, path, filetype("kdev"), [&](int file) {
        size_t written;
        const long code = disk_write(file, head.data(), head.size(), 0, &written);
        return code ? code : disk_write(file, patcher, size, (int64_t)head.size(), &written);
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
