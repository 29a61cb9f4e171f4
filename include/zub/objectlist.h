// Several objects handled as one: boxes, the objects in boxes, patchers or patch cords, in order.
// Free a list with object_free; it doesn't own its objects. Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct objectlist {
    object header;
    long count;
    void** objects; // null when empty
} objectlist;

// Copies the objects, or leaves them null for the caller to fill in.
objectlist* objectlist_new(long count, void** objects);
void objectlist_free(objectlist* x); // for object_free: empties the list
// The atoms hold objects, or with `addresses` their addresses as numbers.
objectlist* objectlist_new_fromatoms(long count, const atom* atoms, long addresses);
objectlist* objectlist_fromboxobjectlist(objectlist* boxes);       // what the boxes show
long objectlist_toatoms(objectlist* x, long* count, atom** atoms); // as atom_alloc_array

// A null list counts as empty.
long objectlist_count(objectlist* x);
void* objectlist_getfirst(objectlist* x); // null when empty
long objectlist_same(objectlist* a, objectlist* b);
long objectlist_contains(objectlist* x, void* object);
long objectlist_matchlist(objectlist* x, long count, void** objects); // in any order
long objectlist_atom_sameobjects(objectlist* x, long count, const atom* atoms);
long objectlist_sameclass(objectlist* x);    // 0 when empty
symbol* objectlist_classname(objectlist* x); // of all of them, or null
long objectlist_allhavestyle(objectlist* x);
long objectlist_anyhasstyle(objectlist* x);
void objectlist_remove(objectlist* x, void* object); // where it stands last

// The attributes that the inspector can show for all of them. The caller frees the names with
// sysmem_freeptr; they are null when there is none.
void objectlist_getcommonboxattributes(objectlist* boxes, long* count, symbol*** names);
void objectlist_getcommonobjattributes(objectlist* x, long* count, symbol*** names); // of one class

// For notifications of all of them.
void objectlist_attach(objectlist* x, void* client);
void objectlist_detach(objectlist* x, void* client);
void objectlist_notify(objectlist* x, symbol* message, void* data);

// Without undo, but for patchers.
void objectlist_attr_setvalueof(objectlist* x, symbol* name, long count, atom* atoms);
// One step for undo. A dictionary sets the attribute "name_key" for each of its entries.
void objectlist_setattr(objectlist* x, symbol* name, void* controller, long count, atom* atoms);
// Keeps the values: 1, they follow the style from now on; 0, they are the objects' own.
void objectlist_setinherited(objectlist* x, symbol* name, void* controller, long inherited);
// Attributes of these objects alone. Returns the first object's.
void* objectlist_addattr(objectlist* x, symbol* name, symbol* type, long flags, long count,
                         atom* atoms);
void objectlist_deleteattr(objectlist* x, symbol* name);

void objectlist_show(objectlist* x); // in the first one's patcher
void objectlist_redraw(objectlist* x);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
