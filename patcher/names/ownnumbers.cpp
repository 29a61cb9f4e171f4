#include "patcher/names/ownnumbers.h"

#include "files/loading/openers.h"
#include "kernel/checks.h"
#include "kernel/text/evaluate.h"
#include "patcher/boxes/box.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "zub/legacy.h"

#include <unordered_map>
#include <utility>

// How many patchers have each: those inside one have the same.
static auto& s_used = *new std::unordered_map<int64_t, long>;

namespace {
struct Number {
    int64_t value = 0;

    ~Number() {
        if (const auto found = s_used.find(value); found != s_used.end() && !--found->second)
            s_used.erase(found);
    }
};
} // namespace

int64_t number_inside(const _jpatcher* x) {
    return peek_record<Number>(x).value;
}

int64_t own_number(const _jpatcher* x) {
    return x && (x->path || (x->box && isbpatcher(x->box))) ? number_inside(x) : 0;
}

void keep_number(_jpatcher* x, int64_t number) {
    main_thread_only();
    Number& own = record_of<Number>(x);
    Number before;
    before.value = std::exchange(own.value, number);
    ++s_used[number];
}

// After a crash, records may have one that is still to come.
static bool is_free(int64_t number) {
    return number > 0 && number < __atomic_load_n(&g_zub_dollzerocount, __ATOMIC_RELAXED) &&
           !s_used.contains(number);
}

NumberOfNext::NumberOfNext(int64_t number)
    : outer(std::exchange(g_loader_numberofnext, is_free(number) ? number : 0)) {
    main_thread_only();
}

NumberOfNext::~NumberOfNext() {
    g_loader_numberofnext = outer;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
