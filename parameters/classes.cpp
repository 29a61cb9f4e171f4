/*
 * Ties classes and their objects to parameters: adds attributes, wraps messages, and keeps an
 * object's range in step with its parameter's. What is known of a class lies in its extras: a
 * dictionary of defaults, a table of message methods and one range record. Wrapped messages run
 * the class's own methods and can then store the value as valueof. Ranges go both ways;
 * RangeSetting marks the object while one is handed over, which keeps the replaced attribute
 * setters from reporting it back. The parameter symbols must exist first, so
 * class_parameter_catchup serves the classes registered earlier.
 */
#include "parameters/classes.h"

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/containers/hashtab.h"
#include "kernel/object/class.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "parameters/parameters.h"
#include "parameters/record.h"
#include "parameters/valueof.h"
#include "patcher/boxes/box_attributes.h"
#include "zub/atom.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdarg>
#include <type_traits>
#include <vector>

// What the classes bring.

static void add_switch(zubclass* c, symbol* name, method get, method set, const char* label,
                       const char* order) {
    class_addattr(c, attribute_new(name->name, common_sym(char), 0, get, set));
    // The default depends on the name: 1 for parameter_mappable, 0 for the other switch.
    const struct {
        const char* key;
        symbol* type;
        const char* value;
    } marks[] = {
        {"style", common_sym(symbol), "onoff"},
        {"order", common_sym(long), order},
        {"save", common_sym(long), "1"},
        {"default", common_sym(char), name == param_sym(parameter_mappable) ? "1" : "0"},
    };
    for (const auto& mark : marks)
        class_attr_addattr_parse(c, name->name, mark.key, mark.type, 0, mark.value);
    atom text;
    atom_setsym(&text, g_upcalls.gensym_tr(label));
    class_attr_addattr_atoms(c, name->name, "label", common_sym(symbol), 0, 1, &text);
    atom_setsym(&text, g_upcalls.gensym_tr("Parameter"));
    class_attr_addattr_atoms(c, name->name, "category", common_sym(symbol), 0, 1, &text);
}

// May be called again for a class: parameter_enable already being there means the work is done.
// Before the parameter symbols exist it does nothing and still returns KERR_NONE.
long class_parameter_init(zubclass* c) {
    if (!c)
        return KERR_INVALID_PTR;
    if (!s_param_syms[PARAM_valueof] || class_attr_get(c, param_sym(parameter_enable)))
        return KERR_NONE;
    add_switch(c, param_sym(parameter_enable), (method)object_parameter_enable_get,
               (method)on_main<object_parameter_enable_set, void>, "Parameter Mode Enable", "5");
    add_switch(c, param_sym(parameter_mappable), (method)object_parameter_mappable_get,
               (method)on_main<object_parameter_mappable_set, void>, "Visible to Mapping", "10");
    class_parameter_dummy_attr_init(c);
    return KERR_NONE;
}

// Classes that aren't loaded are passed over rather than loaded for this, and class_parameter_init
// leaves those already served as they are.
void class_parameter_catchup() {
    main_thread_only();
    long count = 0;
    symbol** names = nullptr;
    class_namespace_getclassnames(common_sym(box), &count, &names);
    for (long i = 0; i < count; ++i) {
        zubclass* const c = class_getifloaded(common_sym(box), names[i]);
        if (c && c->flags & CLASS_FLAG_PARAMETER)
            class_parameter_init(c);
    }
    if (names)
        sysmem_freeptr(names);
}

// Made on the first call with create set, then kept in the class's extras. With create 0 a class
// without defaults gives null and gets no empty dictionary.
_dictionary* class_parameter_prototype(zubclass* c, long create) {
    main_thread_only();
    auto* d = (_dictionary*)class_extra_lookup(c, param_sym(parameter_prototype));
    if (!d && create && c && (d = dictionary_new()))
        class_extra_store(c, param_sym(parameter_prototype), d);
    return d;
}

