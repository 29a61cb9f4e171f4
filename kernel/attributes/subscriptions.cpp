// Who wants to hear of whom: by pointer, or by a name that somebody may take later.
#include "kernel/attributes/registry.h"
#include "kernel/attributes/registry_private.h"
#include "kernel/checks.h"
#include "kernel/object/obex.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/hashtab.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <iterator>

// A client that waits for a name, also while it is attached to the name's present holder.
struct reg_object_subscriber {
    object header;
    symbol* name_space;
    symbol* name;
    symbol* class_name; // null or the empty symbol: any class
    object* client;
};

// All clients that wait for one name.
struct reg_object_subscription_entry {
    object header;
    symbol* name_space;
    symbol* name;
    _hashtab* subscribers; // from client to subscriber
};

static _hashtab* s_subscriptions; // from name space to a table from name to subscription entry
static zubclass* s_subscriber_class;
static zubclass* s_subscription_entry_class;
// Goes out after a subscription has attached a client, with the server as both sender and data.
static symbol* s_subscribe_attach;

// Notifying

long object_obex_notify_fn(void* client, obex_notification* n) {
    // A client without a notify method is passed over, and the result is 0 either way.
    if (method notify = object_obex_notify_get(client))
        notify(client, n->name, n->message, n->sender, n->data);
    return 0;
}

// Asks the client table afresh under the lock, because tell_several works on a copy that may have
// gone stale. A discarded entry counts as having no clients, even if its table still lists them.
static bool still_attached(reg_object* entry, void* client) {
    RegistryLock hold;
    void* known;
    return !entry->discarded && !hashtab_lookup(entry->clients, (symbol*)client, &known);
}

// Drops one hold on the entry; whoever brings the count to zero frees it. Each tell_several under
// way has a hold, and registry_discard drops the one of the registration. The acquire-release
// order makes the other holders' writes visible before the entry goes.
static void release(reg_object* entry) {
    if (!__atomic_sub_fetch(&entry->users, 1, __ATOMIC_ACQ_REL))
        freeobject(entry);
}

// attach leaves the method marked as unknown, and the first notification looks it up here. The
// lock has to be held, since the answer is written into the entry's own list, where later
// notifications find it.
static const reg_object_client& with_method(reg_object_client& one) {
    if (one.notify == (method)MOBEX_NOTIFY_UNKNOWN)
        one.notify = object_obex_notify_get(one.client);
    return one;
}

// Works from a copy of the list, so that the lock is free while the clients' methods run and these
// may attach, detach or end the registration themselves.
static void tell_several(reg_object* entry, RegistryLock& hold, void* sender, symbol* message,
                         void* data) {
    const long count = entry->client_count;
    // Up to 32 clients are copied to the stack; from 33 on the copy needs memory of its own.
    reg_object_client few[32];
    reg_object_client* clients = few;
    if (count > (long)std::size(few))
        clients = (reg_object_client*)sysmem_newptr(count * sizeof *clients);
    if (!clients)
        return;
    for (long i = 0; i < count; ++i)
        clients[i] = with_method(entry->order[i]);
    // Read under the same lock as the copy, so that a detach after the unlock shows as a different
    // number.
    const int64_t before = entry->detached;
    symbol* name = entry->name;
    // Has to come before the unlock: otherwise a registry_discard on another thread could free the
    // entry that the loop and release still use.
    __atomic_add_fetch(&entry->users, 1, __ATOMIC_RELAXED);
    hold.unlock();

    // While the counter stands still nobody has left, and no lock is taken. After a change, each
    // further client is looked up first: with A, B and C in the copy, if A's method detaches B, B
    // fails the lookup and is skipped, while C passes and is told.
    for (long i = 0; i < count; ++i)
        if (clients[i].notify && (__atomic_load_n(&entry->detached, __ATOMIC_RELAXED) == before ||
                                  still_attached(entry, clients[i].client)))
            clients[i].notify(clients[i].client, name, message, sender, data);

    release(entry);
    if (clients != few)
        sysmem_freeptr(clients);
}

// Reaches the entry through the sender's own record, without a search by name. Nothing happens
// when the sender isn't alive, has no record, isn't registered or has no clients.
void registry_tell(void* sender, symbol* message, void* data) {
    const mobex* m = header_alive(sender) ? obex_record(obex_of(sender)) : nullptr;
    RegistryLock hold;
    reg_object* entry = m ? (reg_object*)m->registry_entry : nullptr;
    if (!entry || !entry->client_count)
        return;
    if (entry->client_count > 1) {
        tell_several(entry, hold, sender, message, data);
        return;
    }
    // Nobody can leave before its turn, and the entry isn't needed any more.
    const reg_object_client only = with_method(entry->order[0]);
    symbol* name = entry->name;
    // The method runs without the lock, so what it needs was copied before.
    hold.unlock();
    if (only.notify)
        only.notify(only.client, name, message, sender, data);
}

