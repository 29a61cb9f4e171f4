/*
 * Tells patchers that their file changed, with one watcher for all clients of the same file. A
 * client finds its file's manager in s_managers or makes it; the watcher's message goes to
 * manager_notify, from there to the clients, and from them to their owners. Both classes must be
 * set up before the first client is made, and the watcher only runs after filewatcherclient_start.
 * The last client to go takes the manager with it.
 */
#include "patcher/saving/filewatching.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/filewatcher.h"
#include "zub/hashtab.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cstdint>
#include <string>
#include <utility>

namespace {

// For each watched file there is one.
struct filewatchermanager {
    object header;
    // Has to stay first, as the kernel takes the struct for an object.
    filewatcher* watcher;
    filewatcher* folder; // while the file is gone; or null
    long started;
    _linklist* clients; // not owned
    _linklist* pending; // who came while the clients are being told; null at other times
    symbol* key;
    short path;
};

// For each patcher that watches its file there is one.
struct filewatcherclient {
    object header;
    filewatchermanager* manager; // or null
    object* owner;
    // Set while the client's own patcher spreads the news, which then passes it by.
    long muted;
};

zubclass *s_manager_class, *s_client_class;
_hashtab* s_managers; // by key

// The lists only refer to clients: taking one out, or dropping a list, doesn't free it.
_linklist* new_list() {
    _linklist* const list = linklist_new();
    if (list)
        linklist_flags(list, KFLAG_REF);
    return list;
}

symbol* key_of(long path, const char* name) {
    constexpr size_t longest = 767;
    // The path is cut to 16 bits, as the manager's is: 65531 and -5 both give "-5-" and the name,
    // and so share a manager.
    return gensym((std::to_string((int16_t)path) + "-" + name).substr(0, longest).c_str());
}

filewatchermanager* manager_new(long path, const char* name) {
    auto* const x = (filewatchermanager*)object_alloc(s_manager_class);
    if (!x)
        return nullptr;
    // Comes before anything that can fail, as manager_free looks the key up. Members that aren't
    // set here rely on zeroed memory from object_alloc.
    x->key = key_of(path, name);
    x->clients = new_list();
    x->watcher = filewatcher_new(x, (short)path, name);
    x->path = (short)path;
    if (!x->clients || !x->watcher) {
        object_free(x);
        return nullptr;
    }
    hashtab_store(s_managers, x->key, x);
    return x;
}

// A part may go on without its file, which comes back there.
void manager_start(filewatchermanager* x) {
    if (x->started)
        return;
    x->started = filewatcher_start_result(x->watcher) == 0;
    // The file can't be watched, so its folder is. While that lasts, each message makes
    // manager_notify try the file again.
    if (!x->started && !x->folder && path_exists(x->path, "") &&
        (x->folder = filewatcher_new(x, x->path, "")))
        filewatcher_start(x->folder);
    else if (x->started && x->folder)
        object_free(std::exchange(x->folder, nullptr));
}

void manager_free(filewatchermanager* x) {
    if (x->clients)
        linklist_chuck(x->clients);
    if (x->folder)
        object_free(x->folder);
    if (x->watcher) {
        if (x->started)
            filewatcher_stop(x->watcher);
        object_free(x->watcher);
    }
    void* known = nullptr;
    // A manager that failed in manager_new was never stored, so only an entry that is its own is
    // removed.
    if (!hashtab_lookup(s_managers, x->key, &known) && known == x)
        hashtab_chuckkey(s_managers, x->key);
}

// A client's patcher may load again, which frees the client and makes another one. That one has
// read the new file.
void manager_notify(filewatchermanager* x) {
    if (x->folder)
        manager_start(x);
    // If the folder is still watched, the file is still gone. If pending is set, this call came
    // from within a round that is telling the clients already.
    if (x->folder || x->pending || !(x->pending = new_list()))
        return;
    linklist_methodall(x->clients, "filechanged"_sym);
    _linklist* const pending = std::exchange(x->pending, nullptr);
    for (const linklistelem* e = pending->head; e; e = e->next)
        linklist_append(x->clients, e->thing);
    linklist_chuck(pending);
    // During the round client_free spares a manager that has run empty, as this method still uses
    // it. So callers can't rely on x afterwards.
    if (!linklist_getsize(x->clients))
        object_free(x);
}

void client_free(filewatcherclient* x) {
    filewatchermanager* const manager = std::exchange(x->manager, nullptr);
    if (!manager)
        return;
    linklist_chuckobject(manager->clients, x);
    // A client that was made during the round stands in the pending list instead.
    if (manager->pending)
        linklist_chuckobject(manager->pending, x);
    else if (!linklist_getsize(manager->clients))
        object_free(manager);
}

void client_filechanged(filewatcherclient* x) {
    if (!x->muted)
        object_method(x->owner, "filechanged"_sym);
}

} // namespace

void filewatchermanager_initclass() {
    main_thread_only();
    if (s_manager_class)
        return;
    s_manager_class = class_new("filewatchermanager", nullptr, (method)manager_free,
                                sizeof(filewatchermanager), nullptr, ATYPE_CANT, 0);
    class_addmethod(s_manager_class, (method)manager_notify, "filechanged", ATYPE_CANT, 0);
    s_managers = hashtab_new(0);
    // Managers aren't owned by the table; each takes itself out when it is freed.
    hashtab_flags(s_managers, KFLAG_REF);
}

void filewatcherclient_initclass() {
    main_thread_only();
    if (s_client_class)
        return;
    s_client_class = class_new("filewatcherclient", nullptr, (method)client_free,
                               sizeof(filewatcherclient), nullptr, ATYPE_CANT, 0);
    class_addmethod(s_client_class, (method)client_filechanged, "filechanged", ATYPE_CANT, 0);
}

void* filewatcherclient_new(void* owner, long path, const char* name) {
    main_thread_only();
    auto* const x = (filewatcherclient*)object_alloc(s_client_class);
    if (!x)
        return nullptr;
    x->owner = (object*)owner;
    void* known = nullptr;
    hashtab_lookup(s_managers, key_of(path, name), &known);
    x->manager = known ? (filewatchermanager*)known : manager_new(path, name);
    // Without a manager the client is returned all the same, and starting, stopping and notifying
    // do nothing.
    if (x->manager)
        linklist_append(x->manager->pending ? x->manager->pending : x->manager->clients, x);
    return x;
}

void filewatcherclient_start(void* client) {
    main_thread_only();
    filewatchermanager* const manager = ((filewatcherclient*)client)->manager;
    if (manager)
        manager_start(manager);
}

// The watcher is shared, so this silences it for the other clients of the file as well, until one
// of them starts it again.
void filewatcherclient_stop(void* client) {
    main_thread_only();
    filewatchermanager* const manager = ((filewatcherclient*)client)->manager;
    if (manager && manager->folder)
        object_free(std::exchange(manager->folder, nullptr));
    if (manager && std::exchange(manager->started, 0))
        filewatcher_stop(manager->watcher);
}

void filewatcherclient_notifyothers(void* client) {
    main_thread_only();
    auto* const x = (filewatcherclient*)client;
    if (!x->manager)
        return;
    // Fetched first, as the manager may be freed during the call.
    symbol* const key = x->manager->key;
    x->muted = 1;
    manager_notify(x->manager);
    // The patcher that saved, and its client, may have gone with one that was loaded again.
    void* known = nullptr;
    // Until a living manager lists it, x is no more than an address to compare. Only then may it
    // be written to.
    if (!hashtab_lookup(s_managers, key, &known) &&
        linklist_objptr2index(((filewatchermanager*)known)->clients, x) >= 0)
        x->muted = 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
