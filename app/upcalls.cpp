// Gives the lower layers the functions of this one that they call.
#include "kernel/upcalls.h"

#include "app/overdrive.h"
#include "app/quit.h"
#include "app/startup.h"
#include "browser/lessons/lesson.h"
#include "browser/search/filedatabase.h"
#include "kernel/checks.h"
#include "packages/packages.h"
#include "ui/editors/jed.h"
#include "zub/filedialog.h"
#include "zub/keys.h"
#include "zub/preferences.h"
#include "zub/quit.h"
#include "zub/refpage.h"
#include "zub/translation.h"

// Fills g_upcalls, the table of function pointers by which the kernel reaches up into this layer
// without including its headers. A slot takes a function as it is, or a lambda without captures
// where the arguments or the result differ.
void fill_upcalls() {
    main_thread_only();
    g_upcalls.gensym_tr = gensym_tr;
    g_upcalls.str_tr = str_tr;
    g_upcalls.localize_lookupstring = localize_lookupstring;
    // The text goes in as an argument of "%s", not as the format: a percent sign in it, as in "50%
    // done", is printed as it stands.
    g_upcalls.ouchstring = [](const char* text) { ouchstring("%s", text); };
    g_upcalls.CmdPeriodDown = CmdPeriodDown;
    g_upcalls.preferences_getlong = preferences_getlong;
    packages_fillupcalls();
    g_upcalls.zub_unlockoverdrive = zub_unlockoverdrive;
    g_upcalls.zub_askrelaunch = zub_askrelaunch;
    g_upcalls.zubdb_update_setready = [] { zubdb_update_setready(1); };
    g_upcalls.zubdb_addfolder = zubdb_addfolder;
    // The lambda answers 0 whatever zubdb_removefolder does.
    g_upcalls.zubdb_removefolder = [](short folder) {
        zubdb_removefolder(folder);
        return 0L;
    };
    g_upcalls.zubdb_enablenotifications = zubdb_enablenotifications;
    g_upcalls.zubdb_pathname_conform = zubdb_pathname_conform;
    g_upcalls.object_refpage_get_class_info_fromclassname =
        object_refpage_get_class_info_fromclassname;
    g_upcalls.jed_openfile = jed_openfile;
    g_upcalls.lesson_open = lesson_open;
    g_upcalls.jed_binbuf = jed_binbuf;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
