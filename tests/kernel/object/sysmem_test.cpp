/*
 * Checks the kernel's memory functions: single blocks, handles whose bytes may move, a pool of
 * small blocks that threads share, and the counters of bytes taken and freed. Most tests replace
 * two global hooks: g_system_log gathers messages in s_log, and g_sysmem_refuse is asked with a
 * size and makes the allocation fail when it answers true. The fixture puts both back after each
 * test, also when an assertion ended it early. Tests with threads join them before they look at
 * what was left behind.
 */
#include "kernel/messaging/systemlog.h"
#include "kernel/object/sysmem.h"
#include "tests/support/kernel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

namespace {

std::string s_log;

// Collects the system log, and lets chosen allocations fail.
class Memory : public testing::Test {
protected:
    void SetUp() override {
        s_log.clear();
        g_system_log = [](const char* text) { s_log += text; };
    }
    void TearDown() override {
        g_system_log = before;
        g_sysmem_refuse = nullptr;
    }

    // Read while the fixture is constructed, before SetUp puts its own function in, so TearDown
    // can give back the earlier one.
    void (*before)(const char*) = g_system_log;
};

// Takes the length from the handle, so closing zeros count in comparisons.
std::string text_of(sysmem_handle handle) {
    return {*handle, sysmem_handlesize(handle)};
}

sysmem_handle handle_with(const std::string& bytes) {
    sysmem_handle handle = sysmem_newhandle(bytes.size());
    memcpy(*handle, bytes.data(), bytes.size());
    return handle;
}

} // namespace

TEST_F(Memory, ReportsASecondFreeOfABlockOfAnySize) {
    for (uint64_t size : {1u, 100u, 4096u, 60u << 10, 1u << 20, 5u << 20}) {
        SCOPED_TRACE(size);
        // Many, so that some begin at the start of a page, where they are looked up in a table.
        std::vector<void*> blocks(size > 1 << 20 ? 4 : 600);
        for (void*& block : blocks) {
            block = sysmem_newptr(size);
            ASSERT_NE(block, nullptr);
            EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u);
            EXPECT_EQ(sysmem_ptrsize(block), size);
            static_cast<char*>(block)[size - 1] = 1;
        }
        for (void* block : blocks)
            sysmem_freeptr(block);
        EXPECT_EQ(s_log, "");
        // Every block is freed once before the first is freed again, and the test allocates none
        // in between that could make an old address valid.
        for (void* block : blocks) {
            sysmem_freeptr(block);
            char line[80];
            snprintf(line, sizeof line, "sysmem_freeptr: trying to free bad ptr %p\n", block);
            EXPECT_EQ(s_log, line);
            s_log.clear();
        }
    }
}

TEST_F(Memory, ReportsABlockFreedByAThreadThatHasEnded) {
    std::vector<void*> blocks;
    std::thread([&] {
        for (int i = 0; i < 2000; ++i)
            blocks.push_back(sysmem_newptr(50000));
        for (void* block : blocks)
            sysmem_freeptr(block);
    }).join();
    for (void* block : blocks)
        sysmem_freeptr(block);
    EXPECT_NE(s_log.find("bad ptr"), std::string::npos);
}

TEST_F(Memory, KeepsContentsWhenABlockIsResized) {
    auto* block = static_cast<char*>(sysmem_newptrclear(10));
    memcpy(block, "0123456789", 10);
    // The result replaces block, since resizing may move it. Growing from 10 to 20 adds ten zero
    // bytes; cutting to 4 keeps the first four.
    block = static_cast<char*>(sysmem_resizeptrclear(block, 20));
    EXPECT_EQ(std::string(block, 20), "0123456789" + std::string(10, '\0'));
    block = static_cast<char*>(sysmem_resizeptrclear(block, 4));
    EXPECT_EQ(std::string(block, sysmem_ptrsize(block)), "0123");
    EXPECT_EQ(sysmem_resizeptr(block, 0), nullptr);
    sysmem_freeptr(block); // it was freed all the same
    EXPECT_NE(s_log.find("bad ptr"), std::string::npos);
}

