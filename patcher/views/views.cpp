// What a patcher shows: the state that its views hold while it has any, and its windows.

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/undomanager.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/workspace.h"
#include "patcher/views/activewindow.h"
#include "patcher/views/eachview.h"
#include "patcher/views/patchertabs.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <utility>

// The view answers through a pointer argument. A view without such a method gives null, the same
// as one that answers with nothing.
static void* ask_pointer(void* view, symbol* selector) {
    void* answer = nullptr;
    if (method ask = zgetfn(view, selector))
        ask(view, &answer);
    return answer;
}

// Rectangles.

long jpatcher_getrect_imp(void* patcher, _rect* rect, long forsave) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !rect)
        return KERR_GENERIC;
    // A view with its own window comes first. Failing that, the first view that has a holder is
    // taken, but for saving not one that is held by the patcher's own box.
    void* view = view_withwindow(x);
    for (const linklistelem* e = x->views ? x->views->head : nullptr; !view && e; e = e->next)
        if (const void* const holder = e->thing ? ask_pointer(e->thing, "getholder"_sym) : nullptr;
            holder && !(forsave && holder == x->box)) // which knows nothing of windows
            view = e->thing;
    if (view && !forsave)
        return patcherview_get_rect(view, rect);
    // For saving, the rectangle comes from the window calls instead of the view's present one.
    // Without a fitting view, the stored default serves both uses.
    if (view)
        g_windows.patcherview_getsaverect(view, rect);
    else
        *rect = x->defrect;
    return KERR_NONE;
}

long jpatcher_setrect(void* patcher, double x, double y, double width, double height) {
    if (!patcher)
        return KERR_GENERIC;
    const _rect rect{x, y, width, height};
    // The stored default changes only while there are no views at all, because view_forwindow
    // falls back to the first view even if it has no window.
    if (void* const view = view_forwindow((_jpatcher*)patcher))
        return patcherview_set_rect(view, &rect);
    ((_jpatcher*)patcher)->defrect = rect;
    return KERR_NONE;
}

void jpatcher_setopenrect(void* patcher, double left, double top, double width, double height) {
    auto* x = (_jpatcher*)patcher;
    x->openrect = {left, top, width, height};
    // A device size of 0 counts as not set yet, so the first open rectangle decides it. Opening at
    // width 400 and later at 600 leaves openrect at 600 and devicewidth at 400.
    if (x->devicewidth == 0)
        x->devicewidth = width;
    if (x->deviceheight == 0)
        x->deviceheight = height;
    jpatcher_patchernotify(x, "redraw"_sym);
}

// Presentation, zoom and grid.

long jpatcher_getpresentation(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    // A view's own state wins over the field, which answers only while there are no views.
    if (void* view = first_view(x))
        return patcherview_get_presentation(view);
    return x && x->presentation;
}

void jpatcher_setpresentation(void* patcher, long on) {
    auto* x = (_jpatcher*)patcher;
    // Kept in the field as well as in the views, since the getter reads the field once the last
    // view has gone.
    x->presentation = on != 0;
    each_view(x, [=](void* view) { patcherview_set_presentation(view, on != 0); });
}

double jpatcher_getzoomfactor(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (void* view = first_view(x))
        return patcherview_get_zoomfactor(view);
    return x ? x->zoomfactor : 1;
}

void jpatcher_setzoomfactor(void* patcher, double factor) {
    auto* x = (_jpatcher*)patcher;
    x->zoomfactor = factor;
    each_view(x, [=](void* view) { patcherview_set_zoomfactor(view, factor); });
}

void jpatcher_setgridsize(void* patcher, double width, double height) {
    auto* x = (_jpatcher*)patcher;
    // Setting the same size again sends no notice.
    if (x->gridsize[0] == width && x->gridsize[1] == height)
        return;
    // Each side is checked alone, and one of 1 or less keeps its old value: on a grid of 15 by 15,
    // setting 0 and 20 gives 15 by 20.
    if (width > 1)
        x->gridsize[0] = width;
    if (height > 1)
        x->gridsize[1] = height;
    jpatcher_patchernotify(x, "snaptogrid"_sym);
}

// Colours.

