// Maps keys to values. Keys are symbols or any other word and are compared by identity.
//
// Each slot locks itself, unless the table is read-only, which means "takes no locks", not "can't
// be changed". Threads may share a table that was filled before, else its owner guards it. Values
// that aren't live objects (symbols, numbers) are never freed, whatever the flags say.
//
// Clients attached to a table hear "hashtab_entry_new", "hashtab_entry_free" and "hashtab_free",
// unless the table or the entry has KFLAG_SILENT.
#pragma once

#include "zub/base.h"
#include "zub/linklist.h"
#include "zub/words.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _hashtab {
    object ob;
    int64_t slotcount; // always odd
    _linklist** slots; // of entries; null until the first key lands there
    int64_t readonly;
    uint64_t flags;
    void* reserved;
} _hashtab;

typedef struct _hashtab_entry {
    object ob;
    void* key;
    void* value;
    uint64_t flags;
    _hashtab* parent;
} _hashtab_entry;

ZUB_STATIC_ASSERT(sizeof(_hashtab) == 72);
ZUB_STATIC_ASSERT(sizeof(_hashtab_entry) == 64);

_hashtab* hashtab_new(long slotcount); // 0: 59 slots

// Storing under a key that is there releases the old value as the flags say. KFLAG_DUPLICATE adds
// a second entry instead; lookups find the first.
long hashtab_store(_hashtab* x, symbol* key, void* val);
long hashtab_storeflags(_hashtab* x, symbol* key, void* val, long flags);
long hashtab_store_safe(_hashtab* x, symbol* key, void* val); // never releases the old value
long hashtab_storelong(_hashtab* x, symbol* key, long val);
long hashtab_storesym(_hashtab* x, symbol* key, symbol* val);

// KERR_GENERIC and 0 or null in the out arguments when the key is absent.
long hashtab_lookup(_hashtab* x, symbol* key, void** val);
long hashtab_lookupentry(_hashtab* x, symbol* key, _hashtab_entry** entry);
long hashtab_lookuplong(_hashtab* x, symbol* key, long* val);
long hashtab_lookupsym(_hashtab* x, symbol* key, symbol** val);
long hashtab_lookupflags(_hashtab* x, symbol* key, void** val, long* flags);

long hashtab_delete(_hashtab* x, symbol* key);   // releases the value as the flags say
long hashtab_chuckkey(_hashtab* x, symbol* key); // never releases it
long hashtab_clear(_hashtab* x);                 // always -1
long hashtab_chuck(_hashtab* x);                 // frees the table, not its values; always -1

long hashtab_getsize(_hashtab* x);
// With a count and an array fills that, else allocates one, to be freed with sysmem_freeptr.
long hashtab_getkeys(_hashtab* x, long* kc, symbol*** kv);

long hashtab_funall(_hashtab* x, method fun, void* arg);    // fun (entry, argument)
long hashtab_objfunall(_hashtab* x, method fun, void* arg); // fun (value, argument), objects only
long hashtab_findfirst(_hashtab* x, void** o, method cmpfn, void* cmpdata); // test (value, arg)
// Reads all seven pointer-size arguments, always: the macro fills up the missing ones.
long hashtab_methodall(_hashtab* x, symbol* s, ...);
long hashtab_methodall_imp(_hashtab* x, void* s, void* p1, void* p2, void* p3, void* p4, void* p5,
                           void* p6, void* p7);
#define hashtab_methodall(x, s, ...) hashtab_methodall_imp(x, s, ZUB_WORDS7(__VA_ARGS__))
void hashtab_print(_hashtab* x);

void hashtab_readonly(_hashtab* x, long readonly);
void hashtab_flags(_hashtab* x, long flags);
long hashtab_getflags(_hashtab* x);
long hashtab_keyflags(_hashtab* x, symbol* key, long flags);
long hashtab_getkeyflags(_hashtab* x, symbol* key);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
