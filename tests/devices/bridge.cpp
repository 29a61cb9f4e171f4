// The object "bridge", for tests/devices/run: opens the device that DEVICE_FILE names in the window
// of another program, whose number is DEVICE_WINDOW. It does what a host's own integration would.
//
// Messages: "rects" with eight numbers, "scale" with a factor, "edit" (a window of the program),
// "freeze" (into DEVICE_FILE), "unselect" and "close".
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/devicefile.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstdlib>
#include <utility>

namespace {

// Loads a device into a patcher, makes a view for it and hands the window of that view the number
// of a foreign window. The object is made first and opens the device later from the queue, so
// positions and scales that come before are ignored. It owns the patcher and the host object and
// frees both; view and window are merely remembered, and forgotten before the patcher goes.
struct bridge {
    object ob;
    void* host;
    void* patcher;
    void* view;
    void* window;
};

zubclass *s_class, *s_hostclass;

// The atoms live only until the call is over, so a caller can write them in place.
void* make(const char* name, std::initializer_list<atom> arguments) {
    return object_new_typed("nobox"_sym, gensym(name), (long)arguments.size(),
                            (atom*)arguments.begin());
}

atom object_atom(void* x) {
    atom a;
    atom_setobj(&a, x);
    return a;
}

// There is no window before the device is open, after it is closed or when opening failed; the
// message then does nothing.
void bridge_rects(bridge* x, symbol*, long count, atom* atoms) {
    if (x->window)
        object_attr_setvalueof(x->window, "devicerects"_sym, count, atoms);
}

void bridge_scale(bridge* x, double factor) {
    if (x->window)
        object_attr_setfloat(x->window, "scalefactor"_sym, factor);
}

void bridge_open(bridge* x, symbol*, long, atom*) {
    const char *const file = getenv("DEVICE_FILE"), *const number = getenv("DEVICE_WINDOW");
    char pathname[PATH_NAME_SIZE], name[FILE_NAME_SIZE];
    t_pathid folder = 0;
    sysmem_handle data = nullptr;
    // Nonzero means failure, and each call fills in what the next one reads, so their order
    // counts.
    if (!file || !number || path_fromabsolutesystempath(file, pathname) ||
        path_frompathname(pathname, &folder, name) || loader_loadkdev_tohandle(name, folder, &data))
        return object_error(x, "there is no device to open");
    _hashtab* const prototype = hashtab_new(0);
    hashtab_storelong(prototype, "###pluginvol###"_sym, folder);
    hashtab_storesym(prototype, "###pluginfilename###"_sym, gensym(name));
    // A reference, so that freeing the table leaves the host alone: bridge_free() frees it.
    hashtab_storeflags(prototype, "##plugdevice##"_sym, x->host, KFLAG_REF);
    x->patcher =
        lowload_jpatcher_fromkdev_data(name, *data, (long)sysmem_handlesize(data), prototype);
    // Both are freed before the result is looked at, so that a device that can't be loaded leaves
    // nothing behind.
    sysmem_freehandle(data);
    object_free(prototype);
    if (!x->patcher)
        return;
    x->view = make("patcherview", {object_atom(x->patcher), object_atom(x->host)});
    x->window = object_method(x->view, "getwind"_sym);
    // The number has to be decimal, as the test host prints it. The window gets it, and its
    // rectangles, before it is shown, or it would first appear without them.
    object_attr_setobj(x->window, "nativehandle"_sym, (void*)strtoul(number, nullptr, 10));
    atom rects[8];
    const long values[] = {70, 60, 400, 220, 0, 0, 400, 220};
    for (int i = 0; i < 8; ++i)
        atom_setlong(rects + i, values[i]);
    bridge_rects(x, nullptr, 8, rects);
    object_method(x->view, "vis"_sym);
}

// This second view gets neither the host nor a foreign window, and it isn't remembered, so "rects"
// and "scale" still go to the window of the device.
void bridge_edit(bridge* x) {
    if (x->patcher)
        object_method(make("patcherview", {object_atom(x->patcher)}), "vis"_sym);
}

void bridge_freeze(bridge* x) {
    const sysmem_handle bytes = sysmem_newhandle(0);
    object_method(x->patcher, "buildtohandle"_sym, bytes);
    object_post(x, "frozen: %ld bytes", (long)sysmem_handlesize(bytes));
    sysmem_freehandle(bytes);
}

void bridge_conflicts(bridge* x) {
    object_method(x->patcher, "resolveconflicts"_sym);
}

void bridge_unselect(bridge* x) {
    object_method(x->window, "unselectdevice"_sym);
}

void bridge_close(bridge* x) {
    // All is cleared before the patcher is freed, so that a message coming in meanwhile finds
    // nothing, and closing twice, as when bridge_free() follows "close", frees it once.
    x->view = x->window = nullptr;
    if (void* const patcher = std::exchange(x->patcher, nullptr))
        object_free(patcher);
}

void* bridge_new(symbol*, long, atom*) {
    auto* const x = (bridge*)object_alloc(s_class);
    x->host = object_alloc(s_hostclass);
    // Puts the opening into the queue, so that it begins only after this object is complete and
    // has been returned.
    defer_low(x, (method)bridge_open, nullptr, 0, nullptr);
    return x;
}

// The patcher goes first, because it was loaded with a reference to the host.
void bridge_free(bridge* x) {
    bridge_close(x);
    object_free(x->host);
}

} // namespace

extern "C" void ext_main(void*) {
    s_hostclass = class_new("rondoowner", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_register("nobox"_sym, s_hostclass);
    s_class = class_new("bridge", (method)bridge_new, (method)bridge_free, sizeof(bridge), nullptr,
                        ATYPE_GIMME, 0);
    class_addmethod(s_class, (method)bridge_rects, "rects", ATYPE_GIMME, 0);
    class_addmethod(s_class, (method)bridge_scale, "scale", ATYPE_FLOAT, 0);
    class_addmethod(s_class, (method)bridge_edit, "edit", 0);
    class_addmethod(s_class, (method)bridge_freeze, "freeze", 0);
    class_addmethod(s_class, (method)bridge_conflicts, "conflicts", 0);
    class_addmethod(s_class, (method)bridge_unselect, "unselect", 0);
    class_addmethod(s_class, (method)bridge_close, "close", 0);
    class_register("box"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
