// What patcher/ does with patchers beyond zub/jpatcher.h, without their record (patcher.h).
#pragma once

#include "zub/geometry.h"
#include "zub/jpatcher.h"

#include <functional>
#include <unordered_set>

// One change of a default value: the data of "defaultvaluechanged".
struct t_defaultvaluechange {
    void* defaults;
    long previouscount;
    atom* previous;
    symbol* attrname;
    symbol* classname;
    long count;
    atom* atoms;
    symbol* name;
};

// An array of {"box": {...}} or {"patchline": {...}} that is being filled.
struct appendcontext {
    _jpatcher* patcher;
    symbol* key;
    long count;
    long capacity;
    atom* atoms;
};

extern "C" {
// For headers, which don't see the record.
_linklist* jpatcher_viewlist(const _jpatcher* x);
symbol* jpatcher_patcherid(const _jpatcher* x);
long jpatcher_isfreeing(const _jpatcher* x);

// From now on the patcher has no unsaved edits, nor have those inside it that its file holds.
void jpatcher_marksaved(_jpatcher* x);

extern zubclass* s_jpatcher_class;
extern _jrgba g_boguscolor; // of boxes whose class is missing

// The patcher's class: its constructor, what it frees, and its tables.
void jpatcher_initclass();
_jpatcher* jpatcher_new(symbol* name, long argc, atom* argv);
void jpatcher_free(_jpatcher* x);
void jpatcher_initdefaults(_jpatcher* x);
void jpatcher_each(const std::function<void(_jpatcher*)>& visit); // which may free any of them
// When the program ends: what objects do in their free functions must not be lost. Patchers that
// are left when the time is over stay.
void patcher_freeall(double milliseconds);
void jpatcher_initids(); // the table of patcher ids
void jpatcher_registerid(_jpatcher* x);
void jpatcher_unregisterid(_jpatcher* x);
_hashtab* jpatcher_globalnames(); // null once the application quits
void jpatcher_addattributes(zubclass* c);
void jpatcher_classfactory_initclass();
void* jpatcher_getclassfactory(void* patcher); // makes objects from messages

// KERR_GENERIC when the id is empty or another box's.
long patcher_changeboxid(_jpatcher* x, _jbox* box, symbol* id);
// No new box gets it: somebody knows one by it that is not there, and would take it for that.
void patcher_reserveid(_jpatcher* x, const symbol* id);
bool patcher_isreserved(const _jpatcher* x, const symbol* id);
// All of them, for a patcher that is made anew and goes on with the old one's steps of undo.
struct ReservedIds {
    long next = 1; // all smaller numbers are
    std::unordered_set<const symbol*> others;
};
ReservedIds patcher_reservedids(const _jpatcher* x);
void patcher_reserveids(_jpatcher* x, const ReservedIds& ids);

// Clears what the system still remembers of a box, a cord or a patcher that is being freed.
void patcher_forget(void* x);
// How many there were, and views that left their patchers: while it stays, nothing went.
extern long g_patcher_forgotten;
void patcher_dropnotices(void* subject); // that wait for the main thread

void patcher_freerecords(_jpatcher* x); // see records.h

// A new document, which nobody sees yet: from the user's template, or empty.
_jpatcher* jpatcher_newuntitled();

// For its windows. The title is the name when it has none.
symbol* jpatcher_get_windowtitle(_jpatcher* x, long* hastitle);
void* jpatcher_forbidclose(_jpatcher* x); // the object because of which it can't close, or null

// Whether patchers inside others stay hidden while they are loaded.
long jpatcher_get_dontshowsubpatcher();
void jpatcher_set_dontshowsubpatcher(_jpatcher*, long on);
// A document's window has just opened. Those that its file opens for the patchers in it appeared
// before, and it must not hide them.
void jpatcher_subwindowstofront(_jpatcher* top);

// Boxes that the patcher has just made.
void jpatcher_appendnewobject(_jpatcher* x, _jbox* box);
void patcher_forgetnewobject(_jpatcher* x, _jbox* box);

// What its file is to hold differs, and whoever closes it is asked. Null: nobody knows which box's.
void patcher_markedited(_jpatcher* x, _jbox* box);
void jbox_contentschanged(_jbox* box);

// Functions for walks over the list of boxes.
void jbox_cleartemp(_jbox* box, _jpatcher* x);
void jbox_counttemp(_jbox* box, long* counter);
void jbox_boxnotifyredrawifspooled(_jbox* box);
void jpatcher_update_box_before_vis(_jbox* box);
void jpatcher_updatetallnewobj(_jbox* box, _jpatcher* x);
void jpatcher_imbedboxes(_jbox* box, _jbox* parent);
void jpatcher_classupdate_iterfun(symbol* filename, _jbox* box);
void jpatcher_aftersnapshotrestorefun(_jbox* box);
void jpatcher_box_updatedefaultvalue(t_defaultvaluechange* change, _jbox* box);

void jpatcher_appendobjtoatomarray(void* x, appendcontext* context);
void jpatcher_maybeappendboxtoatomarray(_jbox* box, appendcontext* context); // when marked

// Functions for walks over the list of cords.
void jpatchline_cleartemp(_jpatchline* line);
void jpatchline_counttemp(_jpatchline* line, long* counter);
void jpatcher_maybeappendlinetoatomarray(_jpatchline* line, appendcontext* context);

// Functions for walks over patchers, called with the patcher first.
long jpatcher_noedit_fun(_jpatcher* x);
long jpatcher_allowedit_fun(_jpatcher* x);
long jpatcher_allowmod_fun(_jpatcher* x);
long jpatcher_setabstraction_fun(_jpatcher* x);

void* jpatcher_notify(_jpatcher* x, symbol* sendername, symbol* message, void* sender, void* data);
void jpatcher_doredraw(_jpatcher* x);
void jpatcher_redrawqfn(_jpatcher* x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
