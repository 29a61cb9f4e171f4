// The dictionaries on the way to a value, locked until this goes, the outer ones first. Another
// thread may know each of them by a name of its own.
#pragma once

#include "kernel/checks.h"
#include "kernel/containers/wordlock.h"
#include "zub/dictionary.h"

#include <source_location>
#include <vector>

class HeldPath {
public:
    HeldPath() = default;
    ~HeldPath() {
        for (; !held.empty(); held.pop_back())
            dictionary_transaction_unlock(held.back());
    }
    HeldPath(const HeldPath&) = delete;
    HeldPath& operator=(const HeldPath&) = delete;

    void hold(_dictionary* d) {
        held.push_back(d);
        dictionary_transaction_lock(d);
    }

private:
    std::vector<_dictionary*> held;
};

inline void needs_transaction(const _dictionary* d,
                              std::source_location where = std::source_location::current()) {
    if (d && d->locking)
        needs_lock(*(recursive_wordlock*)d->mutex, where);
}

// As dictobj_key_parse and dictionary_get_ex. The caller has locked the outermost dictionary.
long dictobj_key_parse_held(HeldPath& path, void* owner, _dictionary* d, atom* key, char create,
                            _dictionary** found, symbol** foundkey, int32_t* index);
long dictionary_get_held(HeldPath& path, _dictionary* d, symbol* key, long* argc, atom** argv,
                         char* errstr);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
