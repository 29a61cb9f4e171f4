#include "packages/editedfiles.h"

#include "files/paths/diskname.h"
#include "files/paths/listedfolder.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/openeditors.h"
#include "patcher/views/openwindows.h"
#include "platform/desktop.h"
#include "zub/attr.h"
#include "zub/object_attr.h"
#include "zub/quit.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>

std::set<std::string> files_inwindows() {
    std::set<std::string> paths;
    for (const shownfile& each : files_shown())
        paths.insert(each.path);
    return paths;
}

std::set<std::string> files_ineditors() {
    std::set<std::string> paths;
    for (const shownfile& each : files_shown())
        if (!object_attr_get(each.document, "patcher"_sym))
            paths.insert(each.path);
    return paths;
}

static std::vector<shownfile> edited(const std::function<bool(const std::string&)>& concerned) {
    std::vector<shownfile> all;
    std::set<std::string> paths;
    for (const shownfile& each : files_shown())
        if (object_attr_getchar(each.document, "dirty"_sym) && concerned(each.path) &&
            paths.insert(each.path).second) // several windows may show one file
            all.push_back(each);
    return all;
}

static void* patcher_in(const shownfile& file) {
    return object_attr_get(file.document, "patcher"_sym)
               ? object_attr_getobj(file.document, "patcher"_sym)
               : nullptr;
}

// What is still being typed in the text windows of their objects may be their only edits, and they
// may have no window, as parts of another file, which may not be concerned.
static void take_typed(const std::function<bool(const std::string&)>& concerned) {
    std::set<symbol*> patchers; // by their ids: taking it may free others
    patcher_inwindow([&](_jpatcher* x, void*) {
        patchers.insert(jpatcher_patcherid(x));
        return false;
    });
    const auto is_concerned = [&](const _jpatcher* x) {
        return x->path < 0 && concerned(disk_join(diskfolder((t_pathid)x->path).path,
                                                  disk_name(x->filename->name)));
    };
    for (symbol* const each : patchers)
        if (_jpatcher* const patcher = jpatcher_frompatcherid(each))
            openeditors_showedits(patcher, is_concerned);
}

bool save_editedfiles(const std::function<bool(const std::string&)>& concerned) {
    take_typed(concerned);
    std::vector<shownfile> files = edited(concerned);
    if (files.empty())
        return true;
    std::string names;
    for (const shownfile& each : files)
        names += (names.empty() ? "" : "\n") + each.path.substr(each.path.rfind('/') + 1);
    const long answer = g_desktop.advise(
        nullptr, str_tr("Save the changes first? Files go in as they are on disk."), names.c_str(),
        str_tr("Save"), str_tr("Cancel"), str_tr("Don't Save"), 1, 1, 1);
    if (answer != ADVISE_FIRST)
        return answer == ADVISE_THIRD;
    // Saving may open and close others. Where two have edits for one file, the second one asks.
    std::set<const void*> saved;
    while (!(files = edited(concerned)).empty()) {
        void* const patcher = patcher_in(files.front());
        if (!saved.insert(patcher ? patcher : files.front().document).second ||
            object_method(files.front().window, "save"_sym))
            return false;
    }
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
