// Getting and freeing small blocks of memory.
#include "bench/support/yardstick.h"
#include "zub/sysmem.h"

#include <array>
#include <cstdlib>

namespace {

// Blocks of the sizes of atoms, list entries and small objects, in and out in a mixed order, as
// messages and containers use them.
template <void* get(size_t), void put(void*, size_t)> void blocks(benchmark::State& state) {
    std::array<std::pair<void*, size_t>, 256> live{};
    size_t i = 0;
    for (auto _ : state) {
        auto& [block, size] = live[i * 97 % live.size()];
        if (block != nullptr)
            put(block, size);
        size = 16 + i * 31 % 200;
        block = get(size);
        benchmark::DoNotOptimize(block);
        ++i;
    }
    for (auto& [block, size] : live)
        if (block != nullptr)
            put(block, size);
}

void* get_pooled(size_t size) {
    return getbytes16(static_cast<long>(size));
}
void put_pooled(void* block, size_t size) {
    freebytes16(block, static_cast<long>(size));
}
void put_malloc(void* block, size_t) {
    free(block);
}
void put_pointer(void* block, size_t) {
    sysmem_freeptr(block);
}

} // namespace

YARDSTICK("getbytes16", (blocks<get_pooled, put_pooled>), "malloc", (blocks<malloc, put_malloc>),
          1.0);
YARDSTICK("getbytes16 on 4 threads", (blocks<get_pooled, put_pooled>), "malloc",
          (blocks<malloc, put_malloc>), 1.0, 4);
YARDSTICK("sysmem_newptr", (blocks<sysmem_newptr, put_pointer>), "malloc",
          (blocks<malloc, put_malloc>), 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
