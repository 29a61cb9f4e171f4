#include "tests/support/failing.h"

#include "kernel/object/sysmem.h"

static thread_local long s_until_failure; // 0: none will fail, or it did

static bool refuse(uint64_t) {
    return s_until_failure && --s_until_failure == 0;
}

FailingAllocation::FailingAllocation(long n) {
    s_until_failure = n;
    g_sysmem_refuse = refuse;
}

FailingAllocation::~FailingAllocation() {
    g_sysmem_refuse = nullptr;
    s_until_failure = 0;
}

bool FailingAllocation::happened() const {
    return s_until_failure == 0;
}
