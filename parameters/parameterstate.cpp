// All settings of a parameter at once, as undo puts them back. One after the other, each would
// bring others along.
#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "parameters/classes.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "zub/dictionary.h"

#include <vector>

// Those that are kept as they are, without the getters that show less of them.
namespace {
// One setting that fits in a number. Reader and writer go through double, so fields of different
// types share one table. `name` is an index into s_param_syms.
struct number {
    int name;
    double (*get)(const param_object* p);
    void (*set)(param_object* p, double value);
};
} // namespace

// The lambdas capture nothing, so they convert to the plain function pointers of `number`. On the
// way back the value is cast to the type of the field: an integer 3 is recorded as 3.0 and comes
// back as 3.
#define NUMBER(name, field)                                                                        \
    {                                                                                              \
        PARAM_parameter_##name, [](const param_object* p) { return (double)p->field; },            \
            [](param_object* p, double value) { p->field = (decltype(p->field))value; }            \
    }
// parameter_getstate and put_back both loop over this table, so a row added here is saved and
// restored. The writers set the bare field; anything more that a setting needs is up to put_back,
// as with modmode.
static const number s_numbers[] = {
    NUMBER(mmin, mmin),
    NUMBER(mmax, mmax),
    NUMBER(order, order),
    NUMBER(linknames, linknames),
    NUMBER(invisible, invisible),
    NUMBER(modmode, modmode),
    NUMBER(modmin, modmin),
    NUMBER(modmax, modmax),
    NUMBER(initial_enable, initial_enable),
    NUMBER(unitstyle, unitstyle),
    NUMBER(exponent, exponent),
    NUMBER(steps, steps),
    NUMBER(speedlim, speedlim),
    NUMBER(defer, defer),
    NUMBER(mapping_index, mapping_index),
};
#undef NUMBER

static const struct {
    int name;
    symbol* param_object::*field;
} s_texts[] = {
    {PARAM_parameter_shortname, &param_object::shortname},
    {PARAM_parameter_units, &param_object::units},
    {PARAM_parameter_info, &param_object::info},
    {PARAM_parameter_annotation_name, &param_object::annotation_name},
};

// An empty list leaves no entry, and list_in reads a missing entry as an empty list, so both come
// back alike.
static void append_list(_dictionary* d, symbol* name, long count, const atom* atoms) {
    if (count > 0)
        append_kept(d, name, count, atoms);
}

// Without an enabled parameter the dictionary stays empty. set_state takes the missing long name
// as the sign to turn the parameter off.
_dictionary* parameter_getstate(void* x) {
    main_thread_only();
    const param_object* const p = object_parameter_getparameter(x);
    _dictionary* const d = dictionary_new();
    if (!d || !p || !p->enabled)
        return d;
    dictionary_appendsym(d, param_sym(parameter_longname), p->longname);
    dictionary_appendlong(d, param_sym(parameter_type), p->type);
    for (const number& each : s_numbers)
        dictionary_appendfloat(d, s_param_syms[each.name], each.get(p));
    for (const auto& each : s_texts)
        dictionary_appendsym(d, s_param_syms[each.name], p->*each.field);
    append_list(d, param_sym(parameter_enum), p->enumcount, p->enumeration);
    append_list(d, param_sym(parameter_enum_icons), p->iconcount, p->icons);
    if (p->initial)
        append_list(d, param_sym(parameter_initial), p->initial->ac, p->initial->av);
    if (p->overrides)
        dictionary_appenddictionary(d, param_sym(parameter_overrides),
                                    dictionary_clone(p->overrides));
    // Without this entry put_back calls param_object_keepreal instead of place, and set_state
    // sends no value at its end.
    if (double value = 0; is_numeric(p) && param_object_ownervalue((param_object*)p, &value))
        dictionary_appendfloat(d, param_sym(parameter_maxval), value);
    return d;
}

static std::vector<atom> list_in(_dictionary* d, symbol* name) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms_ext(d, name, 0, &count, &atoms))
        return {};
    return {atoms, atoms + count};
}

// The owner gets it once everything is back. Until then it is what the settings are about, or they
// would send the present value on, cut to their range.
static void place(param_object* p, double value) {
    param_object_takelimits(p);
    // The record holds the real value, which is made linear here. The same allowed number goes to
    // both calls below, so that they agree.
    const double linear = param_object_allowed(p, param_object_real2linear(p, value));
    param_object_put(p, linear, true);
    param_object_parameter_do_liveval_set(p, linear);
}

