// Messages of the object "zub" that change the colours of everything.
#include "app/commands.h"
#include "app/menucommands.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/folders.h"
#include "ui/colour/themefiles.h"
#include "zub/atom.h"
#include "zub/filedialog.h"
#include "zub/filekind.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/style.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>

// The palette has 16 bits for each part, messages have 8.

static void zub_boxcolor(void*, long index, long red, long green, long blue, long save) {
    // Indexes outside 1 to 15 are ignored without a message.
    if (index < 1 || index > 15)
        return;
    // The 8 bits become the upper half of the 16: 255 turns into 65280, and zub_getboxcolor gets
    // 255 back by shifting right by 8.
    const uint16_t rgb[] = {uint16_t(red * 256), uint16_t(green * 256), uint16_t(blue * 256)};
    boxcolor_setcolor(index, rgb, save != 0);
}

static void zub_getboxcolor(void*, long index, symbol* receiver) {
    // The answer goes to the object bound to the receiver's name; without one there is nobody to
    // tell.
    if (index > 15 || !receiver->thing)
        return;
    // Zeroed, so that the answer is black if the call leaves the array untouched.
    uint16_t rgb[3] = {};
    box_getcolor(nullptr, index, rgb);
    atom atoms[3];
    for (int i = 0; i < 3; ++i)
        atom_setlong(atoms + i, rgb[i] >> 8);
    typedmess(receiver->thing, "list"_sym, 3, atoms);
}

static void zub_setcolor(void*, symbol*, long count, atom* atoms) {
    // Takes a colour's name and its four parts, and nothing else: a list of another length is
    // ignored.
    if (count != 5 || atoms[0].type != ATYPE_SYM)
        return;
    _jrgba color;
    atoms_to_jrgba(4, atoms + 1, &color);
    jcolor_setcolor(atoms[0].value.as_sym, &color, nullptr);
}

static void zub_setdefaultstylecolor(void*, symbol*, long count, atom* atoms) {
    // The first atom names the value to set, the rest are its contents. A name alone passes on a
    // count of 0.
    if (count > 0)
        style_setdefaultvalue(atom_getsym(atoms), count - 1, atoms + 1);
}

static void zub_resetdefaultstyle(void*, symbol*, long, atom*) {
    style_resetdefault();
}

static void zub_savetheme(void*, symbol*, long count, atom* atoms) {
    char name[PATH_NAME_SIZE] = "default.zubtheme";
    t_pathid folder = 0;
    if (count > 0 && atoms[0].type == ATYPE_SYM) {
        const char* const given = atoms[0].value.as_sym->name;
        // Nonzero means that the name couldn't be resolved to a folder. The text is then copied
        // anew, as the failed call may have changed the buffer, and folder 0 leads to the colour
        // editor's folder below.
        if (path_frompotentialpathname(given, &folder, name)) {
            snprintf(name, sizeof name, "%s", given);
            folder = 0;
        }
    } else {
        uint32_t type = 0, types[] = {filetype("zbCT")};
        // Nonzero when the user cancels: nothing is saved.
        if (saveasdialog_extended(name, &folder, &type, types, 1))
            return;
    }
    jcolor_savetheme(name, folder ? folder : coloreditor_savefolder(), JCOLOR_STYLEDEFAULTS);
}

static void refresh(void* x, symbol*, long, atom*) {
    zub_refreshall();
    object_attr_touch(x, "colortheme"_sym); // web pages have its colours, too
}

// Without a name the default theme is loaded. The colour editor's folder comes first, then the
// "themes" folders of the packages, until one load returns 0.
static void zub_loadtheme(void* x, symbol*, long count, atom* atoms) {
    symbol* name = count > 0 ? atom_getsym(atoms) : ps_;
    if (name == ps_)
        name = "default.zubtheme"_sym;
    if (jcolor_loadtheme(name->name, coloreditor_savefolder(), JCOLOR_STYLEDEFAULTS)) {
        for (const t_pathid folder : package_folders("interfaces", 0)) {
            t_pathid themes = 0;
            // The order matters: themes is valid only once path_getpath has returned 0. A file
            // that exists but fails to load doesn't end the search.
            if (!path_getpath(folder, "themes", &themes) && path_exists(themes, name->name) &&
                !jcolor_loadtheme(name->name, themes, JCOLOR_STYLEDEFAULTS))
                break;
        }
    }
    // Asked for in any case, also when no folder had a theme that loads.
    defer(x, (method)refresh, nullptr, 0, nullptr);
}

static void zub_listcolorfiles(void*, t_jmenu* menu, _jcommand* command) {
    coloreditor_listcolorfiles(menu, command);
}

std::span<const command> appearance_commands() {
    // Static, because the returned span points into the table. Rows wrapped in on_mainthread take
    // free argument lists; the others are called directly with the types given here.
    static const command rows[] = {
        {"boxcolor",
         (method)zub_boxcolor,
         {ATYPE_LONG, ATYPE_LONG, ATYPE_LONG, ATYPE_LONG, ATYPE_LONG}},
        {"getboxcolor", (method)zub_getboxcolor, {ATYPE_LONG, ATYPE_SYM}},
        {"setcolor", (method)on_mainthread<zub_setcolor>, {ATYPE_GIMME}},
        {"setdefaultstylecolor", (method)on_mainthread<zub_setdefaultstylecolor>, {ATYPE_GIMME}},
        {"resetdefaultstyle", (method)on_mainthread<zub_resetdefaultstyle>, {ATYPE_GIMME}},
        {"savetheme", (method)on_mainthread<zub_savetheme>, {ATYPE_GIMME}},
        {"loadtheme", (method)on_mainthread<zub_loadtheme>, {ATYPE_GIMME}},
        {"listcolorfiles", (method)zub_listcolorfiles, {ATYPE_CANT}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
