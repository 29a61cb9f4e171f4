// Patchers that are freed while somebody is still at work in them: they stay until that is over.
// Main thread.
#pragma once

#include "patcher/functions.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"

#include <vector>

// Whose box or cord goes. Whoever hears of that may free the patcher, and those around it.
class KeptPatcher {
public:
    explicit KeptPatcher(_jpatcher* x) {
        for (; x && !jpatcher_isfreeing(x); x = jpatcher_getparentpatcher(x))
            keep(x);
    }
    ~KeptPatcher() {
        for (void* const x : kept)
            if (object_mobex_get(x)->retain_count > 1)
                object_release(x);
            else // somebody freed it: a little later, as this may be called from the free function
                defer_low(x, (method)object_free, nullptr, 0, nullptr);
    }
    KeptPatcher(const KeptPatcher&) = delete;
    KeptPatcher& operator=(const KeptPatcher&) = delete;

protected:
    void keep(void* x) {
        object_retain(x);
        kept.push_back(x);
    }

private:
    std::vector<void*> kept;
};

// In which an edit, undo or redo runs. An object that it makes may delete the boxes around it, as a
// control does that plays what it shows: the edit ends in a patcher that is whole.
class EditedPatcher : public KeptPatcher {
public:
    explicit EditedPatcher(_jpatcher* x) : KeptPatcher(x) {
        for (; x && !jpatcher_isfreeing(x); x = jpatcher_getparentpatcher(x))
            if (void* const box = jpatcher_get_box(x);
                box && !(object_obex_flags_get(box) & MOBEX_GOING))
                keep(box);
    }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
