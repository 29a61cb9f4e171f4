// What an inspector asks about an attribute: of one object, or of all objects of a row. An object
// without the attribute answers no, 0 or an empty text. Main thread.
//
// What the patchers' edits ask as well stands in patcher/inspecting/attributequeries.h.
#pragma once

#include "patcher/inspecting/attributequeries.h"
#include "zub/objectlist.h"

extern "C" {
long object_attr_saveable(void* x, symbol* name);         // files keep it
long object_attr_isparam(void* x, symbol* name);          // a setting of the object as a parameter
long object_attr_params_purgeable(void* x, symbol* name); // one that has no effect now
long frozen_comparevalue(void* x, symbol* name);          // the value is the frozen one

symbol* object_attr_getlabel(void* x, symbol* name); // the name itself without one
symbol* symbol_unquoted(symbol* text); // labels and categories of preferences are kept in quotes
long object_attr_numeric(void* x, symbol* name); // 1 for one integer, 2 for one other number
symbol* object_attr_geteditortype(void* x, symbol* name); // null: nothing special

// The value as it is typed. The caller frees the text with sysmem_freeptr. 0 or an error code.
long object_attr_gettext(void* x, symbol* name, long* length, char** text);
long object_attr_gettext_frozen(void* x, symbol* name, long frozen, long* length, char** text);

// A symbol that was stored in the object's extension, in an object of the class "symobj".
void symobj_initclass();
void object_obex_store_symbol(void* x, symbol* key, symbol* value);
symbol* object_obex_lookup_symbol(void* x, symbol* key); // or null

long objectlist_attr_allbasic(objectlist* x, symbol* name); // 0 for an empty list, as the next two
long objectlist_attr_alljboxattr(objectlist* x, symbol* name);
long objectlist_attr_allsaveable(objectlist* x, symbol* name);
long objectlist_attr_anyfrozen(objectlist* x, symbol* name);
long objectlist_attr_anyfrozen_deviating(objectlist* x, symbol* name); // from its frozen value
long objectlist_attr_hasnameddefault_deviating(objectlist* x, symbol* name);
void objectlist_attr_setunits(objectlist* x, symbol* name, symbol* units);
}

bool same_value(const atom& a, const atom& b); // texts and gradients: what they hold

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
