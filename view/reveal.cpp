/*
 * Goes from an object to its box, then to a visible view of that box's patcher, and ends in
 * reveal_box, which selects and tinges the box. Each stage looks again at what the one before may
 * have removed.
 */
#include "view/reveal.h"

#include "kernel/object/symbol_literal.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"

void reveal_box(_patcherview* x, _jbox* box) {
    atom self;
    atom_setobj(&self, box);
    const Busy busy(x);
    if (!x->locked)
        x->canvas->setSelectedBoxes(1, &self);
    if (busy.there() && x->canvas->boxComponentFromBox(box))
        object_method(x, "tinge"_sym, 1L, &self, nullptr, 1L, 1L, 0L);
}

void reveal_object(void* object) {
    void* found = object;
    if (!class_is_ui(object_class(object)))
        object_obex_lookup(object, "#B"_sym, &found);
    auto* const box = (_jbox*)found;
    if (!box)
        return;
    auto* const patcher = (_jpatcher*)box->patcher;
    // Kept before a view is opened or shown, as that may free the box. The later lookup by id is
    // compared with the old pointer, so box isn't read again.
    const symbol* const id = box->id;
    auto* view = (_patcherview*)jpatcher_getview(patcher, GETVIEW_VISIBLE);
    if (!view)
        view = (_patcherview*)jpatcher_vis_imp(patcher, 1);
    else if (patcherview_showtab(view) && view->ownswindow)
        object_method(view, "vis"_sym);
    if (view && jpatcher_getboxfromid(patcher, (symbol*)id) == box)
        reveal_box(view, box);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
