// The three forms of a value, and its way into the owner.
#include "kernel/attributes/registry.h"
#include "kernel/object/class.h"
#include "kernel/object/obex.h"
#include "kernel/object/object_attr.h"
#include "kernel/object/watch.h"
#include "parameters/attr_param.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "zub/atom.h"
#include "zub/eventcontext.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>

// States. Each is an event context: class, then state and notice in one word.

constexpr uint64_t context_class = 9;
constexpr uint64_t context_base = 0x900;
constexpr uint64_t context_notifies = 0x10000000;

static uint64_t context_word(long state, bool notify) {
    return (context_base + (uint64_t)state) | (notify ? context_notifies : 0);
}

static const eventcontext* context_of(const void* p) {
    const eventcontext* c = eventcontext_get();
    while (c && (c->eventclass != context_class || c->object != p))
        c = c->previous;
    return c;
}

static long state_of(const eventcontext* c) {
    const long state = c ? (long)(c->variant & 0xffff) - (long)context_base : -1;
    return state >= SETTING_ORDINARY && state <= SETTING_CONVERTING ? state : (long)SETTING_NONE;
}

static bool notifies(const eventcontext* c) {
    return !c || c->variant & context_notifies;
}

void param_begin_setting_state(void* p, long state, long notify) {
    if (state == SETTING_NONE)
        state = SETTING_ORDINARY;
    else if (state < SETTING_NONE || state > SETTING_CONVERTING)
        state = SETTING_IGNORED;
    eventcontext_begin(context_class, context_word(state, notify), nullptr, p);
}

void param_end_setting_state() {
    eventcontext_end();
}

SettingState::SettingState(void* p, long state, bool notify)
    : context{context_class, context_word(state, notify), nullptr, p, 0, eventcontext_get(), 1} {
    eventcontext_set(&context);
}

void SettingState::become(long state) {
    context.variant = context_word(state, context.variant & context_notifies);
}

param_setting param_object_setting(const void* p) {
    const eventcontext* const context = context_of(p);
    return {state_of(context), notifies(context)};
}

long param_get_setting_state(void* p) {
    return state_of(context_of(p));
}

long param_get_notify_state(void* p) {
    return notifies(context_of(p));
}

long object_parameter_is_in_endrestorepreset(void* device) {
    for (const eventcontext* c = eventcontext_get(); device && c; c = c->previous)
        if (c->eventclass == context_class && c->object == device &&
            (c->variant & 0xffff) == context_base + SETTING_PRESET)
            return 1;
    return 0;
}

// Conversions. A range without a width has one value, its minimum, whose place in the range is 0.
// What is no number counts as the minimum, and an exponent that bends nothing as 1.

double param_object_parameter_do_mmin_get(const param_object* p) {
    return p->type == PARAMETER_TYPE_ENUM ? 0 : p->mmin;
}

double param_object_parameter_do_mmax_get(const param_object* p) {
    return p->type == PARAMETER_TYPE_ENUM ? (double)std::max<int64_t>(p->enumcount - 1, 0)
                                          : p->mmax;
}

static double lowest(const param_object* p) {
    return param_object_parameter_do_mmin_get(p);
}

static double highest(const param_object* p) {
    return param_object_parameter_do_mmax_get(p);
}

static double clip(double x, double a, double b) {
    return !(x > a) ? a : x >= b ? b : x;
}

static double bend_within(double x, double a, double b, double e, bool toreal) {
    if (!(e > 0) || std::isinf(e) || x == a || x == b)
        return x;
    const double width = b - a;
    return std::isinf(width)
               ? x
               : clip(std::pow((x - a) / width, toreal ? e : 1 / e) * width + a, a, b);
}

static double bend(const param_object* p, double x, bool toreal) {
    const double a = lowest(p), b = highest(p);
    x = clip(x, a, b);
    return p->exponent == 1 ? x : bend_within(x, a, b, p->exponent, toreal);
}

double param_object_linear2real(const param_object* p, double linear) {
    return bend(p, linear, true);
}

double param_object_real2linear(const param_object* p, double real) {
    return bend(p, real, false);
}

double param_object_distance2real(const param_object* p, double distance) {
    const double a = lowest(p), b = highest(p);
    const double real = bend(p, (b - a) * clip(distance, 0, 1) + a, true);
    return p->type == PARAMETER_TYPE_FLOAT ? real : round_away(real);
}

double param_object_linear2distance(const param_object* p, double linear) {
    const double a = lowest(p), b = highest(p);
    return a == b ? 0 : clip((linear - a) / (b - a), 0, 1);
}

double param_object_real2distance(const param_object* p, double real) {
    return param_object_linear2distance(p, bend(p, real, false));
}

