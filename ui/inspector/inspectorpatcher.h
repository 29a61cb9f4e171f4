// The small patcher that an inspector lies in: tabs, a line, and the table. The two controllers
// make it, each for its own kind of window.
#pragma once

#include "ui/inspector/jinspector.h"
#include "zub/atom.h"
#include "zub/attr.h"

struct inspectorpatcher {
    object* patcher = nullptr;
    object* view = nullptr; // the first one, while it is there
    jinspector* inspector = nullptr;
    _jbox* tab = nullptr;
    _jbox* line = nullptr;
    _jbox* hint = nullptr; // what to do, while there is nothing to inspect
};

constexpr double inspector_tabheight = 30;

// Each answers the object that it makes, or null. The controller hears of all of them.
object* inspector_makepatcher(void* controller, const _rect& rect, const char* title,
                              symbol* toolbarid);
jinspector* inspector_makeinspector(inspectorpatcher& x, void* controller, objectlist* objects,
                                    bool boxtarget, bool attrvisible);
_jbox* inspector_maketab(inspectorpatcher& x, void* controller, symbol* commonname);
void inspector_makehint(inspectorpatcher& x, bool locked);

void inspector_layout(const inspectorpatcher& x);
void inspector_freeboxes(inspectorpatcher& x, void* controller); // all but the patcher
// Whose part it was is forgotten. True when it was one of them.
bool inspector_forget(inspectorpatcher& x, const void* part);

long inspector_activetab(const inspectorpatcher& x);
symbol* inspector_tabname(const inspectorpatcher& x, long index); // null past the end
void inspector_choosetab(const inspectorpatcher& x, symbol* name);
void inspector_choosetab(const inspectorpatcher& x, long index);

bool inspector_showsrows(const jinspector* x); // in the open tab, with its search

// The search field, which stays, says what is searched for in the present settings.
void inspector_showsearch(const inspectorpatcher& x);

// Before something is added: it would be hidden when the text that is searched for doesn't fit.
void inspector_endsearch(const inspectorpatcher& x, void* controller);

// How the object's inspector was left, in its extension.
void inspector_keepstate(void* object, struct _dictionary* state); // takes it over
struct _dictionary* inspector_keptstate(void* object);             // or null

// Which values the selected row can be set to is the same in all inspectors.
constexpr const char* inspector_valuecommands[] = {"revert", "setdefault", "setnameddefault"};
bool inspector_offersvalue(const inspectorpatcher& x, const symbol* command);
void inspector_takevalue(const inspectorpatcher& x, const symbol* command); // when offered

// For controllers that keep their parts in `window`.
template <class Controller> void inspector_addvaluecommands(zubclass* c) {
    const auto run = [](Controller* x, symbol* name, long, atom*, atom* result) {
        if (result)
            atom_setlong(result, 1);
        inspector_takevalue(x->window, name);
    };
    const auto enabled = [](Controller* x, symbol* name) -> long {
        return inspector_offersvalue(x->window, name);
    };
    for (const char* const each : inspector_valuecommands)
        class_addcommand(c, (method) + run, (method) + enabled, nullptr, each);
}

void inspector_toggleattrs(jinspector* x);
bool inspector_showsattrs(jinspector* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