void registry_discard(reg_object* entry) {
    needs_lock(g_registry_mutex);
    // The flag and the counter come first: a tell_several under way sees the new number, asks
    // still_attached and stops telling. The release comes last because it may free the entry.
    entry->discarded = true;
    __atomic_add_fetch(&entry->detached, 1, __ATOMIC_RELAXED);
    release(entry);
}

// Tells this one client whether or not it is attached, as no client list is consulted.
// object_subscribe uses it to greet a newcomer without telling the others again.
long object_notify_specific(void* sender, symbol* message, void* data, void* client) {
    if (object_isnogood(sender) || object_isnogood(client))
        return KERR_GENERIC;
    symbol* name;
    object_findregisteredbyptr(nullptr, &name, sender);
    obex_notification notification = {message, name, sender, data};
    object_obex_notify_fn(client, &notification);
    return KERR_NONE;
}

// An object that attaches to itself gets this flag in place of an entry in its own client list.
long object_obex_autostimulate_set(void* x, long on) {
    if (!object_obex_enforce(x))
        return KERR_GENERIC;
    set_mobex_flag(object_mobex_get(x), MOBEX_AUTOSTIMULATE, on);
    return KERR_NONE;
}

// Servers of a client

long object_attach_addserver(void* client, void* server) {
    needs_lock(g_registry_mutex);
    if (!object_obex_enforce(client))
        return KERR_GENERIC;
    mobex* m = object_mobex_get(client);
    // The field has two forms, told apart by the count: with one server it is the server itself,
    // from two on it is a list. Whoever reads it must look at the count first.
    if (m->server_count == 0) {
        m->servers = server;
    } else if (m->server_count == 1) {
        _linklist* list = linklist_new();
        if (!list)
            return KERR_OUT_OF_MEMORY;
        linklist_flags(list, KFLAG_REF);
        if (linklist_append(list, m->servers) < 0 || linklist_append(list, server) < 0) {
            // m->servers still holds the single server here, so dropping the half-made list leaves
            // form and count in agreement.
            linklist_chuck(list);
            return KERR_OUT_OF_MEMORY;
        }
        m->servers = list;
    } else if (linklist_append((_linklist*)m->servers, server) < 0) {
        return KERR_OUT_OF_MEMORY;
    }
    ++m->server_count;
    return KERR_NONE;
}

// Undoes object_attach_addserver. A server that isn't recorded changes nothing.
void object_detach_removeserver(void* client, void* server) {
    needs_lock(g_registry_mutex);
    // The client may have no record, because attach also accepts clients for which none could be
    // made.
    mobex* m = object_mobex_get(client);
    if (!m || !m->server_count)
        return;
    if (m->server_count == 1) {
        if (m->servers == server) {
            m->servers = nullptr;
            m->server_count = 0;
        }
        return;
    }
    _linklist* list = (_linklist*)m->servers;
    // A nonzero result means that the server wasn't in the list, so the count must stay.
    if (linklist_chuckobject(list, server))
        return;
    // Going from two to one returns to the plain pointer. The remaining server has to be read
    // before the list is dropped.
    if (--m->server_count == 1) {
        m->servers = linklist_getindex(list, 0);
        linklist_chuck(list);
    }
}

// Attaching

// Makes room for one more client. The room doubles whenever the count reaches a power of two.
static bool has_room(reg_object* entry) {
    needs_lock(g_registry_mutex);
    const long count = entry->client_count;
    // Counts below 4 fit into the first allocation. At 4 the list is full and 8 places are made,
    // at 8 there are 16; 5, 6 and 7 aren't powers of two and still fit. After a detach from 5 to 4
    // the next client causes a new allocation of 8, which costs a copy but loses nothing.
    if (entry->order && (count < 4 || (count & (count - 1))))
        return true;
    auto* order =
        (reg_object_client*)sysmem_newptr(std::max(count * 2, 4L) * sizeof(reg_object_client));
    if (!order)
        return false;
    std::copy_n(entry->order, count, order);
    sysmem_freeptr(entry->order);
    entry->order = order;
    return true;
}