double param_object_clip_and_step(const param_object* p, double x) {
    if (!is_numeric(p))
        return x;
    if (p->type != PARAMETER_TYPE_ENUM && p->steps < 2)
        return clip(x, p->mmin, p->mmax);
    const double a = lowest(p), b = highest(p);
    x = clip(x, a, b);
    if (p->type == PARAMETER_TYPE_ENUM || p->steps < 2 || a == b)
        return x;
    const double step = (b - a) / (double)(p->steps - 1);
    return clip(round_away((x - a) / step) * step + a, a, b);
}

// Setting.

double param_object_parameter_do_liveval_set(param_object* p, double linear) {
    const double x = param_object_clip_and_step(p, linear);
    const bool whole = p->type == PARAMETER_TYPE_INT || p->type == PARAMETER_TYPE_ENUM;
    return p->liveval = whole ? round_away(x) : x;
}

static bool needs_update(const param_object* p, double linear, long state) {
    return p->type != PARAMETER_TYPE_INT ||
           (state != SETTING_AUTOMATION && state != SETTING_NONE) ||
           round_away(param_object_clip_and_step(p, linear)) != round_away(p->liveval);
}

long param_object_parameter_needs_update(param_object* p, double linear) {
    return needs_update(p, linear, param_get_setting_state(p));
}

namespace {
// Only one thread at a time hands an owner its value. One that comes meanwhile has stored a newer
// value and leaves: the first one then hands over that as well. So nobody waits for a patch that
// runs on another thread, which may wait for somebody in turn.
enum : uint32_t { resting, pushing, pushing_again };

bool begin_push(param_object* p) {
    uint32_t now = resting;
    while (!__atomic_compare_exchange_n(&p->pushing.number, &now,
                                        now == resting ? pushing : pushing_again, false,
                                        __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE))
        ;
    return now == resting;
}

// False when another thread has stored a value since.
bool end_push(param_object* p) {
    uint32_t now = pushing;
    if (__atomic_compare_exchange_n(&p->pushing.number, &now, resting, false, __ATOMIC_ACQ_REL,
                                    __ATOMIC_ACQUIRE))
        return true;
    __atomic_store_n(&p->pushing.number, pushing, __ATOMIC_RELEASE);
    return false;
}

// Two owners that set each other from two threads could hand the work back and forth for ever.
constexpr int most_pushes = 16;
} // namespace

// Tells those who listen to the owner, but not a box itself: it has just got the value. Often the
// parameter is the only one who listens.
static void tell_listeners(param_object* p, symbol* message, void* data) {
    void* const owner = p->owner;
    if (!(header_class(owner)->flags & CLASS_FLAG_UI)) {
        object_notify(owner, message, data);
        return;
    }
    const mobex* const m = obex_record(obex_of(owner));
    const auto* const entry = m ? (const reg_object*)m->registry_entry : nullptr;
    if (entry && __atomic_load_n(&entry->client_count, __ATOMIC_RELAXED) > 1)
        registry_tell(owner, message, data);
}

static method method_of(void* x, symbol* extended, symbol* usual) {
    const method found = zgetfn(x, extended);
    return found ? found : zgetfn(x, usual);
}

// The caller watches both. The owner's methods are looked up once.
static void set_owner(param_object* p, atom* value, const ObjectWatch& owner,
                      const ObjectWatch& parameter) {
    if (!p->setvalueof)
        p->setvalueof = method_of(p->owner, "setvalueof_ext"_sym, common_sym(setvalueof));
    if (!p->setvalueof)
        return;
    p->setvalueof(p->owner, 1, value, nullptr);
    if (owner.x && parameter.x && p->owner)
        tell_listeners(p, common_sym(setvalueof), nullptr);
}

// What setting the owner's "valueof" comes to, without looking for it. What the owner sets while it
// takes the value is only converted; what others set when they hear of it is refused.
static void hand_over(param_object* p, double linear, bool notify, const ObjectWatch& parameter) {
    void* const attribute = param_object_get_valueof(p);
    if (!attribute)
        return;
    atom value;
    atom_setfloat(&value, param_object_linear2real(p, linear));
    p->held = value.value.as_float;
    ObjectWatch owner(p->owner);
    SettingState state(p, notify ? SETTING_CONVERTING : SETTING_PUSHING, notify);
    if (notify) {
        set_owner(p, &value, owner, parameter);
        if (!parameter.x)
            return;
        state.become(SETTING_PUSHING);
    }
    param_object_parameter_setblobval(p, 1, &value);
    if (owner.x && p->valueof == attribute) {
        attribute_touch(attribute);
        tell_listeners(p, common_sym(attr_modified), attribute);
    }
}

static void push_value(param_object* p, bool notify) {
    if (!begin_push(p))
        return;
    ObjectWatch alive(p);
    for (int pushes = 0;;) {
        const double value = p->liveval;
        if (p->owner)
            hand_over(p, value, notify, alive);
        if (!alive.x)
            return;
        do
            if (end_push(p))
                return;
        while (p->liveval == value);
        if (++pushes == most_pushes) {
            __atomic_store_n(&p->pushing.number, resting, __ATOMIC_RELEASE);
            const int8_t later[2] = {notify, 0};
            param_object_defer_set(p, later);
            return;
        }
    }
}