long class_parameter_setinfo(zubclass* c, long code, long count, atom* atoms) {
    symbol* const name = object_parameter_type2symbol(code);
    _dictionary* const d =
        name != ps_ && count > 0 && atoms ? class_parameter_prototype(c, 1) : nullptr;
    if (!d)
        return KERR_GENERIC;
    return count == 1 ? dictionary_appendatom(d, name, atoms)
                      : dictionary_appendatoms(d, name, count, atoms);
}

long class_parameter_getinfo(zubclass* c, long code, long* count, atom** atoms) {
    _dictionary* const d = class_parameter_prototype(c, 0);
    return d ? dictionary_copyatoms(d, object_parameter_type2symbol(code), count, atoms)
             : (long)KERR_GENERIC;
}

// Messages that change the value.

namespace {
// real is the class's own function, pre runs before it and post after it. For a plain method the
// three are null.
struct methodrecord {
    method real, pre, post;
};
} // namespace

static symbol* s_methods() {
    return "##parameter_methods##"_sym;
}

method class_parameter_get_override_method_for_name(symbol* name) {
    main_thread_only();
    return name == ps_bang    ? (method)parameter_default_bang
           : name == ps_int   ? (method)parameter_default_int
           : name == ps_float ? (method)parameter_default_float
                              : (method)parameter_default_anything;
}

// The unnamed arguments are read strictly in order. PARAMETER_METHOD_CUSTOM brings one method to
// register instead of the default; otherwise come the pre and post methods that the flags
// announce, and PARAMETER_METHOD_PLAIN brings none. The argument types follow, ended by 0.
long class_parameter_addmethod(zubclass* c, method function, const char* name, long flags, ...) {
    if (!c)
        return KERR_INVALID_PTR;
    va_list more;
    va_start(more, flags);
    method run = class_parameter_get_override_method_for_name(gensym(name));
    methodrecord record = {function, nullptr, nullptr};
    // A plain method goes on the class directly. Its record still goes into the table, with nulls,
    // so that parameter_get_methods finds it and doesn't fall back to the one for anything.
    if (flags & PARAMETER_METHOD_PLAIN) {
        run = function;
        record.real = nullptr;
    } else if (flags & PARAMETER_METHOD_CUSTOM) {
        run = va_arg(more, method);
    } else {
        if (flags & PARAMETER_METHOD_PRE)
            record.pre = va_arg(more, method);
        if (flags & PARAMETER_METHOD_POST)
            record.post = va_arg(more, method);
    }
    // Fewer than seven types end at the first 0, which leaves the rest of the array 0. With a full
    // seven no closing 0 is read.
    int t[7] = {};
    for (int& type : t)
        if (!(type = va_arg(more, int)))
            break;
    va_end(more);
    class_addmethod(c, run, name, t[0], t[1], t[2], t[3], t[4], t[5], t[6], 0);
    _hashtab* const records = class_extra_table(c, s_methods(), 0);
    auto* const kept = records ? (methodrecord*)sysmem_newptr(sizeof(methodrecord)) : nullptr;
    if (!kept)
        return KERR_OUT_OF_MEMORY;
    *kept = record;
    hashtab_readonly(records, 1);
    return hashtab_storeflags(records, gensym(name), kept, KFLAG_MEMORY);
}

// A name without a record of its own gets the one for anything, and a class with neither gives
// three nulls. pre and post are handed out only when enabled is set; otherwise just the class's
// own function is left to run.
void parameter_get_methods(void* x, symbol* name, long enabled, method* real, method* pre,
                           method* post) {
    *real = *pre = *post = nullptr;
    auto* const records = (_hashtab*)class_extra_lookup(object_class(x), s_methods());
    auto* record = (const methodrecord*)hashtab_value(records, name);
    if (!record)
        record = (const methodrecord*)hashtab_value(records, ps_anything);
    if (!record)
        return;
    *real = record->real;
    if (enabled) {
        *pre = record->pre;
        *post = record->post;
    }
}

