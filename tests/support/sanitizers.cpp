// What the sanitizers must not report, which they ask for themselves, and what they bear.
#include <algorithm>
#include <sys/resource.h>

// Classes stay for good, and so do the message tables that they outgrew: headers of live objects
// point into them.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:append_entry\n"
           "leak:class_new\n"
           "leak:libfontconfig\n";
}

#ifdef __SANITIZE_THREAD__
// It bears 65,536 nested calls only: three quarters of the usual stack end loops of messages first.
[[gnu::constructor]] static void take_less_stack() {
    rlimit stack;
    if (!getrlimit(RLIMIT_STACK, &stack)) {
        stack.rlim_cur = std::min<rlim_t>(stack.rlim_cur, 6 << 20);
        setrlimit(RLIMIT_STACK, &stack);
    }
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
