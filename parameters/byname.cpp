/*
 * Answers questions about parameters that are asked by name or by box. A name goes to the
 * patcher's hub, which finds the parameter and its owner; reading and setting then pass through
 * that owner with object_parameter_value_set. A box is resolved to the parameter of the box or of
 * the object in it, and one lookup decides what counts as a usable parameter for the queries by
 * box. The "param.api" box uses the way by name and sends what it learns as a registered
 * dictionary.
 */
#include "parameters/byname.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictobj.h"
#include "kernel/object/class.h"
#include "kernel/object/patcheraround.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

// By name.

static void* hub_of(void* patcher) {
    return patcher ? object_method(patcher, param_sym(gethub), 0) : nullptr;
}

long parameter_api_getinfo(void* patcher, symbol* name, param_apiinfo* info) {
    void* const hub = hub_of(patcher);
    // Zero means success, so a missing hub gives an error code here, while the verify function
    // below answers 0 for the same case.
    return hub ? (long)object_method(hub, "api_getinfo"_sym, name, info) : (long)KERR_GENERIC;
}

long parameter_api_verify_paramname(void* patcher, symbol* name) {
    void* const hub = hub_of(patcher);
    return hub ? (long)object_method(hub, "api_verify_paramname"_sym, name) : 0;
}

void* parameter_api_box_fromparamname(void* patcher, symbol* name) {
    void* const hub = hub_of(patcher);
    return hub ? object_method(hub, "api_box_fromparamname"_sym, name) : nullptr;
}

long parameter_api_setvalue(void* patcher, symbol* name, long count, atom* atoms) {
    param_apiinfo info = {};
    // The order matters: atoms is checked before it is read below, and info.owner means something
    // only after getinfo has returned 0.
    if (count < 1 || !atoms || parameter_api_getinfo(patcher, name, &info) || !info.owner)
        return KERR_GENERIC;
    double value = atom_getfloat(atoms), normalised = 0;
    // The limit is about 0.00000012: 2.99999999 becomes 3, while 2.999 stays as it is.
    if (std::fabs(std::round(value) - value) < 0x1p-23) // what arithmetic left of a whole number
        value = std::round(value);
    // With PARAMETER_SET_REAL, value is the input and normalised only receives a result, which is
    // dropped.
    object_parameter_value_set(info.owner, PARAMETER_SET_REAL, &normalised, &value, 0);
    return KERR_NONE;
}

static long give_value(void* patcher, symbol* name, long* count, atom** atoms, bool normalised) {
    param_apiinfo info = {};
    double place = 0, real = 0;
    // PARAMETER_READ fills both place and real in one call; the flag normalised then picks which
    // of them goes out.
    if (parameter_api_getinfo(patcher, name, &info) || !info.owner ||
        object_parameter_value_set(info.owner, PARAMETER_READ, &place, &real, 0))
        return KERR_GENERIC;
    *count = 0;
    *atoms = nullptr;
    return give_atoms(1, count, atoms,
                      [=](atom* a) { atom_setfloat(a, normalised ? place : real); });
}

long parameter_api_getvalue(void* patcher, symbol* name, long* count, atom** atoms) {
    return give_value(patcher, name, count, atoms, false);
}

long parameter_api_getnormalizedvalue(void* patcher, symbol* name, long* count, atom** atoms) {
    return give_value(patcher, name, count, atoms, true);
}

// By box.

static param_object* parameter_api_getparameter(void* x, void* box) {
    if (!x || !box)
        return nullptr;
    // The box itself is asked first, then the object that it holds, since either may carry the
    // parameter.
    param_object* p = object_parameter_getparameter(box);
    if (!p)
        p = object_parameter_getparameter(jbox_get_object(box));
    // Blobs, files and parameters that are switched off count as none here, so the callers below
    // need not test for them.
    return p && is_numeric(p) && p->bogus == BOGUS_LIVE ? p : nullptr;
}

long parameter_api_objectisparameter(void* x, void* box) {
    return parameter_api_getparameter(x, box) != nullptr;
}

symbol* parameter_api_getparamname(void* x, void* box) {
    const param_object* const p = parameter_api_getparameter(x, box);
    return p ? p->longname : nullptr;
}