// Returns whether the client is attached now.
static bool attach(reg_object* entry, void* client) {
    needs_lock(g_registry_mutex);
    object* server = entry->registered;
    // Attaching to itself only sets the flag: the object enters neither the table nor the list,
    // and client_count stays the same.
    if (client == server)
        return !object_obex_autostimulate_set(server, 1);
    if (!entry->clients && !(entry->clients = hashtab_new(13)))
        return false;
    void* known;
    // A second attach succeeds without a second place in the list, so the client is told once per
    // message and one detach is enough.
    if (!hashtab_lookup(entry->clients, (symbol*)client, &known)) {
        if (g_zub_debug)
            post("object_attach: object %p is already attached to object %p", client,
                 (void*)server);
        return true;
    }
    // Both steps that can run out of memory come before the client is entered. Only lack of memory
    // stops the attach; a client without a record is attached all the same, without a note of its
    // server. Room that was made stays for the next client.
    if (!has_room(entry) || object_attach_addserver(client, server) == KERR_OUT_OF_MEMORY)
        return false;
    if (hashtab_storeflags(entry->clients, (symbol*)client, client, KFLAG_REF)) {
        // Takes back the note in the client, so that it doesn't name a server that doesn't know
        // it.
        object_detach_removeserver(client, server);
        return false;
    }
    // The table answers who is attached, the list keeps the order of telling; both must hold the
    // same clients. has_room has made sure of this place.
    entry->order[entry->client_count++] = {client, (method)MOBEX_NOTIFY_UNKNOWN};
    if (mobex* m = object_mobex_get(server))
        set_mobex_flag(m, MOBEX_HASCLIENTS, true);
    return true;
}

// Returns the server, or null when the name has no holder or attaching failed. A client that was
// attached already gets the server too.
void* object_attach(symbol* name_space, symbol* name, void* client) {
    if (!client || !(name = registry_plainname(name_space, name)))
        return nullptr;
    RegistryLock hold;
    reg_object* entry = registry_entry(name_space, name);
    return entry && attach(entry, client) ? entry->registered : nullptr;
}

long object_detach(symbol* name_space, symbol* name, void* client) {
    if (!client || !(name = registry_plainname(name_space, name)))
        return KERR_GENERIC;
    RegistryLock hold;
    reg_object* entry = registry_entry(name_space, name);
    if (!entry)
        return KERR_GENERIC;
    object* server = entry->registered;
    // The counterpart of the self-attachment in attach: there is only the flag to clear.
    if (client == server)
        return object_obex_autostimulate_set(server, 0);

    bool found = entry->clients && !hashtab_chuckkey(entry->clients, (symbol*)client);
    if (found) {
        // Closes the gap and keeps the others in order: A, B, C without B becomes A, C, and the
        // count goes from 3 to 2. The old count marks the end of the range, since the decrement
        // yields the value from before.
        std::remove_if(entry->order, entry->order + entry->client_count--,
                       [client](const auto& one) { return one.client == client; });
        // Makes a tell_several under way check its remaining clients before it calls them.
        __atomic_add_fetch(&entry->detached, 1, __ATOMIC_RELAXED);
    }
    if (mobex* m = object_mobex_get(server); m && !entry->client_count)
        set_mobex_flag(m, MOBEX_HASCLIENTS, false);
    // No table means that no client has been entered yet, which is an error. With a table, a
    // client that isn't in it still gets KERR_NONE.
    if (!entry->clients)
        return KERR_GENERIC;
    if (found)
        object_detach_removeserver(client, server);
    else if (g_zub_debug)
        post("object_detach: object %p wasn't attached to object %p", client, (void*)server);
    return KERR_NONE;
}

// Turns the pointer into the name it is registered under and attaches by that, so an unregistered
// server is an error.
long object_attach_byptr(void* client, void* server) {
    symbol *name_space, *name;
    if (object_findregisteredbyptr(&name_space, &name, server)) {
        error("object_attach_byptr: %s is not registered. trying to attach %s",
              object_classname(server)->name, object_classname(client)->name);
        return KERR_GENERIC;
    }
    return object_attach(name_space, name, client) ? KERR_NONE : KERR_GENERIC;
}

long object_attach_byptr_register(void* client, void* server, symbol* name_space) {
    symbol* name;
    // Only a server without a registration gets a made-up unique name. One that is registered
    // keeps its name and name space, and the given name space plays no part.
    if (object_findregisteredbyptr(nullptr, &name, server))
        object_register(name_space, symbol_unique(), server);
    return object_attach_byptr(client, server);
}

