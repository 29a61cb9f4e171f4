// Evaluation for the loaders.
#pragma once

#include "zub/evaluate.h"

extern "C" {
extern int64_t g_zub_dollzerocount; // the next "$0"

// Messages of more than `size` atoms are refused; 0: none is. `eval` takes 4096.
void* binbuf_eval_dynamic(binbuf* x, long argc, const atom* argv, void* receiver, long size);
void* eval(sysmem_handle storage, long type_area, long argc, const atom* argv, void* receiver);
void* eval_internal(sysmem_handle storage, long type_area, long argc, const atom* argv,
                    void* receiver, long size);
void* aeval(long count, const atom* atoms, long argc, const atom* argv, void* receiver);

long binbuf_chkload(binbuf* x); // 1 when it begins like a patcher or a table
// The object that the buffer makes, or null.
void* binbuf_loadeval(binbuf* x, long argc, const atom* argv, void* receiver);

// As binbuf_gethandle.
long atombuf_gethandle(long ac, const atom* av, sysmem_handle* numbers, long* count, symbol* name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