// Where the box shows its patcher over the colour of the patcher around it.
void jpatcher_bgcolor_override(void* patcher, _jrgba* color) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !x->box || !color)
        return;
    // The colour comes in as that of the patcher around. Mode 1 keeps it, mode 2 replaces it with
    // the box's own, and any other mode makes it fully transparent without touching its red, green
    // and blue.
    const long mode = object_attr_getlong(x->box, "bgmode"_sym);
    if (mode == 1)
        return;
    if (mode == 2)
        object_attr_getjrgba(x->box, "bgcolor"_sym, color);
    else
        color->alpha = 0;
}

void jpatcher_updatelines(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (x && x->lines)
        linklist_funall(x->lines, (method)jpatcher_updateline_func, x);
}

void jpatcher_updatetallnewobj(_jbox* box, _jpatcher* x) {
    if (object_classname(box) != "newobj"_sym)
        return;
    object_method(box, "updatetextmargins"_sym, x);
    jbox_validaterects(box); // the text decides the height
    // The cords follow only after the rectangles are valid, as their ends depend on the box's new
    // height.
    if (x->lines)
        jbox_applytolines((_jbox*)box, (method)jpatchline_updateifconnected_func, box);
    jbox_redraw(box);
}

// Layers.

static long count_boxes(void* patcher, bool background) {
    auto* x = (_jpatcher*)patcher;
    long count = 0;
    // Any nonzero background value counts as background, so the two counts together cover each box
    // once.
    for (const linklistelem* e = x && x->boxes ? x->boxes->head : nullptr; e; e = e->next)
        count += e->thing && (((_jbox*)e->thing)->background != 0) == background;
    return count;
}

long jpatcher_countfgboxes(void* patcher) {
    return count_boxes(patcher, false);
}

long jpatcher_countbgboxes(void* patcher) {
    return count_boxes(patcher, true);
}

// Windows.

void* view_withwindow(const _jpatcher* x) {
    for (const linklistelem* e = x->views ? x->views->head : nullptr; e; e = e->next)
        if (e->thing && object_attr_getlong(e->thing, "viewownswindow"_sym))
            return e->thing;
    return nullptr;
}

void* view_forwindow(const _jpatcher* x) {
    void* const view = view_withwindow(x);
    return view ? view : first_view(x); // which may lie in a box
}

// Run for each patcher in the walk from the outermost one, which is itself left out. Those without
// a window of their own, or whose view is hidden, stay as they are.
static long bring_subwindow(const _jpatcher* x, const _jpatcher* top) {
    void* const view = x == top ? nullptr : view_withwindow(x);
    if (void* const window =
            view && patcherview_get_visible(view) ? ask_pointer(view, "getholder"_sym) : nullptr)
        object_method(window, "bringtofront"_sym);
    return 0;
}

void jpatcher_subwindowstofront(_jpatcher* top) {
    if (!AppearBehind::isOn())
        jpatcher_traverse(top, (method)bring_subwindow, top, nullptr);
}

void* jpatcher_vis_imp(void* patcher, long tofront) {
    auto* x = (_jpatcher*)patcher;
    if (!x)
        return nullptr;
    // Something in it may not want to be seen, and free it.
    const WalkedPatcher walked(x);
    // Must be found out before a view is made, since afterwards an opening window looks like one
    // that was there.
    const bool opens = !jpatcher_getparentpatcher(x) && !view_withwindow(x);
    if (!view_withwindow(x)) {
        atom argument;
        atom_setobj(&argument, x);
        object_new_typed("nobox"_sym, "patcherview"_sym, 1, &argument);
        if (!walked.there())
            return nullptr;
    }
    // The list is detached before it runs. A message that queues another then starts a new list,
    // and a nested call doesn't send these a second time. It is freed even if the patcher went
    // meanwhile, since by then only this call holds it.
    if (_linklist* messages = std::exchange(x->vismessages, nullptr)) {
        linklist_methodall(messages, "invoke"_sym);
        object_free(messages);
        if (!walked.there())
            return nullptr;
    }
    if (tofront)
        each_view(x, [](void* view) { object_method(view, "moveifoffdisplay"_sym); });
    jpatcher_patchernotify(x, "vis"_sym);
    // Only when this call opened the outermost window; showing one that was already open leaves
    // the order of the others alone.
    if (walked.there() && opens)
        jpatcher_subwindowstofront(x);
    if (!walked.there())
        return nullptr;
    // Subpatchers are left out, as the workspace lists outermost patchers.
    if (!x->workspacedisabled && !jpatcher_getparentpatcher(x))
        zubworkspace_addclient(zubworkspace_getglobal(), x);
    return first_view(x);
}

