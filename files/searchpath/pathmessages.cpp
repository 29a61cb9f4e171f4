// What the object "zub" answers about folders and names, for those who look why a file isn't found.
#include "files/paths/diskname.h"
#include "files/searchpath/searchpath.h"
#include "kernel/checks.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

// Either step may fail, looking up the name or turning its folder into text, and both answer with
// a nonzero value. The second isn't tried after the first has failed, so id is only used once it
// has been filled.
void path_printnamed(const char* name) {
    t_pathid id = 0;
    char pathname[PATH_NAME_SIZE];
    if (path_sysnameinpath(name, &id) || path_topathname(id, nullptr, pathname))
        post(" <no named path>");
    else
        post(" %s", pathname);
}

void zub_setactionpath(void*, symbol*) {
    main_thread_only();
}

void zub_sendapppath(void*, symbol* receiver) {
    char pathname[PATH_NAME_SIZE];
    // With no object bound to the receiver's symbol nobody could take the answer, so no path is
    // built.
    if (!receiver->thing || path_topathname(path_getapppath(), nullptr, pathname))
        return;
    path_finalseparator(pathname, PATH_STYLE_SLASH);
    // The path itself is the message's selector, and there are no arguments.
    typedmess(receiver->thing, gensym(pathname), 0, nullptr);
}

void zub_pathtest(void*, symbol* name, long) {
    main_thread_only();
    char found[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE];
    copy_pathname(found, name->name);
    t_pathid id = 0;
    const long result = path_resolvefile(found, 0, &id);
    post("result is %ld", result);
    if (!result && !path_topathname(id, found, pathname))
        post("filename is %s and vol is %d", pathname, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
