// The editing controller: every patcher has one (jpatcher_get_controller), and all that users and
// scripts change in the patcher goes through it, so that it can be undone. What happens from the
// first "begin" to its "end" is one step of undo.
//
//     jpatchercontroller_begintransaction_localized(controller, gensym("removeobjects"));
//     ... any edits ...
//     jpatchercontroller_endtransaction(controller);
//
// Main thread. Lists of boxes and cords come as atoms: objects, monikers or ids. Functions that
// return a long answer 0 or a result code where nothing else is said.
#pragma once

#include "zub/geometry.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;
struct binbuf;

void* jpatchercontroller_new(void* patcher);
void jpatchercontroller_free(void* controller);

// --- Transactions. They nest, and the outermost gives the step its name, which the Undo menu
// shows. Steps of one name that follow each other within 200 ms become one; one that records
// nothing leaves no trace.

long jpatchercontroller_begintransaction(void* controller, const char* name); // may be null
// Named by the label of a command, by a menu's title and a label, or by a key of the "transactions"
// in zubelements.json.
long jpatchercontroller_begintransaction_command(void* controller, symbol* command);
long jpatchercontroller_begintransaction_submenu_command(void* controller, symbol* menu,
                                                         symbol* command);
long jpatchercontroller_begintransaction_localized(void* controller, symbol* key);
long jpatchercontroller_renametransaction_localized(void* controller, symbol* key);
// -1 when no transaction is open, as the next one.
long jpatchercontroller_endtransaction(void* controller);
// Forgets what was recorded; with `undo`, takes it back first. When the transaction had continued
// the step before, that step goes with it.
long jpatchercontroller_canceltransaction(void* controller, long undo);

// As begin and end, but nothing while undo or redo runs. With `drop`, what was recorded is
// forgotten.
long jpatchercontroller_wrapper_begin(void* controller, symbol* key);
long jpatchercontroller_wrapper_end(void* controller, long drop);

long jpatchercontroller_insidetransaction(void* controller);
long jpatchercontroller_insideedit(void* controller); // the same, and while undo or redo runs
long jpatchercontroller_currenttransactionisempty(void* controller); // 1 also without one

// --- Undo and redo. Names and categories are never null.

long jpatchercontroller_undo(void* controller);
long jpatchercontroller_redo(void* controller);
long jpatchercontroller_undo_or_redo(void* controller, long undo);
void jpatchercontroller_undo_or_redo_to_position(void* controller, double position); // no effect
long jpatchercontroller_canundo(void* controller);
long jpatchercontroller_canredo(void* controller);
const char* jpatchercontroller_topundoname(void* controller);
const char* jpatchercontroller_topredoname(void* controller);
symbol* jpatchercontroller_topundocategory(void* controller);
symbol* jpatchercontroller_topredocategory(void* controller);
long jpatchercontroller_topserialnumber(void* controller); // of the last step that wasn't undone

// --- For the next edits. Callers set the view before an edit and clear it afterwards.

void jpatchercontroller_setpatcherview(void* controller, void* view); // whose selection follows
void jpatchercontroller_setautoeditnextbox(void* controller); // a single new box is opened to type
void jpatchercontroller_setkeepnewobjects(void* controller, long keep);

// --- The log of unsaved edits, for a crash. There is none while the folder is 0.

short jpatchercontroller_geteditorlogspath(void);
void jpatchercontroller_createlogfile(void* controller);
// `name` has room for 512 bytes; either may be null.
void jpatchercontroller_getlogfilepath(void* controller, short* folder, char* name);
void jpatchercontroller_setlogfilename(void* controller, const char* name); // only if it exists
void jpatchercontroller_deletelogfile(void* controller, long notify);
void jpatchercontroller_restorependingchanges(void* controller);
void jpatchercontroller_restoreundofromdictionary(void* controller, struct _dictionary* d);
void jpatchercontroller_notifyloadfinished(void* controller);

// --- Places and sizes of boxes. `name` is "patching_rect" or "presentation_rect".

enum { SETBOXRECT_RECORD = 1, SETBOXRECT_SCALEFONT = 2 };
long jpatchercontroller_setboxrect(void* controller, long bits, const atom* box, symbol* name,
                                   const _rect* rect);
