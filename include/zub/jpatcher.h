// Patchers: the documents in which boxes are joined by cords. A patcher is made with object_new
// (class "jpatcher", name space "nobox") or by loading a file, and freed with object_free.
//
// Main thread, but the three functions that raise notifications: any thread. `patcher` may be null
// wherever a function only reads. Lists of boxes come as atoms: objects, monikers or ids.
#pragma once

#include "zub/geometry.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _jbox _jbox;
typedef struct _jpatcher _jpatcher;
typedef struct _jpatchline _jpatchline;
struct _dictionary;
struct _hashtab;
struct _linklist;
struct binbuf;

// Starts the patcher layer, after the kernel: registers its classes. Later calls do nothing.
void jpatcher_api_init(void);

// --- Attributes

#define PATCHER_GET(type, kind, function, attribute) type function(void* patcher);
#define PATCHER_SET(type, kind, function, attribute) long function(void* patcher, type value);
#define PATCHER_READ(type, kind, function, attribute) long function(void* patcher, type* value);
#define PATCHER_WRITE(type, kind, function, attribute)                                             \
    long function(void* patcher, const type* value);
#include "zub/accessors_list.h"

char jpatcher_is_patcher(void* x);
_jpatcher* jpatcher_get_parentpatcher(void* patcher);
_jbox* jpatcher_get_box_loadsafe(void* patcher); // also while the patcher is still being loaded
long jpatcher_get_gridsize(void* patcher, double* x, double* y); // either may be null
long jpatcher_set_gridsize(void* patcher, double x, double y);
long jpatcher_get_currentfileversion(void);
char jpatcher_get_outletsdisabled(void* patcher);
long jpatcher_set_outletsdisabled(void* patcher, char disabled);
long jpatcher_is_box_namespace(void* patcher);

// Attributes of several values. -1 unless the attribute holds exactly that many.
long object_attr_getcolor(void* x, symbol* name, _jrgba* color);
long object_attr_setcolor(void* x, symbol* name, const _jrgba* color);
long object_attr_get_rect(void* x, symbol* name, _rect* rect);
long object_attr_set_rect(void* x, symbol* name, const _rect* rect);
long object_attr_set_xywh(void* x, symbol* name, double left, double top, double width,
                          double height);
long object_attr_getpt(void* x, symbol* name, _pt* point);
long object_attr_setpt(void* x, symbol* name, const _pt* point);
long object_attr_getsize(void* x, symbol* name, _size* size);
long object_attr_setsize(void* x, symbol* name, const _size* size);

long jrgba_attr_set(_jrgba* color, long count, const atom* atoms); // needs four atoms
void set_jrgba_from_boxcolor_index(long index, _jrgba* color);     // 1 to 16
void set_jrgba_from_palette_index(long index, _jrgba* color);      // the old table
long get_boxcolor_index_from_jrgba(const _jrgba* color);           // 0 to 15, or -1

// --- Life

_jpatcher* jpatcher_newdefault(void); // a new untitled document, shown
void jpatcher_dispose(void* patcher); // frees it a little later, with the box that holds it

// The table of extension values that the next patcher takes. The setter answers the one before.
struct _hashtab* jpatcher_getnextobexprototype(void);
struct _hashtab* jpatcher_setnextobexprototype(struct _hashtab* prototype);
long jpatcher_loading_eventcontext(void); // whether this thread is loading a class or patcher
long jpatcher_in_toplevel_load(void* patcher);
long jpatcher_is_tlp_loading(void* patcher);
void jpatcher_setproject(void* patcher, void* project);
void jpatcher_setcoll(void* patcher, void* collective);
void jpatcher_frontcoll(void* patcher, void* collective, long flag);
void jpatcher_imbed(void* patcher, void* box); // makes it the subpatcher of the box
// The signal chain of the patcher, or of the nearest one around it.
void* jpatcher_getdspchain(void* patcher, void** chain);
void jpatcher_setdspchain(void* patcher, void* chain);
long jpatcher_is_fexo_patcher(void* patcher);
long jpatcher_is_krev_patcher(void* patcher);

void jpatcher_loadbang(void* patcher);
void jpatcher_loadbang_parameter(void* patcher);
void jpatcher_closebang(void* patcher);
void jpatcher_freebang(void* patcher);

