/*
 * Gives access byte by byte to a file or to a block of memory through the same calls. When reading
 * a file, position runs towards end in a small buffer that fill loads again; when writing, the
 * buffer collects bytes until it is full or flushed. For memory, both pointers go directly into
 * the locked handle and the buffer is idle. toolfile_burp turns an open file into such memory and
 * closes it. Write errors stay in error, while readerror stops further filling until a seek clears
 * it.
 */
#include "files/bytes/toolfile.h"

#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/sysfile.h"

#include <algorithm>
#include <cstring>
#include <utility>

// While writing, end stays at the start of the buffer, so the reading calls see nothing there and
// fill turns them away.
struct toolfile {
    object ob;
    sysfile* file; // null: memory only
    int16_t writing;
    char* position; // in the buffer or the memory
    char* end;      // of what can be read
    char* full;     // of the buffer, when writing
    char buffer[512];
    int16_t error;
    int16_t readerror;
    sysmem_handle memory;
    uint64_t size; // of the memory's part that counts
    // The lock state found in read_memory, which toolfile_free puts back.
    int8_t waslocked;
};

static zubclass* s_toolfile_class;

static toolfile* create() {
    toolfile_initclass();
    auto* const x = (toolfile*)object_alloc(s_toolfile_class);
    if (x) {
        // An empty range, so the first read has to fill the buffer.
        x->position = x->end = x->buffer;
        x->full = x->buffer + sizeof x->buffer;
    }
    return x;
}

// A type other than 0 creates the file for writing, 0 opens it for reading.
toolfile* toolfile_new(const char* name, short path, uint32_t type) {
    toolfile* const x = create();
    if (!x)
        return nullptr;
    x->writing = type != 0;
    const long code = type ? path_createsysfile(name, path, type, &x->file)
                           : path_opensysfile(name, path, &x->file, SYSFILE_READ);
    // Setting the end to 0 removes what an existing file held. On failure object_free also closes
    // a file that did open; the buffer is still empty, so nothing is written.
    if (code || !x->file || (type && sysfile_seteof(x->file, 0))) {
        object_free(x);
        return nullptr;
    }
    return x;
}

static void read_memory(toolfile* x, sysmem_handle bytes, uint64_t size) {
    // Locked before its address is taken, since position and end would dangle if the block moved.
    x->waslocked = (int8_t)sysmem_lockhandle(bytes, 1);
    x->memory = bytes;
    x->size = size;
    x->position = *bytes;
    x->end = *bytes + size;
    x->error = x->readerror = 0;
}

toolfile* toolfile_fromhandle(sysmem_handle bytes, uint64_t size) {
    toolfile* const x = bytes ? create() : nullptr;
    // A size beyond the handle is cut: 1000 for a handle of 400 bytes reads 400.
    if (x)
        read_memory(x, bytes, std::min(size, sysmem_handlesize(bytes)));
    return x;
}

static void toolfile_free(toolfile* x) {
    // What is left in the buffer has to be written before the file is closed. Memory is only given
    // its old lock state back, not freed.
    if (x->writing)
        toolfile_flush(x);
    else if (x->memory)
        sysmem_lockhandle(x->memory, x->waslocked != 0);
    if (x->file)
        sysfile_close(x->file);
}

static bool fill(toolfile* x) {
    if (!x->file || x->readerror || x->writing)
        return false;
    uint64_t count = sizeof x->buffer;
    const long code = sysfile_read(x->file, &count, x->buffer);
    // Reaching the end isn't an error; the last, shorter block still counts.
    x->readerror = code && code != SYSFILE_EOF;
    x->position = x->buffer;
    x->end = x->buffer + count;
    return count;
}

// The cast keeps a byte of 255 apart from the -1 that means the end.
long toolfile_getc(toolfile* x) {
    return x->position < x->end || fill(x) ? (unsigned char)*x->position++ : -1;
}

long toolfile_fread(toolfile* x, void* bytes, long count) {
    long done = 0;
    // Copies what the buffer holds and fills it again as needed: 600 bytes from a fresh file come
    // as 512 and 88.
    while (done < count && (x->position < x->end || fill(x))) {
        const long part = std::min<long>(count - done, x->end - x->position);
        memcpy((char*)bytes + done, x->position, (size_t)part);
        x->position += part;
        done += part;
    }
    return done;
}

long toolfile_flush(toolfile* x) {
    uint64_t count = (uint64_t)(x->position - x->buffer);
    if (!x->writing || !count)
        return x->writing ? x->error : 0;
    const uint64_t wanted = count;
    if (sysfile_write(x->file, &count, x->buffer) || count != wanted)
        x->error = KERR_GENERIC;
    // Emptied even after a failure. Those bytes are lost, and error keeps saying so.
    x->position = x->buffer;
    return x->error;
}

// Flushes only when there is no room, so the 513th byte sends off the first 512.
long toolfile_putc(toolfile* x, long byte) {
    if (!x->writing || (x->position == x->full && toolfile_flush(x))) {
        x->error = KERR_GENERIC;
        return KERR_GENERIC;
    }
    *x->position++ = (char)byte;
    return 0;
}

// Counts the bytes taken into the buffer. Whether they reach the disk shows only at a later flush.
long toolfile_fwrite(toolfile* x, const void* bytes, long count) {
    for (long i = 0; i < count; ++i)
        if (toolfile_putc(x, ((const char*)bytes)[i]))
            return i;
    return count;
}

long toolfile_seek(toolfile* x, uint64_t position) {
    x->readerror = 0;
    if (x->memory) {
        x->position = *x->memory + std::min(position, x->size);
        return 0;
    }
    if (!x->file)
        return KERR_GENERIC; // its data are gone
    // Has to come before the move, as the buffered bytes belong at the old position.
    toolfile_flush(x);
    x->position = x->end = x->buffer;
    return sysfile_setpos(x->file, SYSFILE_FROMSTART, (int64_t)position);
}

long toolfile_error(toolfile* x) {
    return x->error;
}

uint64_t toolfile_length(toolfile* x) {
    uint64_t length = x->size;
    if (x->file && sysfile_geteof(x->file, &length))
        return 0;
    return length;
}

// The handle returned is the one this object reads from, so it must outlive the reading;
// toolfile_freedata releases it. On failure the file stays open.
sysmem_handle toolfile_burp(toolfile* x) {
    sysmem_handle bytes = nullptr;
    if (!x->file || sysfile_readtohandle(x->file, &bytes) || !bytes)
        return nullptr;
    sysfile_close(std::exchange(x->file, nullptr));
    read_memory(x, bytes, sysmem_handlesize(bytes));
    return bytes;
}

void toolfile_freedata(toolfile* x) {
    if (!x->memory)
        return;
    sysmem_lockhandle(x->memory, 0);
    // Cleared as well, so that toolfile_free won't touch the freed handle.
    sysmem_freehandle(std::exchange(x->memory, nullptr));
    x->position = x->end = x->buffer;
    x->size = 0;
}

long toolfile_check(toolfile*, long version) {
    return version != 2 && version != 3;
}

void toolfile_initclass() {
    if (s_toolfile_class)
        return;
    s_toolfile_class = class_new("toolfile", nullptr, (method)toolfile_free, sizeof(toolfile),
                                 nullptr, ATYPE_CANT, 0);
    class_register(common_sym(box), s_toolfile_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
