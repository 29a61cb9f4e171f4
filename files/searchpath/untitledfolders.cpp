// The folders in which documents without a file write. Each has its own, so that the next one
// neither reads nor replaces what another has written.
#include "files/searchpath/untitledfolders.h"

#include "files/paths/diskname.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/objectfiles.h"
#include "zub/typedmess.h"

#include <filesystem>
#include <string>
#include <system_error>
#include <utility>

static symbol* s_next; // what the next document goes on with; or null

static std::string wanted_name(void* document) {
    const std::string name = object_attr_getsym(document, "name"_sym)->name;
    const bool usable = disk_isfilename(name) && name[0] != '.' && name.size() < 100;
    return usable ? disk_name(name) : "Untitled";
}

// One that neither a document before it has, nor another program that runs.
static symbol* make_folder(t_pathid all, void* document) {
    char place[PATH_NAME_SIZE];
    if (path_toabsolutesystempath(all, "", place))
        return nullptr;
    const std::string wanted = wanted_name(document);
    for (int i = 1;; ++i) {
        const std::string name = i > 1 ? wanted + " " + std::to_string(i) : wanted;
        std::error_code failed;
        if (std::filesystem::create_directory(std::filesystem::path(place) / name, failed))
            return gensym(system_name(name).c_str());
        if (failed && failed != std::errc::file_exists)
            return nullptr;
    }
}

symbol* untitled_foldername(void* document) {
    symbol* name = nullptr;
    if (!object_obex_lookupsym(document, "##ownfolder##"_sym, &name))
        return name;
    if (s_next)
        object_obex_storesym(document, "##ownfolder##"_sym, name = std::exchange(s_next, nullptr));
    return name;
}

void untitled_goonwith(symbol* name) {
    main_thread_only();
    s_next = name && disk_isfilename(name->name) ? name : nullptr;
}

t_pathid untitled_ownfolder(void* document, long make) {
    symbol* name = untitled_foldername(document);
    t_pathid folder = name || make ? path_userdocfolder() : (t_pathid)0;
    if (!folder)
        return 0;
    for (const char* const each : {path_userzubfoldername(), "Untitled Patchers"})
        if (make ? path_createfolder(folder, each, &folder) : path_getpath(folder, each, &folder))
            return 0;
    if (!name && (name = make_folder(folder, document))) {
        object_obex_storesym(document, "##ownfolder##"_sym, name);
        object_method(document, "notifyzubworkspacechange"_sym); // after a crash it goes on there
    }
    if (!name || (make ? path_createfolder(folder, name->name, &folder)
                       : path_getpath(folder, name->name, &folder)))
        return 0;
    return folder;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
