// The commands that open panels, one for each category: of views, though the menus say "owner".
#include "browser/search/filedatabase.h"
#include "browser/windows/filebrowser/categoryowner.h"
#include "browser/windows/filebrowser/panelparts.h"
#include "browser/windows/filebrowser/patcherbrowser.h"
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/functions.h"
#include "ui/windows/toolwindow.h"
#include "view/commands/viewcommands.h"
#include "view/frame/commandkinds.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"

#include <algorithm>

// A panel is 400 wide, and gap is kept free between it and the toolbar and above and below it.
constexpr double panel_width = 400, most_height = 640, least_height = 240, gap = 8;

namespace {
struct panelplace {
    _rect rect; // on the screen
    bool right; // beside the toolbar on that side
};
} // namespace

// Inside the window, beside the toolbar that has the button.
static panelplace place_beside(_patcherview* target, symbol* category) {
    constexpr long right_bar = 3;
    constexpr double margin = 2; // of a toolbar, around its buttons
    _rect canvas{}, button{};
    long bar = 0;
    // Both rectangles and bar start at zero, so when no button is found its width stays 0, neither
    // side is chosen, and the panel goes to the left edge of the canvas.
    patcherview_get_rect(target, &canvas);
    patcherview_gettoolbaritemscreenboundsandbar(target, category, &button, &bar);
    const bool right = button.width > 0 && bar == right_bar;
    const bool left = button.width > 0 && bar == 2;
    // The gap is taken off at top and bottom, then the limits apply: a canvas 500 high gives 484,
    // one of 1000 gives 640 instead of 984, and one of 200 gives 240, which is taller than the
    // canvas itself.
    const double height = std::clamp(canvas.height - 2 * gap, least_height, most_height);
    // The edge is where the panel may begin, without the gap. For a canvas from 100 to 900 and a
    // right button at 870, it is min(900, 868) = 868, so the panel starts at 868 - 8 - 400 = 460.
    // For a left button at 100 that is 30 wide, it is max(100, 132) = 132, and the panel starts at
    // 140.
    const double edge = right  ? std::min(canvas.x + canvas.width, button.x - margin)
                        : left ? std::max(canvas.x, button.x + button.width + margin)
                               : canvas.x;
    return {{right ? edge - gap - panel_width : edge + gap, canvas.y + gap, panel_width, height},
            right};
}

static _patcherview* new_view(_jpatcher* patcher, _patcherview* target, bool right) {
    // The side picks both values together: 2 and 6 on the right, 0 and 5 on the left. They must
    // agree with the side that place_beside chose.
    constexpr int from_left = 0, from_right = 2, right_and_top = 2 | 4, left_and_top = 1 | 4;
    _dictionary* const settings = dictionary_sprintf(
        "@autodismiss 0 @followownerview 1 @borderthickness 1. @animationtime 200 "
        "@animationgrowpos %d @followedges %d @floats 1",
        right ? from_right : from_left, right ? right_and_top : left_and_top);
    const _jrgba edge = theme_color("inspector_headerline"_sym);
    dictionary_appendjrgba(settings, "bordercolor"_sym, &edge);
    return (_patcherview*)toolwindow_newpopover(patcher, target, settings);
}

static void open_panel(_patcherview* target, symbol* category) {
    const panelplace place = place_beside(target, category);
    // From here the panel is entered in s_open and attached to the target, so any way out on
    // failure has to go through object_free, which undoes both.
    _patcherbrowser* const x = panel_new(target, category);
    if (!x)
        return;
    // Each step needs the one before it. A category without an owner leaves the patcher null,
    // which leaves the view null, so the single test below covers every case.
    x->patcher = x->owner ? toolwindow_newpanel(place.rect, "browser_background"_sym) : nullptr;
    x->view = x->patcher ? new_view(x->patcher, target, place.right) : nullptr;
    if (!x->view) {
        object_free(x);
        return;
    }
    object_attr_setobj(x->view, "owner"_sym, x);
    // Attached to both, the panel hears in patcherbrowser_notify when its patcher or view is freed
    // or the view is hidden, and closes itself.
    object_attach_byptr_register(x, x->patcher, "nobox"_sym);
    object_attach_byptr_register(x, x->view, "nobox"_sym);
    panel_makeboxes(x);
    panel_makeresults(x);
    panel_layout(x);
    // Comes after the boxes, because it refreshes the list of tabs if x->filtertabs is set.
    panel_buildtabs(x);
    jmenu_command_setstate(category, 1);
    // Showing the view can send notices that free the panel, so x may be touched afterwards only
    // if the watch still holds.
    const ObjectWatch watch(x);
    object_method(x->view, "vis"_sym);
    if (!watch)
        return;
    // Set only once the view has been shown: until then a notice about its visibility does not
    // close the panel.
    x->parts->shown = true;
    patcherbrowser_enableclickscreen(x, 1);
    patcherbrowser_initquery(x);
    if (watch && x->search)
        object_method(x->search, "select"_sym);
}

// Opens the panel of a category beside the view, or closes it when it is open.
static void toggle_panel(_patcherview* target, symbol* category) {
    if (auto* const open = (_patcherbrowser*)patcherbrowser_visiblefortarget(target)) {
        // Compared before object_free, as the panel cannot be read afterwards. The same category
        // just closes it; with another one, the old panel is gone before the new one opens, so a
        // view has one panel at most.
        const bool same = open->category == category;
        object_free(open);
        if (same)
            return;
    }
    if (target->patcher && target->canvas && categoryowner_isregistered(category))
        open_panel(target, category);
}

// --- Commands

static _patcherview* served_view(_patcherview* x) {
    // Asking and running both go through here, so they look in s_open under the same view.
    _patcherview* const beside = patcherview_besidetool(x);
    return beside ? beside : x;
}

static long is_enabled(_patcherview* x, symbol* category) {
    _patcherview* const target = served_view(x);
    // The lookup returns the address of the panel's header. Casting that back to the panel works
    // only while the header is its first member.
    const object* const open = patcherbrowser_visiblefortarget(target);
    // Sets the check mark as a side effect, even when the answer turns out to be that the command
    // is disabled.
    jmenu_command_setstate(category, open && ((_patcherbrowser*)open)->category == category);
    return zubdb_getstate() >= 0 && target->patcher && target->canvas &&
           is_for_patcher(target->patcher, category);
}

// Shortcuts ask before, but scripts may not.
static void run_command(_patcherview* x, symbol* category, long, atom*, atom* result) {
    if (is_enabled(x, category))
        toggle_panel(served_view(x), category);
    // The result is 1 whether or not a panel was opened or closed.
    if (result)
        atom_setlong(result, 1);
}

void panel_addcommands() {
    zubclass* const views = class_findbyname("nobox"_sym, "patcherview"_sym);
    // One pair of functions serves all the categories and tells them apart by the symbol it is
    // given, so a new category needs only its name here.
    for (const char* category :
         {"browser_objects", "browser_audio", "browser_video", "browser_images", "browser_snippet",
          "browsejorp", "browsewibn", "browsecollections", "browser_plugin", "browsefexodsp",
          "browsefexovbl", "browsefexoop_dsp", "browsefexoop_vbl"})
        class_addcommand(views, (method)run_command, (method)is_enabled, nullptr, category);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
