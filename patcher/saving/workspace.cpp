/*
 * Keeps one object for the whole program that stores dictionaries by name and lists the open
 * documents. It is made when first asked for and freed by a quit task, after which asking gives
 * null; the calls here accept that null. Around a possible quit it holds a copy of the stored
 * data. Changes to the list of clients reach a single hook, g_zubworkspace_changed. Everything
 * runs on the main thread, so there are no locks.
 */
#include "patcher/saving/workspace.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/quit.h"

#include <string>
#include <utility>

void (*g_zubworkspace_changed)();

namespace {

struct zubworkspace {
    object header;
    _dictionary* data; // by key
    _linklist *clients, *others;
    qelem* changed;
    int32_t restores; // that run inside each other
    int8_t restoreflag;
    int8_t mightquit;
    _dictionary* quitcopy; // or null
};

zubclass* s_class;
zubworkspace* s_global;
// Set for good at the end, so that a late caller gets null instead of a new workspace that nobody
// would free.
bool s_closed;

// The prefix is part of each key: "mixer" is stored under "zubworkspacedata-mixer". Adding,
// finding and removing must all go through here to meet the same entry.
symbol* key_of(const symbol* name) {
    return gensym((std::string("zubworkspacedata-") + name->name).c_str());
}

// The list only refers to its items and never frees them: clients belong to others.
_linklist* new_list() {
    _linklist* const list = linklist_new();
    if (list)
        linklist_flags(list, KFLAG_REF);
    return list;
}

void do_nothing() {
}

// The pointer is null before the object goes, so code that runs while it is freed can't reach it
// through here.
template <class T> void free_object(T*& x) {
    if (x)
        object_free(std::exchange(x, nullptr));
}

// Must cope with a half-made object, as zubworkspace_new frees one when a part is missing. Such a
// one is not yet s_global, so it leaves the global and the application's entry alone.
void zubworkspace_free(zubworkspace* x) {
    free_object(x->data);
    free_object(x->quitcopy);
    if (x->changed)
        qelem_free(x->changed);
    for (_linklist* list : {x->clients, x->others})
        if (list)
            linklist_chuck(list);
    if (s_global != x)
        return;
    s_global = nullptr;
    // Takes the entry out of the application without freeing it: this runs because the object is
    // being freed already.
    if (void* const application = "zub"_sym->thing)
        object_obex_chuck(application, "workspace"_sym);
}

zubworkspace* zubworkspace_new() {
    auto* const x = (zubworkspace*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->data = dictionary_new();
    x->clients = new_list();
    x->others = new_list();
    x->changed = qelem_new(x, (method)do_nothing);
    if (x->data && x->clients && x->others && x->changed)
        return x;
    object_free(x);
    return nullptr;
}

void zubworkspace_shutdown() {
    // Comes first: freeing sets s_global to null, and a call to zubworkspace_getglobal from then
    // on would otherwise make another.
    s_closed = true;
    if (s_global)
        object_free(s_global);
}

void zubworkspace_initclass() {
    s_class = class_new("zubworkspace", (method)zubworkspace_new, (method)zubworkspace_free,
                        sizeof(zubworkspace), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
    quittask_install((method)zubworkspace_shutdown, nullptr);
}

} // namespace

// Patchers that are freed after the quit tasks ask, too.
void* zubworkspace_getglobal() {
    main_thread_only();
    if (s_global || s_closed)
        return s_global;
    // The class is made once, at the first call. If making the object fails, s_global stays null
    // and the next call tries again.
    if (!s_class)
        zubworkspace_initclass();
    s_global = zubworkspace_new();
    // The application only refers to it; the quit task is what frees it.
    if (void* const application = "zub"_sym->thing; application && s_global)
        object_obex_storeflags(application, "workspace"_sym, s_global, KFLAG_REF);
    return s_global;
}

long zubworkspace_adddata(void* workspace, symbol* name, _dictionary* data) {
    main_thread_only();
    auto* const x = (zubworkspace*)workspace;
    if (!x)
        return KERR_GENERIC;
    // An entry of the same name goes first, so a name has at most one dictionary. With a null
    // workspace nothing is taken, and data stays the caller's.
    zubworkspace_removedata(x, name);
    return dictionary_appenddictionary(x->data, key_of(name), data);
}

long zubworkspace_getdata(void* workspace, symbol* name, _dictionary** data) {
    main_thread_only();
    auto* const x = (zubworkspace*)workspace;
    if (!data)
        return KERR_GENERIC;
    *data = nullptr;
    void* found = nullptr;
    const long result =
        x ? dictionary_getdictionary(x->data, key_of(name), &found) : (long)KERR_GENERIC;
    if (!result)
        *data = (_dictionary*)found;
    return result;
}

void zubworkspace_removedata(void* workspace, symbol* name) {
    main_thread_only();
    auto* const x = (zubworkspace*)workspace;
    if (!x)
        return;
    if (dictionary_hasentry(x->data, key_of(name)))
        dictionary_deleteentry(x->data, key_of(name));
    qelem_set(x->changed);
}

void zubworkspace_set_inside_restore(void* workspace, long inside) {
    main_thread_only();
    // Counts, so that restores may nest: after 1, 1 and 0 it is 1, still inside. Each call with a
    // value needs one with 0.
    if (workspace)
        ((zubworkspace*)workspace)->restores += inside ? 1 : -1;
}

long zubworkspace_inside_restore(void* workspace, char* flag) {
    main_thread_only();
    const auto* const x = (zubworkspace*)workspace;
    if (flag)
        *flag = x ? x->restoreflag : 0;
    return x && x->restores > 0;
}

void zubworkspace_notifymightquit(void* workspace) {
    main_thread_only();
    auto* const x = (zubworkspace*)workspace;
    if (!x)
        return;
    x->mightquit = 1;
    // A second notice replaces the copy of the first. The copy is of this moment: what is added
    // later isn't in it.
    free_object(x->quitcopy);
    x->quitcopy = dictionary_clone(x->data);
}

void zubworkspace_notifywillquit(void* workspace) {
    main_thread_only();
    auto* const x = (zubworkspace*)workspace;
    if (x && x->quitcopy)
        zubworkspace_writetodisk();
    // Leaves the same state as a cancelled quit, without a copy. x may be null here.
    zubworkspace_notifyquitcancelled(x);
}

void zubworkspace_notifyquitcancelled(void* workspace) {
    main_thread_only();
    auto* const x = (zubworkspace*)workspace;
    if (!x)
        return;
    x->mightquit = 0;
    free_object(x->quitcopy);
}

long zubworkspace_writetodisk() {
    main_thread_only();
    return KERR_GENERIC;
}

long zubworkspace_hasclient(void* workspace, void* client) {
    main_thread_only();
    const auto* const x = (zubworkspace*)workspace;
    return x && linklist_objptr2index(x->clients, client) >= 0;
}

long zubworkspace_addclient(void* workspace, void* client) {
    main_thread_only();
    auto* const x = (zubworkspace*)workspace;
    // Adding a client twice is harmless: it stays once in the list, and the hook is not called.
    // The answer is 0 in each case.
    if (!x || zubworkspace_hasclient(x, client))
        return 0;
    linklist_append(x->clients, client);
    zubworkspace_notifychange(x, client);
    return 0;
}

void zubworkspace_removeclient(void* workspace, void* client) {
    main_thread_only();
    auto* const x = (zubworkspace*)workspace;
    // The hook is called only if the client was in the list; the client itself lives on.
    if (x && !linklist_chuckobject(x->clients, client))
        zubworkspace_notifychange(x, client);
}

void zubworkspace_removeclient_sync(void*) {
    main_thread_only();
}

void zubworkspace_notifychange(void*, void*) {
    main_thread_only();
    if (g_zubworkspace_changed)
        g_zubworkspace_changed();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
