// The values that users chose as defaults of object attributes, for all patchers.
//
// A class's attribute takes part when it has a "defaultname". Every default is an attribute of the
// one "defaults" object, named after the class and the attribute: "comment_textcolor".
#pragma once

#include "zub/defaults.h"
#include "zub/jpatcher.h"

class AttributeValue;
struct t_defaultvaluechange;

extern "C" {
void* defaults_getinstance();                            // made on first use
void defaults_startup();                                 // reads them, after the packages are known
void defaults_shutdown();                                // writes them when they changed
void defaults_defineall(void* defaults, _dictionary* d); // reads {"definitions": [...]}

void* defaults_define(symbol* classname, symbol* attrname, symbol* label, symbol* style,
                      symbol* category, long enumcount, atom* enumvals, atom* value);
void defaults_class_addattr(void* defaults, symbol* classname, void* definition);
void* defaults_class_attr_get(void* defaults, symbol* classname, symbol* attrname);
void defaults_register(zubclass* c, void* attribute);
// The class itself begins with another value now, as in another theme. What users chose stays.
void defaults_setstandard(zubclass* c, symbol* attrname, long count, atom* atoms);
symbol* defaults_sym(symbol* classname, symbol* attrname);

// The default that applies to the object; -1: none. The caller frees the atoms when *allocated.
long defaults_attr_getvalueof(void* x, symbol* attrname, long* count, atom** atoms,
                              char* allocated);
long defaults_comparevalue(void* x, symbol* attrname); // 1: the object has the default
void defaults_setdefaultvalue(void* x, t_defaultvaluechange* change);

// Changes between these two are announced together.
void defaults_update_transaction_begin(void* defaults);
void defaults_update_transaction_end(void* defaults);
long defaults_update_transaction_object_apply(void* defaults, void* x);

// The dictionaries from which objects are made.
void* jpatcher_getoverriddenprototype(_jpatcher* x, zubclass* c);
int dictionary_copyunique_defaults(void* dictionary, zubclass* c);
}

// The same for a value that was read already.
bool defaults_isvalue(void* x, symbol* attrname, const AttributeValue& value);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
