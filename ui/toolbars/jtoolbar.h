// What the toolbars of windows show: lists of commands, menus and controls, as the interface file
// has them. The components around a patcher draw them, ask for their state and report clicks.
//
// All records stay until the program ends. A later entry of the same name takes the place of an
// earlier one.
#pragma once

#include "ui/menus/jmenu.h"

#include <vector>

struct _dictionary;

// Something that is neither command nor menu: its class makes the component.
struct _jcontrol {
    object ob;
    symbol *id, *label, *classname;
    symbol *updatemessage, *target;
    symbol* extra; // what the control makes of it
    int64_t length, minlength;
    double initial, min, max;
    symbol* enabler; // a command that gives state and enabling
    _jcommand* enablercommand;
    symbol* color;
    int64_t flags;
};

// One of the three: a name may be that of a command, of a menu or of a control, in this order.
struct _jtoolbaritem {
    object ob;
    void* obex;
    symbol* name;       // "-" is a line, "--" a gap that grows
    _jcommand* command; // of a menu: its default command, or null
    t_jmenu* menu;
    _jcontrol* control;
    symbol* dragrole;
};

struct jtoolbar {
    object ob;
    symbol* id;
    std::vector<_jtoolbaritem*>* items;
    int64_t flags;
};

// The toolbars around a kind of window; null where it has none.
struct jtoolbargroup {
    object ob;
    symbol *id, *bottom, *top, *left, *right;
};

extern "C" {
void jtoolbar_initclasses();
void jcontrol_initclasses(); // of controls and command groups

jtoolbar* jtoolbar_new(symbol* id, long count, atom* names);
jtoolbar* jtoolbar_fromdictionary(_dictionary* d);                    // null without items
jtoolbar* jtoolbar_lookup(symbol* id);                                // or null
long jtoolbar_lookup_flags(symbol* id, long* flags);                  // 0 when there is none
void jtoolbar_funall(jtoolbar* bar, method function, void* argument); // (item, argument)

_jtoolbaritem* jtoolbaritem_new(symbol* name);
void jtoolbaritem_getname(_jtoolbaritem* item, symbol** name);
void jtoolbaritem_getlabel(_jtoolbaritem* item, symbol** label);
// Set `enabled` to 1 and `state` to 0 before: an item without a command leaves both alone. Either
// may be null.
long jtoolbaritem_getstatus(_jtoolbaritem* item, void* target, long* state, long* enabled);
// With `popup` a menu opens at the point of the screen, else the command runs.
void jtoolbaritem_processclick(_jtoolbaritem* item, void* window, void* target, long popup, long x,
                               long y);

jtoolbargroup* jtoolbargroup_new(symbol* id, symbol* bottom, symbol* top, symbol* left,
                                 symbol* right);
jtoolbargroup* jtoolbargroup_fromdictionary(_dictionary* d); // null without "id"
jtoolbargroup* jtoolbargroup_lookup(symbol* id);

_jcontrol* jcontrol_new(symbol* id, symbol* label, symbol* classname, symbol* updatemessage,
                        symbol* target, symbol* extra, long length, long minlength, symbol* enabler,
                        symbol* color, long flags, double initial, double min, double max);
void jcontrol_fromdictionary(_dictionary* d);
_jcontrol* jcontrol_lookup(symbol* id);

// Commands that only windows of a certain kind show.
void jcommandgroup_new(symbol* id, long count, atom* names);
void jcommandgroup_fromdictionary(_dictionary* d);
long jcommandgroup_contains(symbol* group, symbol* command); // 1 or 0
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
