// "draglist": shows, in the box that owns it, a list of items that can be dragged, and if wanted a
// grid of their pictures in the same place. The owner is asked for the items: PlaylistComponent.h
// and PhotoGridComponent.h say how.
//
//     x->list = object_new("nobox"_sym, "draglist"_sym, x, (long)withgrid);
//     void thing_newpatcherview(thing* x, void* view) {
//         object_method(x->list, "newpatcherview"_sym, view);
//     }
#include "browser/windows/lists/PhotoGridComponent.h"
#include "browser/windows/lists/PlaylistComponent.h"
#include "graphics/context.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/colour/DoubleHolderComponent.h"
#include "view/boxcontents/givetoview.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/object.h"

namespace {

struct components {
    juce::Component::SafePointer<PlaylistComponent> list;
    juce::Component::SafePointer<PhotoGridComponent> grid; // null without one
};

struct draglist {
    object header;
    _jbox* owner;
    void* view;        // for which the components were made, or null
    components* shown; // the view owns them
    double rowsize;
    int8_t withgrid;
};

zubclass* s_class;

void draglist_newpatcherview(draglist* x, void* view) {
    x->view = view;
    *x->shown = {};
    auto list = std::make_unique<PlaylistComponent>(view, x, x->owner);
    list->setRowHeight(x->rowsize);
    list->setVisible(true);
    x->shown->list = list.get();
    if (!x->withgrid) {
        give_to_view(view, x->owner, std::move(list));
        return;
    }
    auto grid = std::make_unique<PhotoGridComponent>(x, x->owner, view);
    x->shown->grid = grid.get();
    give_to_view(view, x->owner,
                 std::make_unique<DoubleHolderComponent>(list.release(), grid.release()));
}

void draglist_freepatcherview(draglist* x, void* view) {
    if (x->view != view)
        return;
    x->view = nullptr;
    *x->shown = {};
}

void draglist_size(draglist* x, double size) {
    if (x->rowsize == size)
        return;
    x->rowsize = size;
    if (x->shown->list)
        x->shown->list->setRowHeight(size);
    jbox_redraw(x->owner);
}

void draglist_refresh(draglist* x) {
    if (x->shown->list)
        x->shown->list->regenerateTree();
    if (x->shown->grid)
        x->shown->grid->regenerateContent();
    jbox_redraw(x->owner);
}

void draglist_bgcolor(draglist* x, const _jrgba* color) {
    if (x->shown->list)
        x->shown->list->setBackground(juce_color_from_jrgba(*color));
}

void draglist_showview(draglist* x, long grid) {
    if (!x->shown->grid || !x->shown->list)
        return;
    x->shown->list->setVisible(!grid);
    x->shown->grid->setVisible(grid != 0);
}

void draglist_repaintitem(draglist* x, long index) {
    if (x->shown->list)
        x->shown->list->repaintItem((int)index);
}

void draglist_free(draglist* x) {
    delete x->shown;
}

void* draglist_new(_jbox* owner, long withgrid) {
    auto* const x = (draglist*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->shown = new components;
    x->owner = owner;
    x->withgrid = withgrid != 0;
    x->rowsize = 30;
    return x;
}

} // namespace

void draglist_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("draglist", (method)draglist_new, (method)draglist_free,
                                  sizeof(draglist), nullptr, ATYPE_CANT, 0);
    class_addmessages(c, {
                             {"newpatcherview", (method)draglist_newpatcherview},
                             {"freepatcherview", (method)draglist_freepatcherview},
                             {"size", (method)draglist_size, {ATYPE_FLOAT}},
                             {"refresh", (method)draglist_refresh},
                             {"bgcolor", (method)draglist_bgcolor},
                             {"showview", (method)draglist_showview},
                             {"repaintitem", (method)draglist_repaintitem},
                         });
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
