/*
 * Holds the records behind toolbars in one table per kind, keyed by symbol: toolbars, toolbar
 * groups, controls and command groups. The functions that take a dictionary read an entry and hand
 * it to the one that allocates, fills and enters the record. Items aren't in a table but belong to
 * their toolbar, and each resolves its name to a command, menu or control as it is made, so those
 * have to exist earlier. Labels, status and clicks then work from the resolved pointers. Both
 * functions that set up the classes have to run before records are made.
 */
#include "ui/toolbars/jtoolbar.h"

#include "kernel/object/symbol_literal.h"
#include "ui/menus/enumeration.h"
#include "ui/menus/interfacefile.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/post.h"

#include <algorithm>
#include <cstddef>
#include <unordered_map>

static zubclass *s_toolbar_class, *s_group_class, *s_item_class, *s_control_class,
    *s_commandgroup_class;

// Records of one kind by their names.
template <class Record> static auto& table() {
    // Each kind of record gets its own map. It is never deleted, so lookups still work while
    // static objects are destroyed at exit.
    static auto& records = *new std::unordered_map<symbol*, Record*>;
    return records;
}

template <class Record> static Record* find(symbol* id) {
    const auto found = table<Record>().find(id);
    return found == table<Record>().end() ? nullptr : found->second;
}

// --- Toolbars

jtoolbar* jtoolbar_new(symbol* id, long count, atom* names) {
    auto* const x = (jtoolbar*)object_alloc(s_toolbar_class);
    if (!x)
        return nullptr;
    x->id = id;
    // The vector is behind a pointer because object_alloc hands out memory by size and runs no
    // constructor.
    x->items = new std::vector<_jtoolbaritem*>;
    for (const atom* each = names; each != names + count; ++each) {
        symbol* const name = each->type == ATYPE_SYM ? each->value.as_sym : ""_sym;
        if (_jtoolbaritem* const item = jtoolbaritem_new(name))
            x->items->push_back(item);
    }
    table<jtoolbar>()[id] = x;
    return x;
}

static void jtoolbar_free(jtoolbar* x) {
    for (_jtoolbaritem* const item : *x->items)
        object_free(item);
    delete x->items;
    // An earlier toolbar may have lost its entry to a later one of the same id; freeing the
    // earlier must leave that entry alone.
    if (find<jtoolbar>(x->id) == x)
        table<jtoolbar>().erase(x->id);
}

jtoolbar* jtoolbar_fromdictionary(_dictionary* d) {
    std::vector<atom> names;
    if (!jmenu_platform_getatomarray(d, "commands", names) || names.empty())
        return nullptr;
    symbol* const id = jmenu_getsym(d, "id"_sym);
    jtoolbar* const x = jtoolbar_new(id ? id : ""_sym, (long)names.size(), names.data());
    long flags = 0;
    // dictionary_getlong answers 0 when it has found the key; otherwise the flags stay as
    // jtoolbar_new left them.
    if (x && !dictionary_getlong(d, "flags"_sym, &flags))
        x->flags = flags;
    return x;
}

jtoolbar* jtoolbar_lookup(symbol* id) {
    return find<jtoolbar>(id);
}

long jtoolbar_lookup_flags(symbol* id, long* flags) {
    const jtoolbar* const x = jtoolbar_lookup(id);
    if (x)
        *flags = x->flags;
    return x != nullptr;
}

// Takes null, so the result of jtoolbar_lookup can be passed on unchecked. The function must not
// add or remove items, as that would break the loop over the vector.
void jtoolbar_funall(jtoolbar* bar, method function, void* argument) {
    if (bar)
        for (_jtoolbaritem* const item : *bar->items)
            function(item, argument);
}

// --- Items

_jtoolbaritem* jtoolbaritem_new(symbol* name) {
    auto* const x = (_jtoolbaritem*)object_alloc(s_item_class);
    if (!x)
        return nullptr;
    x->name = name;
    x->dragrole = "object"_sym;
    // A command ends the search, so menu and control stay as allocated; the other functions test
    // these pointers to tell the kinds apart, which needs them to be null.
    if ((x->command = jcommand_lookup(name)))
        return x;
    // A menu also gets its default command, which a click without popup runs. A name that matches
    // nothing leaves all three pointers null.
    if ((x->menu = jmenu_lookup(name)))
        x->command = jcommand_lookup(x->menu->defaultcommand);
    else
        x->control = jcontrol_lookup(name);
    return x;
}

