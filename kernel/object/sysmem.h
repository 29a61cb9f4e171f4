// What the memory functions share among themselves and with tests.
#pragma once

#include "zub/sysmem.h"

extern "C" {
// Tests put a function here that answers whether a request for so many bytes fails. Null otherwise.
extern bool (*g_sysmem_refuse)(uint64_t size);

extern thread_local long t_sysmem_failures; // blocks and handles that the thread didn't get

// A pool of small blocks without headers. A block goes back with the size it was asked for.
struct memoryheap;
memoryheap* memoryheap_new(long arenasize, long granularity, long classes, long shift);
void* memoryheap_getbytes(memoryheap* heap, long size);
void memoryheap_freebytes(memoryheap* heap, void* block, long size);
void memoryheap_poll(memoryheap* heap); // makes the spare arena when there is none
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