long jpatcher_getdirty(void* patcher); // whether it has unsaved edits
void jpatcher_updatedirty(void* patcher);

// --- Boxes, cords and views. They link themselves when they are made and freed.

void jpatcher_linkbox(void* patcher, void* box); // at the bottom of the stack
void jpatcher_unlinkbox(void* patcher, void* box);
void jpatcher_linkline(void* patcher, void* line);
void jpatcher_unlinkline(void* patcher, void* line);
void jpatcher_linkview(void* patcher, void* view);
void jpatcher_unlinkview(void* patcher, void* view);
// Take the list over and free the old one, without what it held.
void jpatcher_swapboxlist(void* patcher, struct _linklist* boxes);
void jpatcher_swaplinelist(void* patcher, struct _linklist* lines);

_jbox* jpatcher_getnthobject(void* patcher, long n);
// The caller frees the atoms with sysmem_freeptr.
long jpatcher_getboxes(void* patcher, long* count, atom** atoms);
void jpatcher_dumpboxes(void* patcher);
_jpatchline* jpatcher_getpatchline(void* patcher, void* box1, long outlet, void* box2, long inlet);
_jbox* jpatcher_boxfromatom(void* patcher, const atom* a); // a moniker, a box or an id

// Box ids are unique in a patcher, patcher ids in the process.
symbol* jpatcher_newobjid(void* patcher);
_jbox* jpatcher_getboxfromid(void* patcher, symbol* id);
symbol* jpatcher_newpatcherid(void);
_jpatcher* jpatcher_frompatcherid(symbol* id);

// --- Walks

enum {
    PI_DEEP = 1,           // subpatchers, too
    PI_REQUIREFIRSTIN = 2, // only boxes that have an object
    PI_WANTBOX = 4,        // hand over the box, not its object
    PI_BOXNAMESPACE = 8,   // only into subpatchers whose classes are those of "box"
    PI_WANTPATCHER = 16,   // begin with the patcher itself
};
// Calls fn(data, object) until one answers non-zero; *result is the box where the walk stopped.
long jpatcher_iterate(void* patcher, method fn, void* data, long flags, void** result);

enum {
    PT_SKIPFILES = 1, // leave out abstractions that have a file of their own
    PT_POSTORDER = 2, // call fn after the nested patchers
    PT_PRUNE = 4,     // a non-zero answer only keeps the walk out of that patcher
};
// Calls fn(patcher, data) for a patcher and those nested in it until one answers non-zero.
long jpatcher_traverse(void* patcher, method fn, void* data, void** result);
long jpatcher_traverse_flags(void* patcher, method fn, void* data, void** result, long flags);
// Visits no patcher that is in the table, and enters those it visits.
long jpatcher_traverseunique(void* patcher, method fn, void* data, struct _hashtab* visited,
                             void** result);
void jpatcher_traverseclear(void* patcher);
void jpatcher_applytolines(void* patcher, method fn, void* a, void* b, void* c);

_jpatcher* jpatcher_getparentpatcher(void* patcher);
long jpatcher_containedwithin(void* patcher, symbol* classname, long firstonly);
_jpatcher* jpatcher_get_hubholder(void* patcher);

// --- What the views show

long jpatcher_getrect_imp(void* patcher, _rect* rect, long forsave);
long jpatcher_setrect(void* patcher, double x, double y, double width, double height);
void jpatcher_setopenrect(void* patcher, double x, double y, double width, double height);
long jpatcher_getpresentation(void* patcher);
void jpatcher_setpresentation(void* patcher, long on);
double jpatcher_getzoomfactor(void* patcher);
void jpatcher_setzoomfactor(void* patcher, double factor);
void jpatcher_setgridsize(void* patcher, double x, double y);
void jpatcher_getdefaultcolor(void* patcher, symbol* attribute, _jrgba* color);
void jpatcher_bgcolor_override(void* patcher, _jrgba* color);
void jpatcher_updatelines(void* patcher);
long jpatcher_countfgboxes(void* patcher);
long jpatcher_countbgboxes(void* patcher);