// The numbers and the type go in before the value, whose conversion needs the range. The numbers
// go in again after param_object_settype, so that nothing it did to them lasts. These calls may
// free p, so `alive` is checked before p is used further.
static void put_back(param_object* p, _dictionary* d, const ObjectWatch& alive) {
    const std::vector<atom> choices = list_in(d, param_sym(parameter_enum)),
                            icons = list_in(d, param_sym(parameter_enum_icons)),
                            initial = list_in(d, param_sym(parameter_initial));
    param_object_setenum(p, (long)choices.size(), choices.data());
    param_object_seticons(p, (long)icons.size(), icons.data());
    // A missing entry leaves its field as it is. If the mode goes from 0 to 2, the first run calls
    // param_object_setmodmode; the second finds 2 there and skips it, unless the mode has changed
    // in between.
    const auto set_numbers = [=] {
        const int32_t mode = p->modmode;
        for (const number& each : s_numbers)
            if (double value = 0; !dictionary_getfloat(d, s_param_syms[each.name], &value))
                each.set(p, value);
        if (p->modmode != mode)
            param_object_setmodmode(p, p->modmode);
    };
    set_numbers();
    long type = p->type;
    dictionary_getlong(d, param_sym(parameter_type), &type);
    p->type = (int32_t)type; // the range goes by it
    if (double value = 0; !dictionary_getfloat(d, param_sym(parameter_maxval), &value))
        place(p, value);
    else
        param_object_keepreal(p);
    if (!alive.x)
        return;
    param_object_settype(p, type, true); // which shows what means something now
    if (!alive.x)
        return;
    set_numbers();
    free_atoms(p->initial);
    if (!initial.empty())
        p->initial = keep_atoms((long)initial.size(), initial.data());
    // The field is null before the old dictionary goes, so it doesn't point to freed memory, and
    // it stays null when the record has no overrides.
    object_free(std::exchange(p->overrides, nullptr));
    if (_dictionary* const overrides = dictionary_in(d, param_sym(parameter_overrides)))
        p->overrides = dictionary_clone(overrides);
}

static void set_state(void* x, _dictionary* d) {
    symbol* name = nullptr;
    const bool on = !dictionary_getsym(d, param_sym(parameter_longname), &name);
    if (on != (object_parameter_is_parameter(x) != 0))
        object_attr_setlong(x, param_sym(parameter_enable), on);
    param_object* const p = on ? object_parameter_getparameter(x) : nullptr;
    if (!p)
        return;
    const ObjectWatch alive(p);
    put_back(p, d, alive);
    if (!alive.x)
        return;
    // A registered parameter that has the name already is left alone. Otherwise linknames is off
    // while the setter runs, and is put back if p is still there.
    if (p->longname != name || !p->registered) {
        const int8_t linked = std::exchange(p->linknames, 0); // the box has its name already
        object_attr_setsym(p, param_sym(parameter_longname), name);
        if (!alive.x)
            return;
        p->linknames = linked;
    }
    for (const auto& each : s_texts)
        dictionary_getsym(d, s_param_syms[each.name], &(p->*each.field));
    // The fields were written directly, so these touches tell listeners about them. A listener may
    // free p, hence the check in each round.
    for (int each : {PARAM_parameter_order, PARAM_parameter_type, PARAM_parameter_range,
                     PARAM_parameter_shortname, PARAM_parameter_initial})
        if (alive.x)
            object_attr_touch(p, s_param_syms[each]);
    if (double value = 0; alive.x && !dictionary_getfloat(d, param_sym(parameter_maxval), &value))
        object_attr_setfloat(p, param_sym(parameter_maxval), value);
}

static void set_attributes(void* x, _dictionary* attributes) {
    const RangeSetting range(x, RangeSetting::UNDO);
    const ObjectWatch there(x);
    // The varname is passed over, so the box keeps the one it has. Once a setter has freed x, the
    // remaining rounds do nothing.
    for (symbol* name : keys_of(attributes)) {
        long count = 0;
        atom* atoms = nullptr;
        if (there.x && name != common_sym(varname) &&
            !dictionary_getatoms_ext(attributes, name, 0, &count, &atoms))
            object_attr_setvalueof(x, name, count, atoms);
    }
}

// The object's own attributes go first and the parameter's settings second, so the settings win
// where both bear on the same thing.
void parameter_setstate(void* x, _dictionary* d, _dictionary* attributes) {
    main_thread_only();
    const ObjectWatch there(x);
    if (attributes)
        set_attributes(x, attributes);
    if (there.x)
        set_state(x, d);
    if (there.x) // not as changes of each: those would count as made by hand
        object_notify(x, "parametersettings"_sym, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
