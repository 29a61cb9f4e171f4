// Starts the kernel once for a whole program of tests or benchmarks.
#pragma once

#include "zub/class.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

inline bool start_kernel() {
    static const bool started = [] {
        systhread_init();
        mess_init();
        utils_init();
        return obex_init() == 0;
    }();
    return started;
}
