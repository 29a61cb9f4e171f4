// Reads a snapshot in its place, without a copy. Whoever owns the dictionary keeps it as it is
// meanwhile. Main thread.
#pragma once

#include "patcher/snapshots/snapshot.h"

class BorrowedSnapshot {
public:
    explicit BorrowedSnapshot(_dictionary* d); // null, or no snapshot: false
    ~BorrowedSnapshot();
    BorrowedSnapshot(const BorrowedSnapshot&) = delete;

    operator _snapshotreader*() const { return reader; }
    _snapshotreader* operator->() const { return reader; }

private:
    _snapshotreader* reader;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
