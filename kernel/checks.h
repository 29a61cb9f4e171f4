// Checks that speak: a function that asks something of its callers says so in its first line, and a
// test that breaks it ends with the function's name. Off in what users run.
#pragma once

#include "system/systhread.h"

#include <source_location>

inline bool g_checks = false; // tests switch them on

[[noreturn]] void check_failed(const char* promise, const std::source_location& where);

inline void main_thread_only(std::source_location where = std::source_location::current()) {
    if (g_checks && !systhread_ismainthread() && systhread_isstarted()) [[unlikely]]
        check_failed("called on another thread than the main thread", where);
}

inline void needs_region(critical_region* region,
                         std::source_location where = std::source_location::current()) {
    if (g_checks && !critical_isheld(region)) [[unlikely]]
        check_failed("called without the region that it needs", where);
}
