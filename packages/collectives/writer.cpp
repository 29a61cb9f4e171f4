// Writes collectives: a header, what the entries hold, and a directory at the end.
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/pathfiles.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/collectivefolders.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "packages/collectives/record.h"
#include "system/diskfile.h"
#include "system/sysfile.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cerrno>
#include <cstring>
#include <string>
#include <sys/file.h>
#include <unistd.h>
#include <utility>

namespace {

// Chunks that go into each other, as bytes.
class ChunkWriter {
public:
    // The highest byte goes first: 0x00000110 becomes 00 00 01 10. end() keeps the same order when
    // it fills in a length.
    void number(uint32_t value) {
        for (int shift = 24; shift >= 0; shift -= 8)
            bytes += (char)(value >> shift);
    }
    // The length of 12 counts the tag, itself and the value, of 4 bytes each.
    void value(uint32_t tag, uint32_t value) {
        number(tag);
        number(12);
        number(value);
    }
    void text(uint32_t tag, const symbol* text) {
        std::string padded = text->name;
        // "abc" takes 4 bytes and "abcd" takes 8, so that chunks stay multiples of 4.
        padded.resize(padded.size() / 4 * 4 + 4); // with one zero at least
        number(tag);
        number((uint32_t)padded.size() + 8);
        bytes += padded;
    }
    // Begins a chunk of unknown length, with 0 in its place until end() gets the position returned
    // here. A position stays good while bytes grows; a pointer might not.
    size_t begin(uint32_t tag) {
        number(tag);
        number(0);
        return bytes.size() - 8;
    }
    // The length runs from the tag to the last byte so far, so chunks inside have to be complete
    // before the outer one ends.
    void end(size_t start) {
        const auto length = (uint32_t)(bytes.size() - start);
        for (int i = 0; i < 4; ++i)
            bytes[start + 4 + i] = (char)(length >> (24 - 8 * i));
    }

    std::string bytes;
};

// Fields with a test are left out when they are zero or null. The others are written even as 0.
void xpcoll_writedirentry(ChunkWriter& out, const xpcentry* entry) {
    const size_t start = out.begin(filetype("dire"));
    out.value(filetype("type"), entry->type);
    if (entry->name)
        out.text(filetype("fnam"), entry->name);
    out.value(filetype("sz32"), entry->size);
    out.value(filetype("of32"), entry->offset);
    out.value(filetype("vers"), (uint32_t)entry->version);
    if (entry->type == filetype("rsrc")) {
        out.value(filetype("rsrc"), entry->restype);
        out.value(filetype("rsid"), (uint32_t)entry->resid);
        if (entry->resname)
            out.text(filetype("rnam"), entry->resname);
    }
    if (entry->author)
        out.text(filetype("auth"), entry->author);
    if (entry->creator)
        out.value(filetype("crea"), entry->creator);
    if (entry->creatorversion)
        out.value(filetype("srvc"), (uint32_t)entry->creatorversion);
    if (entry->compression)
        out.value(filetype("comp"), (uint32_t)entry->compression);
    out.value(filetype("flag"), (uint32_t)entry->flags);
    out.value(filetype("mdat"), entry->date);
    out.end(start);
}

// Keeps the first failure: what follows can't make up for it.
bool keep(xpcoll* x, long code) {
    // The answer is about the collective, not about this code: after a failure even KERR_NONE
    // gives false, which stops chains of steps.
    if (code && !x->failure)
        x->failure = code;
    return !x->failure;
}

bool write_bytes(xpcoll* x, const char* bytes, uint64_t count) {
    uint64_t done = count;
    const long code = x->failure ? x->failure : sysfile_write(x->file, &done, bytes);
    // Fewer bytes than asked for are a failure even without a code: 10 of 16 give KERR_GENERIC.
    return keep(x, code || done == count ? code : (long)KERR_GENERIC);
}

// Takes 16 bytes: the tag, the length, and the position of the directory in two halves. It is
// written with 0 at the beginning, which reserves the room and leaves the file at 16 for the first
// entry, and again with the real position at the end.
bool xpcoll_writeheader(xpcoll* x, uint64_t directory) {
    ChunkWriter out;
    out.number(filetype("zb@c"));
    out.number(16);
    out.number((uint32_t)(directory >> 32));
    out.number((uint32_t)directory);
    return keep(x, sysfile_setpos(x->file, SYSFILE_FROMSTART, 0)) &&
           write_bytes(x, out.bytes.data(), out.bytes.size());
}

void xpcoll_writedirectory(xpcoll* x) {
    uint64_t end = 0;
    ChunkWriter out;
    const size_t start = out.begin(filetype("dlst"));
    for (const linklistelem* e = x->entries->head; e; e = e->next)
        xpcoll_writedirentry(out, (const xpcentry*)e->thing);
    out.end(start);
    // Stands behind "dlst", whose length is settled by now and doesn't count it.
    if (const uint64_t identity = x->tables->identity) { // readers end before it
        out.number(COLLECTIVE_IDENTITY);
        out.number(16);
        out.number((uint32_t)(identity >> 32));
        out.number((uint32_t)identity);
    }
    // The end of the entries is read before the header is written, as that moves the file back to
    // its start. The position is then set again for the directory.
    if (keep(x, sysfile_getpos(x->file, &end)) && xpcoll_writeheader(x, end) &&
        keep(x, sysfile_setpos(x->file, SYSFILE_FROMSTART, (int64_t)end)))
        write_bytes(x, out.bytes.data(), out.bytes.size());
}

// What follows the position is the entry. False when it doesn't fit into 32 bits.
bool fits(uint64_t position, uint64_t size) {
    // The position is tested first because the subtraction would wrap for a larger one. At
    // 4294967290, 5 bytes still fit and 6 don't.
    return position <= UINT32_MAX && size <= UINT32_MAX - position;
}

// Called after the bytes are in the file, so that a failed write leaves no entry. The casts to 32
// bits rely on an earlier fits().
xpcentry* add_entry(xpcoll* x, const char* name, uint64_t offset, uint64_t size, uint32_t type,
                    long flags, uint32_t date) {
    xpcentry* const entry = xpcentry_new(x);
    if (!entry) {
        keep(x, KERR_OUT_OF_MEMORY);
        return nullptr;
    }
    xpcentry_setname(entry, gensym(name));
    entry->offset = (uint32_t)offset;
    entry->size = (uint32_t)size;
    entry->type = type;
    entry->flags = (int32_t)flags;
    entry->date = date;
    return entry;
}

std::string disk_folder(t_pathid path) {
    pathobject record;
    return pathobject_frompath(&record, path) ? "" : pathobject_diskpath(&record);
}

} // namespace

