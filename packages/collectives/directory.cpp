// Reads the directory of a collective: a list of entries at the end of its file, in chunks of a
// tag, a length and data, all big-endian. The file may be damaged in any way.
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collectives/record.h"
#include "zub/charset.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systime.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <string>

// Fills a collective's list of entries from the directory in its file. The header chunk gives the
// offset of the directory chunk, which is loaded whole and split into entries and these into
// fields, with each length checked against what is left of its parent. A collective made of
// resources takes a different route: its entries come from the named resources. A broken chunk
// empties the whole list, while an entry that reaches beyond the end of the file is dropped alone.
// Both routes add to the list that the collective already has.
bool g_collective_debug;
// Opens nothing and gives null until another function is put in its place.
resourcefile* (*g_open_resources)(const char*, t_pathid) = [](const char*, t_pathid) {
    return (resourcefile*)nullptr;
};

namespace {

// A chunk's header is a tag of 4 bytes and a length of 4. Texts are cut to 511 bytes, which leaves
// room for the closing zero in a buffer of 512.
constexpr size_t HEADER = 8, LONGEST_TEXT = 511;

__attribute__((format(printf, 1, 2))) void debug(const char* format, ...) {
    if (!g_collective_debug)
        return;
    char line[1024];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf_zero(line, sizeof line, format, arguments);
    va_end(arguments);
    // The line may hold names from the file with percent signs in them, so it is passed as an
    // argument and not as the format.
    cpost("%s", line);
}

std::string xpcoll_debugtypestring(uint32_t type) {
    return type ? OSTypeString(type) : "<zero>";
}

// The first byte is the highest: 00 00 01 02 gives 258. Widening comes before the shift, since a
// byte from 0x80 on would reach the sign bit of an int.
uint32_t number_at(const uint8_t* bytes) {
    return (uint32_t)bytes[0] << 24 | (uint32_t)bytes[1] << 16 | (uint32_t)bytes[2] << 8 | bytes[3];
}

// A part of the directory, which stays in memory while it is read.
struct Chunk {
    uint32_t tag = 0;
    // Points into the buffer of xpcoll_loaddirectory and owns nothing.
    const uint8_t* data = nullptr;
    size_t size = 0;
    size_t read = 0; // of its children
};

// The next child. False at the end; one that is no chunk or leaves its parent sets `damaged`.
bool xpcoll_getchunk(Chunk& parent, Chunk& child, bool& damaged) {
    const size_t left = parent.size - parent.read;
    if (!left)
        return false;
    const uint8_t* const start = parent.data + parent.read;
    // The stored length includes the header, so 12 means 4 bytes of data. Fewer than 8 bytes left
    // count as length 0. Lengths under 8 have to be refused: with 0, `read` would stand still and
    // the caller's loop would never end.
    const size_t length = left < HEADER ? 0 : number_at(start + 4);
    if (length < HEADER || length > left) {
        damaged = true;
        return false;
    }
    child = {number_at(start), start + HEADER, length - HEADER};
    parent.read += length;
    return true;
}

// A field of fewer than 4 bytes gives 0, so that nothing is read beyond it.
uint32_t xpcoll_getchunk32bit(const Chunk& chunk) {
    return chunk.size >= 4 ? number_at(chunk.data) : 0;
}

symbol* xpcoll_getchunkstring(const Chunk& chunk) {
    // Stops at the first zero or at the end of the chunk, as the text may come without a zero.
    const std::string bytes((const char*)chunk.data, strnlen((const char*)chunk.data, chunk.size));
    std::string text = bytes.substr(0, LONGEST_TEXT);
    if (std::any_of(text.begin(), text.end(), [](char each) { return each & 0x80; })) {
        char* composed = nullptr;
        long length = 0;
        // Works on all the bytes and cuts afterwards, because a cut at 511 could split a
        // character. When the conversion fails, the text that was cut above stays.
        if (zubstring_conform(bytes.c_str(), (long)bytes.size(), &composed, &length)) {
            char whole[LONGEST_TEXT + 1];
            strncpy_zero(whole, composed, sizeof whole);
            text = whole;
            sysmem_freeptr(composed);
        }
    }
    return gensym(text.c_str());
}

void debug_date(uint32_t seconds) {
    if (!g_collective_debug)
        return;
    if (!seconds)
        return debug("  file mod date is zero\n");
    datetime date;
    systime_secondstodate(seconds, &date);
    debug("  file mod date: %d/%d/%d, %d:%d:%d\n", date.month, date.day, date.year, date.hour,
          date.minute, date.second);
}

void read_field(xpcentry* entry, const Chunk& field) {
    const uint32_t number = xpcoll_getchunk32bit(field);
    // Tags that aren't listed are passed over, so an entry with unknown fields still loads. When a
    // tag comes twice, the later one counts.
    switch (field.tag) {
    case filetype("type"):
        // Both stored types end up as iLaF, so code that compares types later needs to know only
        // that one.
        entry->type = number == filetype("xcfm") ? filetype("iLaF") : number;
        debug("  filetype: %s\n", xpcoll_debugtypestring(entry->type).c_str());
        break;
    case filetype("fnam"):
        xpcentry_setname(entry, xpcoll_getchunkstring(field));
        debug("  filename: %s\n", entry->name->name);
        break;
    case filetype("sz32"):
        entry->size = number;
        debug("  size: %ld\n", (long)number);
        break;
    case filetype("of32"):
        entry->offset = number;
        debug("  offset: %ld\n", (long)number);
        break;
    case filetype("vers"):
        entry->version = (int32_t)number;
        if (number)
            debug("  version: %ld\n", (long)number);
        break;
    case filetype("rsrc"):
        entry->restype = number;
        debug("  resource type: %s\n", xpcoll_debugtypestring(number).c_str());
        break;
    case filetype("rsid"):
        entry->resid = (int32_t)number;
        debug("  resource id: %d\n", entry->resid);
        break;
    case filetype("rnam"):
        entry->resname = xpcoll_getchunkstring(field);
        debug("  resource name: %s\n", entry->resname->name);
        break;
    case filetype("auth"):
        entry->author = xpcoll_getchunkstring(field);
        debug("  author info: %s\n", entry->author->name);
        break;
    case filetype("crea"):
        entry->creator = number;
        debug("  creator type: %s\n", xpcoll_debugtypestring(number).c_str());
        break;
    case filetype("srvc"):
        entry->creatorversion = (int32_t)number;
        debug("  creator version: %d\n", entry->creatorversion);
        break;
    case filetype("comp"):
        entry->compression = (int32_t)number;
        debug("  compression data: %lx\n", (long)number);
        break;
    case filetype("cksm"):
        entry->checksum = (int32_t)number;
        debug("  checksum: %ld\n", (long)number);
        break;
    case filetype("flag"):
        entry->flags = (int32_t)number;
        if (number)
            debug("  item flags: %lx\n", (long)number);
        break;
    case filetype("mdat"):
        entry->date = number;
        debug_date(number);
        break;
    }
}

// Reads exactly so many bytes, or fails.
long read_bytes(sysfile* file, void* bytes, uint64_t count) {
    // sysfile_read changes `done` to what it got. A short read without an error becomes
    // KERR_GENERIC, or the rest of the buffer would pass as data.
    uint64_t done = count;
    const long code = sysfile_read(file, &done, bytes);
    return code || done == count ? code : (long)KERR_GENERIC;
}

// Serves for a 64-bit offset and also for a chunk's header, where the upper half is the tag and
// the lower half the length.
long read_number(sysfile* file, uint64_t* number) {
    uint8_t bytes[8];
    if (const long code = read_bytes(file, bytes, sizeof bytes))
        return code;
    *number = (uint64_t)number_at(bytes) << 32 | number_at(bytes + 4);
    return KERR_NONE;
}

// The header chunk holds where the directory is.
long xpcoll_readheader(xpcoll* x, uint64_t* offset) {
    uint64_t start = 0;
    if (const long code = sysfile_setpos(x->file, SYSFILE_FROMSTART, 0))
        return code;
    if (const long code = read_number(x->file, &start))
        return code;
    // The lower half of `start` is the chunk's length. It must be at least 16, 8 for the header
    // and 8 for the offset that follows. The tag isn't compared.
    return (uint32_t)start < 2 * HEADER ? (long)KERR_GENERIC : read_number(x->file, offset);
}

struct resourcekind {
    uint32_t resource, type;
};

void xpcoll_restypedirectory(xpcoll* x, const resourcekind& kind) {
    // Resources are counted from 1, hence the <=.
    for (long i = 1; i <= x->resources->count(kind.resource); ++i) {
        long id = 0;
        const char* name = nullptr;
        x->resources->info(kind.resource, i, &id, &name);
        if (!name || !*name)
            continue;
        std::string lower = name;
        lower_string(lower.data());
        xpcentry* const entry = xpcentry_new(x);
        xpcentry_setname(entry, gensym(lower.c_str()));
        entry->type = kind.type;
        entry->restype = 0;
        entry->resid = (int32_t)id;
        // Of patchers and texts, those with an id up to 1999 open with the collective: id 1999
        // gets the flag, id 2000 doesn't.
        const bool patcher = kind.type == filetype("zubb") || kind.type == filetype("TEXT");
        entry->flags = 4 | (patcher && id <= 1999 ? XPCENTRY_FLAG_LOAD : 0);
    }
}

void xpcoll_resdirectory(xpcoll* x) {
    // Pairs of a resource's type and the type of its entry. They differ only for zUbL, which
    // becomes iLaF, as xcfm does in read_field.
    constexpr resourcekind kinds[] = {
        {filetype("zubb"), filetype("zubb")}, {filetype("TEXT"), filetype("TEXT")},
        {filetype("PICT"), filetype("PICT")}, {filetype("zUbL"), filetype("iLaF")},
        {filetype("JPEG"), filetype("JPEG")}, {filetype("GIFf"), filetype("GIFf")},
        {filetype("MooV"), filetype("MooV")}, {filetype("MPEG"), filetype("MPEG")},
        {filetype("MPG "), filetype("MPG ")}, {filetype("BMP "), filetype("BMP ")},
        {filetype("TIFF"), filetype("TIFF")},
    };
    for (const resourcekind& each : kinds)
        xpcoll_restypedirectory(x, each);
}

} // namespace

