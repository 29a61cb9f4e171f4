// The default folder: files are looked for there first, and names without a folder mean it.
#include "files/searchpath/searchpath.h"
#include "kernel/checks.h"
#include "kernel/upcalls.h"
#include "zub/eventcontext.h"

#include <atomic>

pathlink* s_pathlist_default;

static std::atomic<t_pathid> s_default; // for other threads, which may not read the list

static void replace_default(t_pathid id, long subfolders) {
    while (s_pathlist_default)
        path_removefromlist(&s_pathlist_default, s_pathlist_default->root);
    path_build(&s_pathlist_default, id, subfolders);
    s_default = s_pathlist_default ? s_pathlist_default->id : (t_pathid)0;
}

long path_defaultisfixed() {
    main_thread_only();
    for (const eventcontext* each = eventcontext_get(); each; each = each->previous)
        if (each->eventclass == EVENTCONTEXT_STARTUP)
            return 1;
    return g_upcalls.event_getproject(nullptr) != nullptr;
}

void path_setdefault(t_pathid id, long subfolders) {
    if (id < 0 && !path_defaultisfixed())
        replace_default(id, subfolders);
}

void path_restoredefault(t_pathid id) {
    if (id < 0)
        replace_default(id, 0);
}

t_pathid path_getdefault() {
    return s_default;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
