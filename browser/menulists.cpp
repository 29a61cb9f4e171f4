/*
 * Fills two menus from folders, one with examples and one with preference editors, and opens the
 * file behind a chosen entry. Enumerating a folder refills a table kept for that menu, and the
 * functions that take an entry look it up there, so a choice does nothing until its menu has been
 * enumerated. A folder is searched for until it is found and then kept, while the tables are made
 * anew for each enumeration.
 */
#include "browser/menulists.h"

#include "files/loading/startupfiles.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "ui/menus/enumeration.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/hashtab.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"

#include <cstring>

static t_pathid s_examples, s_editors; // folders
static _hashtab *s_examplefiles, *s_editorfiles;

// Starting from an empty table keeps entries of an earlier enumeration from being found.
static void renew(_hashtab*& table) {
    if (table)
        object_free(table);
    table = hashtab_new(0);
}

constexpr uint32_t folder_type = filetype("fold");

long examples_filter(uint32_t type, const char* name) {
    if (type == folder_type)
        return !strcmp(name, "lib");
    // A name is kept when one of the three suffixes occurs anywhere in it: "a.zubpat" gives 0,
    // "a.txt" gives 1.
    return !strstr(name, ".zubpat") && !strstr(name, ".zubhelp") && !strstr(name, ".kdev");
}

void examples_enumerate(t_jmenu* menu, _jcommand* command) {
    if (!s_examples && !(s_examples = path_examplesfolder()))
        return;
    renew(s_examplefiles);
    jmenu_clearenums(menu, command);
    jmenu_enumerate_path_ext(menu, command, s_examples, ENUMERATE_SUBFOLDERS | ENUMERATE_NOSUFFIX,
                             (jmenu_filter)examples_filter, (jmenu_filter)examples_filter,
                             TYPELIST_PATCHERS, s_examplefiles, 0, nullptr);
}

void examples_openfile(const char* name, short folder) {
    void* const patcher = onecopy_fileload(name, folder);
    if (!jpatcher_is_patcher(patcher))
        return;
    if (void* const view = object_attr_getobj(patcher, "firstview"_sym))
        object_attr_setchar(view, "listwindow"_sym, 0);
}

void examples_fromcmd(long item) {
    uint32_t type;
    char name[FILE_NAME_SIZE];
    short folder;
    // The lookup gives 0 when it finds the entry; only then are name and folder used.
    if (s_examplefiles &&
        !jmenu_enumerate_getfile(s_examplefiles, item, &type, name, &folder, nullptr))
        examples_openfile(name, folder);
}

void examples_fromname(const char* entry) {
    uint32_t type;
    char name[FILE_NAME_SIZE];
    short folder;
    if (s_examplefiles &&
        !jmenu_enumerate_getfilebyname(s_examplefiles, entry, &type, name, &folder, nullptr))
        examples_openfile(name, folder);
}

long prefeditors_filter(uint32_t, const char* name) {
    return strstr(name, "Audio Status") ? -1 : 0;
}

void prefeditors_enumerate(t_jmenu* menu, _jcommand* command) {
    char name[FILE_NAME_SIZE] = "preference-editors";
    // A result other than 0 means not found. The folder then stays 0, so the next call searches
    // again.
    if (!s_editors && nameinpath(name, &s_editors))
        s_editors = 0;
    if (!s_editors)
        return;
    renew(s_editorfiles);
    jmenu_enumerate_path(menu, command, s_editors, ENUMERATE_NOSUFFIX | ENUMERATE_DOTS,
                         (jmenu_filter)prefeditors_filter, TYPELIST_PATCHERS, s_editorfiles,
                         nullptr);
}

void prefeditors_fromcmd(long item) {
    post("prefeditors_fromcmd cmd %lx", item);
    uint32_t type;
    char name[FILE_NAME_SIZE];
    short folder;
    if (s_editorfiles &&
        !jmenu_enumerate_getfile(s_editorfiles, item, &type, name, &folder, nullptr))
        onecopy_fileload(name, folder);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
