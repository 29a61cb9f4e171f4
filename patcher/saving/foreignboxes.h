// Boxes that are pasted into another patcher than the one that they were copied from, and which ids
// pasted ones get.
#pragma once

#include <unordered_set>
#include <vector>

struct _dictionary;
struct _jpatcher;
struct symbol;

// While it lives, those that are pasted into a patcher come from another one, if `foreign`: what
// they kept of boxes that don't come along is not about those that have the same ids here.
class ForeignBoxes {
public:
    explicit ForeignBoxes(const _jpatcher* into, bool foreign = true);
    ~ForeignBoxes();
    ForeignBoxes(const ForeignBoxes&) = delete;

    static bool leftBehind(const _jpatcher* patcher, symbol* id);

private:
    const _jpatcher* const outer;
};

std::vector<symbol*> ids_tobepasted(_dictionary* contents);
// Whatever refers to the box with the first one finds it by another, which none of the others has.
void give_newid(_jpatcher* x, symbol* id, const std::unordered_set<symbol*>& others);

bool clipboard_isfrom(const _jpatcher* patcher); // the boxes that it holds

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
