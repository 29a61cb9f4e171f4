// What the kernel asks of the subsystems above it. Every entry starts with a neutral default, so
// the kernel works without them; each subsystem puts its functions in when it starts.
#pragma once

#include "zub/base.h"

struct kernel_upcalls {
    // The console. The text may be changed in place. By default the lines reach the subscribers
    // to errors and nobody else.
    void (*poststring)(void* x, long kind, long flags, char* text);
    // The symbol of a text in the user's language. By default the text itself.
    symbol* (*gensym_tr)(const char* text);
};

extern kernel_upcalls g_upcalls;