// A bang carries no value, so nothing is stored, and the 0 for enabled leaves pre and post out
// even when the object is a parameter.
void parameter_default_bang(void* x) {
    method real, pre, post;
    parameter_get_methods(x, ps_bang, 0, &real, &pre, &post);
    if (real)
        real(x);
}

// The object may be gone once its own method has run.
template <class Value> static void default_number(void* x, symbol* name, Value value) {
    method real, pre, post;
    // Asked before the class's code runs, because x can't be asked once it is gone.
    const long enabled = object_parameter_is_parameter(x);
    parameter_get_methods(x, name, enabled, &real, &pre, &post);
    // pre answers with the value to go on with: if it turns 200 into 127, real gets 127 and 127 is
    // what valueof is set to. The casts give the exact signature, so a double is passed and
    // returned as one.
    if (pre)
        value = ((Value(*)(void*, Value))pre)(x, value);
    ObjectWatch alive(x);
    if (real)
        ((void (*)(void*, Value))real)(x, value);
    if (!enabled || !alive.x)
        return;
    // A post method takes over the storing: valueof isn't set here after it.
    if (post) {
        ((void (*)(void*, Value))post)(x, value);
        return;
    }
    atom a;
    if constexpr (std::is_floating_point_v<Value>)
        atom_setfloat(&a, value);
    else
        atom_setlong(&a, value);
    object_attr_setvalueof(x, param_sym(valueof), 1, &a);
}

void parameter_default_int(void* x, long value) {
    default_number(x, ps_int, value);
}

void parameter_default_float(void* x, double value) {
    default_number(x, ps_float, value);
}

// A list gives its atoms as they are; another name becomes the first atom. So "red" without
// arguments is stored as one symbol, and "set 1 2" as three atoms.
void parameter_default_anything_post(void* x, symbol* name, long count, atom* atoms) {
    if (name == ps_list) {
        object_attr_setvalueof(x, param_sym(valueof), count, atoms);
        return;
    }
    std::vector<atom> all(count + 1);
    atom_setsym(all.data(), name);
    std::copy_n(atoms, count, all.data() + 1);
    object_attr_setvalueof(x, param_sym(valueof), count + 1, all.data());
}

// Unlike with numbers, the result of pre is dropped and the same array goes on to real and post.
// The watch starts before pre, so real isn't called on an object that pre has freed.
void parameter_default_anything(void* x, symbol* name, long count, atom* atoms) {
    method real, pre, post;
    const long enabled = object_parameter_is_parameter(x);
    parameter_get_methods(x, name, enabled, &real, &pre, &post);
    ObjectWatch alive(x);
    if (pre)
        pre(x, name, count, atoms);
    if (real && alive.x)
        real(x, name, count, atoms);
    if (!enabled || !alive.x)
        return;
    if (post)
        post(x, name, count, atoms);
    else
        parameter_default_anything_post(x, name, count, atoms);
}

// Ranges.

namespace {
// One per class, shared by its objects. At most one source of limits is filled in: min and max,
// size, or get and set. With none of them the limits are those of the parameter.
struct rangerecord {
    parameter_mappable_info info;
    symbol *min, *max, *size, *watch;
    method setmin, setmax, setsize; // as they were
    method get, set;
    bool readonly;
};
} // namespace

static const rangerecord* range_of(void* x) {
    return (const rangerecord*)class_extra_lookup(object_class(x), "##parameter_ranges##"_sym);
}

long object_parameter_hasminmax_true(void*) {
    return 1;
}

long object_parameter_hasminmax_false(void*) {
    return 0;
}

static long give_enum(const atom (&values)[2], long* count, atom** atoms) {
    if (!count || !atoms)
        return KERR_GENERIC;
    *count = 0;
    *atoms = nullptr;
    return give_atoms(2, count, atoms, [&](atom* a) { std::copy_n(values, 2, a); })
               ? KERR_OUT_OF_MEMORY
               : KERR_NONE;
}