long jpatchercontroller_moveboxes(void* controller, long count, const atom* boxes, symbol* name,
                                  double dx, double dy); // records nothing
long jpatchercontroller_assignboxposition(void* controller, long count, const atom* boxes,
                                          symbol* name, double x, double y); // records nothing
// `direction` is "distribute_horizontally" or "distribute_vertically".
long jpatchercontroller_distribute(void* controller, symbol* name, symbol* direction, long count,
                                   const atom* boxes);
// Record the present rectangles, for undo, in the open transaction. The first atom of the first is
// a rectangle's name or a view.
long jpatchercontroller_saveboxrect(void* controller, long count, const atom* atoms);
long jpatchercontroller_saveboxrects(void* controller, symbol* name, long count, const atom* boxes);
// After a box was moved or sized by other means than "setboxrect". A font size of 0 stands for an
// unchanged one.
long jpatchercontroller_finishmoveorsizebox(void* controller, void* box, symbol* name,
                                            const _rect* oldrect, double oldfontsize);
void jpatchercontroller_dofixwidth(void* controller, void* box, void* view); // records nothing

// --- Making, typing into and removing boxes

enum { // what happens to new boxes
    NEWOBJECTS_TOFRONT = 0x1,
    NEWOBJECTS_SCROLL = 0x2,
    NEWOBJECTS_ATOFFSET = 0x4, // together at the patcher's paste offset
    NEWOBJECTS_FIXWIDTH = 0x8,
    NEWOBJECTS_SELECT = 0x10,
    NEWOBJECTS_AVOIDOTHERS = 0x20, // to the right, until they overlap no other box
    NEWOBJECTS_INSIGHT = 0x40,
    NEWOBJECTS_PROTOTYPE = 0x80,   // they get the controller's pending prototype name
    NEWOBJECTS_ATPOSITION = 0x100, // all at the controller's pending position
    NEWOBJECTS_UNRECORDED = 0x200, // the caller records
    NEWOBJECTS_CONNECT = 0x400,    // to what was selected
    NEWOBJECTS_RECENT = 0x800,     // listed among the objects used last
};
// From dictionaries {"box": {...}}.
long jpatchercontroller_newobjects(void* controller, long bits, long count,
                                   const atom* dictionaries);
// From the bare dictionary of one box. Null when none was made.
void* jpatchercontroller_createobject(void* controller, struct _dictionary* box, long bits);
// Applies the bits to the boxes in the patcher's log of new objects. Always -1.
long jpatchercontroller_processnewobjects(void* controller, void* view, long bits);
long jpatchercontroller_removeobjects(void* controller, long count, const atom* boxes);
// -1 when the debugger steps through one of them, which is then posted. `name` is the edit's.
long jpatchercontroller_checkdebugstack(void* controller, long count, const atom* boxes,
                                        const char* name);
void jpatchercontroller_saveselections(void* controller); // of the current view
void jpatchercontroller_freesavedselections(void* controller);

// When a text edit begins, while the box still has its old text, and when it ends. Without a text
// the box has the new one already. The text may make another object, under the same id. The first
// always answers -1.
long jpatchercontroller_beginentertext(void* controller, void* box);
long jpatchercontroller_entertext(void* controller, void* box, long fixwidth, const char* text);
// By copies of the first box in a dictionary with "boxes". They take over id, place and cords.
long jpatchercontroller_replaceboxes(void* controller, struct _dictionary* d, long count,
                                     const atom* boxes, long bits);
// By the prototype of that name of the box's class, if there is one. Always -1.
long jpatchercontroller_applyboxprototype(void* controller, void* box, symbol* name, long bits);

// Whether the box holds a subpatcher that "deencapsulate" can unpack.
long jpatchercontroller_candeencapsulate(void* controller, void* box);

// --- Attributes of boxes and cords. `inherited` tells whether the attribute follows the style from
// now on; -1 leaves that alone.

long jpatchercontroller_setattr(void* controller, long count, const atom* objects, symbol* name,
                                long inherited, long valuecount, const atom* values);
long jpatchercontroller_setcolorattr(void* controller, long count, const atom* objects,
                                     symbol* name, long inherited, const _jrgba* color);
// For each entry the attribute "prefix_key".
long jpatchercontroller_dictionary_setattr(void* controller, const char* prefix,
                                           struct _dictionary* d, long inherited, long count,
                                           const atom* objects);
