// The record that every box of a patcher begins with, and the functions on boxes. A user-interface
// class declares _jbox as the first member of its instances, fills it with jbox_new at the start of
// its constructor and calls jbox_ready at the end. Its layout is fixed for plug-ins.
#pragma once

#include "zub/geometry.h"

#ifdef __cplusplus
extern "C" {
#endif

struct atombuf;
struct outlet;
struct _dictionary;
typedef struct _jpatcher _jpatcher;

typedef struct _jbox {
    object header;
    void* obex;
    object* patcher;
    _rect patching_rect;
    _rect presentation_rect; // meaningful only while `presentation` is 1
    symbol* varname;
    symbol* id;
    object* firstin; // whose inlets and outlets the box shows
    object* textfield;
    symbol* fontname;
    double fontsize;
    char* hint;
    _jrgba color;
    struct atombuf* text; // only with boxflag_textatoms
    uint64_t marks;
    int8_t redrawlevel; // waiting redraw: 2 the whole box, 1 its contents
    int8_t hidden;
    int8_t canhilite;
    int8_t background;
    int8_t ignoreclick;
    int8_t bogus; // stands in for an object whose class is missing
    int8_t drawfirstin;
    int8_t drawborder;
    int8_t growy;
    int8_t growboth;
    int8_t nogrow;
    int8_t drawinlast;
    int8_t paintoverchildren;
    int8_t mousedragdelta;
    int8_t presentation;
    int8_t showportslocked;
    int8_t draghover;
    int8_t framelayer;
    int8_t fontface; // 0 regular, 1 bold, 2 italic, 3 both
    char* annotation;
    int8_t opaque;
    int8_t useimagebuffer;
    int8_t inspectbox;
    int8_t editactive;
    symbol* prototypename;
    int8_t newobjtext;
    int8_t state;             // jboxstate_ bits
    int8_t textjustification; // 0 left, 1 centre, 2 right
    object* droprole;
} _jbox;

ZUB_STATIC_ASSERT(offsetof(_jbox, obex) == sizeof(object));

enum {
    jboxstate_ready = 1,
    jboxstate_textdeferred = 2,
    jboxstate_validating = 4,
};

// What a class asks jbox_new for.
enum {
    boxflag_drawfirstin = 0x1,
    boxflag_noborder = 0x2,
    boxflag_drawinlast = 0x4,
    boxflag_nogrow = 0x10,
    boxflag_growy = 0x20,
    boxflag_growboth = 0x40,
    boxflag_noclick = 0x80,
    boxflag_highlight = 0x100,
    boxflag_background = 0x200,
    boxflag_textfield = 0x800,
    boxflag_mousedragdelta = 0x1000,
    boxflag_textatoms = 0x4000,
    boxflag_portslocked = 0x8000,
    boxflag_framelayer = 0x10000,
    boxflag_inspectbox = 0x20000,

    // For jbox_initclass, which reads boxflag_noclick and boxflag_textfield, too.
    boxflag_colorattr = 0x2000,
    boxflag_fontattr = 0x40000,
    boxflag_fixwidth = 0x80000,
    boxflag_textjustification = 0x200000,
    boxflag_legacycolor = 0x400000,
    boxflag_containedview = 0x800000,
    boxflag_multitouch = 0x4000000,
};

// --- Classes

// Between class_new and class_register: gives the class what all boxes have.
void jbox_initclass(zubclass* c, long flags);
// The usual "notify" method. A class with one of its own calls it from there.
void* jbox_notify(_jbox* box, symbol* sendername, symbol* message, void* sender, void* data);

// --- Life. The constructor calls object_alloc, jbox_new, sets `firstin`, makes its inlets, outlets
// and state, and calls jbox_ready. The free function begins with jbox_free.

// `argv` is what the constructor got. -1 when it names no patcher: free the object and return null.
long jbox_new(_jbox* box, long flags, long argc, atom* argv);
void jbox_ready(_jbox* box);
void jbox_free(_jbox* box);
long jbox_get_bogus(_jbox* box);

// Marks an attribute of a box that isn't ready yet as frozen at its first value.
void jbox_markattributefrozen(_jbox* box, symbol* name);
// Before jbox_new, when an old patcher is loaded: adds the values that the class once began with.
// Bit 0 of `force`: also when nothing in the dictionary asks for them.
void jbox_processlegacydefaults(void* x, struct _dictionary* d, long force);

// --- Rectangles. `name` is "patching_rect" or "presentation_rect"; others select nothing.

void jbox_getrect(_jbox* box, symbol* name, _rect* rect);
void jbox_setrect(_jbox* box, symbol* name, double x, double y, double width, double height);
void jbox_setrect_fromatoms(_jbox* box, symbol* name, long argc, const atom* argv);
void jbox_checksize(_jbox* box, symbol* name, _rect* rect); // keeps to what the box allows
void jbox_validaterects(_jbox* box);
void jbox_setpresentation(_jbox* box, long on);
long jbox_intersectsrect(_jbox* box, symbol* name, const _rect* rect);
long jbox_intersectspt(_jbox* box, symbol* name, _pt point);
// The rectangle that a message names: by its name, or by a view, which is stored.
symbol* jbox_whichviewrect(_jbox* box, long argc, const atom* argv, void** view);
long jbox_hiddenforview(_jbox* box, void* view); // -1: hidden

enum {
    HIT_NOTHING = 0,
    HIT_CONTENTS = 1, // the click belongs to the object
    HIT_INLET = 2,
    HIT_OUTLET = 3,
    HIT_BOX = 7, // the box, to be edited
};
enum { HITTEST_SWAPPRIORITY = 8 }; // cords and ports change places
// Both results may be null. The point is in patcher coordinates.
long jbox_hittest(_jbox* box, void* view, long flags, int32_t* result, int64_t* index, double x,
                  double y);

// --- Fonts

void jbox_prepareforfontchanges(_jbox* box);
void jbox_updatesizeafterfontchanges(_jbox* box);
// `attr` is the attribute that changed.
void jbox_updatefont(_jbox* box, symbol* attr, symbol* fontname, long fontface,
                     long textjustification, double fontsize);
void jbox_setfontsize(_jbox* box, double size);

// --- Inlets and outlets. Those of the object that the box shows, from 0; inlet 0 is the object
// itself where `drawfirstin` is set.

long jbox_numinlets(_jbox* box);
long jbox_numoutlets(_jbox* box);
void* jbox_getinlet(_jbox* box, long n); // null past the end, as the next one
struct outlet* jbox_getoutlet(_jbox* box, long n);
// From 1, in the object's list of inlets (which its leftmost one is not in); 0: absent.
long jbox_getinletindex(_jbox* box, void* inlet);
long jbox_getoutletindex(_jbox* box, void* outlet);

// Where a port sits, from the box's corner. -1 for a port that isn't there; `rect` stays then.
// `extra` may be null.
long jbox_ioplacement(_jbox* box, void* view, long n, _rect* rect, double* extra, long isoutlet);
double jbox_iowidth(_jbox* box); // the least width that has room for all ports
long jbox_io_isconnected(_jbox* box, long n, long isoutlet);
// One of the two numbers may be -1: any port.
long jbox_outletcanconnecttoinlet(_jbox* inbox, _jbox* outbox, long outlet, long inlet);
long jbox_outletcanconnect(_jbox* a, _jbox* b, long n); // outlet n of b to a
long jbox_inletcanconnect(_jbox* a, _jbox* b, long n);  // a to inlet n of b

void jbox_setinlet(_jbox* box, void* x); // the box shows the ports of this object from now on
void jbox_io(_jbox* box);                // after the object's ports changed
void jbox_iosetup(_jbox* box, void* x);
// Around every change of a ready box's inlets or outlets: they hold the global critical region.
void jbox_dynlet_begin(_jbox* box);
void jbox_dynlet_end(_jbox* box);
void jbox_dynlet_update(_jbox* box);

// --- Text field and redraw

// Rebuilds the text of the textfield from the box's atoms; with none, does nothing. While `lock` is
// set the atoms are read under the mutex, or without one under the critical region of the box's
// scheduler. Any thread: the textfield gets the text when the main thread comes to it.
void jbox_updatetextfield(_jbox* box);
void jbox_updatetextfield_lock(_jbox* box, long lock, void* mutex);
void jbox_updatetextfield_lockmutex(_jbox* box, void* mutex);
void jbox_updatetextfield_safe(_jbox* box, long lock);
// For the "enter" method of boxes that keep their text as atoms: takes over what the user typed.
// Arguments of the patcher replace "#1" and so on; the file keeps the text as it was typed.
void jbox_entertext(_jbox* box);
void jbox_settextjustification(_jbox* box, long value); // 0 left, 1 centre, 2 right

// Ask for a redraw, which comes a little later. Any thread.
void jbox_redraw(_jbox* box);
void jbox_redrawcontents(_jbox* box); // without frame and ports
void jbox_redrawpeers(_jbox* box);    // the other boxes of its class in the patcher

typedef struct _jboxdrawparams {
    float inletheight, inletoffset, outletheight, outletoffset, cornersize, bordersize;
    _jrgba bordercolor;
    _jrgba boxfillcolor;
} _jboxdrawparams;

void jbox_getdrawparams(_jbox* box, void* view, _jboxdrawparams* params);

void jbox_grabfocus(_jbox* box);
symbol* jbox_getdescription(_jbox* box);
object* jbox_getobject(_jbox* box); // what the box shows, or the box itself

// --- Order. From the bottom of the stack to the top, with background boxes below all others. 0, or
// -1. A box that can't go any further may answer 0, too.

long jbox_bringtofront(_jbox* box);
long jbox_sendtoback(_jbox* box);
long jbox_bringforward(_jbox* box);
long jbox_sendbackward(_jbox* box);
long jbox_canmoveforward(_jbox* box);  // 1 or 0
long jbox_canmovebackward(_jbox* box); // 1 or 0
// These ignore the background. -1 when the box can't move so.
long jbox_orderafter(_jbox* box, _jbox* other);  // just above; null: as jbox_sendtoback
long jbox_orderbefore(_jbox* box, _jbox* other); // just below; null: as jbox_bringtofront
long jbox_orderincrement(_jbox* box);
long jbox_orderdecrement(_jbox* box);

// --- Files

// For the "stdargs" method of boxes with text: fills the box's record from the arguments of a line
// in an old text file, which are x, y, width, font and the text.
long jnewobj_stdargs(struct _dictionary* d, symbol* selector, long argc, atom* argv);
// The box's record, as files hold it. Values equal to their default are left out.
void jbox_appendtodictionary(_jbox* box, struct _dictionary* d);
long jbox_isdefaultattribute(void* x, symbol* name);
void jbox_removedefaultattributes(void* x, struct _dictionary* attributes);

// --- Assistance: what an inlet or outlet (from 0) is for, in one line. `text` has room for 512
// bytes. `cold`, which only inlets set, tells whether messages to it cause no output.

enum { ASSIST_INLET = 1, ASSIST_OUTLET = 2 };
void assist_getstring(_jbox* box, long kind, long index, char* text, char* cold);

// --- One attribute each. Set on other threads, places, names and texts change a little later.

#define BOX_GET(type, kind, function, attribute) type function(void* box);
#define BOX_SET(type, kind, function, attribute) long function(void* box, type value);
#define BOX_READ(type, kind, function, attribute) long function(void* box, type* value);
#define BOX_WRITE(type, kind, function, attribute) long function(void* box, const type* value);
#include "zub/accessors_list.h"

// In the layout that the view shows; without a view in the patching layout.
long jbox_get_rect_for_view(void* box, void* view, _rect* rect);
long jbox_set_rect_for_view(void* box, void* view, const _rect* rect);
// `attribute` is "patching_rect" or "presentation_rect".
long jbox_get_rect_for_sym(void* box, symbol* attribute, _rect* rect);
long jbox_set_rect_for_sym(void* box, symbol* attribute, const _rect* rect);
// The font grows with the height, so that the text keeps its number of lines.
long jbox_setrect_scalefontsize(_jbox* box, symbol* attribute, const _rect* rect);
// In both layouts.
long jbox_set_rect(void* box, const _rect* rect);
long jbox_set_position(void* box, const _pt* position);
long jbox_set_size(void* box, const _size* size);

void* jbox_get_object(void* box); // what the box shows: its object, or the box itself

// The texts are copied. Without one the getters answer an empty text.
const char* jbox_get_hintstring(void* box);
void jbox_set_hintstring(void* box, const char* text);
const char* jbox_get_annotation(void* box);
void jbox_set_annotation(void* box, const char* text);
void jbox_set_prototypename(void* box, symbol* name);

char jbox_get_understanding(void* box, symbol* selector); // 1 when the box answers that message
void* jbox_get_autocompletion(void* box);                 // null when the class offers none
void* jbox_get_dragtarget(void* box, long flag);

char jbox_get_hinttrack(void* box); // obsolete, as the next one
long jbox_set_hinttrack(void* box, char on);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