TEST_F(Memory, AnswersNullWhenThereIsNone) {
    EXPECT_EQ(sysmem_newptr(0), nullptr);
    EXPECT_EQ(s_log, "");
    EXPECT_EQ(sysmem_newptr(UINT64_MAX - 8), nullptr); // wraps when the header is added
    EXPECT_NE(s_log.find("sysmem_newptr: unable to allocate block of size"), std::string::npos);

    sysmem_handle handle = handle_with("kept");
    EXPECT_EQ(growhandle(handle, -1), -1);
    EXPECT_EQ(text_of(handle), "kept");
    // From here on every allocation is refused. A failed growth must leave the handle as it was,
    // so its text is compared again after these calls.
    g_sysmem_refuse = [](uint64_t) { return true; };
    EXPECT_EQ(sysmem_newptr(8), nullptr);
    EXPECT_EQ(sysmem_newhandle(8), nullptr);
    EXPECT_EQ(growhandle(handle, 1 << 20), -1);
    EXPECT_NE(sysmem_resizehandle(handle, 1 << 20), -1);
    EXPECT_NE(sysmem_ptrandhand(std::string(500, 'x').data(), handle, 500), 0);
    EXPECT_EQ(text_of(handle), "kept");
    g_sysmem_refuse = nullptr;
    sysmem_freehandle(handle);
}

// Text that grows bit by bit, and large blocks that get a zero byte, seldom ask for more.
TEST_F(Memory, AsksForMoreThanHandlesNeedNow) {
    sysmem_handle handle = sysmem_newhandle(0);
    // Static because the hook is a plain function pointer that cannot capture. The hook only notes
    // the size and refuses nothing.
    static long asked;
    g_sysmem_refuse = [](uint64_t size) {
        asked = (long)size;
        return false;
    };
    // The steps share one handle, and each starts from the memory the last one left. Growth asks
    // for the larger of one and a half times that memory and the new size plus one: 17 on 16 asks
    // 24, 100000 on 36 asks 100001. Memory is given back below a quarter: of 150001, 37500 keeps
    // it and 37499 does not. A small block is kept all the same, as 300 of 1249 shows.
    const struct {
        uint64_t size;
        long asked; // 0: the memory is enough, or worth keeping
    } steps[] = {{16, 0},        {17, 24},         {24, 0},      {25, 36},   {100000, 100001},
                 {100001, 0},    {100002, 150001}, {150001, 0},  {37500, 0}, {37499, 37499},
                 {37500, 56248}, {5000, 5000},     {1249, 1249}, {300, 0},   {0, 0}};
    for (const auto& step : steps) {
        asked = 0;
        EXPECT_EQ(sysmem_resizehandle(handle, step.size), 0);
        EXPECT_EQ(asked, step.asked) << step.size;
        EXPECT_EQ(sysmem_handlesize(handle), step.size);
    }
    sysmem_freehandle(handle);
}

TEST_F(Memory, EditsTextInHandles) {
    // Built by its length, because adding the literal "\0" to a string would add nothing.
    const std::string zero(1, '\0');
    // Appending text writes over a closing zero and puts a new one behind, so xy with or without
    // one becomes xyab with a single zero. Appending bytes adds none.
    const struct {
        std::string before;
        long (*edit)(sysmem_handle);
        std::string after;
    } cases[] = {
        {"xy" + zero, [](sysmem_handle h) { return sysmem_appendtextptrtohand("ab", h); },
         "xyab" + zero},
        {"xy", [](sysmem_handle h) { return sysmem_appendtextptrtohand("ab", h); }, "xyab" + zero},
        {"", [](sysmem_handle h) { return sysmem_appendtextptrtohand("", h); }, zero},
        {"xy", sysmem_nullterminatehandle, "xy" + zero},
        {"xy" + zero, sysmem_nullterminatehandle, "xy" + zero},
        {"", sysmem_nullterminatehandle, zero},
        {"xy", [](sysmem_handle h) { return sysmem_ptrandhand("ab", h, 2); }, "xyab"},
        {"xy", [](sysmem_handle h) { return sysmem_ptrbeforehand("ab", h, 2); }, "abxy"},
        // The source lies in the handle, whose bytes move.
        {"0123456789abcdef", [](sysmem_handle h) { return sysmem_ptrandhand(*h + 1, h, 15); },
         "0123456789abcdef123456789abcdef"},
        {"0123456789abcdef", [](sysmem_handle h) { return sysmem_ptrbeforehand(*h + 1, h, 15); },
         "123456789abcdef0123456789abcdef"},
    };
    for (const auto& c : cases) {
        sysmem_handle handle = handle_with(c.before);
        EXPECT_EQ(c.edit(handle), 0);
        EXPECT_EQ(text_of(handle), c.after);
        EXPECT_EQ(sysmem_lockhandle(handle, 1), 0);
        // The answer is the state before the call, so unlocking shows what locking has set.
        EXPECT_EQ(sysmem_lockhandle(handle, 0), 0x80);
        sysmem_freehandle(handle);
    }
    EXPECT_EQ(sysmem_ptrandhand(nullptr, nullptr, 1), -1);
    EXPECT_EQ(sysmem_nullterminatehandle(nullptr), -1);
    EXPECT_EQ(s_log, "");
}

