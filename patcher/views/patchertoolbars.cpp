/*
 * Keeps, for each patcher, the names of the toolbar items in which it differs from its kind.
 * Including or excluding an item first looks in the opposite list: if the name is there it is only
 * taken out, otherwise it joins its own list. Loading adds names from a dictionary to these lists,
 * and saving writes them back under the same two keys. Replacing empties both lists before it
 * loads.
 */
#include "patcher/views/patchertoolbars.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/editing/editorlog.h"
#include "patcher/records.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/object.h"

#include <utility>
#include <vector>

patchertoolbars::~patchertoolbars() {
    for (_linklist* const list : {additions, exclusions})
        object_free(list);
}

// An item that the kind of patcher shows, or doesn't, is listed once it differs from that.
static void move_toolbaritem(_jpatcher* x, _linklist* from, _linklist*& to, symbol* item) {
    // With no opposite list the index is -1, which leads to the append branch. The opposite list
    // comes by value because it only loses an item; the other comes by reference so that a new
    // list lands in the record.
    const long index = from ? linklist_objptr2index(from, item) : -1;
    if (!to && (to = linklist_new()))
        linklist_flags(to, KFLAG_DATA);
    if (index >= 0)
        linklist_chuckindex(from, index);
    else if (to && linklist_objptr2index(to, item) < 0) // a lesson asks again after each start
        linklist_append(to, item);
    else
        return;
    // Reached only when one of the lists changed, so asking again for a listed item doesn't mark
    // the document.
    editorlog_documentchanged(x);
}

void jpatcher_excludetoolbaritem(_jpatcher* x, symbol* item) {
    auto& toolbars = record_of<patchertoolbars>(x);
    move_toolbaritem(x, toolbars.additions, toolbars.exclusions, item);
}

void jpatcher_includetoolbaritem(_jpatcher* x, symbol* item) {
    auto& toolbars = record_of<patchertoolbars>(x);
    move_toolbaritem(x, toolbars.exclusions, toolbars.additions, item);
}

// Files.

static void take_symbols(_dictionary* d, symbol* key, _linklist*& list) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, key, &count, &atoms))
        return;
    for (long i = 0; i < count; ++i) {
        symbol* const name = atom_getsym(atoms + i);
        // Skipped before the list is made, so a key that holds nothing but such names leaves the
        // field null.
        if (name == ps_)
            continue;
        if (!list) {
            list = linklist_new();
            if (!list)
                return;
            linklist_flags(list, KFLAG_DATA);
        }
        linklist_append(list, name);
    }
}

void jpatcher_toolbarmods_fromdictionary(_jpatcher* x, _dictionary* d) {
    auto& toolbars = record_of<patchertoolbars>(x);
    take_symbols(d, "toolbaradditions"_sym, toolbars.additions);
    take_symbols(d, "toolbarexclusions"_sym, toolbars.exclusions);
}

void jpatcher_replacetoolbarmods(_jpatcher* x, _dictionary* d) {
    auto& toolbars = record_of<patchertoolbars>(x);
    // The field is nulled as its list is freed; otherwise the load below would append to a freed
    // list.
    for (_linklist** const list : {&toolbars.additions, &toolbars.exclusions})
        object_free(std::exchange(*list, nullptr));
    jpatcher_toolbarmods_fromdictionary(x, d);
}

static void append_symbols(_dictionary* d, symbol* key, const _linklist* list) {
    std::vector<atom> names;
    for (const linklistelem* e = list ? list->head : nullptr; e; e = e->next)
        atom_setsym(&names.emplace_back(), (symbol*)e->thing);
    // No key is written for an absent or empty list, which loads as no list at all.
    if (!names.empty())
        dictionary_appendatoms(d, key, (long)names.size(), names.data());
}

void jpatcher_toolbarmods_appendtodictionary(_jpatcher* x, _dictionary* d) {
    const auto& toolbars = peek_record<patchertoolbars>(x);
    append_symbols(d, "toolbaradditions"_sym, toolbars.additions);
    append_symbols(d, "toolbarexclusions"_sym, toolbars.exclusions);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
