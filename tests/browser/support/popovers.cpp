/*
 * Tells the attributes of floating panels as text. Values are read by name from whatever object is
 * given, so new attributes show up by themselves. For the patchers inside, a plain patcher serves
 * as the measure, and only what differs from it is told.
 */
#include "tests/browser/support/popovers.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "tests/support/atoms.h"
#include "view/patcherview.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <map>
#include <set>

// The map sorts by name, so the text doesn't depend on the order in which an object lists its
// attributes.
static std::map<std::string, std::string> values_of(void* x) {
    std::map<std::string, std::string> all;
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    for (long i = 0; i < count; ++i) {
        // Both begin empty for each attribute, and what the call allocates is freed below.
        long values = 0;
        atom* atoms = nullptr;
        object_attr_getvalueof(x, names[i], &values, &atoms);
        all[names[i]->name] = describe(values, atoms);
        sysmem_freeptr(atoms);
    }
    sysmem_freeptr(names);
    return all;
}

std::string popover_settings(_patcherview* view) {
    std::string all;
    for (const auto& [name, value] : values_of(view->holder))
        all += (all.empty() ? "" : " ") + name + " " + value;
    return all;
}

std::vector<std::string> popovers_told(_jpatcher* plain) {
    // Names and places, which other lines tell.
    const std::set<std::string> leftout{"name", "title", "filename", "filepath", "rect", "defrect"};
    const std::map<std::string, std::string> usual = values_of(plain);
    std::vector<std::string> all;
    jpatcher_each([&](_jpatcher* each) {
        // Patchers without a view, or whose view is held by something other than a popup, are
        // passed over.
        auto* const view = (_patcherview*)jpatcher_get_firstview(each);
        if (!view || !view->holder || object_classname(view->holder) != "jpopupholder"_sym)
            return;
        std::string line = popover_settings(view) + ";";
        // An attribute is told when the plain patcher lacks it or has another value.
        for (const auto& [name, value] : values_of(each))
            if (const auto known = usual.find(name);
                !leftout.contains(name) && (known == usual.end() || known->second != value))
                line += " " + name + " " + value;
        all.push_back(line);
    });
    std::sort(all.begin(), all.end()); // patchers come in any order
    return all;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