void set_parameter(param_object* p, double linear, param_setting setting) {
    if (!is_numeric(p) || !p->owner || setting.state == SETTING_PUSHING ||
        setting.state == SETTING_CONVERTING || !needs_update(p, linear, setting.state))
        return;
    param_object_parameter_do_liveval_set(p, linear);
    push_value(p, setting.notify);
}

long param_object_parameter_liveval_setter(param_object* p, double linear) {
    set_parameter(p, linear, param_object_setting(p));
    return KERR_NONE;
}

void param_object_parameter_setliveval(param_object* p, double linear) {
    if (!p->owner || !p->registered)
        return;
    ObjectWatch alive(p);
    param_object_parameter_liveval_setter(p, linear);
    if (alive.x)
        param_object_update_values(p);
}

void param_object_update_values(param_object* p) {
    if (param_hub* const hub = pushes_here(p) ? nullptr : param_object_get_hub(p))
        param_hub_update_values_for_param(hub, p);
}

long param_object_is_visible(const param_object* p) {
    return p->invisible != VISIBLE_HIDDEN;
}

long param_object_is_automated(const param_object* p) {
    return is_numeric(p) && p->index >= 0 && p->invisible == VISIBLE_AUTOMATED;
}

// Values that are kept as atoms.

long param_object_keeps_value(const param_object* p) {
    if (is_numeric(p))
        return p->invisible == VISIBLE_STORED;
    return p->invisible != VISIBLE_HIDDEN &&
           (p->type == PARAMETER_TYPE_BLOB || !object_parameter_is_in_Rondo(p->owner));
}

void parameter_atom_fix_objects(const atom* source, atom* destination, long freestrings) {
    atom copy = *source;
    if (copy.type == ATYPE_OBJ) {
        void* const x = copy.value.as_obj;
        if (x && atomisstring(source)) {
            atom_setsym(&copy, atom_getsym(source));
            if (freestrings)
                object_free(x);
        } else if (x && atomisdictionary(source)) {
            atom_setobj(&copy, dictionary_clone((_dictionary*)x));
        } else {
            atom_setsym(&copy, ps_);
        }
    }
    *destination = copy;
}

_atomarray* keep_atoms(long count, const atom* atoms) {
    _atomarray* const kept = atomarray_new(0, nullptr);
    if (!kept)
        return nullptr;
    atomarray_flags(kept, ATOMARRAY_FLAG_FREECHILDREN);
    for (long i = 0; i < count; ++i) {
        atom copy;
        parameter_atom_fix_objects(atoms + i, &copy, 0);
        atomarray_appendatom(kept, &copy);
    }
    return kept;
}

void append_kept(_dictionary* d, symbol* key, long count, const atom* atoms) {
    _atomarray* const kept = keep_atoms(count, atoms);
    if (!kept)
        return;
    if (count != 1) {
        dictionary_appendatomarray(d, key, kept);
        return;
    }
    atom one = kept->av[0];
    atomarray_flags(kept, 0); // the dictionary owns it now
    object_free(kept);
    dictionary_appendatom(d, key, &one);
}

void param_object_parameter_setblobval(param_object* p, long count, const atom* atoms) {
    if (!param_object_keeps_value(p))
        return;
    _atomarray* value = keep_atoms(count, atoms);
    p->valuelock.lock();
    std::swap(value, p->value);
    p->valuelock.unlock();
    free_atoms(value);
}

// The owner's own value.

bool param_object_ownervalue(param_object* p, double* value) {
    atom one = {};
    long count = 1;
    atom* atoms = &one;
    if (!p->getvalueof)
        p->getvalueof = method_of(p->owner, "getvalueof_ext"_sym, common_sym(getvalueof));
    if (!p->getvalueof)
        return false;
    const long result = (int)(intptr_t)p->getvalueof(p->owner, &count, &atoms, nullptr);
    if (atoms && atoms != &one) { // it has made room of its own
        one = count > 0 ? *atoms : one;
        sysmem_freeptr(atoms);
    }
    if (result || count < 1 || (one.type != ATYPE_LONG && one.type != ATYPE_FLOAT))
        return false;
    *value = atom_getfloat(&one);
    return true;
}

void param_object_setownervalue(param_object* p, atom* value) {
    const ObjectWatch owner(p->owner), alive(p);
    set_owner(p, value, owner, alive);
}

void param_object_readowner(param_object* p) {
    double real;
    if (!is_numeric(p) || !p->owner || !param_object_ownervalue(p, &real))
        return;
    param_object_parameter_do_liveval_set(p, param_object_real2linear(p, real));
    param_ramp_put(&p->automation, p->liveval);
}
