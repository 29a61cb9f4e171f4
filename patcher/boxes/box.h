// What the patcher layer itself uses of boxes: the steps by which they are made, their place in the
// parent's ports, and the handlers of their common attributes and messages.
#pragma once

#include "patcher/cords/jpatchline.h"
#include "zub/attr.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/outlet.h"

#include <vector>

struct dll;

inline _jpatcher* patcher_of(const _jbox* x) {
    return (_jpatcher*)x->patcher;
}

// How a new box's text is laid out. It waits under "boxtextinfo" until the class has told the
// text's margins, and as long as nothing shows the patcher.
struct boxtextinfo {
    int64_t fixwidth; // where the box gets the width of its text
    int64_t linecount;
    int64_t presentation_linecount;
};
enum { FIXWIDTH_PATCHING = 1, FIXWIDTH_PRESENTATION = 2 };
bool jbox_isunfitted(_jbox* box); // it waits
void jbox_fixnewwidth(_jbox* box, const boxtextinfo& info);

// What a box's text needs when it is laid out in a given width, margins included.
struct textlayoutinfo {
    double width, height;
    long lines;
    double minwidth, minheight; // room for one character
};
textlayoutinfo jbox_layouttext(_jbox* box, double width, double height);

std::vector<symbol*> saved_attributes(zubclass* c); // that files keep

// Settings of the box's parameter with "#1" and so on, as they were typed: the patcher's arguments
// have replaced these, and files keep them. Null: there are none. The box owns the record.
_dictionary* jbox_typedsettings(const _jbox* box);
void jbox_settypedsettings(_jbox* box, _dictionary* typed);

// The boxes in a patcher that make the ports of the box around it, by their ids and in the order of
// the ports.
std::vector<symbol*> jbox_getportorder(const _jbox* holder, bool outlets);
void jbox_setportorder(_jbox* holder, bool outlets, const std::vector<symbol*>& ids);
// The id of the box that makes a port, or null: its number changes when others come and go.
symbol* jbox_getportid(const _jbox* holder, bool outlet, long port);
// What finds a port again: that id, and behind it all of that side where the patcher has a file,
// which others may write anew. Empty where only the number is known.
using PortIds = std::vector<symbol*>;
PortIds jbox_getportids(const _jbox* holder, bool outlet, long port);
// The number that it has now; -1 when it has gone.
long jbox_findport(const _jbox* holder, bool outlet, const PortIds& ids, long port);

// To which inlets an outlet sends, the first one first: the ids of their boxes and their numbers.
// Empty where the places of the boxes alone give the order, as no two of them lie at one place.
using sendorder = std::vector<std::pair<symbol*, long>>;
sendorder jbox_getsendorder(_jbox* box, outlet* from);
void jbox_setsendorder(_jbox* box, outlet* from, const sendorder& order);

