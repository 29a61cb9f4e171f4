// Small blocks for the parts of containers that never leave their module. Each thread keeps freed
// blocks for itself, so that taking and giving back costs neither a lock nor a call.
//
// Any thread; a block may be given back on another thread than it was taken on. Give it back with
// the size it was taken with.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>

constexpr size_t blockpool_largest = 128;

#if defined(__SANITIZE_ADDRESS__)

inline void* blockpool_take(size_t size) {
    return malloc(size); // lets the sanitizer see every block
}
inline void blockpool_give(void* block, size_t) {
    free(block);
}

#else

struct blockpool_shelf {
    void* top; // each block's first word points to the next
    long count;
};
constexpr long blockpool_shelf_limit = 512; // beyond it, half goes to the other threads

extern __thread blockpool_shelf blockpool_shelves[blockpool_largest / 16]
    __attribute__((tls_model("initial-exec")));

void* blockpool_refill(size_t shelf); // null when memory runs out
void blockpool_spill(size_t shelf);

inline void* blockpool_take(size_t size) {
    const size_t index = (size - 1) / 16;
    blockpool_shelf& shelf = blockpool_shelves[index];
    void* block = shelf.top;
    if (__builtin_expect(!block, 0))
        return blockpool_refill(index);
    shelf.top = *(void**)block;
    --shelf.count;
    return block;
}

inline void blockpool_give(void* block, size_t size) {
    const size_t index = (size - 1) / 16;
    blockpool_shelf& shelf = blockpool_shelves[index];
    *(void**)block = shelf.top;
    shelf.top = block;
    if (__builtin_expect(++shelf.count > blockpool_shelf_limit, 0))
        blockpool_spill(index);
}

#endif