// Writes to a file beside the target, which xpcoll_endwrite renames when all has gone well. Until
// then a file at the target stays as it is.
long xpcoll_beginwrite(const char* name, t_pathid path, xpcoll** collective) {
    main_thread_only();
    *collective = nullptr;
    pathobject record;
    std::string leaf;
    sysfile* file = nullptr;
    long code = locate_item(name, path, &record, leaf) ? KERR_NONE : KERR_GENERIC;
    std::string target = code ? "" : pathobject_itempath(&record, leaf.c_str());
    // Where the name is a link, the file that it leads to is replaced, and the link stays.
    if (const std::string linked = disk_realpath(target); !linked.empty())
        target = linked;
    // Renaming needs rights to the folder, not to the file that it replaces. So an existing file
    // that can't be written has to be refused here.
    if (!code &&
        (target.empty() || (!access(target.c_str(), F_OK) && access(target.c_str(), W_OK))))
        code = DISK_READ_ONLY;
    const std::string beside = code ? "" : disk_lastname(disk_besidename(target));
    // The folder is that of the resolved target, so that the rename at the end stays within one
    // folder.
    const t_pathid folder = code ? (t_pathid)0 : pathid_fromdiskpath(disk_foldername(target));
    if (!code && folder)
        code = path_createsysfile(beside.c_str(), folder, filetype("zb@c"), &file);
    if (code || !file) {
        error("%s: can't create file error %d", name, (int)code);
        return KERR_GENERIC;
    }
    if (file->descriptor >= 0)
        flock(file->descriptor, LOCK_EX | LOCK_NB); // says that it isn't abandoned
    if (xpcoll_beginwritetofilehandle(beside.c_str(), folder, file, collective)) {
        // No collective has taken over the file, so it is closed and deleted here.
        sysfile_close(file);
        path_deletefile(beside.c_str(), folder);
        return KERR_GENERIC;
    }
    (*collective)->target = gensym(target.c_str());
    return KERR_NONE;
}

