// Files or folders were moved: the patcher finds its own file again, and its boxes find theirs.

#include "patcher/saving/movedfiles.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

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
