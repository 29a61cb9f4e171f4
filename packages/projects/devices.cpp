// Projects that live in the patcher of a device, and projects that become one.
#include "kernel/object/symbol_literal.h"
#include "packages/projects/messages.h"
#include "patcher/saving/patcherproject.h"
#include "zub/attr.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>

void* project_plugdevice(_project* x) {
    void* device = nullptr;
    if (x->devicepatcher)
        object_obex_lookup(x->devicepatcher, "##plugdevice##"_sym, &device);
    return device;
}

// Either sign is enough: a plug device of the right class, or a mark in the patcher, of which only
// the presence counts and not the value.
long project_is_device(_project* x) {
    void* marked = nullptr;
    if (!x->devicepatcher)
        return 0;
    void* const device = project_plugdevice(x);
    return (device && object_classname_compare(device, "rondoowner"_sym)) ||
           !object_obex_lookup(x->devicepatcher, "##kdev##"_sym, &marked);
}

long project_is_frozendevice(_project* x, void** collective) {
    // A device counts as frozen when its patcher has a collective. The caller's pointer is
    // optional and is set to null when there is none.
    void* const found =
        project_is_device(x) ? patcher_collective((_jpatcher*)x->devicepatcher) : nullptr;
    if (collective)
        *collective = found;
    return found != nullptr;
}

symbol* project_devicename(void* patcher) {
    symbol* name = nullptr;
    // The second key is asked only if the first gave no name or an empty one. The result is never
    // null: a missing patcher or name gives the empty symbol, which callers can compare with ps_.
    for (symbol* key : {"##devicename##"_sym, "###pluginfilename###"_sym})
        if (patcher && (!name || name == ps_))
            object_obex_lookupsym(patcher, key, &name);
    return name ? name : ps_;
}

void project_setowner(_project* x, void* patcher) {
    long folder = 0;
    // A null patcher clears both fields. The folder is stored as a long, so it is read into one
    // and narrowed afterwards.
    x->devicepatcher = patcher;
    if (patcher)
        object_obex_lookuplong(patcher, "vol"_sym, &folder);
    x->devicevol = (t_pathid)folder;
}

void project_embed_in_existing_patcher(_project* x, void* patcher) {
    if (!x || !patcher)
        return;
    // Skipped when the patcher already has this project, so embedding again does not send the
    // message twice.
    if (object_attr_getobj(patcher, "project"_sym) != x)
        object_method(patcher, "embedproject"_sym, x);
    dataspec* const item = project_create_dataspec_forjpatcher(x, patcher);
    // A nonzero result means that the project did not take the item, which then still has to be
    // freed here.
    if (item && project_add_dataspec(x, item))
        project_free_dataspec(x, item);
}

static _project* new_device(symbol* name, void* patcher) {
    auto* const x = (_project*)object_new("nobox"_sym, "project"_sym, name, (long)PROJECT_INPATCHER,
                                          (long)PROJECT_NOAUTOOPEN);
    if (x) {
        project_setowner(x, patcher);
        project_embed_in_existing_patcher(x, patcher);
    }
    return x;
}

_project* project_newfrompatcherdictionary(void* patcher, _dictionary* d) {
    if (!patcher || !d)
        return nullptr;
    symbol* const name = project_devicename(patcher);
    // A project needs a name, so without one nothing is created and the caller gets null.
    if (name == ps_) {
        warn("device project: device patcher has no name!");
        return nullptr;
    }
    _project* const x = new_device(name, patcher);
    if (!x)
        return nullptr;
    project_deserialize(x, d);
    project_view_update(x);
    // Deferred, so the open actions run from the queue after this call has returned, when the
    // project has been filled from the dictionary.
    defer_low(x, (method)project_openactions_read, nullptr, 0, nullptr);
    return x;
}

_project* project_newfromdevicepatcher(const char* name, void* patcher) {
    if (!name || !*name || !patcher)
        return nullptr;
    _project* const x = new_device(gensym(name), patcher);
    // Nothing is deserialized on this path, and the project window is marked hidden.
    if (x)
        x->hideprojectwindow = 1;
    return x;
}

// --- Making a device of a project

dataspec* only_toplevel(_project* x) {
    // Holds the last toplevel item seen, so the count decides: with two of them the result is
    // null, as it is with none.
    dataspec* only = nullptr;
    long count = 0;
    for (const auto& [lower, item] : x->parts->byname)
        if (item->toplevel) {
            only = item;
            ++count;
        }
    return count == 1 ? only : nullptr;
}

static bool locate(_project* x, dataspec* item, char* name, t_pathid& folder) {
    // A local variable takes what the lookup writes, leaving the item's own flag alone. Folder 0
    // and PROJECT_INPATCHER both mean that there is no file to load. The name may be read only
    // after success.
    long local = item->local;
    folder = 0;
    return !project_locate_dataspec(x, item, name, &folder, &local) && folder &&
           folder != PROJECT_INPATCHER;
}

long project_spec_hasfilepatcher(_project* x, dataspec* item) {
    char name[PATH_NAME_SIZE];
    t_pathid folder;
    // A null item gives 0, so the result of only_toplevel can be passed on directly.
    return item && locate(x, item, name, folder);
}

void* project_spec_getfilepatcher(_project* x, dataspec* item) {
    char name[PATH_NAME_SIZE];
    t_pathid folder;
    // Unlike in the test above, the item must not be null here.
    if (!locate(x, item, name, folder))
        return nullptr;
    uint32_t types[TYPELIST_MOST];
    short count = 0;
    fileinfo info{};
    typelist_make(types, TYPELIST_PATCHERS, &count);
    // The file must exist and its type be among the patcher types. Only the first count entries of
    // the array are set, so the search ends there.
    if (path_extendedfileinfo(name, folder, &info, types, count, 1) ||
        std::find(types, types + count, info.type) == types + count)
        return nullptr;
    const InProject context(x); // its objects look for files as they load
    return fileload_type(name, folder, info.type);
}

long project_exportkdev_enable(_project* x) {
    return project_spec_hasfilepatcher(x, only_toplevel(x));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
