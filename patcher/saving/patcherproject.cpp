/*
 * Links patchers to their project and their collective, and sets these links up for devices. The
 * links are records kept with the patcher. jpatcher_setproject exchanges the project and always
 * marks the new one as not owned; jpatcher_embedproject then marks it as owned, which decides
 * whether patcher_freeproject frees it. For a device, patcher_findproject gets the project from
 * its dictionary or file name, and patcher_namedevice passes on type and name and puts off the
 * unfreezing of a collective until later.
 */
#include "patcher/saving/patcherproject.h"

#include "files/userfolders/dialogfolders.h"
#include "kernel/attributes/attributes.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collective.h"
#include "packages/project.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/walkedpatcher.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

// Whether it comes out of a device's file, or runs in a host of devices.
static bool is_device(_jpatcher* x, _jpatcher* around) {
    // Lookups return 0 when the entry exists. Only its presence matters here, and `folder` isn't
    // used. A patcher inside another one is never a device of its own.
    long folder = 0;
    return !around &&
           (!object_obex_lookuplong(x, "###pluginvol###"_sym, &folder) || jpatcher_is_in_rondo(x));
}

// A device carries its project with it.
static void make_deviceproject(_jpatcher* x, _dictionary* d) {
    // Stored before the test for a dictionary, so that a device without one carries the mark too.
    object_obex_storelong(x, "##kdev##"_sym, 1);
    if (!d)
        return;
    // The dictionary may be that of a whole file, with the patcher under "patcher", or the
    // patcher's own. A project saved in it goes before one made from the name of the device's
    // file.
    _dictionary* const inner = dictionary_in(d, "patcher"_sym);
    symbol* name = nullptr;
    if (_dictionary* const project = dictionary_in(inner ? inner : d, "project"_sym))
        project_newfrompatcherdictionary(x, project);
    else if (!object_obex_lookupsym(x, "###pluginfilename###"_sym, &name) && name)
        project_newfromdevicepatcher(name->name, x);
}

void patcher_findproject(_jpatcher* x, _jpatcher* around, _dictionary* d) {
    if (is_device(x, around))
        make_deviceproject(x, d);
    else if (void* project = event_getproject(nullptr))
        jpatcher_setproject(x, project);
}

void patcher_namedevice(_jpatcher* x) {
    symbol* name = nullptr;
    if (_dictionary* const info = patcher_deviceinfo(x)) {
        long type = 0, folder = 0;
        if (!dictionary_getlong(info, "kdevtype"_sym, &type))
            object_method(patcher_project(x), "setkdevtype"_sym, type);
        // The type has been passed on by now, so a device without a name loses only the renaming.
        if (dictionary_getsym(info, "name"_sym, &name) || !name)
            return;
        object_obex_lookuplong(x, "###pluginvol###"_sym, &folder);
        // Inside a collective the file lies in the collective's folder, which replaces the one
        // stored with the patcher. The unfreezing is deferred, so the patcher has its new name and
        // folder before that starts.
        if (auto* const collective = (xpcoll*)patcher_collective(x)) {
            xpcoll_renameentry(collective, nullptr, name);
            folder = xpcoll_getvol(collective);
            defer_low(x, (method)jpatcher_unfreeze, nullptr, 0, nullptr);
        }
        jpatcher_filename(x, name->name, (short)folder);
    } else if (jpatcher_is_in_rondo(x)) {
        if ((name = object_attr_getsym(patcher_project(x), "name"_sym)))
            jpatcher_filename(x, name->name, (short)x->path);
        object_method(patcher_project(x), "parentpatcher_changed"_sym, x);
    }
}

// Copies the record first, because jpatcher_setproject overwrites it together with the owned mark.
// The project is freed only after the patcher has let go of it.
void patcher_freeproject(_jpatcher* x) {
    const patcherproject last = peek_record<patcherproject>(x);
    jpatcher_setproject(x, nullptr);
    if (last.project && last.owned)
        object_free(last.project);
}

bool patcher_losesproject(_jpatcher* x, void* sender) {
    // Without the test for null, a null sender would match a patcher that has no project.
    if (!sender || sender != patcher_project(x))
        return false;
    // Clears the record directly instead of through jpatcher_setproject, so the sender doesn't get
    // a "patcherleft" call.
    record_of<patcherproject>(x).project = nullptr;
    object_detach_byptr(x, sender);
    return true;
}

