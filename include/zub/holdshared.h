// For objects that set what others share, as a tempo: see "holdshared" in externals/README.md.
#pragma once

#include "zub/eventcontext.h"

#include <stdbool.h>

// Whether what comes now is sent by a patcher that an edit lets begin anew, and sets nothing.
// `held`: what the last "holdshared" has left. Any thread, though only the main thread loads, and
// looks at it.
static inline bool shared_isheld(const bool* held) {
    return eventcontext_isloading() && *held;
}

#ifdef __cplusplus
extern "C" {
#endif

// For what is sent to `x` while its document opens beside others: the number of the event that
// opens that (`serial` in zub/eventcontext.h), else 0. What others use since before then isn't for
// it to set.
uint64_t patcher_opensbeside(void* x);

// See below. Keeps the message when patchers around the file of the object send it as they open.
void patcher_keepopening(void* x, const char* message, long argc, const atom* argv);

#ifdef __cplusplus
}
#endif

// The same for objects with contents, with each message that changes these: when the file of their
// patcher is read anew, nobody around it begins again, and they are told once more what came from
// there.
static inline bool shared_refuses(void* x, const bool* held, const char* message, long argc,
                                  const atom* argv) {
    if (!eventcontext_isloading())
        return false;
    patcher_keepopening(x, message, argc, argv);
    return *held;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
