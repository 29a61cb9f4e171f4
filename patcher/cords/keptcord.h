// A cord to which one comes back, when it may have gone. Main thread.
#pragma once

#include "zub/atom.h"
#include "zub/base.h"
#include "zub/dictionary.h"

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

// One that has gone, in a record of it: the cord that is made from that has this attribute, if it
// is among those that are written to files.
void set_recordedattr(_dictionary* cord, symbol* attribute, long count, const atom* values);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
