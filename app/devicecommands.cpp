// Messages to the application that make device files of patchers, and try them.
#include "app/commands.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/devicefile.h"
#include "zub/filedialog.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>

// Turns a patcher file into a device file beside it, and opens a device file to try it. Both
// handlers take raw atoms, settle on a name and folder through find_file, and hold the file's
// content in a sysmem handle that they free before they return. When the source is itself a
// device, read_patcher hands back the patcher inside it, so makekdev can wrap a device anew. A
// failed lookup or read ends the command with nothing written.
constexpr uint32_t PATCHERS[] = {filetype("JSON"), filetype("zubb"), filetype("TEXT")},
                   DEVICE = filetype("kdev");

// A name, which is looked up, or else the one that the user chooses. False when there is none.
template <short count>
static bool find_file(char* name, t_pathid* folder, const uint32_t (&types)[count]) {
    uint32_t type = 0;
    // Both calls return zero for success, hence the negations. A name that can't be located falls
    // through to the dialog.
    return (*name && !locatefile_extended(name, folder, &type, types, count)) ||
           !open_dialog(name, folder, &type, types, count);
}

// A device file that is there already gives its patcher.
static sysmem_handle read_patcher(const char* name, t_pathid folder) {
    sysfile* file = nullptr;
    uint64_t size = 0, done = 0;
    if (path_opensysfile(name, folder, &file, SYSFILE_READ) || !file)
        return nullptr;
    sysfile_geteof(file, &size);
    sysmem_handle data = sysmem_newhandle(size);
    if (data) {
        // In goes the number of bytes wanted, out comes the number read. Without a handle it stays
        // 0, so the memcmp below never touches a null handle.
        done = size;
        sysfile_read(file, &done, *data);
    }
    sysfile_close(file);
    const bool device = done > 4 && !memcmp(*data, "ampf", 4);
    // Raw bytes are kept only if they are a whole, non-empty file and no device. For a device the
    // handle must be null again before the loader fills it.
    if (data && (device || !done || done != size)) {
        sysmem_freehandle(data);
        data = nullptr;
    }
    if (device)
        loader_loadkdev_tohandle(name, folder, &data);
    return data;
}

// The kind, the name of the patcher, its folder and an annotation. Fewer will do.
static void zub_makekdev(void*, symbol*, long count, atom* atoms) {
    const symbol* const first = count > 0 ? atom_getsym(atoms) : ps_;
    bool kind = count > 0 && (atoms->type != ATYPE_SYM || first == ps_);
    for (const char* each : {"audio", "a", "midi", "m", "instrument", "i"})
        kind = kind || !strcmp(first->name, each);
    char name[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    // The name is the second atom after a kind, or when there are three or more atoms; otherwise
    // it is the first. "audio" alone gives at = 1 with count 1, so the name stays empty and the
    // dialog opens.
    if (const long at = count > 2 || kind; at < count && atoms[at].type == ATYPE_SYM)
        strncpy_zero(name, atoms[at].value.as_sym->name, sizeof name);
    if (count > 2 && *name)
        folder = (t_pathid)atom_getlong(atoms + 2);
    else if (!find_file(name, &folder, PATCHERS))
        return;
    const sysmem_handle patcher = read_patcher(name, folder);
    if (!patcher)
        return;
    std::string target = name;
    // Without a dot rfind gives npos, and min keeps the whole name: "synth.json" and "synth" both
    // become "synth.kdev".
    target.resize(std::min(target.rfind('.'), target.size()));
    target += ".kdev";
    const symbol* const annotation = count > 3 ? atom_getsym(atoms + 3) : ps_;
    if (devicefile_write(target.c_str(), folder, devicefile_kind(first), annotation->name, *patcher,
                         sysmem_handlesize(patcher)))
        error("Could not open %s for writing", target.c_str());
    sysmem_freehandle(patcher);
}

static void zub_openkdev(void*, symbol*, long count, atom* atoms) {
    constexpr uint32_t types[] = {DEVICE};
    char name[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    sysmem_handle data = nullptr;
    if (count > 0 && atoms->type == ATYPE_SYM)
        strncpy_zero(name, atoms->value.as_sym->name, sizeof name);
    if (!find_file(name, &folder, types) || loader_loadkdev_tohandle(name, folder, &data))
        return;
    constexpr char testdevice[] = "testdevice";
    if (void* const patcher = lowload_jpatcher_fromkdev_data(
            testdevice, *data, (long)sysmem_handlesize(data), nullptr)) {
        object_method(patcher, "setname"_sym, gensym(testdevice));
        object_method(patcher, "vis"_sym);
    }
    sysmem_freehandle(data);
}

std::span<const command> device_commands() {
    static const command rows[] = {
        {"makekdev", (method)on_mainthread<zub_makekdev>, {ATYPE_GIMME}},
        {"openkdev", (method)on_mainthread<zub_openkdev>, {ATYPE_GIMME}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
