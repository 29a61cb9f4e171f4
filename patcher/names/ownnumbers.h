// What stands for "#0" in a patcher that comes from a file, or lies in a "bpatcher": a number that
// no other one has, from which the objects in there make names of their own. When such a patcher is
// made anew it keeps the number, and with it all these names. Main thread.
#pragma once

#include <cstdint>

struct _jpatcher;

// What "#0" stands for in there, or 0 when it stands for itself.
int64_t number_inside(const _jpatcher* x);
// The same when it is the patcher's own, not that of one around it.
int64_t own_number(const _jpatcher* x);
// It has got it.
void keep_number(_jpatcher* x, int64_t number);

// Until this ends, the next patcher that a box shows has the number, unless another one has it by
// now. 0: it gets a new one.
class NumberOfNext {
public:
    explicit NumberOfNext(int64_t number);
    ~NumberOfNext();
    NumberOfNext(const NumberOfNext&) = delete;

private:
    const int64_t outer;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
