// Gives patchers and packages the functions of views, menus and windows that they call.
#include "patcher/windowcalls.h"

#include "app/startup.h"
#include "browser/lessons.h"
#include "browser/search.h"
#include "packages/projects/records.h"
#include "patcher/boxes/jboxview.h"
#include "ui/dialogs/jdialog.h"
#include "ui/dialogs/progress.h"
#include "ui/editors/jed_record.h"
#include "ui/toolbars/jtoolbar.h"
#include "ui/viewers/wiretap.h"
#include "view/boxes/BoxGroupComponent.h"
#include "view/patcherview.h"
#include "zub/menu.h"

// Lets the patcher layer call upward through g_windows, so that it needs none of the headers
// included here. Until this has run, the slots hold whatever g_windows began with, so it belongs
// before the first call through the table. One entry isn't a plain function: jed_filestamp is a
// lambda that casts the object to jed and returns the address of its `stamp`. It copies nothing,
// so the pointer is good as long as the editor lives, and the object passed must really be a jed.
void fill_windowcalls() {
    // The whole table is assigned at once: a member that isn't named here is reset to its default,
    // even if something else filled it before. C++ wants designated initializers in the order in
    // which the struct declares its members, so a new entry has to stand at the same place in
    // both.
    g_windows = {
        .patcherview_get_jgraphics = patcherview_get_jgraphics,
        .patcherview_getsaverect = patcherview_getsaverect,
        .patcherview_showtab = patcherview_showtab,
        .patcherview_update_jpatcher_toolbars_unpinned_last_save_attr =
            patcherview_update_jpatcher_toolbars_unpinned_last_save_attr,
        .patcherview_getexportimagesurface_ex = patcherview_getexportimagesurface_ex,
        .jbox_is_selected_in_view = jbox_is_selected_in_view,
        .patcherview_addboxestoselection = patcherview_addboxestoselection,
        .patcherview_addlinestoselection = patcherview_addlinestoselection,
        .jboxview_find_containedview = jboxview_find_containedview,
        .jboxview_hittest = jboxview_hittest,
        .jboxview_internal_newpatcherview = jboxview_internal_newpatcherview,
        .jboxview_freepatcherview = jboxview_freepatcherview,
        .jboxview_clearsizecache = jboxview_clearsizecache,
        .boxgroupcomponent_new = boxgroupcomponent_new,
        .boxgroupcomponent_free = boxgroupcomponent_free,
        .boxgroupcomponent_setboxes = boxgroupcomponent_setboxes,
        .boxgroupcomponent_setselected = boxgroupcomponent_setselected,
        .boxgroupcomponent_show = boxgroupcomponent_show,
        .boxgroupcomponent_fade = boxgroupcomponent_fade,
        .boxgroupcomponent_getpatcherview = boxgroupcomponent_getpatcherview,
        .wiretap_new = wiretap_new,
        .wiretap_connect = wiretap_connect,
        .jcommand_getlabel = jcommand_getlabel,
        .jmenu_getlabel = jmenu_getlabel,
        .jmenu_command_invalidate = jmenu_command_invalidate,
        .jmenu_command_setstate = jmenu_command_setstate,
        .jtoolbar_lookup_flags = jtoolbar_lookup_flags,
        .jdialog_showtext = jdialog_showtext,
        .progress_new = progress_new,
        .progress_update = progress_update,
        .progress_free = progress_free,
        .jed_filestamp = [](object* editor) { return &((jed*)editor)->stamp; },
        .project_vis = project_vis,
        .project_unvis = project_unvis,
        .project_resized = project_resized,
        .project_show_searchpaths = project_show_searchpaths,
        .project_add_existingfile = project_add_existingfile,
        .project_duplicate = project_duplicate,
        .lessonbrowser_harvestlessons = lessonbrowser_harvestlessons,
        .unibrowser_search_dosearch = unibrowser_search_dosearch,
    };
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
