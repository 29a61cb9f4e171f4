// Objects found by name, and the notifications that they send.
//
// An object is registered under a name in a name space; each registration is counted. Clients that
// attach to a registered object get its notifications as calls of their "notify" method: (client,
// the sender's name, message, sender, data). A subscription attaches a client as soon as an object
// is registered under the name.
//
// Registering, retaining, releasing and attaching may be done on any thread. Lookups, subscriptions
// and notifications belong to the thread that owns the objects.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _hashtab;

// Takes over the caller's reference. Returns the object that holds the name now: the one given, or
// one of the same class that had the name already (the one given is released), or null when the
// name belongs to another class. A null name stands for a new unique name, a null name space for
// "nobox". With the empty name, the object is only unregistered.
void* object_register(symbol* name_space, symbol* name, void* x);

// Registers under the name, or else under name[1], name[2]... Returns the name used.
symbol* object_register_unique(symbol* name_space, symbol* name, void* x);

// Drops one registration. KERR_GENERIC while others remain.
long object_unregister(void* x);

void* object_findregistered(symbol* name_space, symbol* name);
long object_findregisteredbyptr(symbol** name_space, symbol** name, void* x);
long object_register_getnames(symbol* name_space, long* count, symbol*** names);
struct _hashtab* reg_object_namespace_lookup(symbol* name_space);

symbol* symbol_unique(void); // "u" and nine digits

long object_retain(void* x);
long object_release(void* x); // frees the object with the last reference

void* object_attach(symbol* name_space, symbol* name, void* client); // returns the server
long object_detach(symbol* name_space, symbol* name, void* client);
long object_attach_byptr(void* client, void* server);
long object_attach_byptr_register(void* client, void* server, symbol* name_space);
long object_detach_byptr(void* client, void* server);

// `class_name` may be null: any class. Returns the server when there is one already.
void* object_subscribe(symbol* name_space, symbol* name, symbol* class_name, void* client);
long object_unsubscribe(symbol* name_space, symbol* name, symbol* class_name, void* client);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
