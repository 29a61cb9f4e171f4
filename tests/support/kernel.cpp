#include "tests/support/kernel.h"

#include "kernel/upcalls.h"

#include <mutex>
#include <utility>

static std::mutex s_lock; // guards the lines: any thread may post
static std::string s_lines;
static decltype(g_upcalls.poststring) s_poststring;

static void collect(void* x, long kind, long flags, char* text) {
    {
        std::lock_guard hold(s_lock);
        if (!s_lines.empty())
            s_lines += '\n';
        s_lines += text;
    }
    s_poststring(x, kind, flags, text); // on to those who listen to errors
}

void KernelTest::SetUp() {
    ASSERT_TRUE(start_kernel());
    s_poststring = g_upcalls.poststring;
    g_upcalls.poststring = collect;
    g_zub_memislow = 0; // tests that run out of memory leave it set
    posted();
}

void KernelTest::TearDown() {
    g_upcalls.poststring = s_poststring;
}

std::string KernelTest::posted() {
    std::lock_guard hold(s_lock);
    return std::exchange(s_lines, {});
}
