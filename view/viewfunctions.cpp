// What others ask of views besides their attributes and messages.
#include "graphics/windowrect.h"
#include "kernel/object/symbol_literal.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/inhost.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/typedmess.h"

#include <vector>

t_jgraphics* patcherview_get_jgraphics(void* view) {
    return view ? ((_patcherview*)view)->graphics : nullptr;
}

// The pointer held before is overwritten and not released here.
void patcherview_set_jgraphics(void* view, t_jgraphics* g) {
    if (view)
        ((_patcherview*)view)->graphics = g;
}

// --- Selection

long patcherview_isboxselected(void* view, void* box) {
    const auto* x = (_patcherview*)view;
    // A view without a canvas, or a box that has no component in it, counts as not selected.
    const BoxComponent* const component =
        x && x->canvas ? x->canvas->boxComponentFromBox(box) : nullptr;
    return component && component->isSelected();
}

// In a locked view no box counts as selected, whatever its component says.
long jbox_is_selected_in_view(_jbox* box, void* view) {
    return view && !((_patcherview*)view)->locked && patcherview_isboxselected(view, box);
}

void patcherview_addboxestoselection(void* view, long count, atom* atoms) {
    ((_patcherview*)view)->canvas->addBoxesToSelection(count, atoms);
}

void patcherview_addlinestoselection(void* view, long count, atom* atoms) {
    ((_patcherview*)view)->canvas->addLinesToSelection(count, atoms);
}

void patcherview_deselectall(void* view) {
    if (view && ((_patcherview*)view)->canvas)
        ((_patcherview*)view)->canvas->deselectAll();
}

// --- Places

static _patcherview* view_around(const _patcherview* x) {
    if (x->holder && !x->ownswindow) { // it shares the window of another
        // Null if the holder has no such method, and then there is no outer view.
        const method getowner = zgetfn(x->holder, "getowner"_sym);
        void* const owner = getowner ? getowner(x->holder) : nullptr;
        const bool isview = owner && object_classname(owner) == "patcherview"_sym;
        // An owner that is x itself is turned down, or patcherview_getrootview would go round for
        // ever.
        return isview && owner != x ? (_patcherview*)owner : nullptr;
    }
    // A topview that points at the view's own header means that it is the top.
    return x->topview == &x->header ? nullptr : (_patcherview*)x->topview;
}

_patcherview* patcherview_getrootview(_patcherview* view) {
    // For a view inside a second inside a third, this takes two steps and stops at the third.
    while (_patcherview* const outer = view_around(view))
        view = outer;
    return view;
}

bool is_in_host(const _patcherview* x) {
    return x->holder && object_classname(x->holder) == "rondowind"_sym;
}

void patcherview_getsaverect(void* view, _rect* rect) {
    auto* const x = (_patcherview*)view;
    if (!x || !rect)
        return;
    // The holder's "getsaverect" is preferred, and "getrect" serves where it is lacking.
    const bool remembers = x->ownswindow && zgetfn(x->holder, "getsaverect"_sym);
    // Only a view with its own window outside a host asks, and only an answer other than 0 renews
    // x->rect. Otherwise the caller gets the rectangle stored before. With a frame, the content is
    // first converted to the bounds of the bare canvas.
    if (_rect content;
        x->ownswindow && !is_in_host(x) &&
        object_method(x->holder, remembers ? "getsaverect"_sym : "getrect"_sym, &content))
        x->rect = x->frame ? rect_of(x->frame->getBareCanvasBounds(bounds_of(content))) : content;
    *rect = x->rect;
}

void* patcherview_findpatcherview(_pt screen) {
    // Rounded to whole pixels, so 10.6 becomes 11.
    const juce::Point<int> point = juce::Point<double>(screen.x, screen.y).roundToInt();
    // Climbs from the component under the point, so of nested canvases the innermost answers.
    for (juce::Component* c = juce::Desktop::getInstance().findComponentAt(point); c;
         c = c->getParentComponent())
        if (auto* canvas = dynamic_cast<PatcherComponent*>(c))
            return canvas->getView();
    return nullptr;
}

void patcherview_get_zoomtable(void*, long* count, const long** percents) {
    // Static, because the caller gets a pointer to the table itself, which must outlive the call
    // and isn't the caller's to free.
    static const long steps[] = {25, 50, 75, 100, 125, 150, 200, 300, 400};
    *count = sizeof(steps) / sizeof(*steps);
    *percents = steps;
}

// --- Others

void* patcherview_getmixerpatcherowner(void* view) {
    // Stays null if there is no view or no top patcher.
    void* owner = nullptr;
    if (void* const top = view ? jpatcher_get_toppatcher(patcherview_get_patcher(view)) : nullptr)
        object_obex_lookup(top, "##mixerpatcherowner##"_sym, &owner);
    return owner;
}

void patcherview_donothing_enabler(void*) {
}

// Answers 1 without reading its argument, so null will do.
long patcherview_always_enable(void*) {
    return 1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