void* jpatcher_vis_imp(void* patcher, long tofront); // shows it; returns the first view
void jpatcher_dofront(void* patcher);
void jpatcher_dofrontnocheck(void* patcher);
void jpatcher_doselect(void* patcher);
void jpatcher_appendvismessage(void* patcher, symbol* selector, long count, atom* atoms);
long jpatcher_canbevisible(void* patcher);
void jpatcher_update_boxes_before_vis(void* patcher);

enum { GETVIEW_VISIBLE = 1, GETVIEW_FRAMED = 2, GETVIEW_PARENT = 4 };
void* jpatcher_getview(void* patcher, long flags);

// --- Notifications: a change reaches all views before the call returns, when raised on the main
// thread, else as soon as that thread gets to it.

void jpatcher_patchernotify(void* patcher, symbol* what);
void jpatcher_boxnotify(void* patcher, void* box, symbol* what);
void jpatcher_linenotify(void* patcher, void* line, symbol* what);
void jpatcher_viewnotify(void* patcher, void* view, symbol* what); // nobody listens to these

void jpatcher_redraw(void* patcher);
void jpatcher_redrawpendingnow(void* patcher);

// While boxes are moved or sized together, cords follow at the end, once.
void jpatcher_beginbulkupdate(void* patcher);
void jpatcher_finishbulkupdate(void* patcher);

// Without a view, all of them are told.
void jpatcher_notifybegintransaction(void* patcher, void* view);
void jpatcher_notifyendtransaction(void* patcher, void* view);

// Listeners get "boxmouseenter", "boxmousedown" and so on from the views.
void jpatcher_addboxlistener(void* patcher, void* listener);
void jpatcher_removeboxlistener(void* patcher, void* listener);

long jpatcher_pupdate(void* patcher, void* owner);
void jpatcher_dopupdate(symbol* classname); // after its file changed: its boxes, everywhere
void jpatcher_filechanged(void* patcher);
void jpatcher_notifypreview(void* patcher, void* value);

// --- Monikers name a box, a cord or a patcher by ids, so they outlive undo and redo. Dictionaries,
// freed with object_free.

struct _dictionary* jpatcher_monikerforobject(void* patcher, void* x);
void* jpatcher_objectformoniker(void* patcher, void* moniker); // other objects are answered as is
long jpatcher_comparemonikers(void* patcher, void* a, void* b);
long jpatcher_compareboxatoms(void* patcher, const atom* a, const atom* b);

// Lists the boxes made from the first "begin" to the next "end".
long jpatcher_beginlognewobjects(void* patcher);
long jpatcher_getnewobjects(void* patcher, long* count, atom** atoms); // -1 when there are none
long jpatcher_getnewobjectssize(void* patcher);
long jpatcher_endlognewobjects(void* patcher);

// Marks for one pass over the boxes. Passes nest: each push opens a level of its own, and every
// push needs its pop.
void jpatcher_box_pushtemp(void* patcher);
void jpatcher_box_poptemp(void* patcher);
void jpatcher_box_cleartemp(void* patcher);
void jpatcher_box_marktemp(void* patcher, long count, const atom* atoms);
void jpatcher_box_settemp(void* patcher, void* box, long marked);
void jpatcher_patchline_marktemp(void* patcher, long count, const atom* atoms); // one level only

long jpatcher_hasvisibleview(void* patcher); // also the one that shows it in a bpatcher

// --- Names. "varname" names a box for scripts, "id" in files. A path leads from patcher to
// patcher: names joined by any number of colons, among them "parent", a first "global" and "name.2"
// for an instance of a poly~. What isn't found is null.

_jbox* jpatcher_getnamedbox(void* patcher, symbol* name); // no paths
_jbox* jpatcher_getnamedbox_ex(void* patcher, symbol* name, void** subpatcher);
// The caller frees the arrays of these two with sysmem_freeptr.
long jpatcher_getboxnames(void* patcher, long* count, symbol*** names);
long jpatcher_namepath_symarray_new(symbol* name, symbol*** components); // ends with null

// `attribute` gets the last name when it is an attribute of the box found, else null.
_jbox* jpatcher_resolvebox(void* patcher, symbol* name, symbol** attribute);
_jbox* jpatcher_resolvebox_ex(void* patcher, symbol* name, symbol** attribute, void** holder);
_jbox* jpatcher_resolvebox_symarray_ex(void* patcher, symbol** components, symbol** attribute,
                                       void** holder);
