// Object extensions: what an object carries beyond its class's structure. Its patcher, box and
// scheduler, attributes and methods of its own, its registration and the objects attached to it.
//
// Any thread may look up; two threads that store into one object need a lock of their own.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Flags of a mobex.
enum {
    MOBEX_AUTOSTIMULATE = 0x1, // the object gets its own notifications
    MOBEX_REGISTERED = 0x2,
    MOBEX_HASCLIENTS = 0x4,
    MOBEX_PURGE_SCHEDULER = 0x10, // what to clean up when the object is freed
    MOBEX_PURGE_QUEUE = 0x20,
    MOBEX_PURGE_CONSOLE = 0x40,
    MOBEX_SUBSCRIBED = 0x100, // waits for objects to be registered
    MOBEX_GOING = 0x200,      // freeobject is at it, so freeing it once more does nothing
};

enum { MOBEX_NOTIFY_UNKNOWN = 74 }; // the notify method was not looked up yet

// The part of an extension that is read without hashing. It hangs on the extension's table.
typedef struct mobex {
    int64_t flags;
    symbol* name_space; // of the registration
    symbol* name;
    method notify; // cached "notify" method: MOBEX_NOTIFY_UNKNOWN, or 0 for none
    struct _hashtab* attributes;
    void* patcher;
    void* box;
    void* time;
    int32_t retain_count;
    void* scheduler;
    int64_t server_count; // registered objects that this one is attached to
    void* servers;        // the only one, or a _linklist of them
    void* registry_entry;
} mobex;

struct _hashtab* object_obex_get(void* x);
mobex* object_mobex_get(void* x); // null without an extension
long object_obex_set(void* x, struct _hashtab* obex);
long object_obex_set_sneaky(void* x, struct _hashtab* obex);
struct _hashtab* object_obex_enforce(void* x); // makes the extension when it is missing

// Flags are container ownership flags: 0 frees the value, an object, with its owner; 1 never does.
long object_obex_store(void* x, symbol* key, void* value);
long object_obex_storeflags(void* x, symbol* key, void* value, long flags);
long object_obex_storelong(void* x, symbol* key, long value);
long object_obex_storesym(void* x, symbol* key, symbol* value);
// "#P", "#B", "#S", "attributes" and "time" answer KERR_NONE with null when they were never stored.
long object_obex_lookup(void* x, symbol* key, void** value);
long object_obex_lookuplong(void* x, symbol* key, long* value);
long object_obex_lookupsym(void* x, symbol* key, symbol** value);
long object_obex_chuck(void* x, symbol* key); // without freeing the value
long object_obex_dumpout(void* x, symbol* selector, long count, atom* atoms);

void object_obex_free(void* x); // does nothing
void object_obex_free_internal(void* x);
void obex_free(struct _hashtab* obex);
void object_obex_quickref(void* x, ...); // obsolete

long object_obex_flags_get(void* x);
long object_obex_needsschedpurge_set(void* x, long on);
long object_obex_needsqueuepurge_set(void* x, long on);
long object_obex_needsconsolepurge_get(void* x);

// Tells the object itself, its clients, then its box. Runs on the calling thread.
long object_notify(void* x, symbol* message, void* data);
method object_obex_notify_get(void* x);

long object_addattr(void* x, void* attribute); // the object owns it from now on
long object_deleteattr(void* x, symbol* name);
long object_chuckattr(void* x, symbol* name); // gives it back to the caller
long object_attrhash_apply(void* x, struct _hashtab* attributes);

long object_addmethod(void* x, method function, const char* name, ...);
long object_deletemethod(void* x, symbol* selector);
long object_chuckmethod(void* x, symbol* selector);
long object_sticky(void* x, symbol* kind, symbol* name, void* attribute);
long object_sticky_clear(void* x, symbol* kind, symbol* name);
messlist* object_typedwrapper_get(void* x, symbol* selector);

// A method object holds one message entry, and can carry attributes of its own.
void* method_object_new(method function, const char* name, ...);
void* method_object_new_messlist(messlist* entry);
void method_object_free(void* x);
symbol* method_object_getname(void* x);
void method_object_setname(void* x, symbol* name);
messlist* method_object_getmesslist(void* x);
void method_object_setmesslist(void* x, messlist* entry);
method method_object_getmethod(void* x);
void method_object_setmethod(void* x, method function);

// Answers every message by handing it to `x`, which it doesn't own.
void* object_reference_new(void* x);
void object_reference_free(void* reference);
void* object_reference_decorator(void* reference);

void* mutex_object_new(long flags);
long object_attr_lock(void* x); // recursive, one per object
long object_attr_unlock(void* x);

void obex_container_init(void);
void method_object_initclass(void);
void object_reference_init(void);
void mutex_object_init(void);
void obex_tester_init(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
