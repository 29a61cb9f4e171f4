// The patcher's message "dependency": changes and prints what it needs, and builds a collective.

#include "files/paths/diskname.h"
#include "files/paths/listedfolder.h"
#include "files/types/filetype.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collective.h"
#include "packages/dependencies.h"
#include "packages/editedfiles.h"
#include "packages/files.h"
#include "patcher/editing/stateedits.h"
#include "patcher/patcher.h"
#include "patcher/saving/dependencies.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/walkedpatcher.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/systime.h"

#include <set>
#include <string>
#include <utility>

// Carries out a message whose first symbol picks the action. Two lists are involved: the one the
// patcher holds, read by index and changed through its controller, and a dependencylist object,
// which is kept in the patcher's record and refreshed when asked for again. A build first saves
// edited inner files, then asks where to write, then fills the collective from a new list of its
// own. The values here are bits of an entry's flags, so 3 means both.
enum { EXPLICIT = 1, FROM_ONLY_FOLDER = 2 };

// When fileformat_type finds no type for the name, the answer stays ps_.
static symbol* type_of(const symbol* name) {
    uint32_t type = 0;
    symbol* typesymbol = ps_;
    if (fileformat_type(name->name, &type))
        fileformat_filetypetosym(type, &typesymbol);
    return typesymbol;
}

// Compares symbol pointers, not text, since equal names share one symbol. An entry counts only if
// reading it returned zero. The first match wins, and -1 means there is none.
static long index_of(_jpatcher* x, const symbol* name) {
    for (long i = 0; i < jpatcher_getnumdependencies(x); ++i) {
        symbol* known = nullptr;
        uint32_t type = 0;
        if (!jpatcher_getdependencyat(x, i, &known, &type) && known == name)
            return i;
    }
    return -1;
}

// Reads the patcher's own list, not the dependencylist that dump_all prints.
static void dump(_jpatcher* x) {
    post("patcher dependencies:");
    for (long i = 0; i < jpatcher_getnumdependencies(x); ++i) {
        symbol *name = nullptr, *typesymbol = ps_;
        uint32_t type = 0;
        jpatcher_getdependencyat(x, i, &name, &type);
        fileformat_filetypetosym(type, &typesymbol);
        post("  %s (%s)", name->name, typesymbol->name);
    }
}

static void dump_one(void* entry) {
    symbol* const name = object_attr_getsym(entry, "name"_sym);
    const long flags = object_attr_getlong(entry, "flags"_sym);
    post("  name=%s", name->name);
    post("    type=%lld", (long long)object_attr_getlong(entry, "type"_sym));
    // The comma appears only when both bits are set: flags 1 prints the first name alone, 3 prints
    // both with ", " between, 0 prints nothing after the equals sign.
    post("    flags=%s%s%s", flags & EXPLICIT ? "DEPENDENCY_FLAG_EXPLICIT" : "",
         flags & EXPLICIT && flags & FROM_ONLY_FOLDER ? ", " : "",
         flags & FROM_ONLY_FOLDER ? "DEPENDENCY_FLAG_FROMONLYFOLDER" : "");
    // The result of the lookup isn't checked; starting at zero gives the lines below defined
    // values if it fills in nothing.
    uint64_t seconds = 0, size = 0;
    path_getfiledatesandsize(name->name, (t_pathid)object_attr_getlong(entry, "path"_sym), nullptr,
                             &seconds, nullptr, &size);
    datetime date{};
    systime_secondstodate(date_tolocal(seconds), &date);
    post("    diskfilemodtime=%.4d-%.2d-%.2d %.2d:%.2d:%.2d", date.year, date.month, date.day,
         date.hour, date.minute, date.second);
    post("    diskfilesize=%ld", (long)size);
    std::string sources;
    const AttributeValue names(entry, "sources"_sym);
    // The separator goes before each name but the first, so a, b and c give "a, b, c" and an empty
    // attribute gives "[]".
    for (long i = 0; i < names.count; ++i)
        sources += (i ? ", " : "") + std::string(atom_getsym(names.atoms + i)->name);
    post("    sources=[%s]", sources.c_str());
}

extern "C" void* jpatcher_getdependencylist(_jpatcher* x) {
    // Edits that were saved since, and scripts, leave no mark in the patcher. Files that stay as
    // they were aren't read again.
    object*& found = record_of<patcherdependencies>(x).found;
    // found is a reference into the patcher's record, so the assignment below keeps the new list
    // for the next call. Callers borrow the result and must not free it.
    if (found)
        dependencylist_refresh(found);
    else
        found = (object*)dependencylist_new(x);
    return found;
}

