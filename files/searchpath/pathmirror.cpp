// The class "remotezubpathsync": another program makes one here, naming its own. From then on both
// keep the same top folders in their search paths.
#include "files/searchpath/pathmirror.h"

#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/registry.h"
#include "zub/remote.h"

#include <utility>

namespace {
struct remotezubpathsync {
    object ob;
    // A unique symbol whose thing is this object for as long as it lives, so that it can be
    // addressed by name.
    symbol* localobjid;
    // Null if the object was made without arguments. Then tell never looks for a peer and nothing
    // is sent.
    symbol* remoteobjid;
    remoteobject* peer; // found when it is needed first
    bool applying;      // a change that came from there isn't sent back
};
} // namespace

static zubclass* s_class;

// path_mirror in searchpath.cpp looks up the same text to find the object that it notifies, so the
// two must stay alike.
static symbol* instance_name() {
    return "##remotezubpathsync_instance##"_sym;
}

static remotezubpathsync* mirror_new(symbol*, long argc, const atom* argv) {
    auto* const x = (remotezubpathsync*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->remoteobjid = argc ? atom_getsym(argv) : nullptr;
    x->localobjid = symbol_unique();
    x->localobjid->thing = x;
    // The newest object takes the name over. An older one lives on, but the search list no longer
    // notifies it.
    instance_name()->thing = x;
    return x;
}

static void mirror_free(remotezubpathsync* x) {
    // A newer object may have taken the name since, and its binding must survive the end of this
    // one.
    if (instance_name()->thing == x)
        instance_name()->thing = nullptr;
    if (x->localobjid)
        x->localobjid->thing = nullptr;
    object_free(x->peer);
}

// Sends one change as a folder's path and a number, since identifiers mean nothing in another
// program. The peer is looked up on the first change that needs it and kept. If that fails, this
// change is dropped and the next one tries again.
static void tell(remotezubpathsync* x, const char* message, t_pathid folder, long subfolders) {
    if (x->applying)
        return;
    const symbol* const url = x->peer || !x->remoteobjid ? nullptr : zubserver_getremoteurl();
    if (url) {
        // Until it answers, the other program may free this object, or change the search path.
        const ObjectWatch there(x);
        // Nothing may be read from x after this call until the watch has been asked. That is why
        // the test below starts with it: x->peer is only looked at if x still exists. A nested
        // change may have found a peer meanwhile, and then the one found here is surplus and is
        // freed.
        remoteobject* const found = remote_object_get(url->name, x->remoteobjid, 0, nullptr);
        if (!there || x->peer)
            object_free(found);
        else
            x->peer = found;
        if (!there)
            return;
    }
    char name[PATH_NAME_SIZE];
    if (!x->peer || path_topathname(folder, "", name))
        return;
    atom atoms[2];
    atom_setsym(&atoms[0], gensym(name));
    atom_setlong(&atoms[1], subfolders);
    remote_object_method_typed(x->peer, gensym(message), 2, atoms, nullptr, 0, nullptr);
}

static void mirror_notifypathadded(remotezubpathsync* x, long folder, long subfolders) {
    tell(x, "addpath", t_pathid(folder), subfolders);
}

static void mirror_notifypathwillberemoved(remotezubpathsync* x, long folder) {
    tell(x, "removepath", t_pathid(folder), 0);
}

static long mirror_addpath(remotezubpathsync* x, symbol*, long argc, const atom* argv, atom*) {
    if (argc < 1)
        return -1;
    constexpr long searchpath = 1;
    // The former value is put back, not simply false. If one change arrives while another is being
    // applied, the inner one would otherwise clear the flag too early, and the rest of the outer
    // one would be sent back.
    const bool before = std::exchange(x->applying, true);
    // Without a second argument the folder is added alone, without those below it.
    path_addnamed(searchpath, atom_getsym(argv)->name, argc > 1 ? atom_getlong(argv + 1) : 0, 0);
    x->applying = before;
    return 0;
}

static long mirror_removepath(remotezubpathsync* x, symbol*, long argc, const atom* argv, atom*) {
    if (argc < 1)
        return -1;
    const bool before = std::exchange(x->applying, true);
    path_removenamed(0, atom_getsym(argv)->name);
    x->applying = before;
    return 0;
}

static long mirror_addpaths(remotezubpathsync* x, symbol* s, long argc, const atom* argv,
                            atom* result) {
    // Takes the atoms in pairs of path and subfolders. A last one without a partner is left out:
    // five atoms add two folders.
    for (; argc >= 2; argc -= 2, argv += 2)
        mirror_addpath(x, s, 2, argv, result);
    return 0;
}

static long mirror_getallpaths(remotezubpathsync*, symbol*, long, const atom*, atom* result) {
    _atomarray* const paths = atomarray_new(0, nullptr);
    for (const pathlink* link = s_pathlist_search; link; link = link->next) {
        char name[PATH_NAME_SIZE];
        // Only folders that are their own root are told. Those below them are found by the other
        // side's own walk if the second atom is 1.
        if (link->id != link->root || path_topathname(link->id, "", name))
            continue;
        atom atoms[2];
        atom_setsym(&atoms[0], gensym(name));
        atom_setlong(&atoms[1], link->subfolders != 0);
        atomarray_appendatoms(paths, 2, atoms);
    }
    // An array with something in it goes to the caller through the result. An empty one is freed
    // here, and the result stays as it was.
    if (atomarray_getsize(paths))
        atom_setobj(result, paths);
    else
        object_free(paths);
    return 0;
}

void remotezubpathsync_initclass() {
    // A second call changes nothing. The class pointer is set last, once the class is complete and
    // registered.
    if (s_class)
        return;
    zubclass* const c = class_new("remotezubpathsync", (method)mirror_new, (method)mirror_free,
                                  sizeof(remotezubpathsync), nullptr, ATYPE_GIMME, 0);
    // These two are called from the search list through object_method with plain C arguments, a
    // folder and a number, and not with atoms as the four below are.
    class_addmethod(c, (method)mirror_notifypathadded, "notifypathadded", ATYPE_CANT, 0);
    class_addmethod(c, (method)mirror_notifypathwillberemoved, "notifypathwillberemoved",
                    ATYPE_CANT, 0);
    class_addmethod(c, (method)mirror_addpath, "addpath", ATYPE_GIMMEBACK, 0);
    class_addmethod(c, (method)mirror_removepath, "removepath", ATYPE_GIMMEBACK, 0);
    class_addmethod(c, (method)mirror_addpaths, "addpaths", ATYPE_GIMMEBACK, 0);
    class_addmethod(c, (method)mirror_getallpaths, "getallpaths", ATYPE_GIMMEBACK, 0);
    for (const auto& [name, offset] :
         {std::pair{"localobjid", offsetof(remotezubpathsync, localobjid)},
          std::pair{"remoteobjid", offsetof(remotezubpathsync, remoteobjid)}})
        class_addattr(c, attr_offset_new(name, "symbol"_sym, 0, nullptr, nullptr, offset));
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