void jpatcher_dofront(void* patcher) {
    jpatcher_vis_imp(patcher, 1);
}

void jpatcher_dofrontnocheck(void* patcher) {
    jpatcher_vis_imp(patcher, 0);
}

// Acts only if the top window is active and its view shows this very patcher; otherwise the
// request lapses. The patcher is only compared here, never read.
void jpatcher_doselect(void* patcher) {
    void* window = interface_gettopwindow();
    if (!window || !object_attr_getlong(window, "active"_sym))
        return;
    void* view = object_attr_getobj(window, "assoc"_sym);
    if (view && patcherview_get_patcher(view) == patcher)
        object_method(view, "select"_sym);
}

// Stores a message until the patcher is next shown; jpatcher_vis_imp sends and frees it.
void jpatcher_appendvismessage(void* patcher, symbol* selector, long count, atom* atoms) {
    auto* x = (_jpatcher*)patcher;
    void* message = invocation_new(x, selector, count, atoms);
    if (!message)
        return;
    if (!x->vismessages)
        x->vismessages = linklist_new();
    if (x->vismessages)
        linklist_append(x->vismessages, message);
    else
        object_free(message);
}

// The flags narrow the search together: with both visible and framed, one view must meet both.
// With the parent flag, the patchers around are searched by the same rules, the nearest first.
void* jpatcher_getview(void* patcher, long flags) {
    auto* x = (_jpatcher*)patcher;
    for (const linklistelem* e = x && x->views ? x->views->head : nullptr; e; e = e->next)
        if (e->thing && (!(flags & GETVIEW_VISIBLE) || patcherview_get_visible(e->thing)) &&
            (!(flags & GETVIEW_FRAMED) || ask_pointer(e->thing, "getframecomponent_nosearch"_sym)))
            return e->thing;
    _jpatcher* around = flags & GETVIEW_PARENT ? jpatcher_getparentpatcher(x) : nullptr;
    return around ? jpatcher_getview(around, flags) : nullptr;
}

long jpatcher_canbevisible(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    void* view = first_view(x);
    // Without a view, only a patcher inside another can still be shown.
    if (!view)
        return jpatcher_getparentpatcher(x) != nullptr;
    // False only for a view that is its own root while the root is kept off the tabs; a view under
    // another root can still be seen.
    return peek_record<patchertabs>(x).showroot || ask_pointer(view, "rootpatcherview"_sym) != view;
}

// Text layouts wait until somebody sees them: sizes of text depend on the view's fonts.

static void lay_text_out(_jbox* box, const boxtextinfo& info) {
    // The width is fixed for any kind of box and comes first, because the lines are then broken to
    // it. Only the three kinds named below get a height from their line count, and not when they
    // grow both ways.
    jbox_fixnewwidth(box, info);
    symbol* kind = object_classname(box);
    if (kind != "newobj"_sym && kind != "comment"_sym && kind != "message"_sym)
        return;
    if (box->growboth)
        return;
    jbox_reline(box, "patching_rect"_sym, info.linecount);
    if (box->presentation)
        jbox_reline(box, "presentation_rect"_sym, info.presentation_linecount);
}

void jpatcher_update_box_before_vis(_jbox* box) {
    if (!(box->state & jboxstate_textdeferred))
        return;
    // Cleared before the layout, so a box that is reached again during it isn't laid out twice.
    box->state &= ~jboxstate_textdeferred;
    boxtextinfo* info = nullptr;
    object_obex_lookup(box, "boxtextinfo"_sym, (void**)&info);
    if (info) {
        // Copied because the layout runs after the stored record is freed. The record leaves the
        // box before that, so nothing can look up a dead pointer.
        const boxtextinfo copy = *info;
        object_obex_chuck(box, "boxtextinfo"_sym);
        sysmem_freeptr(info);
        lay_text_out(box, copy);
    }
    jbox_validaterects(box);
}

void jpatcher_update_boxes_before_vis(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !x->boxes)
        return;
    // An update that is already under way is left for its starter to finish; ending it here would
    // cut that one short.
    const bool alone = !x->bulkupdate; // cords follow once
    if (alone)
        jpatcher_beginbulkupdate(x);
    linklist_funall(x->boxes, (method)jpatcher_update_box_before_vis, nullptr);
    if (alone)
        jpatcher_finishbulkupdate(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
