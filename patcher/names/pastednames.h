// Boxes that are pasted where others have their scripting names get new ones. What comes along and
// names them means the copies. Main thread.
#pragma once

#include "kernel/object/owned.h"
#include "zub/base.h"

#include <string>
#include <unordered_map>
#include <unordered_set>

struct _dictionary;
struct _jpatcher;

class PastedNames {
public:
    explicit PastedNames(_jpatcher* into) : patcher(into) {}

    bool mayMeet() const; // false: no box of the patcher has a name
    // Each record that will be pasted, in the same order, before the first box is made.
    void add(_dictionary* record);
    // The record with the new names, or null when it stays as it is.
    Owned<_dictionary> renew(_dictionary* record) const;

private:
    bool isTaken(symbol* name) const;
    symbol* now(symbol* name) const; // null: it stays
    std::string renewText(const std::string& text, bool ofobject) const;

    _jpatcher* const patcher;
    std::unordered_map<symbol*, symbol*> names; // that boxes ask for, and what they get
    std::unordered_set<symbol*> given;
    std::unordered_map<std::string, long> numbers; // all before these are taken
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