static bool could_become(void* x) {
    return x && object_attr_get(x, param_sym(parameter_enable)) &&
           object_attr_getlong(x, param_sym(parameter_hasminmax));
}

long parameter_api_objectismappable(void* x, void* box, long candidates) {
    void* const object = box ? jbox_get_object(box) : nullptr;
    long mappable = 1;
    // A failed lookup leaves mappable at 1, so only a stored 0 refuses, and it does so even for a
    // live parameter.
    if (object && !object_obex_lookuplong(object, param_sym(parameter_mappable), &mappable) &&
        !mappable)
        return 0;
    if (parameter_api_getparameter(x, box))
        return 1;
    // A candidate has the attribute parameter_enable, has a range, and is not switched on yet.
    return candidates && could_become(object) &&
           !object_attr_getlong(object, param_sym(parameter_enable));
}

long parameter_api_getparameterenablestate(void* x, void* box) {
    void* const object = box ? jbox_get_object(box) : nullptr;
    if (!object)
        return PARAMETERENABLE_NONE;
    if (!parameter_api_getparameter(x, box))
        return could_become(object) ? PARAMETERENABLE_CANDIDATE : PARAMETERENABLE_NONE;
    // An invisible parameter_enable leaves the user no switch to see, hence ALWAYS; a visible one
    // gives BYUSER.
    void* const attribute = object_attr_get(object, param_sym(parameter_enable));
    return attribute && object_attr_getlong(attribute, common_sym(invisible))
               ? PARAMETERENABLE_ALWAYS
               : PARAMETERENABLE_BYUSER;
}

// The box.

struct paramapi {
    object ob;
    outlet* out;
    symbol* name;
    void* patcher;
};

static zubclass* s_paramapi_class;

static void* paramapi_new(symbol*, long argc, atom* argv) {
    auto* const x = (paramapi*)object_alloc(s_paramapi_class);
    if (!x)
        return nullptr;
    static bool warned;
    // std::exchange gives the old value, so the first box warns and later ones find true.
    if (!std::exchange(warned, true))
        object_warn(nullptr, "the param.api object is unsupported and subject to change.");
    x->out = outlet_new(x, nullptr);
    x->name = argc > 0 && argv->type == ATYPE_SYM ? atom_getsym(argv) : nullptr;
    x->patcher = patcher_around(x);
    return x;
}

static void paramapi_getinfo(paramapi* x, symbol*, long argc, atom* argv) {
    symbol* name = argc > 0 ? atom_getsym(argv) : ps_;
    // No argument and ps_ both fall back to the name that the box was created with, which may be
    // null.
    if (name == ps_)
        name = x->name;
    param_apiinfo info = {};
    if (!name || parameter_api_getinfo(x->patcher, name, &info))
        return;
    _dictionary* const d = dictionary_new();
    if (!d)
        return;
    dictionary_appendstring(d, "longname"_sym, info.longname->name);
    dictionary_appendstring(d, "shortname"_sym, info.shortname->name);
    dictionary_appendlong(d, "type"_sym, info.type);
    dictionary_appendfloat(d, "min"_sym, info.min);
    dictionary_appendfloat(d, "max"_sym, info.max);
    symbol* registered = nullptr;
    // Until registration succeeds the dictionary is freed directly; afterwards it goes by its
    // registered name and is released instead.
    if (!dictobj_register(d, &registered)) {
        object_free(d);
        return;
    }
    atom a;
    atom_setsym(&a, registered);
    // Receivers find the dictionary by name during this call, so the release has to follow it. x
    // must not be used after it.
    outlet_anything(x->out, common_sym(dictionary), 1, &a); // which may free the box
    dictobj_release(d);
}

void parameter_api_init() {
    // A second call finds the class set and does not register it again.
    if (s_paramapi_class)
        return;
    zubclass* const c = class_new("param.api", (method)paramapi_new, nullptr, sizeof(paramapi),
                                  nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)paramapi_getinfo, "getinfo", ATYPE_GIMME, 0);
    class_register("box"_sym, c);
    s_paramapi_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