TEST_F(Memory, ReusesSmallBlocksOfTheSameClassFirst) {
    void* block = getbytes16(32);
    freebytes16(block, 32);
    // 17 is rounded up to 32, the size just freed, so the same block comes back. The size given
    // when freeing has to round to the same class too.
    EXPECT_EQ(getbytes16(17), block);
    freebytes16(block, 17);
    EXPECT_EQ(getbytes16(0), nullptr);
    void* large = getbytes16(8177);
    EXPECT_EQ(sysmem_ptrsize(large), 8192u); // beyond the pool
    freebytes16(large, 8177);
}

TEST_F(Memory, HandsOutSmallBlocksThatNeverOverlap) {
    // Threads free what others allocated, and end while the blocks live on.
    struct piece {
        unsigned char* bytes;
        long size;
        unsigned char mark;
    };
    // While the threads run, each touches its own list alone; the lists change places only after
    // all are joined, so no lock is needed.
    std::vector<std::vector<piece>> kept(4);
    for (int round = 0; round < 5; ++round) {
        std::vector<std::thread> threads;
        for (int t = 0; t < 4; ++t)
            threads.emplace_back([&, t] {
                std::vector<piece>& mine = kept[t];
                for (const piece& p : mine) {
                    for (long i = 0; i < p.size; ++i)
                        ASSERT_EQ(p.bytes[i], p.mark);
                    freebytes16(p.bytes, p.size);
                }
                mine.clear();
                for (int i = 0; i < 5000; ++i) {
                    // Up to 200 bytes, and at every fiftieth turn up to 8176: i = 1 gives 1 + 7919
                    // % 200 = 120, i = 50 gives 3503.
                    const long size = 1 + i * 7919L % (i % 50 == 0 ? 8176 : 200);
                    auto* bytes = static_cast<unsigned char*>(getbytes16(size));
                    ASSERT_NE(bytes, nullptr);
                    ASSERT_EQ(reinterpret_cast<uintptr_t>(bytes) % 16, 0u);
                    // At the same i the marks of two threads differ by steps of 64, so bytes that
                    // another thread has written over show when the piece is checked in the next
                    // round.
                    const auto mark = static_cast<unsigned char>(i + t * 64);
                    memset(bytes, mark, size);
                    mine.push_back({bytes, size, mark});
                }
            });
        for (auto& each : threads)
            each.join();
        std::rotate(kept.begin(), kept.begin() + 1, kept.end());
    }
    for (const auto& pieces : kept)
        for (const piece& p : pieces)
            freebytes16(p.bytes, p.size);
}

TEST_F(Memory, RaisesTheFlagWhenThePoolRunsShort) {
    static memoryheap* heap = memoryheap_new(4096, 16, 64, 4); // pools stay for good
    ASSERT_NE(heap, nullptr);
    // Refused only after the heap is made, which then has to live on its first 4096 bytes: 16
    // blocks of 256.
    g_sysmem_refuse = [](uint64_t) { return true; };
    g_zub_memislow = 0;
    long blocks = 0;
    while (memoryheap_getbytes(heap, 256) != nullptr) {
        ++blocks;
        // The flag goes up once fewer than 1024 bytes are left: 12 blocks take 3072 and leave it
        // down, the thirteenth makes 3328 and raises it.
        EXPECT_EQ(g_zub_memislow, blocks * 256 > 4096 - 1024);
    }
    EXPECT_EQ(blocks, 16);
    g_sysmem_refuse = nullptr;
    g_zub_memislow = 0;
    EXPECT_NE(memoryheap_getbytes(heap, 256), nullptr); // memory is back
}

using MemoryCounters = KernelTest;

TEST_F(MemoryCounters, CountTheBytesOfAllThreadsSinceTheirReset) {
    // Taken before the reset, so only its freeing is counted.
    void* block = getbytes16(100);
    utils_resetcount();
    utils_report();
    EXPECT_EQ(posted(), "s_util_heap_zub_mem: gb 0, fb 0\ns_util_heap_zub_16mem: gb 0, fb 0");
    std::thread([&] {
        freebytes16(block, 100);
        getbytes16(1);
    }).join();
    freebytes16(getbytes16(10000), 10000);
    utils_report();
    // Sizes count rounded up to 16. Taken are 16 for the 1 and 10000, together 10016; freed are
    // 112 for the 100 and 10000, together 10112. The thread's share counts although it has ended.
    EXPECT_EQ(posted(),
              "s_util_heap_zub_mem: gb 0, fb 0\ns_util_heap_zub_16mem: gb 10016, fb 10112");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
