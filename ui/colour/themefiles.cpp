/*
 * Finds the program's interface folder and the themes folder inside it, and fills a menu from
 * both.
 */
#include "ui/colour/themefiles.h"

#include "files/types/filetype.h"
#include "zub/menu.h"

static t_pathid interfaces_folder() {
    t_pathid folder = 0;
    return path_sysnameinpath("interfaces", &folder) ? t_pathid(0) : folder;
}

t_pathid coloreditor_savefolder() {
    const t_pathid interfaces = interfaces_folder();
    t_pathid folder = 0;
    // Without the outer folder there is nothing to look in, so path_getpath isn't called.
    return !interfaces || path_getpath(interfaces, "themes", &folder) ? t_pathid(0) : folder;
}

void coloreditor_listcolorfiles(t_jmenu* menu, _jcommand* command) {
    // Cleared once, before the loop, because the files of both folders are appended.
    jmenu_clearenums(menu, command);
    for (const t_pathid folder : {interfaces_folder(), coloreditor_savefolder()})
        if (folder)
            jmenu_enumerate_path(
                menu, command, folder, ENUMERATE_NOSUFFIX | ENUMERATE_APPEND,
                [](uint32_t type, const char*, short) -> long { return type != filetype("zbCT"); },
                0, nullptr, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
