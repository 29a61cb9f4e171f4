// Failures on purpose.
//
//     for_each_failing_allocation([&] {
//         linklist* list = make_a_list();          // null, or a whole list: never half a one
//         ...
//     });
#pragma once

// Lets the n-th allocation (from 1) of the kernel's memory fail, on the thread that made this. The
// ones behind it succeed again.
class FailingAllocation {
public:
    explicit FailingAllocation(long n);
    ~FailingAllocation();
    FailingAllocation(const FailingAllocation&) = delete;

    bool happened() const;
};

// Lets the next allocation of just that many bytes fail instead: as a rule, that of an object whose
// class says so.
class NoRoomFor {
public:
    explicit NoRoomFor(unsigned long size);
    ~NoRoomFor();
    NoRoomFor(const NoRoomFor&) = delete;

    bool happened() const;
};

// Runs the work with its first allocation failing, then the second, until it needs no more.
template <class Work> void for_each_failing_allocation(Work work) {
    for (long n = 1;; ++n) {
        FailingAllocation failing(n);
        work();
        if (!failing.happened())
            return;
    }
}

// The same for writes to files: from the n-th on (from 1), the disk is full.
class FullDisk {
public:
    explicit FullDisk(long n);
    ~FullDisk();
    FullDisk(const FullDisk&) = delete;

    bool happened() const;
};

// Disks that can't swap two names, and where each folder is a disk of its own: files are copied
// there. The n-th change of a name within a folder (from 1) fails; 0: none.
class SimpleDisks {
public:
    explicit SimpleDisks(long n = 0);
    ~SimpleDisks();
    SimpleDisks(const SimpleDisks&) = delete;
};

template <class Work> void for_each_full_disk(Work work) {
    for (long n = 1;; ++n) {
        FullDisk full(n);
        work(full);
        if (!full.happened())
            return;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