long xpcoll_beginwritetofilehandle(const char* name, t_pathid path, sysfile* file,
                                   xpcoll** collective) {
    main_thread_only();
    *collective = xpcoll_new(gensym(name ? name : ""), path, file, 0);
    if (!*collective)
        return KERR_GENERIC;
    // A failure here is kept in the collective while KERR_NONE is returned. Later writes then do
    // nothing, and xpcoll_endwrite gives the code.
    keep(*collective, sysfile_seteof(file, 0));
    xpcoll_writeheader(*collective, 0);
    return KERR_NONE;
}

xpcentry* xpcoll_addhandle(xpcoll* x, sysmem_handle data, const char* name, uint32_t type,
                           uint32_t restype, long resid, long flags, uint32_t date) {
    main_thread_only();
    uint64_t position = 0;
    const uint64_t size = sysmem_handlesize(data);
    // The position is taken before the bytes go in, because it becomes the offset of the entry.
    if (!keep(x, sysfile_getpos(x->file, &position)) ||
        !keep(x, fits(position, size) ? KERR_NONE : KERR_GENERIC) || !write_bytes(x, *data, size))
        return nullptr;
    xpcentry* const entry = add_entry(x, name, position, size, type,
                                      flags | (restype ? XPCENTRY_FLAG_HIDDEN : 0), date);
    if (entry) {
        entry->restype = restype;
        entry->resid = (int32_t)resid;
    }
    return entry;
}

xpcentry* xpcoll_addfilehandle(xpcoll* x, const char* name, sysfile* file, uint32_t type,
                               uint32_t date, long flags) {
    return xpcoll_addlargefile(x, name, file, type, date, flags, {});
}

// Copies block by block, so that a large file needn't fit into memory. An empty file skips the
// loop and still gets an entry, of size 0.
xpcentry* xpcoll_addlargefile(xpcoll* x, const char* name, sysfile* file, uint32_t type,
                              uint32_t date, long flags, const PackingProgress& going) {
    main_thread_only();
    uint64_t position = 0, size = 0, done = 0;
    if (!keep(x, sysfile_getpos(x->file, &position)) || !keep(x, sysfile_geteof(file, &size)) ||
        !keep(x, fits(position, size) ? KERR_NONE : KERR_GENERIC) ||
        !keep(x, sysfile_setpos(file, SYSFILE_FROMSTART, 0)))
        return nullptr;
    std::vector<char> bytes(1 << 20);
    while (done < size) {
        // A file of 2.5 MiB goes in as 1048576, 1048576 and 524288 bytes.
        uint64_t count = std::min<uint64_t>(bytes.size(), size - done);
        if (const long code = sysfile_read(file, &count, bytes.data()); !count)
            keep(x, code ? code : (long)KERR_GENERIC); // it became shorter
        // Reports the share that was done before this block: 0, 0.4 and 0.8 for that file. An
        // answer of false fails the whole collective, not just this file.
        if (going && !going((double)done / (double)size))
            keep(x, KERR_GENERIC);
        // Also leaves the loop after the failures kept above, since write_bytes refuses then.
        if (!write_bytes(x, bytes.data(), count))
            return nullptr;
        done += count;
    }
    return add_entry(x, name, position, size, type, flags, date);
}

// Marks the collective as failed and no more. xpcoll_endwrite still has to be called, to close the
// file and delete it.
void xpcoll_cancelwrite(xpcoll* x) {
    keep(x, KERR_GENERIC);
}

long xpcoll_endwrite(xpcoll* x) {
    main_thread_only();
    // True for whatever failed before this call, not just for a cancel. The problem below is set
    // only when finishing itself fails.
    const bool cancelled = x->failure;
    if (!x->failure)
        xpcoll_writedirectory(x);
    // Comes before the rename, so that after a crash the target's name doesn't stand for data that
    // never reached the disk.
    if (!x->failure && x->file->descriptor >= 0 && fsync(x->file->descriptor))
        keep(x, disk_error(errno));
    xpcoll_closefile(x);
    // Set by xpcoll_beginwrite. A file that the caller has opened has no target and stays where it
    // is.
    if (x->target) {
        const std::string target = std::exchange(x->target, nullptr)->name;
        const std::string made = disk_join(disk_folder(x->path), x->filename->name);
        if (!x->failure && rename(made.c_str(), target.c_str()))
            keep(x, disk_error(errno));
        // What was at the target before is still there in this case.
        if (x->failure)
            disk_delete(made);
        x->filename = gensym(system_name(disk_lastname(target)).c_str());
    }
    if (x->failure && !cancelled)
        x->tables->problem = collective_unwritten;
    return x->failure;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