static void dump_all(_jpatcher* x) {
    void* const list = jpatcher_getdependencylist(x);
    if (!list)
        return;
    const long size = dependencylist_getsize(list);
    // The total counts entries that come back null too, though the loop skips them.
    post("dependencies: %d total", (int)size);
    for (long i = 0; i < size; ++i)
        if (void* const entry = dependencylist_getindex(list, i))
            dump_one(entry);
}

// The patcher goes in as it is, but patchers inside it as they are on disk.
static bool save_inner_edits(_jpatcher* x) {
    // A set, so a file listed twice is kept once and the lookup by path below stays quick.
    std::set<std::string> files;
    void* const list = jpatcher_getdependencylist(x);
    for (long i = 0; i < dependencylist_getsize(list); ++i) {
        void* const entry = dependencylist_getindex(list, i);
        // Only entries with a negative folder id are turned into disk paths; the others are passed
        // over.
        if (const auto folder = (t_pathid)object_attr_getlong(entry, "path"_sym); folder < 0)
            files.insert(disk_join(diskfolder(folder).path,
                                   disk_name(object_attr_getsym(entry, "name"_sym)->name)));
    }
    // Without this, a patcher that turns up in its own list would have its unsaved edits written
    // to its file by a mere build.
    files.erase(disk_join(diskfolder((t_pathid)x->path).path, disk_name(x->filename->name)));
    return save_editedfiles([&](const std::string& path) { return files.contains(path); });
}

// Runs in a fixed order: save, ask, list, write. A false result from saving, a nonzero one from
// the dialog or a closed patcher ends it before anything is written to the collective.
static void build(_jpatcher* x) {
    char name[PATH_NAME_SIZE];
    // The patcher's name, or an empty string if it has none, is what the dialog starts with; the
    // same buffer then names the collective.
    strncpy_zero(name, x->name ? x->name->name : "", sizeof(name));
    t_pathid folder = 0;
    const WalkedPatcher walked(x); // which may be closed while a dialog is open
    if (!save_inner_edits(x) || !walked.there())
        return;
    const uint32_t types[] = {filetype("zb@c")};
    uint32_t type = types[0];
    xpcoll* collective = nullptr;
    dialog_setkey(filetype("cbld"));
    saveas_autoextension(1);
    saveas_setselectedtype(type);
    if (saveasdialog_extended(name, &folder, &type, types, 1) || !walked.there())
        return;
    // This list belongs to the build, unlike the one in the patcher's record, so it is freed at
    // the end.
    void* const list = dependencylist_new(x);
    if (!list)
        return;
    // Nonzero means writing didn't begin, so there is nothing to cancel, end or free.
    if (xpcoll_beginwrite(name, folder, &collective)) {
        xpcoll_tellfailure(nullptr);
    } else {
        // Without the plug-ins that ship with the program: it would load these instead of its own.
        const long failed = dependencylist_buildcollective(list, collective, 1);
        // A begun write is closed exactly once: cancelled if filling it failed, otherwise ended.
        if (failed)
            xpcoll_cancelwrite(collective);
        else if (xpcoll_endwrite(collective))
            object_error(walked.there() ? (object*)x : nullptr, "can't write the collective \"%s\"",
                         name);
        // Must come before object_free, as it reads the collective.
        xpcoll_tellfailure(collective); // the console may be closed
        object_free(collective);
    }
    object_free(list);
}

extern "C" void jpatcher_dependency(_jpatcher* x, symbol*, long count, atom* atoms) {
    if (count < 1 || atoms->type != ATYPE_SYM)
        return;
    const symbol* const what = atoms->value.as_sym;
    // Null when there is no second argument. The actions tested before the null check below work
    // without one, while those after it need it.
    symbol* const name = count > 1 ? atom_getsym(atoms + 1) : nullptr;
    if (what == "clear"_sym)
        jpatchercontroller_cleardependencies(x->controller);
    else if (what == "dump"_sym)
        dump(x);
    else if (what == "dumpall"_sym)
        dump_all(x);
    else if (what == "cleardependencylist"_sym)
        patcher_forgetdependencies(x);
    else if (what == "build"_sym)
        build(x);
    else if (!name)
        return;
    else if (what == "add"_sym)
        jpatchercontroller_adddependency(x->controller, name, type_of(name));
    else if (what == "addfolder"_sym)
        jpatchercontroller_adddependency(x->controller, name, "fold"_sym);
    else if (what == "remove"_sym)
        jpatchercontroller_removedependencyat(x->controller, index_of(x, name));
    else if (what == "removeat"_sym)
        jpatchercontroller_removedependencyat(x->controller, atom_getlong(atoms + 1));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