// A menu answers with the name of its default command; its own stays in item->name, which the
// popup gets.
void jtoolbaritem_getname(_jtoolbaritem* item, symbol** name) {
    *name = item->menu ? item->menu->defaultcommand : item->name;
}

// The menu is asked first because its item can have a command too, whose label would otherwise
// win. The result is never null.
void jtoolbaritem_getlabel(_jtoolbaritem* item, symbol** label) {
    symbol* const text = item->menu      ? item->menu->label
                         : item->command ? item->command->label
                         : item->control ? item->control->label
                                         : nullptr;
    *label = text ? text : ""_sym;
}

// A control has no command of its own and borrows the state of its enabler. That is looked up at
// first use, not in jcontrol_new, so the command may be registered later; a lookup that fails is
// tried again at the next call.
static _jcommand* command_of(_jtoolbaritem* item) {
    _jcontrol* const control = item->control;
    if (item->command || !control)
        return item->command;
    if (!control->enablercommand)
        control->enablercommand = jcommand_lookup(control->enabler);
    return control->enablercommand;
}

long jtoolbaritem_getstatus(_jtoolbaritem* item, void* target, long* state, long* enabled) {
    _jcommand* const command = command_of(item);
    if (!command)
        return 0;
    // An answer of -1 leaves the caller's value alone; others become 0 or 1, so 2 gives 1.
    if (enabled)
        if (const long answer = jcommand_getenable(command, target); answer != -1)
            *enabled = answer != 0;
    if (state)
        *state = command->state;
    return 0;
}

// A popup asked of an item without a menu falls through to the command. Only the menu gets
// `target`; the command gets `window`.
void jtoolbaritem_processclick(_jtoolbaritem* item, void* window, void* target, long popup, long x,
                               long y) {
    if (popup && item->menu) {
        jmenu_invalidate(item->menu, target);
        // With MENU_NO_HOLD neither the menu opens nor the default command runs.
        if (!(item->menu->flags & MENU_NO_HOLD))
            jmenu_popup(item->menu, window, x, y, item->name);
    } else if (item->command) {
        jmenu_command_process(item->command, item->command->id, window);
    } else {
        post("click, but no command object!");
    }
}

// --- Groups

jtoolbargroup* jtoolbargroup_new(symbol* id, symbol* bottom, symbol* top, symbol* left,
                                 symbol* right) {
    auto* const x = (jtoolbargroup*)object_alloc(s_group_class);
    if (!x)
        return nullptr;
    // Keeps the toolbars as symbols without looking them up, so a group may be made before its
    // toolbars.
    x->id = id;
    x->bottom = bottom;
    x->top = top;
    x->left = left;
    x->right = right;
    table<jtoolbargroup>()[id] = x;
    return x;
}

jtoolbargroup* jtoolbargroup_fromdictionary(_dictionary* d) {
    symbol* const id = jmenu_getsym(d, "id"_sym);
    return id ? jtoolbargroup_new(
                    id, jmenu_getsym(d, "toolbar"_sym), jmenu_getsym(d, "toptoolbar"_sym),
                    jmenu_getsym(d, "lefttoolbar"_sym), jmenu_getsym(d, "righttoolbar"_sym))
              : nullptr;
}

jtoolbargroup* jtoolbargroup_lookup(symbol* id) {
    return find<jtoolbargroup>(id);
}

// --- Controls

_jcontrol* jcontrol_new(symbol* id, symbol* label, symbol* classname, symbol* updatemessage,
                        symbol* target, symbol* extra, long length, long minlength, symbol* enabler,
                        symbol* color, long flags, double initial, double min, double max) {
    auto* const x = (_jcontrol*)object_alloc(s_control_class);
    if (!x)
        return nullptr;
    x->id = id;
    x->label = label;
    x->classname = classname;
    x->updatemessage = updatemessage;
    x->target = target;
    x->extra = extra;
    x->length = length;
    x->minlength = minlength;
    x->enabler = enabler;
    x->color = color;
    x->flags = flags;
    x->initial = initial;
    x->min = min;
    x->max = max;
    table<_jcontrol>()[id] = x;
    return x;
}

