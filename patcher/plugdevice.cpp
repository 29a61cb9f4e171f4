/*
 * Looks up the device that is kept with a patcher's hub holder, and tells by the device's class
 * name which host the patcher runs in. The last two functions go without that lookup: one asks for
 * the patcher's project and a mark on the patcher itself, the other for what the file layer knows
 * during a load.
 */
#include "patcher/plugdevice.h"

#include "files/userfolders/dialogfolders.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/saving/patcherproject.h"
#include "zub/class.h"
#include "zub/obex.h"

// Without a hub holder `found` stays null, and `*device` is written even then, so a caller doesn't
// go on with an old value.
void* jpatcher_get_plugdevice(void* patcher, void** device) {
    void* found = nullptr;
    if (_jpatcher* const holder = jpatcher_get_hubholder(patcher))
        object_obex_lookup(holder, "##plugdevice##"_sym, &found);
    if (device)
        *device = found;
    return found;
}

// Null when there is no device, which both callers turn into 0.
static symbol* class_of_device(void* patcher) {
    void* const device = jpatcher_get_plugdevice(patcher, nullptr);
    return device ? object_classname(device) : nullptr;
}

// Two device classes count as this host, so a new one has to be added to the comparison.
long jpatcher_is_in_rondo(void* patcher) {
    symbol* const name = class_of_device(patcher);
    return name && (name == "rondoowner"_sym || name == "qdv_device"_sym);
}

long jpatcher_is_in_zubtilde(void* patcher) {
    symbol* const name = class_of_device(patcher);
    return name && name == "zubtilde_plugdevice"_sym;
}

long jpatcher_holdskdev(_jpatcher* x) {
    void* marked = nullptr;
    // The lookup answers 0 when it finds the key, hence the `!`. `marked` is only there to receive
    // the value. The mark is sought on `x` and not on its hub holder, and not at all when there is
    // no project.
    return patcher_project(x) && !object_obex_lookup(x, "##kdev##"_sym, &marked);
}

_dictionary* patcher_deviceinfo(_jpatcher* x) {
    // The info is fetched without naming a patcher, so the test on `x` is what ties it to the one
    // that is being loaded.
    return fileutils_is_lowload_kdev(x) ? fileutils_get_kdev_info() : nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
