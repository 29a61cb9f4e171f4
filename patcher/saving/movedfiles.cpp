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
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstring>
#include <fstream>
#include <iterator>
#include <set>
#include <string>
#include <utility>

// 0 when there is such a patcher.
static long locate(const char* filename, t_pathid* folder) {
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, filename, sizeof(name));
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    return locatefile_extended(name, folder, &type, types, count);
}

static bool is_found(const char* filename) {
    t_pathid folder = 0;
    return !locate(filename, &folder);
}

void warn_unlessfound(_jbox* box, const char* filename) {
    if (!is_found(filename))
        object_warn((object*)box, format_tr("%s: patcher is not in the search path"), filename);
}

// Its text may begin with the whole name of the file.
static bool names_place(const _jbox* box) {
    const atombuf* const text = box->text;
    const char* const word = text && text->count && text->atoms->type == ATYPE_SYM
                                 ? text->atoms->value.as_sym->name
                                 : "";
    return strchr(word, '/') && is_found(word);
}

static long add_part(const _jpatcher* inner, std::vector<Part>* all) {
    if (!inner->path || inner->filename == ps_)
        return 0;
    if (inner->path < 0 && inner->box && !names_place(inner->box))
        all->push_back({(t_pathid)inner->path, inner->filename, inner->box});
    return 1; // it finds its own files
}

std::vector<Part> parts_of(_jpatcher* x) {
    std::vector<Part> all;
    for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next) {
        atom box;
        atom_setobj(&box, e->thing);
        const std::vector<Part> inside = parts_of(1, &box);
        all.insert(all.end(), inside.begin(), inside.end());
    }
    return all;
}

std::vector<Part> parts_of(long count, const atom* boxes) {
    std::vector<Part> all;
    for (long i = 0; i < count; ++i) {
        void* const held = jbox_get_object((_jbox*)atom_getobj(boxes + i));
        if (jpatcher_is_patcher(held))
            jpatcher_traverse_flags(held, (method)add_part, &all, nullptr, PT_PRUNE);
    }
    return all;
}

static std::string content_of(const char* systempath) {
    std::ifstream file(systempath, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void parts_stayfindable(const std::vector<Part>& parts, t_pathid folder) {
    const t_pathid before = path_getdefault();
    path_setdefault(folder, 0); // which is searched, too
    std::set<symbol*> names;
    for (const Part& part : parts) {
        if (!names.insert(part.name).second)
            continue;
        char own[PATH_NAME_SIZE], other[PATH_NAME_SIZE];
        t_pathid found = 0;
        if (locate(part.name->name, &found)) {
            if (!path_topathname(part.folder, part.name->name, own) && path_addfile(own))
                warn_unlessfound(part.box, part.name->name);
        } else if (found != part.folder &&
                   !path_toabsolutesystempath(part.folder, part.name->name, own) &&
                   !path_toabsolutesystempath(found, part.name->name, other) &&
                   content_of(own) != content_of(other)) {
            object_warn((object*)part.box, format_tr("%s: another file of that name is found: %s"),
                        part.name->name, other);
        }
    }
    path_restoredefault(before);
}

// Making a box anew may free any other.
void boxes_lookagain(_jpatcher* x) {
    std::vector<std::pair<symbol*, symbol*>> missing; // ids of patchers and boxes
    const auto collect = +[](const _jpatcher* inner, decltype(missing)* all) -> long {
        if (inner->path && inner->box)
            return 1; // it finds its own files
        for (const linklistelem* e = inner->boxes ? inner->boxes->head : nullptr; e; e = e->next)
            if (const auto* const box = (const _jbox*)e->thing;
                box->bogus && object_classname((void*)box) == "newobj"_sym)
                all->emplace_back(inner->patcherid, box->id);
        return 0;
    };
    jpatcher_traverse_flags(x, (method)collect, &missing, nullptr, PT_PRUNE);
    const t_pathid before = path_getdefault();
    path_setdefault((t_pathid)jpatcher_get_toppatcher(x)->path, 0);
    for (const auto& [patcherid, id] : missing) {
        void* const patcher = jpatcher_frompatcherid(patcherid);
        auto* const box = patcher ? (_jbox*)jpatcher_getboxfromid(patcher, id) : nullptr;
        symbol* const name =
            box && box->text && box->text->count ? atom_getsym(box->text->atoms) : ps_;
        if (name != ps_ && (is_found(name->name) || class_findbyname_casefree("box"_sym, name)))
            object_method(box, "pupdate"_sym, nullptr);
    }
    path_restoredefault(before);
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
