// A patcher whose box or cord goes. Whoever hears of that may free the patcher, and those around
// it: they stay until the box or cord is gone. Main thread.
#pragma once

#include "patcher/functions.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"

#include <vector>

class KeptPatcher {
public:
    explicit KeptPatcher(_jpatcher* x) {
        for (; x && !jpatcher_isfreeing(x); x = jpatcher_getparentpatcher(x)) {
            object_retain(x);
            kept.push_back(x);
        }
    }
    ~KeptPatcher() {
        for (_jpatcher* const x : kept)
            if (object_mobex_get(x)->retain_count > 1)
                object_release(x);
            else // somebody freed it: a little later, as this may be called from the free function
                defer_low(x, (method)object_free, nullptr, 0, nullptr);
    }
    KeptPatcher(const KeptPatcher&) = delete;
    KeptPatcher& operator=(const KeptPatcher&) = delete;

private:
    std::vector<_jpatcher*> kept;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
