// What the kernel itself needs of the registry: its start, its records and the single steps that
// freeing and notifying an object consist of.
#pragma once

#include "zub/registry.h"

extern "C" {

struct reg_object_client {
    void* client;
    method notify; // MOBEX_NOTIFY_UNKNOWN until it is needed
};

// The registration of one object under one name. The object's extension record points to it.
struct reg_object {
    object header;
    symbol* name;
    object* registered;
    int64_t refcount;
    _hashtab* clients;        // key and value are the client; null until the first one attaches
    reg_object_client* order; // the same clients, in the order in which they attached
    int64_t client_count;
    int64_t detached; // grows with every client that leaves
    int32_t users;    // the registration, and the notifications under way
    int8_t leaving;   // the object says goodbye to its clients
    int8_t discarded; // the registration is over
};

// What a client's "notify" method is called with.
struct obex_notification {
    symbol* message;
    symbol* name; // the sender's registered name, or null
    void* sender;
    void* data;
};

// Start of the object system, in this order. registry_init makes the registry's mutex and its
// tables once the container classes exist: KERR_GENERIC when memory runs out. reg_object_init makes
// the registry's classes.
long registry_init();
void reg_object_init();

reg_object* object_findregistered_regob(symbol* name_space, symbol* name);
_hashtab* reg_object_namespace_fromsym(symbol* name_space); // made on first use

// "obj:", the name space, ":" and the name: one symbol that stands for a registered object.
symbol* reg_object_singlesym(symbol* name_space, symbol* name);
long reg_object_singlesym_split(symbol* single, symbol** name_space, symbol** name);
long symbol_is_unique(symbol* name);

// Drops one reference: 1 when it was the last one, so the object may be freed.
long object_release_canfree(void* x);
long object_decrement_registered(void* x);

// Marks an object while it is being freed; such an object can't be registered.
long object_infree(void* x, long freeing);

long object_obex_autostimulate_set(void* x, long on);
long object_notify_specific(void* sender, symbol* message, void* data, void* client);
long object_obex_notify_fn(void* client, obex_notification* notification);
// Calls every client of the sender that is attached now and still is when its turn comes.
void registry_tell(void* sender, symbol* message, void* data);

// Ends all subscriptions of a client that is being freed.
void object_unsubscribe_all(void* client);

// The list of servers that a client keeps in its extension record; the registry is locked.
long object_attach_addserver(void* client, void* server);
void object_detach_removeserver(void* client, void* server);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
