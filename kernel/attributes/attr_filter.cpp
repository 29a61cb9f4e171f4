// Objects that an attribute runs its values through, and the calls that attach them.

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/values.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <algorithm>

// Scales a value, then limits it.
struct attr_filter_clip {
    // The header has to come first, because the object functions take the same pointer as an
    // object.
    object header;
    // The element type of the attribute served, noted when the filter is attached. It decides
    // whether results become whole numbers and whether the filter acts at all.
    symbol* type;
    double scale;
    double min;
    double max;
    // These three are one byte each and are published as "char" below; width and published type
    // must change together.
    int8_t usescale;
    int8_t usemin;
    int8_t usemax;
};

struct attr_filter_proc {
    object header;
    method procedure; // (owner, attribute, count, atoms)
};

// Filled by the two init functions. The constructors allocate from them, so no filter can be made
// before those have run.
static zubclass* s_clip_class;
static zubclass* s_proc_class;
static symbol *s_max, *s_usescale, *s_attr_filter_proc;

// A fresh filter limits to 0 through 1 and does not scale. add_clip then sets type, limits and
// flags through the attributes.
void* attr_filter_clip_new() {
    auto* x = (attr_filter_clip*)object_alloc(s_clip_class);
    if (!x)
        return nullptr;
    x->type = common_sym(float64);
    x->scale = 1.0;
    x->min = 0.0;
    x->max = 1.0;
    x->usescale = 0;
    x->usemin = x->usemax = 1;
    return x;
}

// The filter holds numbers and a symbol, none of which it has to give back.
static void attr_filter_clip_free(attr_filter_clip* x) {
}

static long attr_filter_clip_filter(attr_filter_clip* x, symbol* selector, long count, atom* atoms,
                                    void* owner, void* attribute) {
    if (!x)
        return KERR_INVALID_PTR;
    // Only number types are filtered. For symbols, objects or whole atoms the values pass
    // unchanged, and that counts as success.
    const Element kind = element_of(x->type);
    const bool whole = kind == Element::byte || kind == Element::word || kind == Element::int32;
    if (!whole && kind != Element::float32 && kind != Element::float64)
        return KERR_NONE;
    for (long i = 0; i < count; ++i) {
        double value = atom_getfloat(atoms + i);
        // Scaling comes first, so the limits are in scaled units. With a scale of 2 and a maximum
        // of 1, a value of 0.75 becomes 1.5 and then 1.
        if (x->usescale)
            value *= x->scale;
        // Written as a negation because comparisons with NaN are false: NaN becomes `min` here, or
        // `max` below when the lower limit is off. If min lies above max, the upper limit has the
        // last word.
        if (x->usemin && !(value >= x->min)) // also for what is no number
            value = x->min;
        if (x->usemax && !(value <= x->max))
            value = x->max;
        atom_setfloat(atoms + i, value);
        // For whole types the limited float is read back as a long, so the setter gets atoms of
        // the kind that the attribute holds.
        if (whole)
            atom_setlong(atoms + i, atom_getlong(atoms + i));
    }
    return KERR_NONE;
}

// The procedure comes as the argument of object_new in add_proc. Null is accepted here and turned
// down when values are filtered.
void* attr_filter_proc_new(method procedure) {
    auto* x = (attr_filter_proc*)object_alloc(s_proc_class);
    if (x)
        x->procedure = procedure;
    return x;
}

static void attr_filter_proc_free(attr_filter_proc* x) {
}

static long attr_filter_proc_filter(attr_filter_proc* x, symbol* selector, long count, atom* atoms,
                                    void* owner, void* attribute) {
    // The procedure gets owner and attribute, so both must be there. The clip filter needs neither
    // and does not ask.
    if (!x || !owner || !attribute || !x->procedure)
        return KERR_INVALID_PTR;
    // The procedure may change the atoms in place but not their number, since it gets the count by
    // value.
    return (long)x->procedure(owner, attribute, count, atoms);
}

// Swaps the procedure of a filter that may already be attached; the next value goes through the
// new one.
static void attr_filter_proc_setproc(attr_filter_proc* x, method procedure) {
    x->procedure = procedure;
}

static method attr_filter_proc_getproc(attr_filter_proc* x) {
    return x->procedure;
}

void attr_filter_clip_init() {
    s_max = gensym("max");
    s_usescale = gensym("usescale");

    zubclass* c = s_clip_class =
        class_new("attr_filter_clip", (method)attr_filter_clip_new, (method)attr_filter_clip_free,
                  sizeof(attr_filter_clip), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)attr_filter_clip_filter, "filter", ATYPE_CANT, 0);
    // A plain copy is enough because the filter owns no other memory. attr_object_clone needs this
    // message to give a copied attribute filters of its own.
    class_addmethod(c, (method)object_clone_generic, "object_clone", ATYPE_CANT, 0);
    // Each row ties a published name to a field. The type must match the width of the C field,
    // since values are read and written straight at the offset.
    const struct {
        const char* name;
        symbol* type;
        long offset;
    } fields[] = {
        {"type", common_sym(symbol), offsetof(attr_filter_clip, type)},
        {"scale", common_sym(float64), offsetof(attr_filter_clip, scale)},
        {"min", common_sym(float64), offsetof(attr_filter_clip, min)},
        {"max", common_sym(float64), offsetof(attr_filter_clip, max)},
        {"usescale", common_sym(char), offsetof(attr_filter_clip, usescale)},
        {"usemin", common_sym(char), offsetof(attr_filter_clip, usemin)},
        {"usemax", common_sym(char), offsetof(attr_filter_clip, usemax)},
    };
    // Null getter and setter mean the standard ones of attr_offset. That class must exist by now,
    // which is why attr_init sets it up before the filters.
    for (const auto& f : fields)
        class_addattr(c, attr_offset_new(f.name, f.type, 0, nullptr, nullptr, f.offset));
    // Registered last, when methods and attributes are complete; add_clip makes its filters by the
    // registered name.
    class_register(common_sym(nobox), c);
}

