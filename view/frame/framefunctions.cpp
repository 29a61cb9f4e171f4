// What others ask of the frame around a view.
#include "graphics/windowrect.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/records.h"
#include "patcher/views/patchertoolbars.h"
#include "view/canvas/PatcherComponent.h"
#include "view/canvas/dropring.h"
#include "view/frame/ClickScreen.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherTabbedComponent.h"
#include "view/frame/SlidingToolbars.h"
#include "view/frame/besidepanel.h"
#include "view/frame/tabmenu.h"
#include "view/patcherview.h"
#include "zub/object.h"
#include "zub/typedmess.h"

// A view without a frame of its own takes its root view's frame. The result is null for a null
// view and also when the root has no frame, so each caller tests it first.
static PatcherFrameComponent* frame_around(void* view) {
    auto* const x = (_patcherview*)view;
    return x ? x->frame ? x->frame : patcherview_getrootview(x)->frame : nullptr;
}

void patcherview_refreshtoolbars(void* view) {
    if (PatcherFrameComponent* const frame = frame_around(view))
        frame->refreshToolbars();
}

void patcherview_invalidatetoolbar(void* view) {
    if (PatcherFrameComponent* const frame = frame_around(view))
        frame->updateToolbars();
}

// A toolbar that isn't kept in place comes: whoever asks is about to point at the button.
void patcherview_gettoolbaritemscreenboundsandbar(void* view, symbol* command, _rect* rect,
                                                  long* bar) {
    PatcherFrameComponent* const frame = frame_around(view);
    const PatcherToolbarItemComponent* const item =
        frame ? frame->getToolbarItemForCommand(command) : nullptr;
    *rect = {};
    // The rectangle and the bar are cleared before the item is tested, so a caller whose command
    // has no button gets an empty rectangle and 0, not old values. The bar may be null if the
    // caller doesn't want it.
    if (bar)
        *bar = 0;
    if (!item)
        return;
    const int side = item->getToolbar().getSide();
    // The bar has to be shown before the bounds are read, as they are meant to be those of a
    // visible button. keep() then holds it until patcherview_unlockunpinnedtoolbar() lets it go.
    if (!frame->isInPlace(side)) {
        frame->getSlidingToolbars().show(side);
        frame->getSlidingToolbars().keep();
    }
    *rect = rect_of(item->getScreenBounds());
    if (bar)
        *bar = side;
}

void patcherview_unlockunpinnedtoolbar(void* view, long) {
    if (PatcherFrameComponent* const frame = frame_around(view))
        frame->getSlidingToolbars().letGo();
}

static object* no_panel(void*) {
    return nullptr;
}

// Can be replaced from outside. It starts out as a function that finds no panel, so hide_panel()
// calls it without a null test.
object* (*panel_beside)(void* view) = no_panel;

// What is dragged out of a panel needs it until it is dropped.
static void hide_panel(_patcherview* x) {
    object* const panel = panel_beside(x);
    // A drop ring on the canvas is the sign that a drag is going on. Then the panel only shrinks
    // and lives on; without a ring, or without a canvas, it is freed.
    if (panel && x->canvas && has_dropring(*x->canvas))
        object_method(panel, "shrink"_sym);
    else if (panel)
        object_free(panel);
}

void patcherview_hideslideouts(void* view) {
    if (PatcherFrameComponent* const frame = frame_around(view))
        frame->getSlidingToolbars().hide();
    // Tested apart from the frame: a view can lack a frame and still have a panel beside it.
    if (view)
        hide_panel((_patcherview*)view);
}

void patcherview_dragactive(void* view, long active) {
    auto* const x = (_patcherview*)view;
    if (!x->canvas)
        return;
    // The ring has to change first, since hide_panel() looks for it. The other way round, the
    // panel would be freed at the start of the drag that came out of it. The end of a drag leaves
    // the panel alone.
    show_dropring(*x->canvas, active != 0);
    if (active)
        hide_panel(x);
}

// --- Clicks beside what floats over the window

void patcherview_addclickscreen(void* view, object* receiver) {
    if (PatcherFrameComponent* const frame = receiver ? frame_around(view) : nullptr)
        ClickScreen::of(*frame).add(receiver);
}

void patcherview_removeclickscreen(void* view, object* receiver) {
    if (PatcherFrameComponent* const frame = frame_around(view))
        ClickScreen::of(*frame).remove(receiver);
}

bool patcherview_dismissfloating(_patcherview* x) {
    // A page in the sidebar has a frame of its own.
    PatcherFrameComponent* const frame = patcherview_getrootview(x)->frame;
    // True only if something was dismissed according to the click screen; a root without a frame
    // gives false.
    return frame && ClickScreen::of(*frame).dismiss();
}

void patcherview_update_jpatcher_toolbars_unpinned_last_save_attr(void* view) {
    const auto* const x = (_patcherview*)view;
    // Only the view's own frame counts here, without going to the root, so a view inside another's
    // window leaves its patcher's record as it was.
    if (x && x->frame && x->patcher)
        record_of<patchertoolbars>(x->patcher).unpinned_last_save =
            (int8_t)x->frame->getUnpinnedToolbars();
}

void patcherview_setsearchbartext(void* view, const char* text) {
    const PatcherFrameComponent* const frame = frame_around(view);
    // The same symbol finds the toolbar item and is then sent to its object. Without such an item
    // the text goes nowhere.
    symbol* const message = "setsearchtext"_sym;
    if (const auto* const item = frame ? frame->getToolbarItemWithMessage(message) : nullptr)
        object_method(item->getObject(), message, text);
}

// --- Tabs

long patcherview_choosetab(_patcherview* x) {
    const _patcherview* const root = x ? patcherview_getrootview(x) : nullptr;
    PatcherTabbedComponent* const tabs = root && root->frame ? root->frame->getTabs() : nullptr;
    // The root's frame holds the tabs, but the index is that of x itself. A missing view, frame or
    // tab row ends in -1, as does a view that isn't among the tabs.
    const int index = tabs ? tabs->getIndexForPatcherview(x) : -1;
    if (index < 0)
        return -1;
    tabs->setCurrentTabIndex(index);
    return 0;
}

long patcherview_showtab(void* view) {
    auto* const x = (_patcherview*)view;
    const _patcherview* const root = x ? patcherview_getrootview(x) : nullptr;
    // This also guards the next use of root: it is null only for a null view, and for that
    // patcherview_choosetab() returns -1.
    if (patcherview_choosetab(x))
        return -1;
    object_method(root->holder, "bringtofront"_sym);
    return 0;
}

void patcherview_tabmenu(void* view, symbol* name, void* menu, void** list) {
    tabmenu_popup(view, name, menu, list);
}

void patcherview_tabmenu_result(void* view, symbol* name, void* menu, long item) {
    tabmenu_result(view, name, menu, item);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