// The result tells only whether the server is registered, not whether the client was attached to
// it.
long object_detach_byptr(void* client, void* server) {
    symbol *name_space, *name;
    if (object_findregisteredbyptr(&name_space, &name, server))
        return KERR_GENERIC;
    object_detach(name_space, name, client);
    return KERR_NONE;
}

// Subscriptions

static reg_object_subscription_entry* reg_object_subscription_entry_new(symbol* name_space,
                                                                        symbol* name) {
    auto* entry = (reg_object_subscription_entry*)object_alloc(s_subscription_entry_class);
    if (!entry)
        return nullptr;
    entry->name_space = name_space;
    entry->name = name;
    entry->subscribers = hashtab_new(13);
    if (!entry->subscribers) {
        freeobject(entry);
        return nullptr;
    }
    return entry;
}

static void reg_object_subscription_entry_free(reg_object_subscription_entry* entry) {
    // The table is missing when the constructor frees an entry for which it couldn't make one.
    if (entry->subscribers)
        freeobject(entry->subscribers);
}

static reg_object_subscriber* reg_object_subscriber_new(symbol* name_space, symbol* name,
                                                        symbol* class_name, object* client) {
    auto* subscriber = (reg_object_subscriber*)object_alloc(s_subscriber_class);
    if (subscriber) {
        subscriber->name_space = name_space;
        subscriber->name = name;
        subscriber->class_name = class_name;
        subscriber->client = client;
    }
    return subscriber;
}

// Has to run before the first subscription, since both constructors allocate from these classes.
void subscriptions_init() {
    s_subscription_entry_class =
        class_new("reg_object_subscription_entry", (method)reg_object_subscription_entry_new,
                  (method)reg_object_subscription_entry_free, sizeof(reg_object_subscription_entry),
                  nullptr, ATYPE_CANT, 0);
    class_register(common_sym(nobox), s_subscription_entry_class);
    s_subscriber_class = class_new("reg_object_subscriber", (method)reg_object_subscriber_new,
                                   nullptr, sizeof(reg_object_subscriber), nullptr, ATYPE_CANT, 0);
    class_register(common_sym(nobox), s_subscriber_class);
    s_subscribe_attach = gensym("subscribe_attach");
}

// The registry is locked around these three.

static reg_object_subscription_entry*
object_regob_subscription_entry_lookup(symbol* name_space, symbol* name, _hashtab** names) {
    needs_lock(g_registry_mutex);
    // Both start as null, so a failed lookup at either level gives null. The caller gets the name
    // space's table even when the name isn't in it, and can add the name there.
    void *table = nullptr, *entry = nullptr;
    if (s_subscriptions && !hashtab_lookup(s_subscriptions, name_space, &table))
        hashtab_lookup((_hashtab*)table, name, &entry);
    *names = (_hashtab*)table;
    return (reg_object_subscription_entry*)entry;
}

// Finds the entry or builds what is missing on the way: the outer table, the name space's table,
// the entry. Null means that something couldn't be made.
static reg_object_subscription_entry* object_regob_subscription_entry_get(symbol* name_space,
                                                                          symbol* name) {
    needs_lock(g_registry_mutex);
    _hashtab* names;
    if (auto* entry = object_regob_subscription_entry_lookup(name_space, name, &names))
        return entry;
    if (!s_subscriptions && !(s_subscriptions = hashtab_new(0)))
        return nullptr;
    if (!names) {
        if (!(names = hashtab_new(0)))
            return nullptr;
        if (hashtab_store(s_subscriptions, name_space, names)) {
            // Nothing refers to the new table yet, so it has to be freed here.
            freeobject(names);
            return nullptr;
        }
    }
    auto* entry = reg_object_subscription_entry_new(name_space, name);
    if (entry && hashtab_store(names, name, entry)) {
        freeobject(entry);
        return nullptr;
    }
    return entry;
}

static void object_regob_subscription_entry_delete(symbol* name_space, symbol* name) {
    needs_lock(g_registry_mutex);
    _hashtab* names;
    // The name space's table stays, even when this was its last name.
    if (object_regob_subscription_entry_lookup(name_space, name, &names))
        hashtab_delete(names, name);
}

// Class names are compared as symbols, by pointer. A wanted class must be the server's own class
// name.
static bool wants(const reg_object_subscriber* subscriber, void* server) {
    symbol* wanted = subscriber->class_name;
    return subscriber->client &&
           (!wanted || wanted == common_sym(empty) || wanted == object_classname(server));
}

