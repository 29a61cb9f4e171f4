// The program's own windows around a patcher that nobody edits: settings, lists, the console. The
// object behind such a window owns the patcher's view and answers its commands. Main thread.
#pragma once

#include "zub/atom.h"
#include "zub/geometry.h"

#include <string>

typedef struct _dictionary _dictionary;
typedef struct _jbox _jbox;
typedef struct _jpatcher _jpatcher;

// The patcher, locked and without a view. Null when it can't be made.
object* toolwindow_newpatcher(const _rect& place, const std::string& title, const char* toolbar);
// A translated "Mappings in %s" for such a title, whose last word is lighter: the name stays whole.
std::string toolwindow_titlewithname(const char* format, std::string name);
// A patcher for a panel that floats over patchers, in a colour of the theme.
_jpatcher* toolwindow_newpanel(const _rect& place, symbol* color);
// A view of it, for a page of the sidebar or with a window of its own, whose commands `owner`
// answers. Null when it can't be made.
object* toolwindow_newview(void* patcher, void* owner, bool forpage);
// The same beside `ownerview`, without a window of its own. The dictionary holds the settings of
// the "jpopupholder" and is freed.
object* toolwindow_newpopover(void* patcher, void* ownerview, _dictionary* settings);
// A box in the patcher. The dictionary holds its other attributes and is freed. Null when it can't
// be made.
_jbox* toolwindow_newbox(void* patcher, const char* classname, const _rect& place,
                         _dictionary* attributes);

// Commands whose function is act(x).
template <class Window, void (*act)(Window*)>
void toolwindow_command(Window* x, symbol*, long, atom*, atom* result) {
    if (result)
        atom_setlong(result, 1);
    act(x);
}
void toolwindow_nothing(void* x); // the handler of commands that only show a state
long toolwindow_always(void* x, symbol* command);
void toolwindow_refreshcommands(void* patcher);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
