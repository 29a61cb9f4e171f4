// Commands by name and by id: their check marks and texts.
#include "kernel/object/symbol_literal.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/jmenu.h"
#include "ui/windows/jclue.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <string>
#include <unordered_map>

// Finds commands by name or id and passes changes of their mark, text and enabling on to the menu
// items that show them. jcommand_new files a command under its name; ids come later through
// jcommand_setid, for instance when jmenu_appenditem places an item. A command's items list leads
// straight to its items, placed or not, while references and enummenus name menus.
// jcommand_initclass has to run before the first command is made, since that sets the class they
// are allocated from.
static zubclass* s_class;

static auto& by_name() {
    static auto& table = *new std::unordered_map<symbol*, _jcommand*>;
    return table;
}

static auto& by_id() {
    static auto& table = *new std::unordered_map<long, _jcommand*>;
    return table;
}

_jcommand* jcommand_lookup(symbol* name) {
    const auto found = by_name().find(name);
    return found == by_name().end() ? nullptr : found->second;
}

symbol* jcommand_getlabel(symbol* name) {
    const _jcommand* const command = jcommand_lookup(name);
    return command ? command->label : nullptr;
}

_jcommand* jcommand_fromid(long id) {
    const auto found = by_id().find(id);
    return found == by_id().end() ? nullptr : found->second;
}

// Adds an entry without removing the command's earlier ones: with items 4353 and 4354 both ids
// lead to the command, and command->id holds the one set last.
void jcommand_setid(_jcommand* command, long id) {
    command->id = id;
    by_id()[id] = command;
}

void jcommand_forgetid(long id) {
    by_id().erase(id);
}

void jcommand_each(void (*visit)(const _jcommand* command)) {
    for (const auto& [name, command] : by_name())
        visit(command);
}

// --- Attributes that move the check mark among a command's items

static bool matches(const t_jmenuitem* item, symbol* how, const atom* value) {
    const char* const text = jmenuitem_text(item);
    if (how == "name"_sym) {
        const symbol* const name = atom_getsym(value);
        return name && *name->name && !strcmp(text, name->name);
    }
    // With "number" the leading digits of the text count, so "44100 Hz" matches 44100 and a text
    // without digits matches 0. Any other way compares the zero-based place: value 0 matches the
    // item with index 1.
    return atom_getlong(value) ==
           (how == "number"_sym ? strtol(text, nullptr, 10) : item->index - 1);
}

static void check_matching(_jcommand* x, symbol* how, const atom* value, bool on) {
    // Marks each match, not just the first. Items without a parent have no native entry to mark.
    for (const t_jmenuitem* const item : *x->items)
        if (item->kind == ITEM_COMMAND && item->parent && !item->submenu &&
            matches(item, how, value))
            jm_checkitem(item->parent->native, item->index, on);
}

// Runs before the new value is stored.
template <symbol_text how> static long choose(_jcommand* x, void* attribute, long, atom* atoms) {
    auto* const name = (symbol*)object_method(attribute, "getname"_sym);
    long count = 0;
    atom* old = nullptr;
    // The attribute still holds the old value here, so the mark can be taken off the items that
    // matched it. A nonzero result means there is no old value to go by.
    if (!object_attr_getvalueof(x, name, &count, &old) && count > 0)
        check_matching(x, operator""_sym<how>(), old, false);
    sysmem_freeptr(old);
    // Marking comes after unmarking: when old and new value are the same, the item ends up
    // checked.
    check_matching(x, operator""_sym<how>(), atoms, true);
    return 0;
}

// Dictionaries with "name" and "type".
static void add_attributes(_jcommand* x, long count, atom* atoms) {
    atom zero;
    atom_setlong(&zero, 0);
    for (const atom* each = atoms; each != atoms + count; ++each) {
        auto* const d = (_dictionary*)atom_getobj(each);
        symbol *name = nullptr, *type = nullptr;
        if (!d || dictionary_getsym(d, "name"_sym, &name) || !*name->name)
            continue;
        dictionary_getdefsym(d, "type"_sym, &type, ""_sym);
        object_addattr_atoms(x, name->name, "atom"_sym, 0, 1, &zero);
        // A filter has no parameter for the way of matching, so each way is its own instance of
        // choose. With another type, setting the attribute moves no mark.
        const method filter = type == "name"_sym     ? (method)choose<"name">
                              : type == "number"_sym ? (method)choose<"number">
                              : type == "index"_sym  ? (method)choose<"index">
                                                     : nullptr;
        if (filter)
            attr_addfilterset_proc(object_attr_get(x, name), filter);
    }
}

// --- Life

