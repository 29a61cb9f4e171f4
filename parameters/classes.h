// What a class says of its objects' values, and how the range of an object and that of its
// parameter stay the same. Main thread.
#pragma once

#include "kernel/object/watch.h"
#include "zub/parameter.h"

extern "C" {
// The objects' own range: two numbers, or -1 when there is none.
long object_parameter_minmax_get(void* x, void* attribute, long* count, atom** atoms);
long object_parameter_minmax_set(void* x, void* attribute, long count, atom* atoms);
long object_parameter_hasminmax_get(void* x, void* attribute, long* count, atom** atoms);
long object_parameter_hasminmax_set(void* x, void* attribute, long count, atom* atoms);
long object_parameter_hasrange(void* x);       // it has one now: 1 or 0
symbol* object_parameter_watchedattr(void* x); // any thread; changes when the range does; or null
// The values of an object that lists them, in new atoms; -1 when it doesn't.
long object_parameter_ownenum(void* x, long* count, atom** atoms);

// As the atoms of parameter_range. The caller frees them with sysmem_freeptr.
long object_parameter_range_from_minmax(void* x, long type, long* count, atom** atoms);
// Hands a range to the object. What the object makes of it comes back: other numbers in `min` and
// `max`, or for an enumeration a new list, which the caller frees when it isn't `atoms`.
void object_parameter_minmax_set_fromrange(void* x, long type, atom* min, atom* max, long count,
                                           atom* atoms, long* newcount, atom** newatoms);

// Whether the range is that of the class, which nobody can change.
long object_parameter_hasfixedrange(void* x);

struct _dictionary* class_parameter_prototype(zubclass* c, long create); // or null
// Of classes that were registered before the parameters were there.
void class_parameter_catchup();

method class_parameter_get_override_method_for_name(symbol* name);
void parameter_get_methods(void* x, symbol* name, long enabled, method* real, method* pre,
                           method* post);
void parameter_default_bang(void* x);
void parameter_default_anything_post(void* x, symbol* name, long count, atom* atoms);
long object_parameter_enum_toggle_zeroone(void* x, long* count, atom** atoms, long flag);
long object_parameter_enum_toggle_offon(void* x, long* count, atom** atoms, long flag);
}

// While the object gets a range from its parameter, what it says of its range is no news. Undo sets
// one attribute after the other, and half of a range would cut the value: the parameter doesn't
// even look.
class RangeSetting {
public:
    enum source : long { NOBODY, PARAMETER, UNDO };
    RangeSetting(void* x, source from);
    ~RangeSetting();
    RangeSetting(const RangeSetting&) = delete;
    static source of(void* x);

private:
    ObjectWatch x;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
