/*
 * Moves a patcher's settings between its attributes and a dictionary, row by row along the table
 * from saved_settings. In a row, the form says how the value is stored and the condition says when
 * it is written at all. jpatcher_appendsettings saves and jpatcher_takesettings loads;
 * jpatcher_clearsettings then deals with keys that were left out. Saving and clearing both ask
 * is_written, so they agree on what a missing key means.
 */
#include "patcher/saving/savedsettings.h"

#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/saving/dependencies.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/eachview.h"
#include "patcher/views/patchertabs.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/object_attr.h"
#include "zub/symbol.h"

#include <algorithm>

const savedsetting* saved_setting(symbol* key) {
    const auto& all = saved_settings();
    // Keys are compared as pointers, which works because equal names share one symbol.
    const auto found = std::find_if(all.begin(), all.end(),
                                    [=](const savedsetting& each) { return each.key == key; });
    return found == all.end() ? nullptr : &*found;
}

static bool is_on(_jpatcher* x, symbol* attribute) {
    // An attribute without a value is off. Text is on unless it is empty, and a number is on
    // unless it is 0, so 0.5 is on.
    const AttributeValue value(x, attribute);
    if (!value.count)
        return false;
    return value.atoms->type == ATYPE_SYM ? *value.atoms->value.as_sym->name != 0
                                          : atom_getfloat(value.atoms) != 0;
}

static bool is_written(_jpatcher* x, const savedsetting& setting) {
    switch (setting.entry.when) {
    case savedsetting::WHEN_ON:
        return is_on(x, setting.attribute);
    case savedsetting::WHEN_OFF:
        return !is_on(x, setting.attribute);
    case savedsetting::ON_TAB: {
        const patchertabs& tabs = peek_record<patchertabs>(x);
        return tabs.entry && !tabs.list && patchertabimpl_getshowontab(tabs.entry);
    }
    default:
        return true;
    }
}

void jpatcher_appendsettings(_jpatcher* x, _dictionary* d) {
    // This has to run before the loop, which reads the attributes that it may change.
    if (void* const view = first_view(x)) // which knows it best
        g_windows.patcherview_update_jpatcher_toolbars_unpinned_last_save_attr(view);
    for (const savedsetting& setting : saved_settings())
        if (setting.entry.form == savedsetting::DEPENDENCIES)
            jpatcher_savedependencies(x, d);
        else if (setting.entry.form == savedsetting::TWO_FOR_ON)
            dictionary_appendlong(d, setting.key, is_on(x, setting.attribute) ? 2 : 1);
        else if (is_written(x, setting))
            dictionary_appendattribute(d, setting.key, setting.attribute, x);
}

void jpatcher_clearsettings(_jpatcher* x, _dictionary* d) {
    for (const savedsetting& setting : saved_settings()) {
        // Nothing is to be done where the key is always written, where the record holds it, or
        // where the patcher already has the usual value.
        if (setting.entry.when == savedsetting::ALWAYS || dictionary_hasentry(d, setting.key) ||
            !is_written(x, setting))
            continue;
        atom usual;
        // A key with WHEN_OFF is missing because the setting was on, so its usual value is 1; for
        // the other conditions it is 0, or the empty text where the attribute holds text.
        atom_setlong(&usual, setting.entry.when == savedsetting::WHEN_OFF);
        if (AttributeValue(x, setting.attribute).atoms->type == ATYPE_SYM)
            atom_setsym(&usual, ps_);
        object_attr_setvalueof(x, setting.attribute, 1, &usual);
    }
}

void jpatcher_takesetting(_jpatcher* x, _dictionary* d, const savedsetting& setting) {
    long count = 0, value = 0;
    atom* atoms = nullptr;
    switch (setting.entry.form) {
    case savedsetting::DEPENDENCIES:
        jpatcher_restoredependencies(x, d);
        return;
    case savedsetting::TWO_FOR_ON:
        // Only 2 turns the setting on: 1 and a missing key, which reads as 0, both turn it off.
        dictionary_getdeflong(d, setting.key, &value, 0);
        object_attr_setchar(x, setting.attribute, value == 2);
        return;
    case savedsetting::TWO_NUMBERS:
        // A list of another length is ignored and the attribute keeps its value.
        if (!dictionary_getatoms(d, setting.key, &count, &atoms) && count == 2)
            object_attr_setvalueof(x, setting.attribute, 2, atoms);
        return;
    default:
        // A missing key leaves the attribute as it is; resetting it is up to
        // jpatcher_clearsettings.
        if (dictionary_hasentry(d, setting.key))
            dictionary_getattribute(d, setting.key, setting.attribute, x);
    }
}

void jpatcher_takesettings(_jpatcher* x, _dictionary* d) {
    for (const savedsetting& setting : saved_settings())
        if (setting.entry.form != savedsetting::FONT_SIZE)
            jpatcher_takesetting(x, d, setting);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