// This class has no attributes: the procedure is reached through "setproc" and "getproc".
void attr_filter_proc_init() {
    s_attr_filter_proc = gensym("attr_filter_proc");
    zubclass* c = s_proc_class =
        class_new("attr_filter_proc", (method)attr_filter_proc_new, (method)attr_filter_proc_free,
                  sizeof(attr_filter_proc), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)attr_filter_proc_filter, "filter", ATYPE_CANT, 0);
    class_addmethod(c, (method)attr_filter_proc_setproc, "setproc", ATYPE_CANT, 0);
    class_addmethod(c, (method)attr_filter_proc_getproc, "getproc", ATYPE_CANT, 0);
    class_addmethod(c, (method)object_clone_generic, "object_clone", ATYPE_CANT, 0);
    class_register(common_sym(nobox), c);
}

// Attaching. `direction` is "filterset" or "filterget".

static long install(void* attribute, symbol* direction, void* filter) {
    // The attribute answers 0 when it has taken the filter and then frees it in time. After a
    // refusal the filter still belongs to this function.
    long result = (long)object_method(attribute, direction, filter);
    if (result)
        object_free(filter);
    return result;
}

static long add_clip(void* attribute, symbol* direction, const double* scale, double min,
                     double max, long usemin, long usemax) {
    if (!attribute)
        return KERR_GENERIC;
    void* filter = object_new(common_sym(nobox), common_sym(attr_filter_clip));
    if (!filter)
        return KERR_GENERIC;
    // Asked once, at attaching. A later change of the attribute's type does not reach the filter.
    object_attr_setsym(filter, common_sym(type),
                       (symbol*)object_method(attribute, common_sym(gettype)));
    object_attr_setfloat(filter, common_sym(min), min);
    object_attr_setfloat(filter, s_max, max);
    object_attr_setlong(filter, common_sym(usemin), usemin);
    object_attr_setlong(filter, common_sym(usemax), usemax);
    // A null pointer means no scaling at all, which leaves `usescale` at its 0. A number could not
    // say that as clearly, since 1.0 is a scale too.
    if (scale) {
        object_attr_setfloat(filter, common_sym(scale), *scale);
        object_attr_setlong(filter, s_usescale, 1);
    }
    return install(attribute, direction, filter);
}

static long add_proc(void* attribute, symbol* direction, method procedure) {
    if (!attribute)
        return KERR_GENERIC;
    void* filter = object_new(common_sym(nobox), s_attr_filter_proc, (void*)procedure);
    return filter ? install(attribute, direction, filter) : (long)KERR_GENERIC;
}

// The limits act before the value is stored, so the attribute does not take in what lies outside
// them.
long attr_addfilterset_clip(void* attribute, double min, double max, long usemin, long usemax) {
    return add_clip(attribute, common_sym(filterset), nullptr, min, max, usemin, usemax);
}

// The limits act on what is read; the stored value stays as it was set.
long attr_addfilterget_clip(void* attribute, double min, double max, long usemin, long usemax) {
    return add_clip(attribute, common_sym(filterget), nullptr, min, max, usemin, usemax);
}

long attr_addfilterset_clip_scale(void* attribute, double scale, double min, double max,
                                  long usemin, long usemax) {
    return add_clip(attribute, common_sym(filterset), &scale, min, max, usemin, usemax);
}

long attr_addfilterget_clip_scale(void* attribute, double scale, double min, double max,
                                  long usemin, long usemax) {
    return add_clip(attribute, common_sym(filterget), &scale, min, max, usemin, usemax);
}

// Only setting is limited. Nothing has to be undone on reading, because the values are not scaled.
long attr_addfilter_clip(void* attribute, double min, double max, long usemin, long usemax) {
    return attr_addfilterset_clip(attribute, min, max, usemin, usemax);
}

// Installs a scale for setting and its inverse, without limits, for getting. With scale 0.01 and
// limits 0 and 1, setting 50 stores 0.5 and reads as 50, while 150 is limited to 1 and reads as
// 100. The scale must not be 0, and the limits are in stored units.
long attr_addfilter_clip_scale(void* attribute, double scale, double min, double max, long usemin,
                               long usemax) {
    long result = attr_addfilterset_clip_scale(attribute, scale, min, max, usemin, usemax);
    // Values read back are what was set.
    return result ? result : attr_addfilterget_clip_scale(attribute, 1 / scale, 0, 0, 0, 0);
}

// The procedure sees a copy of the atoms on their way to the setter, so the caller's stay
// unchanged.
long attr_addfilterset_proc(void* attribute, method procedure) {
    return add_proc(attribute, common_sym(filterset), procedure);
}

long attr_addfilterget_proc(void* attribute, method procedure) {
    return add_proc(attribute, common_sym(filterget), procedure);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
