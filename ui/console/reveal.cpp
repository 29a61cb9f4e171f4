/*
 * Brings the patcher of an object into view and marks, selects or inspects the object there. Each
 * request goes through object_reveal, which finds the patcher and then a view of it, and opens one
 * if it may. The chosen view gets the message that does the rest. When several objects are given,
 * the first one alone decides which view that is.
 */
#include "ui/console/reveal.h"

#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <vector>

// A UI object knows its patcher itself; for others it has to be looked up. Null for what isn't an
// object.
void* object_patcher(void* x) {
    if (object_isnogood(x))
        return nullptr;
    return class_is_ui(object_class(x)) ? ((_jbox*)x)->patcher : patcher_around(x);
}

// A UI object is its own box; others are asked for theirs.
static void* box_of(void* x) {
    void* box = x;
    if (!class_is_ui(object_class(x)))
        object_obex_lookup(x, "#B"_sym, &box);
    return box;
}

// Its maker may know better how to show it. Null when that has no opinion.
static void* opened_by_maker(void* patcher) {
    void* const maker = object_method(patcher, "getassoc"_sym);
    const method open = maker ? zgetfn(maker, "openassoc"_sym) : nullptr;
    return open ? open(maker, patcher) : nullptr;
}

static bool lies_in_box(void* view) {
    return ((_patcherview*)view)->box != nullptr;
}

// Finds a view that stands on its own. Those inside a box are passed over, as they show the
// patcher only as a part of another one.
static void* window_view(_jpatcher* patcher) {
    for (const linklistelem* e = jpatcher_viewlist(patcher) ? jpatcher_viewlist(patcher)->head
                                                            : nullptr;
         e; e = e->next)
        if (e->thing && !lies_in_box(e->thing))
            return e->thing;
    return nullptr;
}

static void* new_view(_jpatcher* patcher) {
    atom argument;
    atom_setobj(&argument, patcher);
    return object_new_typed("nobox"_sym, "patcherview"_sym, 1, &argument);
}

// Without open nothing is created or brought forward: the caller gets the first view there is, or
// null.
void* object_reveal(void* x, long open) {
    auto* const patcher = (_jpatcher*)object_patcher(x);
    if (!patcher)
        return nullptr;
    void* const first = jpatcher_get_firstview(patcher);
    if (!open)
        return first;
    void* view = first;
    // Here the first view may be the one inside the box. So a separate view is tried first, then
    // the maker's, then a new one; the first view is the last resort.
    if (jpatcher_containedwithin(patcher, "bpatcher"_sym, 0)) {
        view = window_view(patcher);
        if (!view)
            view = opened_by_maker(patcher);
        if (!view)
            view = new_view(patcher);
        if (!view)
            view = first;
    }
    // The maker has the final say for every patcher, even when a view was found above.
    if (void* const chosen = opened_by_maker(patcher))
        return chosen;
    // The patcher is asked to show itself, which may make a view. The list is therefore read
    // again, and the result can still be null.
    if (!view) {
        object_method(patcher, "vis"_sym);
        return jpatcher_get_firstview(patcher);
    }
    if (patcherview_showtab(view))
        object_method(view, "vis"_sym);
    return view;
}

// At most 256 objects are marked: of 300, the first 256. The count has to be positive, as a
// negative one would become a huge size; show sees to that.
static void object_tinge(void* view, long count, void** objects, const atom* text) {
    constexpr long most = 256;
    std::vector<atom> atoms((size_t)std::min(count, most));
    for (size_t i = 0; i < atoms.size(); ++i)
        atom_setobj(&atoms[i], objects[i]);
    object_method(view, "tinge"_sym, (long)atoms.size(), atoms.data(), text, 1L, 1L);
}

static void show(long count, void** objects, const atom* text, bool open) {
    if (!objects || count < 1)
        return;
    // All objects go to the view of the first one, even if some of them lie in other patchers.
    if (void* const view = object_reveal(objects[0], open))
        object_tinge(view, count, objects, text);
}

void object_show(long count, void** objects, const atom* text) {
    show(count, objects, text, true);
}

// Does nothing when the patcher has no view, so it never opens a window unasked.
void object_show_ifvisible(long count, void** objects, const atom* text) {
    show(count, objects, text, false);
}

void object_select(void** objects) {
    void* const view = objects ? object_reveal(objects[0], 1) : nullptr;
    // The box is looked up only when there is a view, so an object without a patcher ends here
    // too.
    void* const box = view ? box_of(objects[0]) : nullptr;
    if (!box)
        return;
    // The view is left unlocked afterwards.
    patcherview_set_locked(view, 0);
    object_attr_setobj(view, "selectedboxes"_sym, box);
}

void object_inspect(long count, void** objects) {
    void* const view = objects && count > 0 ? object_reveal(objects[0], 1) : nullptr;
    std::vector<atom> boxes;
    // Without a view the loop doesn't run at all. Objects that have no box are skipped, so fewer
    // atoms than count may be sent, even none.
    for (long i = 0; view && i < count; ++i)
        if (void* const box = box_of(objects[i])) {
            boxes.emplace_back();
            atom_setobj(&boxes.back(), box);
        }
    if (view)
        object_method_typed(view, "inspector"_sym, (long)boxes.size(), boxes.data(), nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
