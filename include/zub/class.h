// Class records: what instances look like, which messages and attributes they understand, and the
// name spaces in which classes are found.
//
// Classes are made and registered on the main thread. A registered class is read from any thread,
// without locks. Functions answer KERR_INVALID_PTR for a null class where they return a result
// code.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Argument types end with 0. The class belongs to the caller until it is registered.
zubclass* class_new(const char* name, method constructor, method free_function, long size,
                    method menu_function, short type, ...);
long class_free(zubclass* c); // only for a class that was never registered

// A known selector replaces its entry in place.
long class_addmethod(zubclass* c, method function, const char* name, ...);
long class_replacemethod(zubclass* c, method function, const char* name, ...); // also when closed
long class_addattr(zubclass* c, void* attribute);

long class_extra_store(zubclass* c, symbol* key, void* value);
long class_extra_storeflags(zubclass* c, symbol* key, void* value, long flags);
void* class_extra_lookup(zubclass* c, symbol* key);

// `kind` is "sticky_attr" or "sticky_method": `attribute` is cloned onto every attribute or method
// added from now on. A null or "all" name clears the whole kind.
long class_sticky(zubclass* c, symbol* kind, symbol* name, void* attribute);
long class_sticky_clear(zubclass* c, symbol* kind, symbol* name);

long class_addadornment(zubclass* c, void* adornment);
void* class_adornment_get(zubclass* c, symbol* classname);

// Lets typed messages reach a method declared ATYPE_CANT. The wrapper named "new" serves creation.
long class_addtypedwrapper(zubclass* c, method function, const char* name, ...);
messlist* class_typedwrapper_get(zubclass* c, symbol* selector);

long class_subclass(zubclass* superclass, zubclass* subclass);

void class_obexoffset_set(zubclass* c, long offset);
long class_obexoffset_get(zubclass* c);

void class_set_ui(zubclass* c);
void class_set_multitouch(zubclass* c);
long class_is_box(zubclass* c);
long class_is_ui(zubclass* c);
long class_is_multitouch(zubclass* c);

// A null name space means "nobox". A name that is taken gives KERR_DUPLICATE, but KERR_NONE in
// "box". Further arguments are ignored.
long class_register(symbol* name_space, zubclass* c, ...);
long class_alias(zubclass* c, symbol* name);
long class_copy(symbol* source_space, symbol* source, symbol* space, symbol* name);

zubclass* class_findbyname(symbol* name_space, symbol* name); // loads the class when needed
zubclass* class_findbyname_casefree(symbol* name_space, symbol* name);
zubclass* class_getifloaded(symbol* name_space, symbol* name);
zubclass* class_getifloaded_casefree(symbol* name_space, symbol* name);
long class_load(symbol* name); // 0 when a plug-in was loaded, else -1

struct _hashtab* class_namespace_fromsym(symbol* name_space);
// The caller frees the array with sysmem_freeptr.
long class_namespace_getclassnames(symbol* name_space, long* count, symbol*** names);
symbol* class_namespace(zubclass* c); // the empty symbol when it isn't registered
symbol* object_namespace(void* x);

long class_setpath(zubclass* c, short path);
short class_getpath(zubclass* c); // 0 for built-in classes
long classname_isexternal(symbol* name);

symbol* class_nameget(zubclass* c);
zubclass* object_class(void* x);
symbol* object_classname(void* x);
long object_classname_compare(void* x, symbol* name);

method class_method(zubclass* c, symbol* selector); // method_false when there is none
messlist* class_mess(zubclass* c, symbol* selector);
messlist* class_fastmess(zubclass* c, symbol* selector); // null when there is none
void* class_getmethod_object(zubclass* c, symbol* selector);
void* class_attr_get(zubclass* c, symbol* name);

void* method_true(void* x, ...);
void* method_false(void* x, ...); // also marks a missing method

// Starts the object system, after mess_init and utils_init. Later calls do nothing. -1 on failure.
long obex_init(void);
void obex_shutdown(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
