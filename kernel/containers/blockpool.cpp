#include "kernel/containers/blockpool.h"

#if !defined(__SANITIZE_ADDRESS__)

#include <mutex>

constexpr long batch = blockpool_shelf_limit / 2;

__thread blockpool_shelf blockpool_shelves[blockpool_largest / 16]
    __attribute__((tls_model("initial-exec")));

namespace {

// Chains of blocks that no thread keeps. The second word of a chain's first block points to the
// next chain.
struct chains {
    std::mutex lock;
    void* first = nullptr;
};

chains* shared() {
    // Never destroyed: threads give blocks back until the process ends.
    static chains* const all = new chains[blockpool_largest / 16];
    return all;
}

void put_chain(size_t shelf, void* first) {
    chains& common = shared()[shelf];
    std::lock_guard hold(common.lock);
    ((void**)first)[1] = common.first;
    common.first = first;
}

// Hands over what a thread kept when it ends.
struct leaver {
    bool here = true;
    ~leaver() {
        for (size_t i = 0; i < blockpool_largest / 16; ++i)
            if (blockpool_shelves[i].top) {
                put_chain(i, blockpool_shelves[i].top);
                blockpool_shelves[i] = {};
            }
    }
};
thread_local leaver leaving;

} // namespace

void* blockpool_refill(size_t index) {
    if (!leaving.here) // a first use registers the hand-over at the thread's end
        return nullptr;
    const size_t size = (index + 1) * 16;
    blockpool_shelf& shelf = blockpool_shelves[index];
    chains& common = shared()[index];
    {
        std::lock_guard hold(common.lock);
        if (void* first = common.first) {
            common.first = ((void**)first)[1];
            shelf.top = *(void**)first;
            shelf.count = 0;
            for (void* block = shelf.top; block; block = *(void**)block)
                ++shelf.count;
            return first;
        }
    }
    char* const blocks = (char*)malloc(size * batch);
    if (!blocks)
        return nullptr;
    for (long i = 1; i < batch; ++i)
        *(void**)(blocks + i * size) = i + 1 < batch ? blocks + (i + 1) * size : nullptr;
    shelf.top = blocks + size;
    shelf.count = batch - 1;
    return blocks;
}

void blockpool_spill(size_t index) {
    blockpool_shelf& shelf = blockpool_shelves[index];
    void* const first = shelf.top;
    void* last = first;
    for (long i = 1; i < batch; ++i)
        last = *(void**)last;
    shelf.top = *(void**)last;
    shelf.count -= batch;
    *(void**)last = nullptr;
    put_chain(index, first);
    (void)leaving.here;
}

#endif