long object_parameter_enum_toggle_zeroone(void*, long* count, atom** atoms, long) {
    main_thread_only();
    return give_enum({{ATYPE_LONG, {0}}, {ATYPE_LONG, {1}}}, count, atoms);
}

long object_parameter_enum_toggle_offon(void*, long* count, atom** atoms, long) {
    main_thread_only();
    return give_enum({{ATYPE_SYM, {.as_sym = "off"_sym}}, {ATYPE_SYM, {.as_sym = "on"_sym}}}, count,
                     atoms);
}

// hasrange needs no null check: class_parameter_mappable fills it in when the class brings none.
long object_parameter_hasrange(void* x) {
    main_thread_only();
    const rangerecord* const r = range_of(x);
    return r && (long)r->info.hasrange(x) != 0;
}

// Being readonly isn't enough, since limits kept in attributes or answered by a function can still
// move. What remains is a class without a source of its own, such as a plain toggle.
long object_parameter_hasfixedrange(void* x) {
    main_thread_only();
    const rangerecord* const r = range_of(x);
    return r && r->readonly && !r->min && !r->size && !r->get;
}

symbol* object_parameter_watchedattr(void* x) {
    const rangerecord* const r = range_of(x);
    return r ? r->watch : nullptr;
}

long object_parameter_ownenum(void* x, long* count, atom** atoms) {
    main_thread_only();
    const rangerecord* const r = range_of(x);
    return r && r->info.getenum ? (long)r->info.getenum(x, count, atoms, -1) : (long)KERR_GENERIC;
}

long object_parameter_hasminmax_get(void* x, void*, long* count, atom** atoms) {
    main_thread_only();
    const long has = object_parameter_hasrange(x);
    return give_atoms(1, count, atoms, [has](atom* a) { atom_setlong(a, has); });
}

long object_parameter_hasminmax_set(void* x, void*, long count, atom* atoms) {
    main_thread_only();
    const rangerecord* const r = range_of(x);
    if (r && r->info.sethasrange && count > 0 && atoms)
        r->info.sethasrange(x, (char)atom_getlong(atoms));
    return KERR_NONE;
}

// Takes the limits from the first source there is: the min and max attributes, the size attribute,
// the class's function, or else the object's parameter. KERR_GENERIC means there are none now.
long object_parameter_minmax_get(void* x, void*, long* count, atom** atoms) {
    main_thread_only();
    const rangerecord* const r = range_of(x);
    double min = 0, max = 0;
    if (r && r->min) {
        if (!object_parameter_hasrange(x))
            return KERR_GENERIC;
        min = object_attr_getfloat(x, r->min);
        max = object_attr_getfloat(x, r->max);
    } else if (r && r->size) {
        // A size counts items from 0, so 5 items give the range 0 to 4.
        max = object_attr_getfloat(x, r->size) - 1;
    } else if (r && r->get) {
        if (((long (*)(void*, double*, double*))r->get)(x, &min, &max))
            return KERR_GENERIC;
    } else if (const param_object* const p = object_parameter_getparameter(x)) {
        min = p->mmin;
        max = p->mmax;
    } else {
        return KERR_GENERIC;
    }
    return give_atoms(2, count, atoms,
                      [=](atom* a) {
                          atom_setfloat(a, min);
                          if (*count > 1)
                              atom_setfloat(a + 1, max);
                      })
               ? KERR_OUT_OF_MEMORY
               : KERR_NONE;
}

// Writes through the attributes, so the setters put in by take_range run and the parameter hears
// of the change unless a RangeSetting is in force.
long object_parameter_minmax_set(void* x, void*, long count, atom* atoms) {
    main_thread_only();
    const rangerecord* const r = range_of(x);
    if (!r || count < 2 || !atoms)
        return KERR_GENERIC;
    if (r->min) {
        atom range[] = {atoms[0], atoms[1]};
        if ((r->info.flags & 0xf) == PARAMETER_STYLE_INTRANGE) // saved with the object: no "12."
            for (atom& a : range)
                atom_setlong(&a, atom_getlong(&a));
        const long result = object_attr_setvalueof(x, r->min, 1, range);
        return result ? result : object_attr_setvalueof(x, r->max, 1, range + 1);
    }
    // The minimum is dropped, since a size starts at 0. A maximum of 4 becomes a size of 5, the
    // reverse of object_parameter_minmax_get.
    if (r->size)
        return object_attr_setfloat(x, r->size, atom_getfloat(atoms + 1) + 1);
    return r->set ? ((long (*)(void*, double, double))r->set)(x, atom_getfloat(atoms),
                                                              atom_getfloat(atoms + 1))
                  : (long)KERR_GENERIC;
}

