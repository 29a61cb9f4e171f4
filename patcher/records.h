// Records that subsystems hang on a patcher, so that its own record needn't know them: whoever adds
// a field there recompiles all sources that include patcher.h.
//
//     struct patcherhelp {
//         int8_t isfile = 0;
//     };
//     record_of<patcherhelp>(patcher).isfile = 1; // made when it is first written
//     if (peek_record<patcherhelp>(patcher).isfile) // the values of a new one while there is none
//
// They go with the patcher, after its boxes. The main thread makes them; any thread may read what
// it could read in the patcher's own record.
#pragma once

#include <memory>

struct _jpatcher;

// The record of a kind, which the address stands for; or null.
void* patcher_findrecord(const _jpatcher* x, const void* kind);
void* patcher_addrecord(_jpatcher* x, const void* kind, std::shared_ptr<void> record);

template <class Record> inline constexpr char record_kind = 0;

template <class Record> Record& record_of(_jpatcher* x) {
    void* found = patcher_findrecord(x, &record_kind<Record>);
    if (!found)
        found = patcher_addrecord(x, &record_kind<Record>, std::make_shared<Record>());
    return *static_cast<Record*>(found);
}

template <class Record> const Record& peek_record(const _jpatcher* x) {
    static const Record empty;
    const void* const found = patcher_findrecord(x, &record_kind<Record>);
    return found ? *static_cast<const Record*>(found) : empty;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
