// The views that lie in boxes: how they come and go with the view around them.

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/functions.h"
#include "view/boxcontents/ViewHolderBoxComponent.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

// Null when the view, its canvas or the box's component is missing, or when that component shows
// no patcher. The cast relies on doesDisplayPatcherView being true for no class but
// ViewHolderBoxComponent and those derived from it.
static ViewHolderBoxComponent* holder_in(void* view, _jbox* box) {
    const auto* const x = (_patcherview*)view;
    BoxComponent* const component = x && x->canvas ? x->canvas->boxComponentFromBox(box) : nullptr;
    return component && component->doesDisplayPatcherView() ? (ViewHolderBoxComponent*)component
                                                            : nullptr;
}

void* jboxview_find_containedview(_jbox* box, void* view) {
    main_thread_only();
    const ViewHolderBoxComponent* const holder = holder_in(view, box);
    return holder ? holder->getView() : nullptr;
}

// Takes a point measured from the corner of what the inner view shows and moves it into that
// view's canvas: with the visible part starting at 30, 40, the point 5, 6 becomes 35, 46. Without
// an inner view the point stays as it is, and patcher and view are passed as null.
void jboxview_hittest(_jbox* box, void* view, int32_t* result, _jbox** subbox, int64_t* index,
                      double x, double y) {
    main_thread_only();
    auto* const inner = (_patcherview*)jboxview_find_containedview(box, view);
    const _rect seen = inner ? inner->canvas->getVisibleCanvasRect() : _rect{};
    jpatcher_hittest(inner ? inner->patcher : nullptr, inner, result, subbox, index, x + seen.x,
                     y + seen.y);
}

// Making the view tells all boxes in it, which may free this one, or the view around it.
void jboxview_internal_newpatcherview(_jbox* box, void* view) {
    main_thread_only();
    auto* const x = (_patcherview*)view;
    // A box that already holds a view is left alone, so asking twice makes no second one.
    if (!holder_in(x, box) || jboxview_find_containedview(box, x) ||
        !jboxview_display_containingview(box))
        return;
    const Busy busy(x);
    _patcherview* const made = patcherview_newinbox(box, x);
    if (!made)
        return;
    // The holder is looked up again because making the view may have freed it. there() has to come
    // first, as holder_in reads x. With no holder left to own the new view, it is ended here.
    ViewHolderBoxComponent* const holder = busy.there() ? holder_in(x, box) : nullptr;
    if (!holder) {
        patcherview_end(made);
        return;
    }
    object_attach_byptr_register(box, made, "nobox"_sym); // hears whether there are unsaved edits
    holder->setView(made);
    if (x->visible)
        patcherview_set_visible(made, 1);
}

void jboxview_freepatcherview(_jbox* box, void* view) {
    main_thread_only();
    if (ViewHolderBoxComponent* const holder = holder_in(view, box))
        holder->endView();
}

// Goes through all views of the box's patcher, since each may have a holder of its own for this
// box, and has each holder read the offset again.
void jboxview_clearsizecache(_jbox* box) {
    main_thread_only();
    const auto* const patcher = (_jpatcher*)box->patcher;
    for (const linklistelem* e = jpatcher_viewlist(patcher) ? jpatcher_viewlist(patcher)->head
                                                            : nullptr;
         e; e = e->next)
        if (ViewHolderBoxComponent* const holder = e->thing ? holder_in(e->thing, box) : nullptr)
            holder->offsetChanged();
}

void show_containedviews(_patcherview* x, bool visible) {
    const Busy busy(x);
    for (_jbox* const box : x->canvas->getBoxesWithViews()) {
        if (void* const inner = jboxview_find_containedview(box, x))
            patcherview_set_visible(inner, visible);
        // Changing the visibility may free the outer view, so this is checked before x is used for
        // the next box.
        if (!busy.there())
            return;
    }
}

void make_containedviews(_patcherview* x) {
    const Busy busy(x);
    for (_jbox* const box : x->canvas->getBoxesWithViews()) {
        // The message to the previous box may have freed the view, or just the component of a box
        // still to come; the two tests cover both, in this order because the second reads x.
        if (!busy.there())
            return;
        if (x->canvas->boxComponentFromBox(box))
            object_method(box, "internalnewpatcherview"_sym, x);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
