// An ordered map from symbols to values, in which every patcher, preference set and query result
// travels.
//
// Any thread: a dictionary has a recursive mutex, which dictionary_transaction_lock holds across
// several calls. A read-only dictionary takes no lock, but may still be filled; every dictionary
// made from JSON is one. The dictionary owns the objects stored in it, unless they come with
// KFLAG_REF or KFLAG_DATA.
//
// Keys keep the place in which they were first stored. Getters hand out pointers into the
// dictionary, valid until the key is stored again or removed. They also turn a string object into a
// symbol for good ("converting"), but for the ones that say otherwise, so two threads must not read
// one read-only dictionary at the same time.
//
// Result codes are KERR_NONE and KERR_GENERIC.
#pragma once

#include "zub/atomarray.h"
#include "zub/base.h"
#include "zub/dictionary_files.h"
#include "zub/hashtab.h"
#include "zub/linklist.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _dictionary {
    object ob;
    _hashtab* table;  // from key to _dictionary_entry
    _linklist* order; // the same entries, which it owns
    void* mutex;
    int8_t locking;
} _dictionary;

typedef struct _dictionary_entry {
    object ob;
    symbol* key;
    atom value;
    uint64_t flags; // KFLAG_ of an object value
} _dictionary_entry;

ZUB_STATIC_ASSERT(sizeof(_dictionary) == 64);
ZUB_STATIC_ASSERT(sizeof(_dictionary_entry) == 64);

_dictionary* dictionary_new(void);
long dictionary_clear(_dictionary* d);
void dictionary_transaction_lock(_dictionary* d);
void dictionary_transaction_unlock(_dictionary* d);

long dictionary_appendatom(_dictionary* d, symbol* key, atom* value);
long dictionary_appendlong(_dictionary* d, symbol* key, long value);
long dictionary_appendfloat(_dictionary* d, symbol* key, double value);
long dictionary_appendsym(_dictionary* d, symbol* key, symbol* value);
long dictionary_appendstring(_dictionary* d, symbol* key, const char* value);
long dictionary_appendobject(_dictionary* d, symbol* key, void* value);
long dictionary_appendobject_flags(_dictionary* d, symbol* key, void* value, long flags);
long dictionary_appendatomarray(_dictionary* d, symbol* key, void* value);
long dictionary_appenddictionary(_dictionary* d, symbol* key, void* value);
long dictionary_appendatoms(_dictionary* d, symbol* key, long argc, atom* argv); // copies them
long dictionary_appendatoms_flags(_dictionary* d, symbol* key, long argc, atom* argv, long flags);
long dictionary_appendbinbuf(_dictionary* d, symbol* key, void* value);
long dictionary_appendattribute(_dictionary* d, symbol* key, symbol* attrname, void* obj);

long dictionary_getatom(_dictionary* d, symbol* key, atom* value);
long dictionary_getlong(_dictionary* d, symbol* key, long* value);
long dictionary_getfloat(_dictionary* d, symbol* key, double* value);
long dictionary_getsym(_dictionary* d, symbol* key, symbol** value); // not a symbol: the empty one
long dictionary_getstring(_dictionary* d, symbol* key, const char** value); // doesn't convert
long dictionary_getobject(_dictionary* d, symbol* key, void** value);
// These two write an object of another class, too, but return KERR_GENERIC for it.
long dictionary_getdictionary(_dictionary* d, symbol* key, void** value);
long dictionary_getatomarray(_dictionary* d, symbol* key, void** value);
long dictionary_getatoms(_dictionary* d, symbol* key, long* argc, atom** argv);
long dictionary_getatoms_ext(_dictionary* d, symbol* key, long convert, long* argc, atom** argv);
long dictionary_copyatoms(_dictionary* d, symbol* key, long* argc, atom** argv);
// Takes paths such as "a::b[1]::c". Set the count to 0 and the atoms to null before. `errstr` may
// be null or has room for 2048 bytes.
long dictionary_get_ex(_dictionary* d, symbol* key, long* argc, atom** argv, char* errstr);

// The default is written when the getter fails.
long dictionary_getdeflong(_dictionary* d, symbol* key, long* value, long def);
long dictionary_getdeffloat(_dictionary* d, symbol* key, double* value, double def);
long dictionary_getdefsym(_dictionary* d, symbol* key, symbol** value, symbol* def);
long dictionary_getdefstring(_dictionary* d, symbol* key, const char** value, const char* def);
long dictionary_getdefatom(_dictionary* d, symbol* key, atom* value, atom* def);
// These two never copy, and leave the count alone when they write the default.
long dictionary_getdefatoms(_dictionary* d, symbol* key, long* argc, atom** argv, atom* def);
long dictionary_copydefatoms(_dictionary* d, symbol* key, long* argc, atom** argv, atom* def);

long dictionary_hasentry(_dictionary* d, symbol* key);
long dictionary_entryisstring(_dictionary* d, symbol* key); // doesn't convert
long dictionary_entryisatomarray(_dictionary* d, symbol* key);
long dictionary_entryisdictionary(_dictionary* d, symbol* key);
// Sets the attribute; a null dictionary stands for the prototype of the object's class.
long dictionary_getattribute(_dictionary* d, symbol* key, symbol* attrname, void* obj);

long dictionary_getentrycount(_dictionary* d);
// A new array, to be freed with dictionary_freekeys.
long dictionary_getkeys(_dictionary* d, long* numkeys, symbol*** keys);
long dictionary_getkeys_ordered(_dictionary* d, long* numkeys, symbol*** keys);
void dictionary_freekeys(_dictionary* d, long numkeys, symbol** keys);
long dictionary_deleteentry(_dictionary* d, symbol* key);
long dictionary_chuckentry(_dictionary* d, symbol* key); // without freeing the value

void dictionary_funall(_dictionary* d, method fun, void* arg); // fun (entry, argument)
symbol* dictionary_entry_getkey(_dictionary_entry* x);
void dictionary_entry_getvalue(_dictionary_entry* x, atom* value);
long dictionary_entry_getvalues(_dictionary_entry* x, long* argc, atom** argv);

_dictionary* dictionary_prototypefromclass(zubclass* c); // made on first use, belongs to the class

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