_jcommand* jcommand_new(symbol* name, symbol* label, symbol* target, symbol* enumtarget,
                        symbol* enummessage, symbol* inversemessage, symbol* inverselabel,
                        symbol* shortcut, long flags, long navkey, symbol* icon, symbol* downicon,
                        symbol* caption, symbol* downcaption, symbol* cluename, symbol* color,
                        long count, atom* attributes) {
    auto* const x = (_jcommand*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // Null texts become the empty symbol, so later tests can read ->name directly. Icons and
    // captions are stored as given and may be null.
    const auto text = [](symbol* given) { return given ? given : ""_sym; };
    x->name = text(name);
    x->label = text(label);
    x->target = text(target);
    x->enumtarget = text(enumtarget);
    x->enummessage = text(enummessage);
    x->inversemessage = text(inversemessage);
    x->inverselabel = text(inverselabel);
    x->icon = icon;
    x->downicon = downicon;
    x->caption = caption;
    x->downcaption = downcaption;
    x->cluename = text(cluename);
    x->color = text(color);
    x->flags = flags;
    x->state = (flags & COMMAND_ON) != 0;
    x->navkey = navkey;
    jcommand_setshortcut(x, text(shortcut)->name);
    x->items = new std::vector<t_jmenuitem*>;
    x->references = new std::vector<t_jmenu*>;
    if (*x->enummessage->name)
        x->enummenus = new std::vector<t_jmenu*>;
    add_attributes(x, count, attributes);
    // A second command of the same name takes over the entry. The first lives on for the items and
    // ids that already point to it.
    if (jcommand_lookup(x->name))
        cpost("jcommand_new: duplicate command for %s\n", x->name->name);
    by_name()[x->name] = x;
    return x;
}

static void jcommand_free(_jcommand* x) {
    // Items outlive the command: they are only cut loose, and jmenuitem_free then finds no command
    // to leave.
    for (t_jmenuitem* const item : *x->items)
        item->command = nullptr;
    // A later command may have taken over the name, and its entry must stay.
    if (jcommand_lookup(x->name) == x)
        by_name().erase(x->name);
    // A command can be filed under several ids, so the whole table is searched.
    std::erase_if(by_id(), [x](const auto& each) { return each.second == x; });
    if (x->watchers)
        for (object* const watcher : *x->watchers)
            object_free(watcher);
    delete x->watchers;
    delete x->items;
    delete x->references;
    delete x->enummenus;
}

void jcommand_initclass() {
    zubclass* const c = class_new("command", (method)jcommand_new, (method)jcommand_free,
                                  sizeof(_jcommand), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_jcommand, obex));
    class_register("nobox"_sym, c);
    s_class = c;
}

// jmenu_freemenu calls this before the menu goes, so that these lists keep no pointer to it.
// enummenus is null for a command that does not enumerate.
void jcommand_forgetmenu(t_jmenu* menu) {
    for (const auto& [name, command] : by_name())
        for (auto* const list : {command->references, command->enummenus})
            if (list)
                std::erase(*list, menu);
}

// --- State, text and enabling

long jcommand_enable(_jcommand* command, long on) {
    // Goes by the referring menus, so an item outside them is left alone. Submenu items with this
    // command as enabler are reached too, since jmenu_addsubmenu records their menu.
    for (t_jmenu* const menu : *command->references)
        for (t_jmenuitem* const item : *menu->items)
            if (item->command == command)
                jmenuitem_enable(item, on);
    return KERR_NONE;
}

long jmenu_command_enable(symbol* name, long on) {
    _jcommand* const command = jcommand_lookup(name);
    return command ? jcommand_enable(command, on) : (long)KERR_GENERIC;
}

long jmenu_command_enableall_fortarget(symbol* target, long on) {
    for (const auto& [name, command] : by_name())
        if (command->target == target)
            for (t_jmenuitem* const item : *command->items)
                if (!item->parent || !(item->parent->flags & MENU_GENERATED)) // as their holder is
                    jmenuitem_enable(item, on);
    return KERR_NONE;
}

static void set_text(_jcommand* command, const symbol* text) {
    for (t_jmenuitem* const item : *command->items)
        if (item->parent && item->kind == ITEM_COMMAND) {
            jm_settext(item->parent->native, item->index, text->name);
            // Makes update_command put the label back at the next refresh, so a text set here is
            // temporary.
            item->textchanged = 1;
        }
}

long jmenu_command_settext(symbol* name, symbol* text) {
    _jcommand* const command = jcommand_lookup(name);
    if (!command)
        return KERR_GENERIC;
    set_text(command, text);
    return KERR_NONE;
}

long jmenu_command_invert(symbol* name, long on) {
    _jcommand* const command = jcommand_lookup(name);
    if (!command)
        return KERR_GENERIC;
    // With an inversemessage this also changes what the item sends, because jmenuitem_process
    // compares the shown text with inverselabel.
    set_text(command, on ? command->inverselabel : command->label);
    return KERR_NONE;
}

long jmenu_command_setstate(symbol* name, long state) {
    _jcommand* const command = jcommand_lookup(name);
    if (!command || jmenu_updatesinhibited())
        return KERR_GENERIC;
    if (command->state != state) {
        command->state = state;
        if (!command->references->empty())
            jm_update();
    }
    // Runs even when the state did not change, which brings marks set by other means back in line.
    for (const t_jmenuitem* const item : *command->items)
        if (item->parent)
            jm_checkitem(item->parent->native, item->index, state);
    return KERR_NONE;
}

long jmenu_command_getstate(symbol* name, long* state) {
    const _jcommand* const command = jcommand_lookup(name);
    if (!command)
        return KERR_GENERIC;
    *state = command->state;
    return KERR_NONE;
}

long jmenu_command_setid(symbol* name, long id) {
    _jcommand* const command = jcommand_lookup(name);
    if (!command)
        return KERR_GENERIC;
    // An id in use stays with its command, and the answer is still KERR_NONE.
    if (!jcommand_fromid(id))
        jcommand_setid(command, id);
    return KERR_NONE;
}

// --- Hints

void jcommand_showclue(_jcommand* command, const char* headline) {
    char *title = nullptr, *text = nullptr;
    if (command) {
        symbol* const key = *command->cluename->name ? command->cluename : command->name;
        jclue_getmessage("commands"_sym, key, &title, &text);
    }
    // A null command also ends here, as text was never filled in. Past this point command is set,
    // and the title falls back from the message's own to the headline, then to the label.
    if (!text)
        jclue_clear();
    else if (title && *title)
        jclue_writetext(0, title, text);
    else
        jclue_writetext(0, headline && *headline ? headline : command->label->name, text);
}

// Id 0 and unknown ids both clear the clue.
void jmenu_showcmdclue(long id) {
    jcommand_showclue(id ? jcommand_fromid(id) : nullptr, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
