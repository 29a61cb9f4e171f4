/*
 * Starts the core's object, window and menu classes, then reads the interface description and, on
 * request, a theme, from paths relative to the working directory.
 */
#include "tests/ui/support/interface.h"

#include "app/zubobject.h"
#include "files/paths/pathobject.h"
#include "ui/menus/interfacefile.h"
#include "ui/userinterface.h"
#include "zub/jcolor.h"
#include "zub/menu.h"
#include "zub/path.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <utility>

namespace fs = std::filesystem;

void read_interface() {
    // Set before the work is done: after a failed read, later callers return at once and only the
    // first test reports it.
    static bool read;
    if (std::exchange(read, true))
        return;
    m_obj_init();
    jwind_initclass();
    jmenu_init();
    char pathname[PATH_NAME_SIZE], name[FILE_NAME_SIZE];
    t_pathid id = 0;
    const std::string file = fs::absolute("resources/interfaces/zubinterface.json").string();
    // A failed ASSERT leaves only this function, so the test that called it goes on without the
    // interface.
    ASSERT_EQ(path_fromabsolutesystempath(file.c_str(), pathname), 0);
    ASSERT_EQ(path_frompathname(pathname, &id, name), 0);
    path_setdefault(id, 0); // where the icons are, also for boxes of patchers, which change this
    path_addpath(id, 0, 0);
    g_zub_use_slow_but_complete_searching = 1; // nothing is cached here
    ASSERT_EQ(jmenu_interface_fromjsonfile(name, id), 0);
}

void load_theme(const char* name) {
    const std::string folder = fs::absolute("resources/interfaces/themes").string();
    ASSERT_EQ(jcolor_loadtheme(name, pathid_fromdiskpath(folder), 0), 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
