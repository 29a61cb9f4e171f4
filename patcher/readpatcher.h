// A patcher that is loaded only to be looked at: it plays nothing, neither when it comes nor when
// it goes. Main thread.
#pragma once

#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/path.h"

class ReadPatcher {
public:
    ReadPatcher(const char* name, t_pathid folder) {
        const t_pathid before = path_getdefault();
        loaded = primload(name, folder);
        path_restoredefault(before);
    }
    ~ReadPatcher() {
        if (_jpatcher* const x = get())
            x->freeing = 1;
        object_free(loaded);
    }
    ReadPatcher(const ReadPatcher&) = delete;

    // Null when the file holds none, or can't be read.
    _jpatcher* get() const {
        return loaded && jpatcher_is_patcher(loaded) ? (_jpatcher*)loaded : nullptr;
    }

private:
    const SuspendedLoadbang quiet;
    void* loaded;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
