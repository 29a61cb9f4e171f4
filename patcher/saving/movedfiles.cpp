// Files or folders were moved: the patcher finds its own file again, and its boxes find theirs.

#include "patcher/saving/movedfiles.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <set>

static bool is_found(const char* filename) {
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, filename, sizeof(name));
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    t_pathid folder = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    return !locatefile_extended(name, &folder, &type, types, count);
}

void warn_unlessfound(_jbox* box, const char* filename) {
    if (!is_found(filename))
        object_warn((object*)box, format_tr("%s: patcher is not in the search path"), filename);
}

// Its text may begin with the whole name of the file.
static bool names_place(const _jbox* box) {
    const atombuf* const text = box->text;
    return text && text->count && text->atoms->type == ATYPE_SYM &&
           is_found(text->atoms->value.as_sym->name);
}

void patcher_warnofmissing(_jpatcher* x, t_pathid folder) {
    const Making making(x);
    path_setdefault(folder, 0); // which is searched, too
    struct Walk {
        const _jpatcher* document;
        std::set<symbol*> names;
    } walk{x, {}};
    const auto look = +[](const _jpatcher* inner, Walk* w) -> long {
        if (inner == w->document || !inner->path || inner->filename == ps_)
            return 0;
        _jbox* const box = inner->box;
        if (inner->path < 0 && box && w->names.insert(inner->filename).second && !names_place(box))
            warn_unlessfound(box, inner->filename->name);
        return 1; // it finds its own files
    };
    jpatcher_traverse_flags(x, (method)look, &walk, nullptr, PT_PRUNE);
}

// 1 when it lies elsewhere now, and will be loaded from there.
static long jpatcher_resolvepath(_jpatcher* x, t_pathid before) {
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, x->filename->name, sizeof(name));
    t_pathid folder = 0;
    uint32_t type = 0;
    if (!*name || locatefile_extended(name, &folder, &type, nullptr, 0))
        return 0;
    jpatcher_filename(x, name, folder);
    constexpr t_pathid nowhere = 32767;
    if (folder == nowhere || folder == before)
        return 0;
    defer_low(x, (method)jpatcher_filechanged, nullptr, 0, nullptr);
    return 1;
}

static bool update(void* receiver, symbol* message) {
    const method function = zgetfn(receiver, message);
    if (function)
        function(receiver);
    return function;
}

static long jpatcher_objbox_updatepath_iterfun(void*, _jbox* box) {
    void* const held = jbox_get_object(box);
    const bool handled =
        update(box, "updatepath"_sym) || (held != box && update(held, "updatepath"_sym));
    if (update(box, "box_updatepath"_sym) || handled)
        return 0;
    // Set again, the name is looked for again.
    auto* const attribute = (symbol*)class_extra_lookup(object_class(held), "file"_sym);
    if (symbol* const name = attribute ? object_attr_getsym(held, attribute) : nullptr)
        object_attr_setsym(held, attribute, name);
    return 0;
}

static long jpatcher_updateobjectpaths(_jpatcher* x) {
    if (x->path && jpatcher_resolvepath(x, (t_pathid)x->path))
        return 1; // its boxes will be new ones
    jpatcher_iterate(x, (method)jpatcher_objbox_updatepath_iterfun, nullptr, PI_WANTBOX, nullptr);
    return 0;
}

extern "C" void jpatcher_updatepathids(_jpatcher* x) {
    jpatcher_traverse_flags(x, (method)jpatcher_updateobjectpaths, nullptr, nullptr, PT_PRUNE);
}

// They are the same files: nothing is loaded again.
static long leave_volume(_jpatcher* x, void* volume) {
    char name[PATH_NAME_SIZE];
    t_pathid found = 0;
    uint32_t type = 0;
    strncpy_zero(name, x->filename->name, sizeof name);
    if (x->path == (long)volume && !locatefile_extended(name, &found, &type, nullptr, 0))
        jpatcher_filename(x, name, found);
    jpatcher_iterate(x, (method)jpatcher_objbox_updatepath_iterfun, nullptr, PI_WANTBOX, nullptr);
    return 0;
}

void jpatcher_leavevolume(_jpatcher* x, t_pathid volume) {
    long folder = 0;
    if (x->path == volume && !object_obex_lookuplong(x, "###pluginvol###"_sym, &folder))
        jpatcher_filename(x, x->filename->name, (short)folder);
    jpatcher_traverse(x, (method)leave_volume, (void*)(long)volume, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
