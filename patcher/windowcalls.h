// What patchers and packages ask of views, menus and windows, which stand above them. The neutral
// defaults are right where there are none; start-up puts the real functions in
// (`app/windowcalls.cpp`).
//
// Call an entry without checking it: none is ever null. What leads back to patchers goes through
// here, or neither could be understood or tested without the other. Main thread.
#pragma once

#include "kernel/upcalls.h"
#include "zub/geometry.h"

struct FileStamp;
struct outlet;
struct t_jgraphics;
struct t_jmenu;
struct t_jsurface;
typedef struct _jbox _jbox;
struct _jboxgroup;
struct _dictionary;
typedef struct _jpatchline _jpatchline;
struct _project;

struct window_calls {
    // A patcher's views.

    t_jgraphics* (*patcherview_get_jgraphics)(void* view) = neutral(); // null while none is painted
    void (*patcherview_getsaverect)(void* view, _rect* rect) = neutral();
    long (*patcherview_showtab)(void* view); // by default -1: it is no tab
    void (*patcherview_update_jpatcher_toolbars_unpinned_last_save_attr)(void* view) = neutral();
    t_jsurface* (*patcherview_getexportimagesurface_ex)(void* view, long dpi, long count,
                                                        void** boxes, long, long,
                                                        const _rect* area) = neutral();
    long (*jbox_is_selected_in_view)(_jbox* box, void* view) = neutral();
    void (*patcherview_addboxestoselection)(void* view, long count, atom* atoms) = neutral();
    void (*patcherview_addlinestoselection)(void* view, long count, atom* atoms) = neutral();

    // Views in boxes: see jboxview.h.

    void* (*jboxview_find_containedview)(_jbox* box, void* view) = neutral();
    void (*jboxview_hittest)(_jbox* box, void* view, int32_t* result, _jbox** subbox,
                             int64_t* index, double x, double y); // by default the result is 0
    void (*jboxview_internal_newpatcherview)(_jbox* box, void* view) = neutral();
    void (*jboxview_freepatcherview)(_jbox* box, void* view) = neutral();
    void (*jboxview_clearsizecache)(_jbox* box) = neutral();

    // The outline of a group of boxes in a view.

    void* (*boxgroupcomponent_new)(void* view, _jboxgroup* group, long count,
                                   const atom* boxes) = neutral();
    void (*boxgroupcomponent_free)(void* component) = neutral();
    void (*boxgroupcomponent_setboxes)(void* component, long count, const atom* boxes) = neutral();
    void (*boxgroupcomponent_setselected)(void* component, long selected) = neutral();
    void (*boxgroupcomponent_show)(void* component) = neutral();
    void (*boxgroupcomponent_fade)(void* component) = neutral();
    void* (*boxgroupcomponent_getpatcherview)(void* component) = neutral();

    // Watchpoints on cords.

    void* (*wiretap_new)(struct outlet* outlet, void* source, void* destination, void* target,
                         void* patcher, _jpatchline* line, long id, long flags) = neutral();
    void (*wiretap_connect)(void* x, struct outlet* outlet, void* source, void* destination,
                            void* target) = neutral();

    // Menus, toolbars and dialogs.

    symbol* (*jcommand_getlabel)(symbol* command) = neutral();
    symbol* (*jmenu_getlabel)(symbol* menu) = neutral();
    void (*jmenu_command_invalidate)(symbol* command, t_jmenu* menu, void* target) = neutral();
    long (*jmenu_command_setstate)(symbol* command, long state) = neutral();
    long (*jtoolbar_lookup_flags)(symbol* id, long* flags) = neutral(); // 0: there is none
    long (*jdialog_showtext)(const char* message, const char* text, long flags,
                             const char** typed) = neutral();
    // How far a long task is: see ui/dialogs/progress.h.
    void* (*progress_new)(const char* title) = neutral();
    long (*progress_update)(void* x, double done, const char* what); // by default 1: go on
    void (*progress_free)(void* x) = neutral();

    // Of the file in a text editor, as it was read or written last. By default null.
    FileStamp* (*jed_filestamp)(object* editor) = neutral();

    // A project's window, and what packages ask of the browser.

    void (*project_vis)(_project* x) = neutral(); // makes it when there is none
    void (*project_unvis)(_project* x) = neutral();
    void (*project_resized)(_project* x) = neutral();
    void (*project_show_searchpaths)(_project* x) = neutral();
    void (*project_add_existingfile)(_project* x) = neutral();
    void (*project_duplicate)(_project* x) = neutral(); // asks for a name
    void (*lessonbrowser_harvestlessons)() = neutral(); // looks for all lessons again
    long (*unibrowser_search_dosearch)(const char* text, _dictionary* result); // by default -1
};

extern window_calls g_windows;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
