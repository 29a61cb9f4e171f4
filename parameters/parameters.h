// Parameters: the values of objects that hosts, files and controllers set by name. What the rest of
// the program asks of them; zub/parameter.h holds what plug-ins may ask, too.
#pragma once

#include "zub/parameter.h"

struct _dictionary;
struct _jpatcher;
struct param_object;

extern "C" {
void parameter_init(); // after the object system
void parameter_free();

// The hub of the patcher that holds one: see hub.h.
void* parameter_get_hub_for_patcher(void* patcher, long create);

// The text of a patcher is about to be pasted into another one, which knows the new names of its
// boxes. Its parameters and mappings come along under names that are free there.
void parameter_pastefromdictionary(void* patcher, struct _dictionary* d);

// Lives while the parameters of a patcher load one after the other: what they have in common is
// looked up once.
class LoadingParameters {
public:
    explicit LoadingParameters(_jpatcher* patcher);
    ~LoadingParameters();
    LoadingParameters(const LoadingParameters&) = delete;

private:
    _jpatcher* const outer;
};

// Lives while a control becomes a parameter because a key or controller is to set it.
class BecomingMapped {
public:
    explicit BecomingMapped(void* box);
    ~BecomingMapped();
    BecomingMapped(const BecomingMapped&) = delete;
};

// Before the parameters of a patcher load: controls in a file of its own become those that the
// patcher around keeps.
void parameter_enablekept(void* patcher);

// --- By the patcher and the parameter's long name. The patcher must be the one that holds the hub.
// 0, or -1 when there is no such parameter.

void* object_parameter_get_param_object(void* patcher, symbol* name); // or null
struct param_apiinfo;
long parameter_api_getinfo(void* patcher, symbol* name, param_apiinfo* info);
long parameter_api_verify_paramname(void* patcher, symbol* name); // 1 or 0
void* parameter_api_box_fromparamname(void* patcher, symbol* name);
long parameter_api_setvalue(void* patcher, symbol* name, long count, atom* atoms);
// One new atom, which the caller frees with sysmem_freeptr.
long parameter_api_getvalue(void* patcher, symbol* name, long* count, atom** atoms);
long parameter_api_getnormalizedvalue(void* patcher, symbol* name, long* count, atom** atoms);

// --- By box. `x` is who asks; without one, nothing is a parameter.

long parameter_api_objectisparameter(void* x, void* box);
long parameter_api_objectismappable(void* x, void* box, long candidates);
symbol* parameter_api_getparamname(void* x, void* box); // or null
enum {
    PARAMETERENABLE_NONE = 0,
    PARAMETERENABLE_ALWAYS = 1,
    PARAMETERENABLE_CANDIDATE = 2, // could become one
    PARAMETERENABLE_BYUSER = 3,
};
long parameter_api_getparameterenablestate(void* x, void* box);

// --- An object and its parameter

param_object* object_parameter_getparameter(void* x);        // or null
param_object* object_parameter_lookup(void* x, long create); // made when there is none
long object_parameter_alloc(void* x);                        // object_alloc calls it
// Boxes take their value from their record after they have become parameters.
void object_parameter_ownerready(void* x);
void* object_parameter_get_hub(void* x);                      // of a patcher or an object in one
void* object_parameter_getplugdevice(void* x, void** device); // `device` may be null
long object_parameter_is_in_endrestorepreset(void* device);
long object_parameter_enable_inmapping(); // boxes are becoming parameters to be mapped
// All settings of an object's parameter, and its value under "parameter_maxval"; none while it has
// no parameter. The caller's.
struct _dictionary* parameter_getstate(void* x);
// `attributes`: of the object itself, which come back with them; or null.
void parameter_setstate(void* x, struct _dictionary* state, struct _dictionary* attributes);
void object_parameter_enable_dummy_attrs(void* x);
void object_parameter_disable_dummy_attrs(void* x);

// The attribute for a PARAMETER_INFO_ number, or the empty symbol; and the other way round, or -1.
symbol* object_parameter_type2symbol(long code);
long object_parameter_symbol2type(symbol* name);

// The items that a device adds to the menu of a box, and the choice from them.
void object_parameter_getcontextmenuitems(void* x, long* count, void* items, void* shortcuts,
                                          void* checked);
void object_parameter_contextaction(void* x, long action);

long class_parameter_register_default_color_flags(zubclass* c, symbol* attribute, symbol* hostcolor,
                                                  long flags); // 1: by the style of the patcher
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