// Records the present values in the open transaction: for undo (`which` 0) or redo (1).
long jpatchercontroller_saveattr(void* controller, long which, long count, const atom* objects,
                                 symbol* name);
long jpatchercontroller_setpatcherattr(void* controller, symbol* name, long count,
                                       const atom* values);
long jpatchercontroller_savepatcherattr(void* controller, long which, symbol* name);
long jpatchercontroller_setparameterattr(void* controller, symbol* parameter, symbol* name,
                                         long count, const atom* values);
// The looks that the class gives its boxes.
long jpatchercontroller_setdefaults(void* controller, long count, const atom* boxes,
                                    long keepstyle);

// --- Groups: boxes that are selected and moved together. They need a view of the patcher.

long jpatchercontroller_jboxgroup_create(void* controller, long count, const atom* boxes);
long jpatchercontroller_jboxgroup_delete(void* controller, long count, const atom* boxes);
long jpatchercontroller_jboxgroup_append(void* controller, long count, const atom* boxes);
long jpatchercontroller_jboxgroup_remove(void* controller, long count, const atom* boxes);

// --- Where new boxes go

// To the right, at most 500, until they overlap no other box of the view.
long jpatchercontroller_movetoavoidcollision(void* controller, long count, const atom* boxes,
                                             void* view);
long jpatchercontroller_doconnectobj(void* controller, void* patcher, void* from, long outlet,
                                     void* to, long inlet, long flag, long color, long hidden);

// --- Copying and pasting. The bits are those of new boxes.

// The boxes, what lies between them, and what they need: the caller's. -1 without boxes.
long jpatchercontroller_copytodictionary(void* controller, long count, const atom* boxes,
                                         struct _dictionary** d);
long jpatchercontroller_copyboxes(void* controller, long count, const atom* boxes, long compressed);
long jpatchercontroller_cutboxes(void* controller, long count, const atom* boxes);
long jpatchercontroller_duplicateboxes(void* controller, long count, const atom* boxes);
long jpatchercontroller_paste(void* controller); // a bit further away each time
long jpatchercontroller_pasteat(void* controller, double x, double y);
// While it is set, pasting goes by the patcher's own paste offset. Answers what was set before.
long jpatchercontroller_disableoffset(void* controller, long disable);
long jpatchercontroller_pastefromdictionary(void* controller, struct _dictionary* d, long bits);
long jpatchercontroller_pastefrombinbuf(void* controller, struct binbuf* messages, long flag,
                                        long bits);
void jpatchercontroller_processnewgroups(void* controller); // records those that were just pasted

// At a point of the canvas: a dictionary, a registered one by its name, or a file, which may become
// a group.
long jpatchercontroller_pastedictobjat(void* controller, struct _dictionary* d, double x, double y);
long jpatchercontroller_pastedictionaryat(void* controller, symbol* name, void* ignored, double x,
                                          double y);
long jpatchercontroller_pastefileat(void* controller, const char* filename, void* ignored, double x,
                                    double y);
long jpatchercontroller_dopastefileat(void* controller, const char* filename, void* ignored,
                                      long asgroup, double x, double y);
void* jpatchercontroller_pastefileintoobject(void* ignored, void* object, const char* filename,
                                             void* origin);

// --- Patch cords

long jpatchercontroller_removelines(void* controller, long count, const atom* lines);
long jpatchercontroller_completeconnection(void* controller, void* line, void* box, long port);
// `name` is a key of the "transactions"; null stands for "insertobject".
long jpatchercontroller_connectobjects(void* controller, void* from, long outlet, void* to,
                                       long inlet, symbol* name);
// Call it in the transaction that changes the corners of cords: all that change in it are recorded,
// whatever the other arguments say.
long jpatchercontroller_savelinemidpoints(void* controller, long which, long count,
                                          const atom* lines);
long jpatchercontroller_movelines(void* controller, long record, long count, const atom* lines,
                                  double dx, double dy);
long jpatchercontroller_movesegment(void* controller, void* line, long record, long segment,
                                    double x, double y);
long jpatchercontroller_removesegment(void* controller, void* line, long segment);
// Moves boxes sideways until the cords between them run straight down.
long jpatchercontroller_alignconnections_imp(void* controller, long count, const atom* boxes);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