void jpatcher_setproject(void* patcher, void* project) {
    auto* x = (_jpatcher*)patcher;
    object* const before = x ? patcher_project(x) : nullptr;
    // Setting the same project again changes nothing, and the owned mark stays as it is.
    if (!x || before == project)
        return;
    record_of<patcherproject>(x) = {(object*)project, false}; // its giver may say that it is owned
    if (before) {
        object_detach_byptr(x, before);
        // Only patchers without a box around them report that they leave. The record already names
        // the new project at this point, so whatever the call sets off no longer finds the old one
        // here.
        if (const method left = x->box ? nullptr : zgetfn(before, "patcherleft"_sym))
            left(before); // the last one may end it
    }
    if (project)
        object_attach_byptr_register(x, project, "nobox"_sym);
}

// Four characters, read from the other end.
static long reversed(long type) {
    // Swaps the order of the four bytes: 0x61626364 becomes 0x64636261. The result is unsigned
    // before it is widened, so it is never negative.
    return __builtin_bswap32((uint32_t)type);
}

void jpatcher_embedproject(_jpatcher* x, void* project) {
    if (!project)
        return;
    const patcherproject former = peek_record<patcherproject>(x);
    // A former project is freed only if it was owned and is another one; embedding the same
    // project twice must not free it.
    object* const before = former.owned && former.project != project ? former.project : nullptr;
    jpatcher_setproject(x, project);
    // Must follow jpatcher_setproject, which resets the mark for a new project.
    record_of<patcherproject>(x).owned = true;
    object_free(before);
    long value = 0;
    if (!object_obex_lookuplong(x, "###pluginvol###"_sym, &value))
        object_attr_setlong(project, "pluginvol"_sym, value);
    if (object_obex_lookuplong(x, "###kdevtype###"_sym, &value))
        return;
    object_method(project, "setkdevtype"_sym, reversed(value));
    if (object_attr_get(project, "kdevtype"_sym)) { // it stays a device
        atom enabled[4];
        // Disables the first choice, 0, and leaves 1 to 3 enabled.
        for (long i = 0; i < 4; ++i)
            atom_setlong(enabled + i, i > 0);
        object_attr_setenumenabled(project, "kdevtype"_sym, 4, enabled);
    }
}

void jpatcher_showproject(_jpatcher* x) {
    if (object* const project = patcher_project(x))
        object_method(project, "vis"_sym);
}

// Inner patchers share the project of the patcher at the top, so that one is asked.
void* jpatcher_getproject(_jpatcher* x) {
    return patcher_project(jpatcher_get_toppatcher(x));
}

void jpatcher_setcoll(void* patcher, void* collective) {
    auto* x = (_jpatcher*)patcher;
    object* const before = patcher_collective(x);
    if (before)
        xpcoll_dereference((xpcoll*)before);
    // When there was no collective and none comes, no record is written.
    if (before || collective)
        record_of<patchercollective>(x).collective = (object*)collective;
    if (collective)
        xpcoll_reference((xpcoll*)collective);
}

void jpatcher_parentpatcher_changed(_jpatcher* x, void* project) {
    auto* const collective = (xpcoll*)patcher_collective(x);
    // Stored before the project is told, so it is up to date when the project reacts. A patcher in
    // a collective gets the collective's folder, any other its own path.
    object_obex_storelong(x, "vol"_sym, collective ? xpcoll_getvol(collective) : x->path);
    object_method(project, "parentpatcher_changed"_sym, x);
}

// The collective is that of `x`, but the project that of the top patcher. When either is missing,
// nothing happens, so a deferred call may come after they are gone.
void jpatcher_unfreeze(_jpatcher* x) {
    auto* const top = (_jpatcher*)jpatcher_get_toppatcher(x);
    auto* const collective = (xpcoll*)patcher_collective(x);
    object* const project = top ? patcher_project(top) : nullptr;
    if (!collective || !project)
        return;
    const WalkedPatcher walked(x); // what is loaded on the way may close it
    eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr, project);
    xpcoll_unfreezedevice(collective, x, project);
    // If the patcher was closed meanwhile, `x` isn't used again. The event context is ended in
    // either case.
    if (walked.there())
        jpatcher_parentpatcher_changed(x, project);
    eventcontext_end();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
