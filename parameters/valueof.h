// The attribute "valueof" of an object that is a parameter. Its value is the parameter's, and its
// own attributes are the parameter's settings. Each class that can has a hidden copy of them, named
// with a leading underscore, so that the inspector shows them among the object's. Main thread.
#pragma once

#include "zub/attr.h"

struct param_object;

// The place of the item of an enumeration that the atoms name, or -1. Where people type a value,
// they may type its name.
long param_object_itemnamed(param_object* p, long count, const atom* atoms);
// ... which then stands for them, in `place`.
void param_object_takeitem(param_object* p, long* count, atom** atoms, atom* place);
// A word that is no value: it would become 0.
bool param_object_isnovalue(param_object* p, long count, const atom* atoms);

extern "C" {
void attr_param_init();
void* attr_param_new(void* owner, const char* name, symbol* type, long flags, method get,
                     method set);

long class_parameter_dummy_attr_init(zubclass* c);

// The box that the object is or lies in; or null.
void* object_parameter_getbox(void* x);

// The accessors of "valueof", of "parameter_enable" and of "parameter_mappable".
long object_valueof_get(void* x, void* attribute, long* count, atom** atoms);
long object_valueof_set(void* x, void* attribute, long count, atom* atoms);
long object_parameter_enable_get(void* x, void* attribute, long* count, atom** atoms);
long object_parameter_enable_set(void* x, void* attribute, long count, atom* atoms);
long object_parameter_mappable_get(void* x, void* attribute, long* count, atom** atoms);
long object_parameter_mappable_set(void* x, void* attribute, long count, atom* atoms);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
