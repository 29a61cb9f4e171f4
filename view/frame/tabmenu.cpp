/*
 * Fills a popup menu from the definition "tab_actionmenu" and later runs the item that was picked.
 * While tabmenu_popup adds items it notes in s_records what stands behind each, and an item's
 * number in the menu is its record's place, so tabmenu_result can find the command and entry
 * again. Both share these static records: filling another menu starts them afresh. The entries in
 * them belong to the list handed out, which has to live until the result is handled.
 */
#include "view/frame/tabmenu.h"

#include "kernel/object/symbol_literal.h"
#include "ui/menus/jmenu.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/filekind.h"
#include "zub/linklist.h"
#include "zub/popupmenu.h"
#include "zub/typedmess.h"

#include <array>
#include <string>

namespace {

struct Record {
    void* entry; // of the command's list, or null
    long header;
    _jcommand* command;
};

// Items count from 1. One tab menu is open at a time.
std::array<Record, 200> s_records;
size_t s_count;

bool record(void* entry, long header, _jcommand* command) {
    // Callers add nothing to the menu when this fails, so a 201st item is left out and no item is
    // without its record.
    if (s_count == s_records.size())
        return false;
    // The count goes up before the item is added, so s_count is then the item's number: the first
    // record lies at 0 and has the number 1.
    s_records[s_count++] = {entry, header, command};
    return true;
}

const char* text_of(void* entry, symbol* attribute) {
    const symbol* const text = object_attr_getsym(entry, attribute);
    return text ? text->name : "";
}

void add_entry(t_jpopupmenu* menu, void* entry) {
    std::string text = text_of(entry, "displayname"_sym);
    const std::string description = text_of(entry, "description"_sym);
    symbol* const kind = object_attr_getsym(entry, "kind"_sym);
    if (text.empty())
        text = text_of(entry, "name"_sym);
    // An object "abc" described as "does it" reads " abc - does it"; for other kinds the
    // description takes the place of the name.
    if (!description.empty())
        text = kind == "object"_sym ? " " + text + " - " + description : description;
    t_jsurface* const icon = kind && *kind->name ? filekind_nametoicon(kind) : nullptr;
    jpopupmenu_additem(menu, (int)s_count, text.c_str(), nullptr, 0, 0, icon);
    jgraphics_surface_destroy(icon);
}

} // namespace

void tabmenu_popup(void* view, symbol*, void* popup, void** list) {
    auto* const menu = (t_jpopupmenu*)popup;
    *list = nullptr;
    // Done before the definition is looked up, so that without one no older record can be chosen.
    s_count = 0;
    const t_jmenu* const definition = jmenu_lookup("tab_actionmenu"_sym);
    if (!definition)
        return;
    for (const t_jmenuitem* const item : *definition->items) {
        _jcommand* const command = item->command;
        if (item->kind == ITEM_SEPARATOR || !command) {
            // A separator uses up a number too: after one item and a separator, the next item is
            // 3.
            if (record(nullptr, 0, nullptr))
                jpopupmenu_addseparator(menu);
        } else if (!*command->enummessage->name) {
            if (record(nullptr, command->flags & COMMAND_HEADER, command))
                jpopupmenu_additem(menu, (int)s_count, command->label->name, nullptr, 0,
                                   jcommand_getenable(command, view) == 0, nullptr);
        } else {
            _linklist* entries = nullptr;
            symbol* header = nullptr;
            object_method(view, command->enummessage, &entries, &header);
            // A header has a record with the flag but no entry, which tabmenu_result passes over.
            // Entries below it may carry the same flag and still run.
            if (header && record(nullptr, COMMAND_HEADER, command))
                jpopupmenu_addheader(menu, header->name);
            for (const linklistelem* e = entries ? entries->head : nullptr; e; e = e->next)
                if (e->thing && record(e->thing, command->flags & COMMAND_HEADER, command))
                    add_entry(menu, e->thing);
            if (entries)
                *list = entries;
        }
    }
}

void tabmenu_result(void* view, symbol*, void*, long item) {
    if (item < 1 || (size_t)item > s_count)
        return;
    const Record chosen = s_records[(size_t)item - 1];
    if (!chosen.command || (chosen.header && !chosen.entry))
        return;
    atom entry, result; // without the latter, commands do nothing
    atom_setobj(&entry, chosen.entry);
    // The comparison serves as the number of arguments: 1 with an entry, 0 for a plain command.
    object_method_typed(view, chosen.command->name, chosen.entry != nullptr, &entry, &result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