object* jpatcher_resolveobj(void* patcher, symbol* name, symbol** attribute);
_jpatcher* jpatcher_resolvepatcher(void* patcher, symbol* name);
_jpatcher* jpatcher_subpatcherfrombox_withindex(void* box, long index);

symbol* jpatcher_uniqueboxname(void* patcher, symbol* name);
symbol* jpatcher_uniqueglobalpatchername(void* patcher, symbol* name);

// Paths of ids, as files hold them.
_jbox* jpatcher_getboxfromid_ex(void* patcher, symbol* id, void** subpatcher);
_jbox* jpatcher_resolvebox_boxpath(void* patcher, symbol* path);
_jbox* jpatcher_resolvebox_boxpath_symarray(void* patcher, symbol** components);
object* jpatcher_resolveobj_boxpath(void* patcher, symbol* path);
symbol* jpatcher_get_boxpath(void* patcher); // of the box that holds it; else the empty symbol

// Objects that follow a named box.
void jpatcher_addpvar(void* patcher, void* pvar);
void jpatcher_deletepvar(void* patcher, void* pvar);
void jpatcher_varname_set(void* patcher, symbol* name);
void jpatcher_varname_unset(void* patcher, symbol* name);

// While pasting: the names and ids that boxes got instead of the ones they asked for, and by how
// much what is pasted moves.
long jpatcher_appendnamechange(void* patcher, symbol* asked, symbol* given);
symbol* jpatcher_getnamechange(void* patcher, symbol* name);
void jpatcher_setoffset(void* patcher, double x, double y);
void jpatcher_getoffset(void* patcher, _pt* offset);

// --- What is at a point. `view` decides which boxes are there and which layout counts.

// One of the HIT_ values of jbox.h, the box and the port that were hit; each may be null.
long jpatcher_hittest(void* patcher, void* view, int32_t* result, _jbox** box, int64_t* index,
                      double x, double y);
// The topmost box that contains the point, else the nearest. Without a view: the patching layout.
long jpatcher_nearestbox(void* patcher, void* view, long count, const atom* boxes, _jbox** result,
                         double x, double y);

// --- Cords of a set of boxes, newest first. The caller frees the atoms with sysmem_freeptr; there
// is no array when the count is 0. -1 when an output is missing.

long jpatcher_getfullyconnectedlines(void* patcher, long boxcount, const atom* boxes, long* count,
                                     atom** lines); // both ends in the set
long jpatcher_getsemiconnectedlines(void* patcher, long boxcount, const atom* boxes, long* count,
                                    atom** lines); // at least one end
long jpatcher_getinletlines(void* patcher, long boxcount, const atom* boxes, long* count,
                            atom** lines); // that arrive
long jpatcher_getoutletlines(void* patcher, long boxcount, const atom* boxes, long* count,
                             atom** lines); // that leave
long jpatcher_getboxconnectioncounts(void* patcher, void* box, long* inlets, long* outlets);

// `port` is a kernel inlet or outlet. With `rebuild` it is freed with its cords.
void jpatcher_freelinesconnectedto(void* patcher, void* box, long rebuild, void* port);
_jbox* jpatcher_getjboxfromobj(void* patcher, void* x);

// From cords to atoms that hold their dictionaries, and back.
long jpatcher_linestodictionaries(void* patcher, long count, const atom* lines,
                                  atom** dictionaries);
long jpatcher_baglines(void* patcher, void* box, long* count, atom** dictionaries);
long jpatcher_restorelines(void* patcher, long count, const atom* dictionaries);

long jpatcher_sortlines(void* patcher, long count, atom* lines); // from left to right
long jpatcher_hittest_line(void* patcher, void* view, void** line, long* segment, double x,
                           double y);

// Keep in `boxes` those with a port that `box` can be connected to and that lies between two lines,
// on the side of the point p.
long jpatcher_hasconnectableinletbetweenlines(void* patcher, void* view, void* box, long outlet,
                                              long* count, atom* boxes, double px, double py,
                                              double ax1, double ay1, double ax2, double ay2,
                                              double bx1, double by1, double bx2, double by2);