extern "C" {
// Steps of jbox_new and jbox_ready.
void jbox_getinstanceattributes(_jbox* box, _dictionary* d);
void jbox_markfrozenattributes(_jbox* box, _dictionary* d);
void jbox_cacheattrattributes(_jbox* box, _dictionary* d);
void jbox_process_frozen_pendingattrs(_jbox* box);
void jbox_getattrattributes(_jbox* box);

// --- Ports

void jbox_updateinletxpos(_jbox* box);
// An outlet sends to the rightmost box first; in one column, to the lowest one first.
void jbox_sort_outlet(_jbox* box, outlet* from);
void jbox_inlet_loc(_jpatcher* patcher, void* destination, double* x, double* y);
long jbox_compare_inlets(_jpatcher* patcher, dll* a, dll* b);

// The ports that inlet and outlet boxes make on the box that holds their patcher.
void jbox_inlet(_jbox* box, void* inlet);
void jbox_outlet(_jbox* box, void* outlet);
void jbox_moveinlet(_jbox* box, void* inlet);
void jbox_moveoutlet(_jbox* box, void* outlet);
void jbox_inrelink(_jbox* box, void* inlet);
void jbox_outrelink(_jbox* box, void* outlet);
long jinlet_get_inlet(void* inletbox, void** inlet);
long joutlet_get_outlet(void* outletbox, void** outlet);

// For walks over cords.
void jbox_updatelineifattachedtoinlet(_jpatchline* line, _jbox* box);
void jbox_updatelineifattachedtooutlet(_jpatchline* line, _jbox* box);

// --- Text. `name` is that of the rectangle.

void jbox_settext(_jbox* box, const char* text);
void jbox_dropnewtext(_jbox* box);   // that another thread made
void jbox_showtypedtext(_jbox* box); // in the textfield, with all digits of its numbers
// The text with its "#1" and so on, where the patcher's arguments stand in their place; else null.
const char* jbox_frozentext(void* box);
void jbox_freefrozentext(_jbox* box);
void jbox_bfont(_jbox* box, short size, short fontnumber);
void jbox_fontchanged(_jbox* box, symbol* attr);
void jbox_measuretext(_jbox* box, symbol* name, long* lines, double* ratio);
void jbox_bfixwidth(_jbox* box, symbol* selector, long argc, atom* argv);
void jbox_set_to_defaultsize(_jbox* box, symbol* selector, long argc, atom* argv);
void jbox_reline(_jbox* box, symbol* name, long lines); // 0: as the text fits best
void jbox_fontfixwidth(_jbox* box, symbol* name, long lines, double ratio);

void jbox_putrect(_jbox* box, symbol* name, const _rect& rect); // whatever the box allows

void jbox_redraw_imp(_jbox* box, long level); // 2 the whole box, 1 its contents
void jbox_redrawifpeer(_jbox* other, _jbox* box);

// Setters of the attributes "varname", "background" and "ignoreclick". A name that another box has
// gets a number: "osc[1]".
void jbox_setname(_jbox* box, symbol* name);
void jbox_setbackground(_jbox* box, long on);
void jbox_setignoreclick(_jbox* box, long on);

// Whether it is worth while to ask jbox_hittest.
bool jbox_mightbehit(const _jbox* box, double x, double y);
// Whether the point lies in the rectangle, or closer to it than the margin.
inline bool is_near(const _rect& r, double margin, double x, double y) {
    return x > r.x - margin && x < r.x + r.width + margin && y > r.y - margin &&
           y < r.y + r.height + margin;
}

// --- Files

void jbox_appendattributes(_jbox* box, _dictionary* d);
void jbox_appendparameters(_jbox* box, _dictionary* d); // the value of a parameter and its settings
// Stores under `key` the attributes of `x` that are marked with `filter`, but for defaults. With
// `frozen` all of them, with the values at which they are held.
void jbox_appendobjectattributes(void* x, _dictionary* d, symbol* filter, long frozen, symbol* key);
// The same for what hangs on the attributes of `x`: the range of a parameter, for example.
void jbox_appendattrattributes(void* x, _dictionary* d, symbol* filter, long frozen, symbol* key);

// --- Messages

void* jbox_getheldobject(_jbox* box); // null when the box shows itself

long jbox_message(_jbox* box, symbol* selector, long argc, atom* argv);
void jbox_help(_jbox* box, symbol* selector, long argc, atom* argv);
void jbox_reference(_jbox* box, symbol* selector, long argc, atom* argv);
void jbox_openquery(_jbox* box, symbol* selector, long argc, atom* argv);
long jbox_subpatcher(_jbox* box, symbol* selector, long argc, atom* argv, atom* result);
long jbox_understands(_jbox* box, symbol* selector, long argc, atom* argv, atom* result);
void* jbox_bpupdate(_jbox* box, void* argument);
void jbox_dump(_jbox* box);
long jbox_boxcontextmenu(_jbox* x, void* view); // how many items it offered; may free the box
void jbox_startprogress(_jbox* box, void* argument);
void jbox_stopprogress(_jbox* box);
void jbox_swapme(_jbox* box, void* replacement);

// Things that are dragged over the box, and the actions that it offers for them.
long jbox_acceptsdrag(_jbox* box, struct _jdrag* drag, void* view);
void jbox_dragenter(_jbox* box);
void jbox_dragexit(_jbox* box);
void jbox_dragmove(_jbox* box);
void jbox_dragdrop(_jbox* box, struct _jdrag* drag, void* view, void* source, long x, long y);
void jbox_drag_attr_connectmessage(_jbox* box, struct _jdrag* drag, long index, void* view);
void jbox_drag_connectmessage(_jbox* box, struct _jdrag* drag, long index, void* view);
void jbox_drag_generic_connectmessage(_jbox* box, struct _jdrag* drag, long index, void* view,
                                      symbol* message, long count, atom* atoms);
void jbox_drag_applyprototype(_jbox* box, struct _jdrag* drag, long index, void* view);
void jbox_drag_jbox_message(_jbox* box, struct _jdrag* drag, long index, void* view,
                            symbol* message);
void jbox_drag_jbox_connect(_jbox* box, struct _jdrag* drag, long index, void* view,
                            symbol* message);
void jbox_drag_applycolor(_jbox* box, struct _jdrag* drag, long index, void* view,
                          symbol* attribute);

void jbox_legacycolormessage(_jbox* box, symbol* selector, long argc, atom* argv);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