long object_parameter_range_from_minmax(void* x, long type, long* count, atom** atoms) {
    main_thread_only();
    atom range[2] = {};
    long size = 2;
    atom* at = range;
    // Reads into the local array, so there is nothing to free on the way out. count and atoms are
    // then cleared to get new memory for the result.
    if (object_parameter_minmax_get(x, nullptr, &size, &at) || size < 2)
        return KERR_GENERIC;
    *count = 0;
    *atoms = nullptr;
    if (type == PARAMETER_TYPE_ENUM) {
        if (range_of(x) && range_of(x)->info.getenum)
            return object_parameter_ownenum(x, count, atoms);
        // A maximum of 4 gives the five values 0, 1, 2, 3, 4. The clamp works on the double,
        // before the cast: a maximum of -1 or less gives no values, and a huge one stops at
        // PARAMETER_MOST_VALUES.
        const long values =
            (long)std::clamp(atom_getfloat(range + 1) + 1, 0., (double)PARAMETER_MOST_VALUES);
        return give_atoms(values, count, atoms, [=](atom* a) {
            for (long i = 0; i < values; ++i)
                atom_setlong(a + i, i);
        });
    }
    if (type > PARAMETER_TYPE_ENUM)
        return KERR_GENERIC;
    return give_atoms(2, count, atoms, [&](atom* a) {
        for (int i = 0; i < 2; ++i)
            if (type == PARAMETER_TYPE_INT)
                atom_setlong(a + i, (int64_t)atom_getfloat(range + i));
            else
                atom_setfloat(a + i, atom_getfloat(range + i));
    });
}

RangeSetting::RangeSetting(void* x, source from) : x(x) {
    object_obex_storelong(x, param_sym(parameter_minmax_setting), from);
}

// The object may have gone meanwhile, so the watch is asked first. The mark goes back to NOBODY,
// not to what it was: an instance made inside another for the same object would end both.
RangeSetting::~RangeSetting() {
    if (x.x)
        object_obex_storelong(x.x, param_sym(parameter_minmax_setting), NOBODY);
}

RangeSetting::source RangeSetting::of(void* x) {
    long from = NOBODY;
    object_obex_lookuplong(x, param_sym(parameter_minmax_setting), &from);
    return (source)from;
}

// If the object accepts the range, the outputs stay what was passed in. If the class is readonly
// or the object refuses, its own limits or list come back instead.
void object_parameter_minmax_set_fromrange(void* x, long type, atom* min, atom* max, long count,
                                           atom* atoms, long* newcount, atom** newatoms) {
    main_thread_only();
    *newcount = count;
    *newatoms = atoms;
    const rangerecord* const r = range_of(x);
    if (!r)
        return;
    // The object is already being given a range, so nothing is set and an empty list goes back.
    // This also keeps two RangeSettings from nesting here.
    if (RangeSetting::of(x)) {
        *newcount = 0;
        *newatoms = nullptr;
        return;
    }
    const RangeSetting setting(x, RangeSetting::PARAMETER);
    if (!r->readonly) {
        atom range[2] = {*min, *max};
        if (type == PARAMETER_TYPE_ENUM) {
            // A 0 from setenum means the object has taken the list, and no limits are set.
            // Otherwise the list is handed over as positions: 5 names give 0 to 4.
            if (r->info.setenum && !r->info.setenum(x, count, atoms))
                return;
            atom_setfloat(range, 0);
            atom_setfloat(range + 1, (double)(count - 1));
        }
        for (atom& a : range)
            atom_setfloat(&a, atom_getfloat(&a));
        if (!object_parameter_minmax_set(x, nullptr, 2, range))
            return;
    }
    long owncount = 0;
    atom* own = nullptr;
    // Reached when the class is readonly or the range was refused. An enumeration's new list
    // passes to the caller; for numbers the two limits are copied out and the atoms freed below.
    if (!object_parameter_range_from_minmax(x, type, &owncount, &own) && own) {
        if (type == PARAMETER_TYPE_ENUM) {
            *newcount = owncount;
            *newatoms = own;
            return;
        }
        *min = own[0];
        *max = own[1];
    }
    if (own)
        sysmem_freeptr(own);
}

