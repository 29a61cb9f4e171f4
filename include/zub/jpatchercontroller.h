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

// --- Patch cords

long jpatchercontroller_removelines(void* controller, long count, const atom* lines);
long jpatchercontroller_completeconnection(void* controller, void* line, void* box, long port);
// `name` is a key of the "transactions"; null stands for "insertobject".
long jpatchercontroller_connectobjects(void* controller, void* from, long outlet, void* to,
                                       long inlet, symbol* name);
// `which` is 0 for the points before a change, 1 for those after it.
long jpatchercontroller_savelinemidpoints(void* controller, long which, long count,
                                          const atom* lines);
long jpatchercontroller_movelines(void* controller, long record, long count, const atom* lines,
                                  double dx, double dy);
long jpatchercontroller_movesegment(void* controller, void* line, long record, long segment,
                                    double x, double y);
long jpatchercontroller_removesegment(void* controller, void* line, long segment);
// Moves boxes sideways until the cords between them run straight down.
long jpatchercontroller_alignconnections_imp(void* controller, long count, const atom* boxes);

// --- Attributes

// Records the present value, for undo (`which` 0) or redo (1), in the open transaction.
long jpatchercontroller_saveattr(void* controller, long which, long count, const atom* objects,
                                 symbol* name);
void jpatchercontroller_setdefaults(void* controller, long count, atom* boxes, long keepstyle);

#ifdef __cplusplus
}
#endif