long xpcoll_loaddirectory(xpcoll* x) {
    main_thread_only();
    if (x->resources) {
        xpcoll_resdirectory(x);
        return KERR_NONE;
    }
    const auto record = (long)x;
    const char* const name = x->filename->name;
    uint64_t offset = 0, length = 0, start = 0;
    if (const long code = xpcoll_readheader(x, &offset)) {
        debug("xpcoll %lx (%s) error %d getting header\n", record, name, (int)code);
        return code;
    }
    debug("xpcoll %lx (%s) reading directory: starts at offset %ld\n", record, name, (long)offset);
    // The offset is compared with the length before the subtraction, which would wrap otherwise.
    // In a file of 100 bytes, offset 92 leaves just enough for a header and 93 is refused.
    if (sysfile_geteof(x->file, &length) || offset > length || length - offset < HEADER ||
        sysfile_setpos(x->file, SYSFILE_FROMSTART, (int64_t)offset)) {
        debug("xpcoll %lx (%s) error %d seeking to %ld\n", record, name, -1, (long)offset);
        return KERR_GENERIC;
    }
    long code = read_number(x->file, &start);
    const auto tag = (uint32_t)(start >> 32);
    const uint64_t size = (uint32_t)start;
    std::vector<uint8_t> bytes;
    // Another tag leaves `code` at 0 and the buffer empty; it is turned down further below with
    // its own message.
    if (!code && tag == filetype("dlst")) {
        // Its length is compared before memory is asked for.
        if (size < HEADER || size > length - offset)
            code = KERR_GENERIC;
        else
            bytes.resize(size - HEADER);
        if (!code && !bytes.empty())
            code = read_bytes(x->file, bytes.data(), bytes.size());
    }
    if (code) {
        debug("xpcoll %lx (%s) error %d getting directory chunk\n", record, name, (int)code);
        return code;
    }
    if (tag != filetype("dlst")) {
        debug("the first chunk is %s, not dlst, bailing\n", xpcoll_debugtypestring(tag).c_str());
        return KERR_GENERIC;
    }

    Chunk directory{tag, bytes.data(), bytes.size()}, child;
    bool damaged = false;
    while (xpcoll_getchunk(directory, child, damaged)) {
        debug("--- chunk type %s:\n", xpcoll_debugtypestring(child.tag).c_str());
        if (child.tag != filetype("dire"))
            continue;
        xpcentry* const entry = xpcentry_new(x);
        Chunk field;
        // Damage in a field ends this entry only. The outer loop reads on, since `damaged` is
        // looked at after the last entry.
        while (entry && xpcoll_getchunk(child, field, damaged))
            read_field(entry, field);
        debug("-------\n");
        // Added up in 64 bits: offset 0xFFFFFFF0 with size 0x20 would wrap to 0x10 in 32 bits and
        // seem to fit.
        if (entry && (uint64_t)entry->offset + entry->size > length)
            linklist_deleteobject(x->entries, entry); // there are no such bytes
    }
    debug("---- end of directory for %lx (%s)\n", record, name);
    // Entries that were read without trouble go, too, so the caller gets either a whole directory
    // or an error and an empty list.
    if (damaged)
        linklist_clear(x->entries);
    return damaged ? KERR_GENERIC : KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
