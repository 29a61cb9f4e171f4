// The commands that open and close the sidebar of the window.
#include "kernel/object/symbol_literal.h"
#include "view/commands/viewcommands.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/sidebarcontroller.h"
#include "zub/attr.h"
#include "zub/menu.h"

#include <algorithm>

static bool is_open(const _patcherview* root) {
    return root->frame && root->frame->getSidebarPage();
}

// Leads from a page in the sidebar to the view it stands beside. The answer is null for a root
// view, for a closed sidebar and for a view that isn't the page now shown.
_patcherview* patcherview_besidetool(const _patcherview* x) {
    const _patcherview* const root = patcherview_getrootview((_patcherview*)x);
    return root != x && is_open(root) && root->frame->getSidebarPage() == x
               ? root->frame->getActivePatcherview()
               : nullptr;
}

static symbol* tab_in_front(const _patcherview* root) {
    // The controller remembers its last tab after the sidebar closes, so that name alone doesn't
    // tell what is in front. A closed sidebar gives null, which equals no tab's name.
    return is_open(root) ? object_attr_getsym(root->drawer, "activeviewname"_sym) : nullptr;
}

static void show_tab(const _patcherview* root, symbol* tab) {
    // Mappings and Search are called directly because drawercontroller_clicked() has no branch of
    // its own for them.
    if (tab == sidebar_tabname(MAPPINGS_TAB))
        drawercontroller_mappings(root->drawer);
    else if (tab == sidebar_tabname(SEARCH_TAB))
        drawercontroller_search(root->drawer);
    else
        drawercontroller_clicked(root->drawer, tab);
}

// Once more closes the sidebar.
template <SidebarTab tab> static void toggle_tab(_patcherview* x, const ViewCommand&, long) {
    const _patcherview* const root = patcherview_getrootview(x);
    // With the Inspector in front, the console's command switches to the console, and the same
    // command again closes the sidebar.
    if (tab_in_front(root) == sidebar_tabname(tab))
        root->frame->closeSidebar();
    else
        show_tab(root, sidebar_tabname(tab));
}

template <SidebarTab tab> static long can_show_tab(_patcherview* x, const ViewCommand& command) {
    const _patcherview* const root = patcherview_getrootview(x);
    // The check mark is set here too, whether or not the tab can be shown. Only the return value
    // says if the command is enabled.
    jmenu_command_setstate(gensym(command.name), tab_in_front(root) == sidebar_tabname(tab));
    return root->drawer && drawercontroller_canshow(root->drawer, sidebar_tabname(tab));
}

// The page that was open last, or else the usual one, or any.
static symbol* next_tab(const _patcherview* root) {
    symbol* const last = object_attr_getsym(root->drawer, "activeviewname"_sym);
    // A remembered tab may no longer be possible. If the last was Reference and it has no page
    // now, the default tab is tried, then the others in the order of SidebarTab. The caller makes
    // sure that there is a drawer.
    for (symbol* const tab : {last, drawercontroller_defaulttab(root->drawer)})
        if (tab && drawercontroller_canshow(root->drawer, tab))
            return tab;
    for (int i = 0; i < SIDEBAR_TABS; ++i)
        if (drawercontroller_canshow(root->drawer, sidebar_tabname((SidebarTab)i)))
            return sidebar_tabname((SidebarTab)i);
    return nullptr;
}

static void toggle_sidebar(_patcherview* x, const ViewCommand&, long) {
    const _patcherview* const root = patcherview_getrootview(x);
    if (is_open(root))
        root->frame->closeSidebar();
    else if (symbol* const tab = next_tab(root))
        show_tab(root, tab);
}

static long can_toggle_sidebar(_patcherview* x, const ViewCommand&) {
    const _patcherview* const root = patcherview_getrootview(x);
    jmenu_command_setstate("sidebar"_sym, is_open(root));
    // An open sidebar can be closed whatever its tabs allow, so next_tab() is only asked when it
    // is closed. The drawer is tested first because next_tab() reads from it.
    return root->drawer && (is_open(root) || next_tab(root));
}

std::span<const ViewCommand> sidebar_commands() {
    // Static, since the span that is returned points into it. Each tab has its own instance of the
    // templates, so the functions needn't work out the tab from the command's name.
    static const ViewCommand rows[] = {
        {"sidebar", toggle_sidebar, can_toggle_sidebar},
        {"dialog", toggle_tab<INSPECTOR_TAB>, can_show_tab<INSPECTOR_TAB>},
        {"sidebarreference", toggle_tab<REFERENCE_TAB>, can_show_tab<REFERENCE_TAB>},
        {"sidebarconsole", toggle_tab<CONSOLE_TAB>, can_show_tab<CONSOLE_TAB>},
        {"lessonbrowser", toggle_tab<LESSONS_TAB>, can_show_tab<LESSONS_TAB>},
        {"sidebarsnapshots", toggle_tab<SNAPSHOTS_TAB>, can_show_tab<SNAPSHOTS_TAB>},
        {"sidebarmappings", toggle_tab<MAPPINGS_TAB>, can_show_tab<MAPPINGS_TAB>},
        {"sidebarsearch", toggle_tab<SEARCH_TAB>, can_show_tab<SEARCH_TAB>},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