long jpatcher_hasconnectableoutletbetweenlines(void* patcher, void* view, void* box, long inlet,
                                               long* count, atom* boxes, double px, double py,
                                               double ax1, double ay1, double ax2, double ay2,
                                               double bx1, double by1, double bx2, double by2);

// --- Files. A patcher file is the JSON text of {"patcher": {...}}, and a subpatcher is the same
// dictionary inside its box's. Loading and saving keep what they don't know.

// Take the dictionary itself, or one that holds it under "patcher". The first is for new patchers
// only: it resets everything.
long jpatcher_fromdictionary(void* patcher, struct _dictionary* d);
long jpatcher_pastefromdictionary(void* patcher, struct _dictionary* d);
long jpatcher_appendtodictionary(void* patcher, struct _dictionary* d); // stores "patcher"

// From the dictionary of one box, in {"box": ...} or bare, and of one cord, in {"patchline": ...}.
// The result is the box or cord, or null.
long jpatcher_newobject(void* patcher, symbol* selector, long argc, atom* argv, atom* result);
long jpatcher_newpatchline(void* patcher, symbol* selector, long argc, atom* argv, atom* result);
void* jpatcher_newinstance(void* patcher, symbol* classname, long argc, atom* argv);

// Make one box, or answer null. For text that comes from outside, fill a dictionary: as part of a
// format it could bring attributes of its own.
_jbox* newobject_sprintf(void* patcher, const char* format, ...); // "@zubclass comment @text Hello"
_jbox* newobject_fromboxtext(void* patcher, const char* text);    // as typed: "metro 100"
_jbox* newobject_fromdictionary(void* patcher, struct _dictionary* d);
struct _dictionary* dictionary_fromboxtext(const char* text); // the caller's

// The messages of an old text file. With `flag` the patcher takes the place of the one that the
// text would make.
long jpatcher_pastefrombinbuf(void* patcher, struct binbuf* messages, long flag);

// Writes the file, and makes it the patcher's own where that has none or the same. `view`, which
// may be null, gives the window's place. When this fails, the old file and the patcher are as they
// were.
enum { SAVETO_OWNFILE = 1 }; // a subpatcher without a file saves the patcher around it that has one
long jpatcher_saveto(void* patcher, void* view, const char* filename, short path, long flags);
void jpatcher_filename(void* patcher, const char* filename, short path);
symbol* jpatcher_getfilepath(void* patcher); // the whole path name, as far as there is one
symbol* jpatcher_getpathname(void* patcher); // of the folder
symbol* jpatcher_getfiletype(void* patcher); // four characters
uint32_t jpatcher_filetype(void* patcher);

// Values of several numbers in dictionaries. The getters leave the value alone when they fail.
long dictionary_appendjrgba(struct _dictionary* d, symbol* key, const _jrgba* color);
long dictionary_getdefjrgba(struct _dictionary* d, symbol* key, _jrgba* color, const _jrgba* def);
long dictionary_gettrect(struct _dictionary* d, symbol* key, _rect* rect);
long dictionary_appendtrect(struct _dictionary* d, symbol* key, const _rect* rect);
long dictionary_gettpt(struct _dictionary* d, symbol* key, _pt* point);
long dictionary_appendtpt(struct _dictionary* d, symbol* key, const _pt* point);
void jrgbatoatoms(const _jrgba* color, atom* atoms);
void atomstojrgba(long count, const atom* atoms, _jrgba* color); // what is missing is 0, alpha 1

// --- Help, and the rest

// These two open the patcher NAME.zubhelp. Without one they post a line about the class.
void object_openhelp(void* x);
void classname_openhelp(const char* name);
void classname_openquery(const char* name); // searches the documentation for it
// The first opens that patcher, too, or answers -1. The others open nothing.
long openhelp(const char* name);
long openrefpage(const char* name);
void object_openrefpage(void* x);
void classname_openrefpage(const char* name);
void classname_openrefpage_ext(const char* name, symbol* name_space);
void openrefbar(void* x);
void object_openquery(void* x);

symbol* systemfontsym(void);
const char* systemfontname(void); // in quotes when it has white space
int64_t jpatcher_inc_zubsendcontext(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
