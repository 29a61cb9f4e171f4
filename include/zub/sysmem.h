// Memory: blocks that know their size, handles (relocatable blocks that grow well), and small
// blocks from a pool. Any thread; one handle belongs to one thread at a time.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// A pointer to a pointer to the bytes. The bytes move when the handle is resized.
typedef char** sysmem_handle;

extern short g_zub_memislow; // a pool ran short: loaders refuse to load
extern short g_zub_debug;    // trace lines of the kernel

// Null for size 0 and when memory runs out.
void* sysmem_newptr(uint64_t size);
void* sysmem_newptrclear(uint64_t size);
uint64_t sysmem_ptrsize(const void* block);
// Always frees the old block, also when there is no new one: replace your pointer by the result.
void* sysmem_resizeptr(void* block, uint64_t size);
void* sysmem_resizeptrclear(void* block, uint64_t size);
void sysmem_freeptr(void* block); // reports a block that isn't live
void sysmem_copyptr(const void* source, void* destination, uint64_t count);
void sysmem_setmempagealign(long flag);
// How many blocks the calling thread asked for and didn't get. Who builds something that must be
// whole compares it before and after.
long sysmem_failures(void);

sysmem_handle sysmem_newhandle(uint64_t size);
sysmem_handle sysmem_newhandleclear(uint64_t size);
long sysmem_resizehandle(sysmem_handle handle, uint64_t size); // 0 or an error; keeps the bytes
uint64_t sysmem_handlesize(sysmem_handle handle);
void sysmem_freehandle(sysmem_handle handle);
void sysmem_hlock(sysmem_handle handle);
void sysmem_hunlock(sysmem_handle handle);
long sysmem_lockhandle(sysmem_handle handle, long lock); // the lock bit (0x80 or 0) before
// Return 0, -1 for a null argument, or the error of the resize.
long sysmem_ptrandhand(const void* bytes, sysmem_handle handle, uint64_t count);
long sysmem_ptrbeforehand(const void* bytes, sysmem_handle handle, uint64_t count);
long sysmem_appendtextptrtohand(const char* text, sysmem_handle handle);
long sysmem_nullterminatehandle(sysmem_handle handle);

sysmem_handle newhandle(long size);
long growhandle(sysmem_handle handle, long size); // 0 or -1
void disposhandle(sysmem_handle handle);

void* getbytes(long size);
void freebytes(void* block, long size);
// From the pool: give the block back with the size it was asked for.
void* getbytes16(long size);              // framework only
void freebytes16(void* block, long size); // framework only

void utils_init(void); // once, after the symbol table
void utils_report(void);
void utils_resetcount(void);
void freeraw(void* object, zubclass* c); // calls the class's free function, then frees the memory

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