// The attributes that make up the range tell the parameter when they change.

static long changed(void* x, long result) {
    // result is handed back as it came, so a setter can end with this call. During a RangeSetting
    // the parameter isn't told, as the change came from it or from an unfinished undo.
    param_object* const p = object_parameter_getparameter(x);
    if (p && !RangeSetting::of(x))
        param_object_followowner(p);
    return result;
}

// Damaged files may have objects in place of limits. They are freed with what was read, so none may
// be kept.
static bool holds_record(long count, const atom* atoms) {
    return std::any_of(atoms, atoms + std::max(count, 0L),
                       [](const atom& a) { return a.type == ATYPE_OBJ; });
}

// Runs the setter it replaced, then tells the parameter. range_of isn't checked, because
// take_range installs this just for a class that is getting a record.
static long object_parameter_override_minimum_set(void* x, void* attribute, long count,
                                                  atom* atoms) {
    if (holds_record(count, atoms))
        return KERR_GENERIC;
    return changed(x, (long)range_of(x)->setmin(x, attribute, count, atoms));
}

static long object_parameter_override_maximum_set(void* x, void* attribute, long count,
                                                  atom* atoms) {
    if (holds_record(count, atoms))
        return KERR_GENERIC;
    return changed(x, (long)range_of(x)->setmax(x, attribute, count, atoms));
}

// The old setter sees one float whatever came in, so an object among the atoms can't be kept.
// Without a value the size is 1, which makes the range 0 to 0.
static long object_parameter_override_size_set(void* x, void* attribute, long count, atom* atoms) {
    atom size;
    atom_setfloat(&size, count > 0 && atoms ? atom_getfloat(atoms) : 1);
    return changed(x, (long)range_of(x)->setsize(x, attribute, 1, &size));
}

// Returns the old setter, which the new one must call to get the value stored. The attribute has
// to exist; take_range checks that with attribute_named.
static method replace_setter(zubclass* c, symbol* name, method setter) {
    auto* const attribute = (_attr*)class_attr_get(c, name);
    const method before = attribute->set;
    object_method(attribute, common_sym(setmethod), common_sym(set), (void*)setter);
    return before;
}

static symbol* attribute_named(zubclass* c, void* name) {
    return name && class_attr_get(c, (symbol*)name) ? (symbol*)name : nullptr;
}

// The meaning of first, second and third depends on kind: getter, setter and watched attribute;
// size attribute and readonly flag; or two limit attributes and readonly flag. When no branch
// applies, as with an attribute the class lacks, the record stays readonly without a source.
static void take_range(zubclass* c, rangerecord* r) {
    const parameter_mappable_info& info = r->info;
    r->readonly = true;
    if (!(info.flags & PARAMETER_STYLE_OWNRANGE))
        return;
    if (info.kind == PARAMETER_RANGE_FUNCTIONS) {
        r->get = (method)info.first;
        r->set = (method)info.second;
        r->readonly = !r->set;
        r->watch = attribute_named(c, info.third);
    } else if (info.kind == PARAMETER_RANGE_SIZE && attribute_named(c, info.first)) {
        r->size = (symbol*)info.first;
        r->readonly = ((uintptr_t)info.second & 0xff) != 0;
        r->setsize = replace_setter(c, r->size, (method)object_parameter_override_size_set);
    } else if (info.kind == PARAMETER_RANGE_MINMAX && attribute_named(c, info.first) &&
               attribute_named(c, info.second)) {
        r->min = (symbol*)info.first;
        r->max = (symbol*)info.second;
        r->readonly = ((uintptr_t)info.third & 0xff) != 0;
        r->setmin = replace_setter(c, r->min, (method)object_parameter_override_minimum_set);
        r->setmax = replace_setter(c, r->max, (method)object_parameter_override_maximum_set);
    }
}

