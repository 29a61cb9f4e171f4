// Plug-ins: bundles whose code registers classes.

#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "kernel/messaging/post.h"
#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "platform/bundle.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstring>
#include <set>
#include <string>
#include <unordered_set>

static constexpr uint32_t EXTERNAL = filetype("iLaX");

// ---- Plug-ins that failed: a patcher may have many boxes of one, and one message will do.

static std::unordered_set<std::string> s_failed; // by whole path name

static void* clear_failed(void*, symbol*, long, atom*) {
    external_loadfailclear();
    return nullptr;
}

// Remembers a failed file until the deferred clear runs, so that other boxes that ask for it
// meanwhile fail quietly. A file whose path name can't be formed is not remembered.
void external_loadfailset(short path, const char* name) {
    char pathname[PATH_NAME_SIZE];
    if (path_topathname(path, name, pathname))
        return;
    s_failed.insert(pathname);
    // Each failure queues a clear of the whole set, not of its own entry. A clear that finds the
    // set empty does no harm.
    defer_low(nullptr, (method)clear_failed, nullptr, 0, nullptr);
}

long external_loadfailcheck(short path, const char* name) {
    char pathname[PATH_NAME_SIZE];
    // The test for an empty set comes first because it spares the common case the making of a path
    // name. A name that can't be resolved counts as not failed.
    return !s_failed.empty() && !path_topathname(path, name, pathname) &&
           s_failed.count(pathname) != 0;
}

void external_loadfailclear() {
    s_failed.clear();
}

// ---- Loading

long external_load(const char* name, short path, symbol* classname) {
    if (!g_upcalls.xpcoll_extload(name, classname, path))
        return KERR_NONE;
    uint32_t type = 0;
    char suffix[64];
    // Only a package of type EXTERNAL or with the suffix .zbo is handed on. Another kind of
    // package fails without a message and isn't remembered.
    if (fileformat_ispkg(name, path, suffix, &type))
        return type == EXTERNAL || !strcmp(suffix, ".zbo")
                   ? external_bundleload(nullptr, name, classname->name, path)
                   : (long)KERR_GENERIC;
    if (!external_loadfailcheck(path, name))
        post("%s: unknown external object type", name);
    external_loadfailset(path, name);
    return KERR_GENERIC;
}

long external_fragload(const char* name, short path) {
    char pathname[PATH_NAME_SIZE];
    // pathname is filled only when path is 0 or less and the lookup succeeds; known keeps the
    // unfilled buffer out of the message.
    const bool known = path <= 0 && !path_topathname(path, name, pathname);
    post("%s: loading old CFM externals disabled", known ? pathname : name);
    return KERR_NONE;
}

// Registers what the bundle's code defines, under the installation record of old classes. Once for
// each class that is looked for: it may not be among them.
static void call_entry(method entry, bundle* code, const char* name, const char* classname,
                       short path) {
    // A bundle asked for class a and then for b runs its entry twice; a second request for a
    // returns here. The pair goes in before the entry runs, so a load of the same class from
    // inside the entry also stops here.
    static std::set<std::pair<bundle*, symbol*>> called;
    if (!called.insert({code, gensym(classname)}).second)
        return;
    // The old value is put back at the end, so a load that happens inside another one leaves the
    // outer class name in place.
    void*& loading = "#I"_sym->thing;
    void* before = loading;
    loading = gensym(classname);
    messlist constructor{gensym(classname), nullptr, {}};
    c_setup(&constructor, gensym(classname), path, gensym(name));
    entry(code);
    check_alias(name, classname);
    c_install(nullptr);
    loading = before;
}

long external_bundleload(void* memory, const char* name, const char* classname, short path) {
    if (memory) {
        error("can't load extern %s from memory", name);
        return KERR_GENERIC;
    }
    if (external_loadfailcheck(path, name))
        return KERR_GENERIC;
    pathobject folder;
    const std::string diskpath =
        pathobject_frompath(&folder, path) ? "" : pathobject_finditem(&folder, name);
    if (diskpath.empty())
        return KERR_GENERIC;
    // Only failures of the bundle itself are remembered. A path or file that isn't found returns
    // above without a record.
    const auto failed = [&] {
        external_loadfailset(path, name);
        return (long)KERR_GENERIC;
    };
    bundle* code = bundle_get(diskpath);
    if (!code) {
        error("%s: unable to create object bundle", classname);
        return failed();
    }
    std::string reason;
    if (bundle_load(code, &reason)) {
        post("%s: unable to load object bundle executable", classname);
        error("%s: %s", classname, reason.c_str()); // as the name of a missing function
        return failed();
    }
    void* entry = bundle_function(code, "ext_main");
    if (!entry)
        entry = bundle_function(code, "main");
    if (!entry) {
        error("%s: unable to load extern, object has no function named 'ext_main' or 'main'",
              classname);
        return failed();
    }
    call_entry((method)entry, code, name, classname, path);
    g_upcalls.classfilename_verify_version(name, path, classname, 1);
    return KERR_NONE;
}

// ---- Objects of loaded classes

static void* instance_of(zubclass* c, long argc, atom* argv) {
    if (!c)
        return nullptr;
    // The count tells whether the constructor has explained itself: 12 before and 12 after brings
    // the general message, 13 after keeps it back.
    const long before = g_postcount;
    void* x = object_new_typed("box"_sym, class_nameget(c), argc, argv);
    if (!x && g_postcount == before)
        object_error("#B"_sym->thing, "%s: The class made no object", class_nameget(c)->name);
    return x;
}

void* auxtable_search(long* found, symbol* classname, long argc, atom* argv) {
    *found = 1;
    // found is left at 1 here, so that the null result isn't taken for an unknown class.
    if (g_zub_memislow)
        return nullptr;
    zubclass* c = class_getifloaded_casefree("box"_sym, classname);
    *found = c != nullptr;
    return instance_of(c, argc, argv);
}

void* auxtable_checkname(const char* name, long argc, atom* argv) {
    return instance_of(class_findbyname_casefree("box"_sym, gensym(name)), argc, argv);
}

symbol* auxtable_checksym(symbol* classname) {
    zubclass* c = class_findbyname_casefree("box"_sym, classname);
    return c ? class_nameget(c) : nullptr;
}

void* extload(const char* name, short path, symbol* classname, long argc, atom* argv) {
    if (g_zub_memislow || external_load(name, path, classname))
        return nullptr;
    long found;
    void* x = auxtable_search(&found, classname, argc, argv);
    // Null can mean that the class is unknown or that its constructor failed; both lead to the
    // second try when the file is named differently from the class.
    if (x || !strcmp(name, classname->name))
        return x;
    char stripped[FILE_NAME_SIZE];
    snprintf(stripped, sizeof stripped, "%s", name);
    // Strips in place, which is why the const name was copied. The second search is for the class
    // named like the file.
    fileformat_stripsuffix(stripped, &EXTERNAL, 1);
    return auxtable_search(&found, gensym(stripped), argc, argv);
}

long force_install(const char*) {
    bug("force_install: no longer supported");
    return 0;
}

void Install() {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
