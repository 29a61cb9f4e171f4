// File handles: one way to read and write open files and blocks of memory, whole or through a
// window of the file.
//
// Any thread, but a handle belongs to one thread at a time. Results are 0, -1, or an error number
// of the file system. SYSFILE_EOF says that nothing is left in a file; memory just gives no bytes
// then.
#pragma once

#include "zub/sysmem.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct sysfile sysfile;

enum { SYSFILE_EOF = -39 };

// For the permission of path_opensysfile.
enum { SYSFILE_READ = 1, SYSFILE_WRITE = 2, SYSFILE_READWRITE = 3 };

// Flags of handles on memory.
enum {
    SYSFILE_MEMORY_WRITABLE = 0x80,
    SYSFILE_MEMORY_GROWS = 0x100, // a write past the end makes it longer
    SYSFILE_MEMORY_FREE = 0x200,  // the memory handle is freed by sysfile_close
    SYSFILE_MEMORY_KEEP = 0x400,  // sysfile_close leaves the memory alone
};

// For sysfile_setpos.
enum { SYSFILE_FROMSTART = 1, SYSFILE_FROMEND = 2, SYSFILE_FROMHERE = 3 };

// How text is read and written. The lowest line end wins.
enum {
    TEXT_LF = 0x1,
    TEXT_CR = 0x2,
    TEXT_CRLF = 0x4,
    TEXT_NATIVE = 0x8,
    TEXT_UNCONVERTED = 0x100, // reading: bytes as they are, whatever their encoding
    TEXT_ZERO = 0x200,        // reading: a zero byte after the text
};

// Close what `file` receives, also when the result is -1. It is null when memory ran out.
long sysfile_openhandle(sysmem_handle memory, long flags, sysfile** file);
long sysfile_openptrsize(char* bytes, uint64_t size, long flags, sysfile** file); // can't grow
long sysfile_close(sysfile* file);                  // frees the handle, whatever the result
void sysfile_setobject(sysfile* file, void* owner); // hears "fclose" when the file closes
// Narrows the handle to a window of the file, for reading.
long sysfile_subfile(sysfile* file, uint64_t start, uint64_t length);

// `count`: bytes wanted, then bytes done.
long sysfile_read(sysfile* file, uint64_t* count, void* bytes);
long sysfile_write(sysfile* file, uint64_t* count, const void* bytes);
// The same, leaving nothing in the system's file cache.
long sysfile_readnocache(sysfile* file, uint64_t* count, void* bytes);
long sysfile_writenocache(sysfile* file, uint64_t* count, const void* bytes);

long sysfile_geteof(sysfile* file, uint64_t* length);
long sysfile_seteof(sysfile* file, uint64_t length);
long sysfile_getpos(sysfile* file, uint64_t* position);
long sysfile_setpos(sysfile* file, long mode, int64_t offset);

// Copies from position to position, then cuts the destination there. 0 bytes: the source's length.
long sysfile_spoolcopy(sysfile* source, sysfile* destination, uint64_t count);
// The rest of the file in new memory.
long sysfile_readtohandle(sysfile* file, sysmem_handle* memory);
long sysfile_readtoptr(sysfile* file, char** bytes);

// As UTF-8. -1 for text that is none. 0 for `max` reads everything.
long sysfile_readtextfile(sysfile* file, sysmem_handle text, uint64_t max, long flags);
// Cuts the file behind the text.
long sysfile_writetextfile(sysfile* file, sysmem_handle text, long flags);
// Reads a text file with TEXT_LF into a new handle. 0, or 1 after a line in the console.
long readtohandle(const char* name, short path, sysmem_handle* text, long* size);
// Makes or replaces a text file. When this fails, the old text is still there. 0, or 1 after a line
// in the console.
long writefromhandle(const char* name, short path, sysmem_handle text);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
