// The names that new snapshots are proposed: "mix", then "mix[1]".
#include "patcher/names/freenames.h"
#include "patcher/snapshots/snapshotlist.h"
#include "zub/symbol.h"

#include <cctype>
#include <string>

static bool is_taken(const _snapshotlist* x, symbol* name) {
    for (long i = 0; i < snapshotlist_count(x); ++i)
        if (snapshot_getname(snapshotlist_at(x, i)) == name)
            return true;
    return false;
}

// Cuts the number off a name such as "mix[4]"; 1 when there is none.
static long take_number(std::string& name) {
    constexpr size_t most_digits = 18;
    size_t start = name.find('[');
    while (start != std::string::npos && !isdigit((unsigned char)name[start + 1]))
        start = name.find('[', start + 1);
    if (start == std::string::npos || name.back() != ']')
        return 1;
    const std::string digits = name.substr(start + 1, name.size() - start - 2);
    if (digits.size() > most_digits || digits.find_first_not_of("0123456789") != std::string::npos)
        return 1;
    name.resize(start);
    return std::stol(digits);
}

symbol* snapshotlist_proposename(const _snapshotlist* x, long index) {
    symbol* const name =
        index < 0 ? snapshotlist_clientname(x) : snapshot_getname(snapshotlist_at(x, index));
    if (name == ps_ || (index < 0 && !is_taken(x, name)))
        return name;
    std::string base = name->name;
    for (long n = take_number(base);; ++n) {
        symbol* const candidate = name_withnumber(base, n);
        if (!is_taken(x, candidate))
            return candidate;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