// Needs an id and a class name and otherwise enters nothing. Label and colour may stay null, the
// rest has defaults: an entry with only the two required keys gets length 100, the target "owner"
// and a range from 0 to 1.
void jcontrol_fromdictionary(_dictionary* d) {
    symbol* const id = jmenu_getsym(d, "id"_sym);
    symbol* const classname = jmenu_getsym(d, "classname"_sym);
    if (!id || !classname)
        return;
    const auto text = [d](symbol* key, symbol* usual) {
        symbol* const value = jmenu_getsym(d, key);
        return value ? value : usual;
    };
    const auto number = [d](symbol* key, long usual) {
        long value = usual;
        dictionary_getdeflong(d, key, &value, usual);
        return value;
    };
    const auto fraction = [d](symbol* key, double usual) {
        double value = usual;
        dictionary_getdeffloat(d, key, &value, usual);
        return value;
    };
    jcontrol_new(id, jmenu_getsym(d, "label"_sym), classname,
                 text("updatemessage"_sym, "update"_sym), text("target"_sym, "owner"_sym),
                 text("extra"_sym, ""_sym), number("length"_sym, 100), number("minlength"_sym, 100),
                 text("enabler"_sym, ""_sym), jmenu_getsym(d, "color"_sym), number("flags"_sym, 0),
                 fraction("initial"_sym, 0), fraction("min"_sym, 0), fraction("max"_sym, 1));
}

_jcontrol* jcontrol_lookup(symbol* id) {
    return find<_jcontrol>(id);
}

// --- Command groups

namespace {
struct jcommandgroup {
    object ob;
    symbol* id;
    std::vector<symbol*>* commands;
};
} // namespace

static void jcommandgroup_free(jcommandgroup* x) {
    delete x->commands;
}

void jcommandgroup_new(symbol* id, long count, atom* names) {
    auto* const x = (jcommandgroup*)object_alloc(s_commandgroup_class);
    if (!x)
        return;
    x->id = id;
    x->commands = new std::vector<symbol*>;
    for (const atom* each = names; each != names + count; ++each)
        x->commands->push_back(atom_getsym(each));
    table<jcommandgroup>()[id] = x;
}

void jcommandgroup_fromdictionary(_dictionary* d) {
    symbol* const id = jmenu_getsym(d, "id"_sym);
    if (!id)
        return;
    std::vector<atom> names;
    long count = 0;
    atom* atoms = nullptr;
    // jcommandgroup_contains compares symbols by address, so the strings have to become symbols
    // first. An entry without commands still makes a group, one that contains nothing.
    if (!dictionary_getatoms(d, "commands"_sym, &count, &atoms))
        names = jmenu_stringstosymbols(count, atoms);
    jcommandgroup_new(id, (long)names.size(), names.data());
}

long jcommandgroup_contains(symbol* group, symbol* command) {
    const jcommandgroup* const x = find<jcommandgroup>(group);
    return x && std::find(x->commands->begin(), x->commands->end(), command) != x->commands->end();
}

// --- The classes

static zubclass* record_class(const char* name, method constructor, method free, long size) {
    // Registers at once, so it suits classes without methods or attributes; toolbaritem adds its
    // own between the two calls. The records that pass a null free function own nothing beyond
    // their memory.
    zubclass* const c = class_new(name, constructor, free, size, nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    return c;
}

void jtoolbar_initclasses() {
    s_toolbar_class =
        record_class("toolbar", (method)jtoolbar_new, (method)jtoolbar_free, sizeof(jtoolbar));
    s_group_class =
        record_class("toolbargroup", (method)jtoolbargroup_new, nullptr, sizeof(jtoolbargroup));

    zubclass* const c = class_new("toolbaritem", (method)jtoolbaritem_new, nullptr,
                                  sizeof(_jtoolbaritem), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_jtoolbaritem, obex));
    class_addmethod(c, (method)jtoolbaritem_getname, "getname", ATYPE_CANT, 0);
    class_addmethod(c, (method)jtoolbaritem_getlabel, "getlabel", ATYPE_CANT, 0);
    class_addattr(c, attr_offset_new("dragrole", "symbol"_sym, 0, nullptr, nullptr,
                                     offsetof(_jtoolbaritem, dragrole)));
    class_register("nobox"_sym, c);
    s_item_class = c;
}

void jcontrol_initclasses() {
    s_control_class = record_class("jcontrol", (method)jcontrol_new, nullptr, sizeof(_jcontrol));
    s_commandgroup_class = record_class("jcommandgroup", (method)jcommandgroup_new,
                                        (method)jcommandgroup_free, sizeof(jcommandgroup));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
