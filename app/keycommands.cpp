// The single keys of the patcher editor, which scripts define: a message for each key, by context.
#include "app/keycommands.h"

#include "app/commands.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "ui/menus/jmenu.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/object.h"

#include <string>
#include <unordered_map>
#include <utility>

// By context and key. Records stay, because scripts may hold them.
static auto& commands() {
    // Allocated once and never freed, so the map stays usable even while other statics are
    // destroyed at exit. The two tables below do the same.
    static auto& table = *new std::unordered_map<symbol*, std::unordered_map<symbol*, _atomarray*>>;
    return table;
}

// Keyed by the record itself, not by context and key: a key that is defined again gets a new
// record, which starts without instructions.
static auto& instructions() {
    static auto& table = *new std::unordered_map<_atomarray*, symbol*>;
    return table;
}

// From a class name to its key. The context plays no part, so the last definition for a class
// wins.
static auto& insert_keys() {
    static auto& table = *new std::unordered_map<symbol*, symbol*>;
    return table;
}

// Looks up with find on both levels, because operator[] would add an empty entry for each context
// or key that is merely asked about.
static _atomarray* find(symbol* context, symbol* key) {
    const auto keys = commands().find(context);
    if (keys == commands().end())
        return nullptr;
    const auto found = keys->second.find(key);
    return found == keys->second.end() ? nullptr : found->second;
}

// Key, context, message, arguments. The record: how many arguments there are, 0, the message, and
// the arguments.
static void zub_definecommand(void*, symbol*, long count, atom* atoms) {
    main_thread_only();
    if (count < 3)
        return;
    // "n patcher insertobj button" has a count of 4, so the record becomes 1, 0, insertobj,
    // button. The key and context are left out of it.
    std::vector<atom> record(2);
    atom_setlong(&record[0], count - 3);
    atom_setlong(&record[1], 0);
    record.insert(record.end(), atoms + 2, atoms + count);
    symbol* const key = atom_getsym(atoms);
    commands()[atom_getsym(atoms + 1)][key] = atomarray_new((long)record.size(), record.data());
    if (atom_getsym(atoms + 2) == "insertobj"_sym && count > 3)
        insert_keys()[atom_getsym(atoms + 3)] = key;
}

static void zub_lookupcommand(void*, symbol*, long count, atom* atoms, atom* result) {
    // The context comes first here and the key second, the reverse of "definecommand".
    _atomarray* const record =
        count > 1 ? find(atom_getsym(atoms), atom_getsym(atoms + 1)) : nullptr;
    if (record)
        atom_setobj(result, record);
    else
        atom_setsym(result, ""_sym);
}

// The command must be defined before its instructions: without a record they are dropped silently.
static void zub_definecommandinstructions(void*, symbol*, long count, atom* atoms) {
    main_thread_only();
    if (count > 2)
        if (_atomarray* const record = find(atom_getsym(atoms), atom_getsym(atoms + 1)))
            instructions()[record] = atom_getsym(atoms + 2);
}

static void zub_lookupcommandinstructions(void*, symbol*, long count, atom* atoms, atom* result) {
    _atomarray* const record =
        count > 1 ? find(atom_getsym(atoms), atom_getsym(atoms + 1)) : nullptr;
    // A null record is never a key of this table, so an unknown command ends like one without
    // instructions.
    const auto found = instructions().find(record);
    atom_setsym(result, found == instructions().end() ? ""_sym : found->second);
}

symbol* interface_lookupinsertobj(symbol* classname) {
    const auto found = insert_keys().find(classname);
    return found == insert_keys().end() ? nullptr : found->second;
}

long interface_keycommand_enabled(void* command, symbol* name_space) {
    long count = 0;
    atom* atoms = nullptr;
    atomarray_getatoms((_atomarray*)command, &count, &atoms);
    // Index 2 skips the two leading numbers. A shorter record gives a null message, which equals
    // none of the names below.
    const symbol* const message = count > 2 ? atom_getsym(atoms + 2) : nullptr;
    if (message == "keycommandmenu"_sym || message == "zoomkey"_sym || name_space == "box"_sym)
        return 1;
    return message == "insertobj"_sym && count > 3 &&
           class_findbyname(name_space, atom_getsym(atoms + 3)) != nullptr;
}

// The letters that the menus show for new boxes and other commands, unless a script has taken them.
void keycommands_fromcommands() {
    static constexpr std::string_view prefix = "add_";
    jcommand_each([](const _jcommand* command) {
        const std::string_view name = command->name->name;
        if (!command->navkey)
            return;
        const char letter[] = {(char)command->navkey, 0};
        symbol* const key = gensym(letter);
        // This also settles letters that two menu commands share: the first defines the key, and
        // the second finds it taken.
        if (find("patcher"_sym, key))
            return;
        const bool adds = name.starts_with(prefix);
        atom atoms[4];
        atom_setsym(atoms, key);
        atom_setsym(atoms + 1, "patcher"_sym);
        atom_setsym(atoms + 2, adds ? "insertobj"_sym : command->name);
        // "add_toggle" with the letter t is passed on as t, patcher, insertobj, toggle, so
        // interface_lookupinsertobj finds t for "toggle", too.
        if (adds)
            atom_setsym(atoms + 3, gensym(std::string(name.substr(prefix.size())).c_str()));
        zub_definecommand(nullptr, nullptr, adds ? 4 : 3, atoms);
    });
}

std::span<const command> key_commands() {
    static const command rows[] = {
        {"definecommand", (method)on_mainthread<zub_definecommand>, {ATYPE_GIMME}},
        {"lookupcommand", (method)zub_lookupcommand, {ATYPE_GIMMEBACK}},
        {"definecommandinstructions",
         (method)on_mainthread<zub_definecommandinstructions>,
         {ATYPE_GIMME}},
        {"lookupcommandinstructions", (method)zub_lookupcommandinstructions, {ATYPE_GIMMEBACK}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
