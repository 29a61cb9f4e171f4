// The records and numbers that the whole system and every plug-in share: symbols, atoms, object
// headers, class records and result codes. Their layouts are fixed: plug-ins are compiled against
// them.
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#define ZUB_STATIC_ASSERT(what) static_assert(what, #what)
#else
#define ZUB_STATIC_ASSERT(what) _Static_assert(what, #what)
#endif

// Result codes.
enum {
    KERR_NONE = 0,
    KERR_GENERIC = -1,
    KERR_INVALID_PTR = -2,
    KERR_DUPLICATE = -3,
    KERR_OUT_OF_MEMORY = -4,
};

// Type codes of atoms, and argument types of methods.
enum {
    ATYPE_NOTHING = 0, // also ends a list of argument types
    ATYPE_LONG = 1,
    ATYPE_FLOAT = 2,
    ATYPE_SYM = 3,
    ATYPE_OBJ = 4,
    ATYPE_DEFLONG = 5, // optional arguments
    ATYPE_DEFFLOAT = 6,
    ATYPE_DEFSYM = 7,
    ATYPE_GIMME = 8, // (object, selector, count, atoms)
    ATYPE_CANT = 9,  // called from code only, with untyped arguments
    ATYPE_SEMI = 10,
    ATYPE_COMMA = 11,
    ATYPE_DOLLAR = 12,
    ATYPE_DOLLSYM = 13,
    ATYPE_GIMMEBACK = 14, // like ATYPE_GIMME, with an atom for the result
    ATYPE_MODE_A = 65,    // call modes of attributes
    ATYPE_MODE_B = 66,
    ATYPE_MODE_C = 67,
    ATYPE_MODE_D = 68,
};

// What a container does with the pointers it holds.
enum {
    KFLAG_OBJ = 0,    // objects, freed with the container
    KFLAG_REF = 1,    // references, never freed
    KFLAG_DATA = 2,   // plain data, never freed and never sent a message
    KFLAG_MEMORY = 4, // blocks, freed with sysmem_freeptr
    KFLAG_SILENT = 0x100,
    KFLAG_CLONE = 0x2000,
    KFLAG_DUPLICATE = 0x20000000,
};

// Any function that an object's class names. Call it through a pointer of its exact type where
// doubles are passed, and pass whole words (long, pointers) otherwise.
typedef void* (*method)(void*, ...);

// A name: two names are equal exactly when their pointers are. Made by gensym, never freed.
typedef struct symbol {
    const char* name;
    void* thing; // what is bound to the name, or null
} symbol;

typedef struct atom {
    int16_t type;
    union {
        int64_t as_long;
        double as_float;
        symbol* as_sym;
        void* as_obj;
    } value;
} atom;

ZUB_STATIC_ASSERT(sizeof(atom) == 16);
ZUB_STATIC_ASSERT(offsetof(atom, value) == 8);

// A message that a class understands.
typedef struct messlist {
    symbol* selector; // null in the last entry of a table
    method function;
    int8_t types[8]; // ATYPE_ codes, at most seven, ended by 0
} messlist;

ZUB_STATIC_ASSERT(sizeof(messlist) == 24);

struct inlet;
struct outlet;
struct _hashtab;

enum { OBJECT_MAGIC = 0x68cebd9b };

// The first words of every object. Instances of tiny classes have only the first two.
typedef struct object {
    messlist* entry; // entry 1 of the class's message table; entry 0 holds the class and its kind
    uint64_t magic;  // OBJECT_MAGIC while the object lives
    struct inlet* inlets; // or the container of the object's extension
    struct outlet* outlets;
} object;

typedef struct tinyobject {
    messlist* entry;
    uint64_t magic;
} tinyobject;

ZUB_STATIC_ASSERT(sizeof(object) == 32);
ZUB_STATIC_ASSERT(sizeof(tinyobject) == 16);

// Flags of a class.
enum {
    CLASS_FLAG_BOX = 0x1,           // can be placed in a patcher
    CLASS_FLAG_NEWDICTIONARY = 0x4, // the constructor takes one construction dictionary
    CLASS_FLAG_CLOSED = 0x8,        // class_addmethod records only the method object
    CLASS_FLAG_UI = 0x10,
    CLASS_FLAG_ALIAS = 0x20, // shares the tables of another class
    CLASS_FLAG_MULTITOUCH = 0x40,
    CLASS_FLAG_ALLSTDARGS = 0x80, // "stdargs" receives the attribute arguments too
    CLASS_FLAG_NOZERO = 0x100,    // instances are not zeroed
    CLASS_FLAG_NOATTRIBUTES = 0x10000,
    CLASS_FLAG_PARAMETER = 0x40000,
    CLASS_FLAG_RETYPEABLE = 0x80000,
    CLASS_FLAG_OBJECTMETHODS = 0x100000, // some instance has methods of its own
    CLASS_FLAG_PROXIES = 0x400000,       // some instance has proxy inlets
};

// Kind tags of message tables, in the types of entry 0.
enum {
    CLASS_KIND_CLASSIC = 0,
    CLASS_KIND_OBEX = 0x6f626578,  // "obex"
    CLASS_KIND_VIDEO = 0x56424c21, // "VBL!"
};

typedef struct zubclass {
    symbol* name;
    void* reserved;
    method free_function;
    uint64_t size; // bytes of an instance, its header included
    int8_t tiny;
    int8_t noinlet; // no leftmost inlet
    symbol* filename;
    messlist* constructor;
    method menu_function;
    int64_t flags;
    int64_t entry_count; // with the hidden entry 0 and the last one
    messlist* messages;  // replaced when it grows: headers of live objects point into old ones
    struct _hashtab* attributes;
    struct _hashtab* extra;
    int64_t obex_offset;              // where instances hold their extension; 0: not inside them
    struct _hashtab* method_objects;  // set when the class is registered
    method attr_get_hook;             // 0 not yet looked up, -1 none
    method attr_gettarget_hook;
    method attr_getnames_hook;
    struct zubclass* superclass;
} zubclass;

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
