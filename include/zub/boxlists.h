// Where the boxes of a patcher lie, and lists of boxes: what surrounds them, what is next to a
// point, which pass a test, and in what order. Lists are atoms that hold boxes.
//
// Main thread. Nothing here changes a box, but for jpatcher_scalebox and jpatcher_scaleboxfont.
// Functions that return a long answer 0, or -1 when an argument that they need is null.
#pragma once

#include "zub/jpatcher.h"

#ifdef __cplusplus
extern "C" {
#endif

// --- Places. Without a view the patching layout counts.

// Around the boxes that the view shows, and the cords between them. No boxes: all.
long jpatcher_boxspan(void* patcher, void* view, long count, const atom* boxes, _rect* span);

// The port whose middle is nearest to a point; the box is null when there is none. With a box
// `from`, only ports to which its port number `fromindex` can be connected.
long jpatcher_nearestconnectableio(void* patcher, void* view, _jbox* from, long fromindex,
                                   long outlets, long inlets, double x, double y, long count,
                                   const atom* boxes, _jbox** box, int64_t* index, long* isinlet);
long jpatcher_nearestinlet(void* patcher, void* view, long count, const atom* boxes, _jbox** box,
                           int64_t* index, double x, double y);
long jpatcher_nearestoutlet(void* patcher, void* view, long count, const atom* boxes, _jbox** box,
                            int64_t* index, double x, double y);

// Moves a coordinate of the point to that of a visible box which is no farther than the tolerance,
// and answers the box, or null. No boxes: all but those in `exclude`.
enum { SNAP_LEFT = 1, SNAP_TOP, SNAP_RIGHT, SNAP_BOTTOM, SNAP_MIDDLE_Y, SNAP_MIDDLE_X };
_jbox* jpatcher_snappointtoobject(void* patcher, void* view, double* x, double* y, long count,
                                  const atom* boxes, double tolerance, long excludecount,
                                  const atom* exclude, long kind);

// Finds a cord without corners that would run straight down if the box moved sideways by no more
// than the tolerance. `index` is the box's port, or -1; the points are the cord's two ends. Unless
// `allends` is set, mode 3 leaves out the first port and mode 1 the last one.
void jpatcher_snapobjecttoconnection(void* patcher, _jbox* box, long count, const atom* moving,
                                     long mode, long allends, double tolerance, int64_t* index,
                                     double* boxx, double* boxy, long* isinlet, double* otherx,
                                     double* othery);
void jpatcher_snappointtogrid(void* patcher, double* x, double* y); // either may be null

// For the arrow keys: the closest box in a direction, first among those that lie straight in it.
enum { NEXTBOX_UP = 1, NEXTBOX_DOWN, NEXTBOX_LEFT, NEXTBOX_RIGHT };
long jpatcher_findnextbox(void* patcher, void* view, _jbox* box, long direction, long count,
                          const atom* boxes, _jbox** result); // no boxes: all

// The n boxes that lie nearest to the lower edge of a box, in no order. `excluded` are class names,
// ended by the empty symbol; flag 1 keeps boxes without inlets. The caller frees the atoms of these
// two with sysmem_freeptr.
void jpatcher_getneighbors(void* patcher, _jbox* box, long flags, long n, symbol** excluded,
                           long* count, atom** boxes);
// All boxes that messages from the given ones can reach through cords, and these themselves.
void jpatcher_findconnected(void* patcher, long count, const atom* boxes, long* resultcount,
                            atom** result);
void jpatcher_markconnected(void* patcher, _jbox* box); // marks them, without the box itself

long jpatcher_scalebox(_jbox* box, double factor);
long jpatcher_scaleboxfont(_jbox* box, double factor);

// --- Filters. They keep the boxes that pass at the front, in their order, and lower the count.

long jpatcher_apply_selector(void* patcher, long (*selector)(_jbox* box, void* context),
                             void* context, long* count, atom* boxes);
long jpatcher_excludeboxes(void* patcher, long excludecount, const atom* exclude, long* count,
                           atom* boxes);
long jpatcher_excludemarkedboxes(void* patcher, long* count, atom* boxes);
long jpatcher_rectintersectsboxrect(void* patcher, const _rect* rect, symbol* name, long* count,
                                    atom* boxes);
long jpatcher_ptintersectsboxrect(void* patcher, const _pt* point, symbol* name, long* count,
                                  atom* boxes);
long jpatcher_outletcanconnect(void* patcher, _jbox* box, long outlet, long* count, atom* boxes);
long jpatcher_inletcanconnect(void* patcher, _jbox* box, long inlet, long* count, atom* boxes);
// Whose top (or bottom) lies above y, or else at it or below.
long jpatcher_boxverticalposition(void* patcher, long above, long usetop, long* count, atom* boxes,
                                  double y);
long jpatcher_understands(void* patcher, symbol* selector, long* count, atom* boxes);
// By an attribute: op 0 equal, -1 less, 1 not less. `negate` turns the test round.
long jpatcher_queryattr(void* patcher, symbol* name, long op, long negate, long valuecount,
                        const atom* values, long* count, atom* boxes);

// --- Orders

long jpatcher_sortboxes_byzorder(void* patcher, long topmostfirst, long count, atom* boxes);
// The comparison answers whether box a must stay ahead of b.
long jpatcher_sortboxes(void* patcher, long count, atom* boxes, method comparison);
long jpatcher_sortboxes_byxpos_sym(void* patcher, symbol* name, long ascending, long count,
                                   atom* boxes);
long jpatcher_sortboxes_byypos_sym(void* patcher, symbol* name, long ascending, long count,
                                   atom* boxes);
long jbox_cmpfn_patching_rect_leftright(const _jbox* a, const _jbox* b);
long jbox_cmpfn_patching_rect_rightleft(const _jbox* a, const _jbox* b);
long jbox_cmpfn_patching_rect_topbottom(const _jbox* a, const _jbox* b);
long jbox_cmpfn_patching_rect_bottomtop(const _jbox* a, const _jbox* b);
long jbox_cmpfn_presentation_rect_leftright(const _jbox* a, const _jbox* b);
long jbox_cmpfn_presentation_rect_rightleft(const _jbox* a, const _jbox* b);
long jbox_cmpfn_presentation_rect_topbottom(const _jbox* a, const _jbox* b);
long jbox_cmpfn_presentation_rect_bottomtop(const _jbox* a, const _jbox* b);

// Brings the records of a patcher's dictionary into an order that does not depend on how it came
// about: keys by name, cords by their ends. Boxes keep theirs, which is the stacking order.
long jpatcher_sortdictionary(struct _dictionary* d);
long jpatcher_string_cmpfn(const char* a, const char* b); // by signed bytes

// --- Arrays of atoms, freed with sysmem_freeptr

long atom_copyargv(long count, const atom* atoms, atom** destination); // made when it is null
long jpatcher_atomrealloc(long count, long* current, atom** atoms);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
