// The pictures of file kinds, from the folder "fileicons" of the program's interface.

#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/filekind.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/quit.h"

#include <string>
#include <unordered_map>

// One loaded picture. It holds a reference to its surface from filekind_ui_new until
// filekind_ui_free gives it back.
struct filekind_ui {
    object ob;
    t_jsurface* surface;
};

static zubclass* s_class;
static t_pathid s_folder;                                  // 0 when there is none
static std::unordered_map<symbol*, filekind_ui*>* s_icons; // by kind; null before first use

void filekind_ui_initclass() {
    if (s_class)
        return;
    s_class = class_new("filekind_ui", (method)filekind_ui_new, (method)filekind_ui_free,
                        sizeof(filekind_ui), nullptr, ATYPE_SYM, 0);
    class_register("nobox"_sym, s_class);
    t_pathid interfaces = 0;
    // These path calls answer 0 on success. path_getpath is asked only when path_nameinpath fails,
    // and s_folder goes back to 0 when neither finds the folder, so later code need test nothing
    // else.
    if (path_sysnameinpath("interfaces", &interfaces) ||
        (path_nameinpath("fileicons", interfaces, &s_folder) &&
         path_getpath(interfaces, "fileicons", &s_folder)))
        s_folder = 0;
}

filekind_ui* filekind_ui_new(symbol* kind) {
    filekind_ui_initclass();
    symbol* file = filekind_geticonfileforname(kind);
    t_jsurface* surface = file && s_folder
                              ? jgraphics_image_surface_create_referenced(file->name, s_folder)
                              : nullptr;
    // The icon takes over the surface. If there is no memory for the object, the surface is
    // released here, as nobody else would do it.
    auto* icon = surface ? (filekind_ui*)object_alloc(s_class) : nullptr;
    if (icon)
        icon->surface = surface;
    else if (surface)
        jgraphics_surface_destroy(surface);
    return icon;
}

void filekind_ui_free(filekind_ui* icon) {
    jgraphics_surface_destroy(icon->surface);
}

void filekind_ui_shutdown() {
    if (!s_icons)
        return;
    // Callers keep their pictures, because filekind_nametoicon gave them references of their own.
    for (const auto& [kind, icon] : *s_icons)
        object_free(icon);
    delete s_icons;
    s_icons = nullptr;
}

t_jsurface* filekind_nametoicon(symbol* kind) {
    filekind_ui_initclass();
    if (!s_icons) {
        s_icons = new std::unordered_map<symbol*, filekind_ui*>;
        quittask_install((method)filekind_ui_shutdown, nullptr);
    }
    if (kind) {
        auto known = s_icons->find(kind);
        // A kind without an icon is not stored, so the next call looks for it again.
        if (known == s_icons->end())
            if (filekind_ui* icon = filekind_ui_new(kind))
                known = s_icons->emplace(kind, icon).first;
        if (known != s_icons->end())
            return jgraphics_surface_reference(known->second->surface);
    }
    // A kind "text" leads to "text_icon.png", and null to "bogus_icon.png". This surface stays out
    // of the table and is read from the file at each call.
    const std::string file = std::string(kind ? kind->name : "bogus") + "_icon.png";
    return s_folder && path_exists(s_folder, file.c_str())
               ? jgraphics_image_surface_create_from_file(file.c_str(), s_folder)
               : nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
