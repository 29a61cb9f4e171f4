// A cord to which one comes back, when it may have gone. Main thread.
#pragma once

#include "zub/base.h"

#include <cstdint>

struct _jpatcher;
typedef struct _jpatchline _jpatchline;

class KeptCord {
public:
    explicit KeptCord(const _jpatchline* line);
    _jpatchline* get(_jpatcher* patcher) const; // null once it has gone

private:
    symbol* box; // at one of its ends
    int64_t number;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