static void set_standard(zubclass* c, long type, double min, double max) {
    atom a;
    atom_setlong(&a, type);
    class_parameter_setinfo(c, PARAMETER_INFO_TYPE, 1, &a);
    atom_setfloat(&a, min);
    class_parameter_setinfo(c, PARAMETER_INFO_MINIMUM, 1, &a);
    atom_setfloat(&a, max);
    class_parameter_setinfo(c, PARAMETER_INFO_MAXIMUM, 1, &a);
}

// Changes info itself, then copies it into the record. A second call does nothing, since
// parameter_hasminmax is there by then; it is added after the record that its getter reads.
void class_parameter_mappable(zubclass* c, parameter_mappable_info* info) {
    if (!c || !info || !(c->flags & CLASS_FLAG_PARAMETER) || !s_param_syms[PARAM_valueof] ||
        class_attr_get(c, param_sym(parameter_hasminmax)))
        return;
    const long style = info->flags & 0xf;
    // The flag is forced for these two styles; without it take_range would pass over the source
    // named in info.
    if (style == PARAMETER_STYLE_ENUM || style == PARAMETER_STYLE_INTRANGE)
        info->flags |= PARAMETER_STYLE_OWNRANGE;
    if (!info->getenum && style == PARAMETER_STYLE_ZEROONE)
        info->getenum = (method)object_parameter_enum_toggle_zeroone;
    if (!info->getenum && style == PARAMETER_STYLE_OFFON)
        info->getenum = (method)object_parameter_enum_toggle_offon;
    if (!info->hasrange)
        info->hasrange = (method)object_parameter_hasminmax_true;
    // A style from ZEROONE to ENUM starts as an enumeration from 0 to 1, so the order of these
    // constants matters. INT127 and INTRANGE start as integers from 0 to 127.
    if (style >= PARAMETER_STYLE_ZEROONE && style <= PARAMETER_STYLE_ENUM)
        set_standard(c, PARAMETER_TYPE_ENUM, 0, 1);
    else if (style == PARAMETER_STYLE_INT127 || style == PARAMETER_STYLE_INT255)
        set_standard(c, PARAMETER_TYPE_INT, 0, style == PARAMETER_STYLE_INT127 ? 127 : 255);
    else if (style == PARAMETER_STYLE_INTRANGE)
        set_standard(c, PARAMETER_TYPE_INT, 0, 127);

    auto* const r = (rangerecord*)sysmem_newptrclear(sizeof(rangerecord));
    if (!r)
        return;
    r->info = *info;
    take_range(c, r);
    class_extra_storeflags(c, "##parameter_ranges##"_sym, r, KFLAG_MEMORY);
    class_addattr(c, attribute_new(param_sym(parameter_hasminmax)->name, common_sym(char), 0,
                                   (method)object_parameter_hasminmax_get,
                                   (method)on_main<object_parameter_hasminmax_set, void>));
    class_addattr(c,
                  attr_offset_array_new(param_sym(parameter_minmax)->name, common_sym(atom), 2, 0,
                                        (method)object_parameter_minmax_get,
                                        (method)on_main<object_parameter_minmax_set, void>, 0, 0));
    for (symbol* name : {param_sym(parameter_hasminmax), param_sym(parameter_minmax)})
        class_attr_addattr_parse(c, name->name, "invisible", common_sym(long), 0, "1");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