static long reg_object_subscriber_attach(reg_object_subscriber* subscriber, reg_object* entry) {
    // The result of attach isn't passed on: a client that couldn't be attached keeps its
    // subscription and can be served at the next registration.
    if (wants(subscriber, entry->registered))
        attach(entry, subscriber->client);
    return 0;
}

void serve_subscriptions(symbol* name_space, symbol* name, void* x) {
    if (!s_subscriptions)
        return;
    {
        RegistryLock hold;
        _hashtab* names;
        auto* waiting = object_regob_subscription_entry_lookup(name_space, name, &names);
        reg_object* entry = waiting ? registry_entry(name_space, name) : nullptr;
        // The name may have passed to another object, or to none, before the lock was taken. Only
        // the object that the caller announces is served.
        if (!entry || entry->registered != x)
            return;
        hashtab_objfunall(waiting->subscribers, (method)reg_object_subscriber_attach, entry);
    }
    // Stands outside the block so that this function's lock is released before clients' methods
    // run.
    object_notify(x, s_subscribe_attach, x);
}

// Returns the server when the client was attached at once. Null is no sign of failure by itself:
// it also comes back when the name has no holder yet, or one of another class, and the
// subscription then waits.
void* object_subscribe(symbol* name_space, symbol* name, symbol* class_name, void* client) {
    if (!client || !name_space || !name)
        return nullptr;
    symbol* plain = registry_plainname(name_space, name);
    void* server = nullptr;
    {
        RegistryLock hold;
        reg_object* present = plain ? registry_entry(name_space, plain) : nullptr;
        auto* entry = object_regob_subscription_entry_get(name_space, name);
        void* known;
        // A client has one subscription per name. A second one returns null and leaves the first
        // with its class name, even if the new class differs.
        if (!entry || !hashtab_lookup(entry->subscribers, (symbol*)client, &known))
            return nullptr;
        auto* subscriber = reg_object_subscriber_new(name_space, name, class_name, (object*)client);
        if (!subscriber)
            return nullptr;
        if (hashtab_store(entry->subscribers, (symbol*)client, subscriber)) {
            freeobject(subscriber);
            return nullptr;
        }
        // Neither object_unsubscribe nor object_unsubscribe_all clears this flag, so it says that
        // the client has subscribed at some time, not that it still waits.
        if (object_obex_enforce(client))
            set_mobex_flag(object_mobex_get(client), MOBEX_SUBSCRIBED, true);
        // The subscriber is stored by now, so leaving here keeps it waiting for
        // serve_subscriptions.
        if (!present || !wants(subscriber, present->registered) || !attach(present, client))
            return nullptr;
        server = present->registered;
    }
    // Only the new client is told, and after the lock is released.
    object_notify_specific(server, s_subscribe_attach, server, client);
    return server;
}

long object_unsubscribe(symbol* name_space, symbol* name, symbol* class_name, void* client) {
    if (!client || !name_space || !name)
        return KERR_GENERIC;
    {
        RegistryLock hold;
        _hashtab* names;
        auto* entry = object_regob_subscription_entry_lookup(name_space, name, &names);
        // Without a subscription it ends here, and an attachment made by object_attach stays.
        if (!entry || hashtab_delete(entry->subscribers, (symbol*)client))
            return KERR_GENERIC;
        // Entries without subscribers are removed, so that names nobody waits for don't pile up.
        if (!hashtab_getsize(entry->subscribers))
            object_regob_subscription_entry_delete(name_space, name);
    }
    // Attachments don't record how they came about, so this also ends one made by object_attach.
    // The result is ignored, as the name may have no holder.
    object_detach(name_space, name, client);
    return KERR_NONE;
}

static long forget_subscriber(reg_object_subscription_entry* entry, void* client) {
    needs_lock(g_registry_mutex);
    // The size is only looked at when the client was really removed from this entry.
    if (!hashtab_delete(entry->subscribers, (symbol*)client) &&
        !hashtab_getsize(entry->subscribers))
        object_regob_subscription_entry_delete(entry->name_space, entry->name);
    return 0;
}

// Walks all names of all name spaces and forgets the client in each. Unlike object_unsubscribe, it
// leaves the client attached to the servers it has.
void object_unsubscribe_all(void* client) {
    RegistryLock hold;
    hashtab_objfunall(
        s_subscriptions,
        (method) +
            [](_hashtab* names, void* leaving) {
                return hashtab_objfunall(names, (method)forget_subscriber, leaving);
            },
        client);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
