/*
 * Sets up the interface at start-up: finds the folder "interfaces", reads commands and menus from
 * its JSON file, then prepares keys and colour themes. Without the folder, only the symbol for
 * g_zub_snaptogrid is bound.
 */
#include "app/interfacefolder.h"

#include "app/keycommands.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "objects/builtin.h"
#include "ui/dialogs/jdialog.h"
#include "ui/windows/jclue.h"
#include "zub/jcolor.h"
#include "zub/menu.h"
#include "zub/path.h"
#include "zub/post.h"

long g_zub_snaptogrid;

void interface_init() {
    "g_zub_snaptogrid"_sym->thing = &g_zub_snaptogrid;
    t_pathid folder = 0;
    if (path_sysnameinpath("interfaces", &folder)) {
        cpost("no interfaces folder, you are in serious trouble!\n");
        return;
    }
    jdialog_publish();
    jmenu_init();
    jmenu_interface_fromfile("zubinterface.json", folder);
    // These three get fixed numbers made from four letters, once the file has been read.
    jmenu_command_setid("quit"_sym, filetype("quit"));
    jmenu_command_setid("about"_sym, filetype("abou"));
    jmenu_command_setid("preferences"_sym, filetype("pref"));
    keycommands_fromcommands();
    themecolor_initclass();
    jcolor_initthemes(folder);
    jclue_initclass(); // whether its window opens is asked soon
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
