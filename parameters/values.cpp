// The way of a value: from whoever sets it into the owner, and to those who hear of it. Each step
// calls the next. One state and one watch serve the whole way.
#include "kernel/attributes/registry.h"
#include "kernel/containers/threadfence.h"
#include "kernel/object/obex.h"
#include "kernel/object/object_attr.h"
#include "kernel/object/watch.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "zub/atom.h"
#include "zub/eventcontext.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>

static void finish_tick(param_object* p, double now, SettingState& state, const ObjectWatch& alive);
static void set_liveval(param_object* p, double linear, SettingState& state,
                        const ObjectWatch& alive);
static void push_value(param_object* p, SettingState& state, const ObjectWatch& alive);
static void hand_over(param_object* p, double linear, SettingState& state,
                      const ObjectWatch& alive);

// What is on its way. A value that the owner has told of is marked before it is put there, any
// other one afterwards: so the mark never hides that the owner has yet to get the last one.
enum : int8_t { PENDING_NONE, PENDING_SILENTLY, PENDING_FOR_OWNER };

void param_object_put(param_object* p, double linear, bool notify) {
    if (p->automation.value == linear && !param_ramp_runs(&p->automation))
        return;
    if (!notify)
        p->pending = PENDING_SILENTLY;
    param_ramp_put(&p->automation, linear);
    if (notify)
        p->pending = PENDING_FOR_OWNER;
}

void param_object_repeat(param_object* p) {
    p->pending = PENDING_FOR_OWNER;
}

// The first step. Hosts and their ramps come in by param_hub_set_automation_value_imp.
void param_object_set_automation_value(param_object* p, double linear, SettingState& state,
                                       const ObjectWatch& alive) {
    param_hub* const hub = param_object_get_hub(p);
    if (!hub || (is_restoring(hub) && !p->restoreallowed && p->invisible != VISIBLE_HIDDEN))
        return;
    const double x = param_object_clip_and_step(p, linear);
    const bool indexed = p->index >= 0;
    if (!indexed || hub->data->restore != RESTORE_OPEN ||
        !param_hub_keep_for_restore(hub, p->longname, one_value(x))) {
        double now;
        scheduler_gettime(p->clocks, &now);
        param_object_put(p, x, state.notifies());
        if (indexed)
            state.become(SETTING_ORDINARY);
        param_object_tick(p, !indexed, now, state, alive);
        if (!alive.x || p->hub != hub)
            return;
        if (indexed && p->clients) {
            param_event event = {now, p->index, (float)x, 0, 0};
            param_object_automate(p, &event);
            if (!alive.x || p->hub != hub)
                return;
        }
        if (param_ramp_runs(&p->automation)) // somebody has answered with one
            param_hub_schedule_param_change(hub, p);
    }
    if (hub->data->pluginterface)
        param_hub_create_param_automation(hub, p);
}

// The second step: no more often than the owner wants it, and on the thread that it wants.

void param_object_tick(param_object* p, long force, double now, SettingState& state,
                       const ObjectWatch& alive) {
    if (!p->registered || (p->pushing && state.state() >= SETTING_PUSHING))
        return;
    double elapsed = now - p->lastoutput;
    if (elapsed <= -1) { // the time was set back
        p->lastoutput = 0;
        elapsed = HUGE_VAL;
    }
    param_object_cancel_output(p);
    for (param_ramp* r : {&p->automation, &p->modulation})
        if (param_ramp_runs(r) && param_ramp_advance(r, now))
            p->pending = PENDING_FOR_OWNER;
    if (!force && !p->pending)
        return;
    if (elapsed != 0 && state.notifies()) {
        const int8_t data[2] = {1, state.state() == SETTING_AUTOMATION};
        if (p->speedlim > elapsed) {
            param_object_output_after(p, p->speedlim - elapsed, data);
            return;
        }
        if (p->defer && !systhread_ismainthread()) {
            param_object_defer_set(p, data);
            return;
        }
    }
    finish_tick(p, now, state, alive);
}

void param_object_tick(param_object* p, long force, double now) {
    const ObjectWatch alive(p);
    SettingState state(p, param_object_setting(p));
    param_object_tick(p, force, now, state, alive);
}

void param_object_tick_finish(param_object* p, double now) {
    const ObjectWatch alive(p);
    SettingState state(p, param_object_setting(p));
    finish_tick(p, now, state, alive);
}

static double combined(const param_object* p) {
    const double a = p->automation.value;
    if (p->modmode == MODULATION_NONE)
        return a;
    const double m = p->modulation.value, lo = p->lmin, hi = p->lmax;
    double value = a;
    switch (p->modmode) {
    case MODULATION_UNIPOLAR:
        return a * (m / 2 + 0.5) + lo * (0.5 - m / 2);
    case MODULATION_BIPOLAR:
        value = a + (a <= (lo + hi) / 2 ? a - lo : hi - a) * m;
        break;
    case MODULATION_ADDITIVE:
        value = a + (hi - lo) / 2 * m;
        break;
    case MODULATION_ABSOLUTE:
        value = a + m;
        break;
    }
    return std::min(std::max(value, lo), hi);
}

// As the owner gets it. The way to the curve and back ends a little beside a whole number, and an
// owner that holds such numbers would take the one below.
static inline double real_value(const param_object* p, double linear) {
    const double real = param_object_linear2real(p, linear);
    if (p->exponent == 1)
        return real;
    const double whole = round_away(real);
    return is_whole(p) || std::abs(real - whole) < 1e-9 * (std::abs(whole) + 1) ? whole : real;
}

double param_object_linear2owner(const param_object* p, double linear) {
    return real_value(p, linear);
}

static inline double store(param_object* p, double linear) {
    return p->liveval = param_object_allowed(p, linear);
}

// Two owners that set each other from two threads could hand the work back and forth for ever.
constexpr int most_pushes = 16;

// Another thread has set a value since this one looked. Either it still has it in hand, or it may
// have been faster, and the older value stands now.
__attribute__((noinline)) static void catch_up(param_object* p, long state,
                                               const ObjectWatch& alive) {
    SettingState told(p, state, true);
    for (int turn = 0; turn < most_pushes && alive.x && !p->pending; ++turn) {
        const double value = combined(p);
        if (param_object_allowed(p, value) == p->liveval)
            return;
        set_liveval(p, value, told, alive);
    }
}

static void finish_tick(param_object* p, double now, SettingState& state,
                        const ObjectWatch& alive) {
    p->lastoutput = now;
    if (state.notifies()) {
        p->pending = PENDING_NONE;
    } else if (__atomic_exchange_n(&p->pending.number, PENDING_NONE, __ATOMIC_SEQ_CST) ==
               PENDING_FOR_OWNER) { // another thread's value, which the owner doesn't know
        SettingState told(p, state.state(), true);
        finish_tick(p, now, told, alive);
        return;
    }
    if (!p->owner || !p->registered)
        return;
    const double value = combined(p);
    set_liveval(p, value, state, alive);
    if (alive.x && __builtin_expect(combined(p) != value, 0))
        catch_up(p, state.state(), alive);
    if (state.notifies() && alive.x && p->hub)
        param_hub_value_output(p->hub, p);
}

// The last steps: the parameter stores the value, and one thread at a time hands it to the owner.

long param_object_parameter_liveval_setter(param_object* p, double linear) {
    const ObjectWatch alive(p);
    SettingState state(p, param_object_setting(p));
    set_liveval(p, linear, state, alive);
    return KERR_NONE;
}

double param_object_parameter_do_liveval_set(param_object* p, double linear) {
    return store(p, linear);
}

static bool needs_update(const param_object* p, double linear, long state) {
    return p->type != PARAMETER_TYPE_INT ||
           (state != SETTING_AUTOMATION && state != SETTING_NONE) ||
           param_object_allowed(p, linear) !=
               (p->exponent == 1 ? round_away(p->liveval) : (double)p->liveval);
}

long param_object_parameter_needs_update(param_object* p, double linear) {
    return needs_update(p, linear, param_get_setting_state(p));
}

static void set_liveval(param_object* p, double linear, SettingState& state,
                        const ObjectWatch& alive) {
    if (!is_numeric(p) || !p->owner || state.state() == SETTING_PUSHING ||
        state.state() == SETTING_CONVERTING)
        return;
    if (!needs_update(p, linear, state.state())) {
        __atomic_fetch_or(&p->newer, 0, __ATOMIC_SEQ_CST); // a barrier, as a push is: see catch_up
        return;
    }
    store(p, linear);
    push_value(p, state, alive);
}

namespace {
// A thread that comes meanwhile has stored a newer value, says so and leaves: the first one then
// hands over that as well. So nobody waits for a patch that runs on another thread, which may wait
// for somebody in turn. What it says:
enum : uint32_t {
    LEFT_SILENTLY = 1,  // the owner had the value already
    LEFT_FOR_OWNER = 2, // the owner has yet to get it
    LEFT_BEFORE = 4,    // nothing: somebody else has seen it in the meantime
};

bool take_push(param_object* p) {
    uint32_t resting = 0;
    return __atomic_compare_exchange_n(&p->pushing.number, &resting, 1, false, __ATOMIC_ACQUIRE,
                                       __ATOMIC_RELAXED);
}

__attribute__((noinline)) bool leave_to_other(param_object* p, bool notify) {
    __atomic_fetch_or(&p->newer, notify ? LEFT_FOR_OWNER : LEFT_SILENTLY, __ATOMIC_RELEASE);
    if (fence_all_threads())
        return !take_push(p); // it may have ended without having seen the mark
    constexpr int8_t later[2] = {1, 0};
    param_object_defer_set(p, later);
    return true;
}

bool begin_push(param_object* p, bool notify) {
    return take_push(p) || !leave_to_other(p, notify);
}

// Not 0 when another thread has stored a value since: then the push goes on. Nearly always a plain
// store is enough: who leaves a mark sees to it that one of the two notices the other.
uint32_t end_push(param_object* p) {
    __atomic_store_n(&p->pushing.number, 0, __ATOMIC_RELEASE);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    if (__builtin_expect(!__atomic_load_n(&p->newer, __ATOMIC_ACQUIRE), 1) || !take_push(p))
        return 0;
    return LEFT_BEFORE | __atomic_exchange_n(&p->newer, 0, __ATOMIC_SEQ_CST); // then read the value
}
} // namespace

static void push_value(param_object* p, SettingState& state, const ObjectWatch& alive) {
    const long before = state.state();
    const bool notify = state.notifies();
    if (!begin_push(p, notify))
        return;
    bool told = notify;
    for (int pushes = 0;;) {
        const double value = p->liveval;
        if (p->owner)
            hand_over(p, value, state, alive);
        state.become(before, notify);
        if (!alive.x)
            return;
        uint32_t left;
        do
            if (!(left = end_push(p)))
                return;
        while (p->liveval == value && (told || !(left & LEFT_FOR_OWNER)));
        if (++pushes == most_pushes) {
            __atomic_store_n(&p->pushing.number, 0, __ATOMIC_RELEASE);
            constexpr int8_t later[2] = {1, 0};
            param_object_defer_set(p, later);
            return;
        }
        told = told || left & LEFT_FOR_OWNER;
        state.become(before, told);
    }
}

// Whether anybody but the parameter listens to the owner. A box itself has just got the value and
// needs no notice; any other object hears of itself, and so does its box.
static bool is_followed(void* owner) {
    if (!(header_class(owner)->flags & CLASS_FLAG_UI))
        return true;
    const mobex* const m = obex_record(obex_of(owner));
    const auto* const entry = m ? (const reg_object*)m->registry_entry : nullptr;
    return entry && __atomic_load_n(&entry->client_count, __ATOMIC_RELAXED) > 1;
}

static void tell_followers(void* owner, symbol* message, void* data) {
    if (header_class(owner)->flags & CLASS_FLAG_UI)
        registry_tell(owner, message, data);
    else
        object_notify(owner, message, data);
}

// Looked up once, by whichever thread comes first.
static method known_method(method& place, void* x, symbol* extended, symbol* usual) {
    method found = __atomic_load_n(&place, __ATOMIC_RELAXED);
    if (__builtin_expect(!found, 0)) {
        if (!(found = zgetfn(x, extended)))
            found = zgetfn(x, usual);
        __atomic_store_n(&place, found, __ATOMIC_RELAXED);
    }
    return found;
}

static method setter_of(param_object* p) {
    return known_method(p->setvalueof, p->owner, "setvalueof_ext"_sym, common_sym(setvalueof));
}

// What the owner made of it. A button is up again at once, and a patch may have turned a switch
// back: the next press has to find a change, and files mustn't keep a value that nobody has. Only
// for whole numbers: of others the owner may just keep fewer digits.
static void take_answer(param_object* p, double linear, double& given) {
    double has;
    if (!is_whole(p) || p->modmode || param_ramp_runs(&p->automation) ||
        !param_object_ownervalue(p, &has) || has == given || p->liveval != linear ||
        param_object_allowed(p, p->automation.value) != linear)
        return;
    p->held = given = has;
    param_ramp_put(&p->automation, store(p, param_object_real2linear(p, has)));
}

// What setting the owner's "valueof" comes to, without looking for it. What the owner sets while it
// takes the value is only converted; what others set when they hear of it is refused. An owner that
// goes leaves its parameter.
static void hand_over(param_object* p, double linear, SettingState& state,
                      const ObjectWatch& alive) {
    void* const owner = p->owner;
    void* const attribute = param_object_get_valueof(p);
    if (!attribute)
        return;
    atom value = {ATYPE_FLOAT, {.as_float = real_value(p, linear)}};
    p->held = value.value.as_float;
    if (const method set = state.notifies() ? setter_of(p) : nullptr) {
        state.become(SETTING_CONVERTING);
        set(owner, 1, &value, nullptr);
        if (!alive.x || p->owner != owner)
            return;
        take_answer(p, linear, value.value.as_float);
    }
    const bool followed = is_followed(owner);
    if (followed && state.notifies()) {
        tell_followers(owner, common_sym(setvalueof), nullptr);
        if (!alive.x)
            return;
    }
    state.become(SETTING_PUSHING);
    if (p->invisible == VISIBLE_STORED)
        param_object_parameter_setblobval(p, 1, &value);
    if (p->owner != owner || p->valueof != attribute)
        return;
    attribute_touch(attribute);
    if (followed)
        tell_followers(owner, common_sym(attr_modified), attribute);
}

// What else values need.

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

// What few parameters have: an exponent, and steps. The value lies in the range already.

double param_object_bend(const param_object* p, double x, bool toreal) {
    const double a = param_object_parameter_do_mmin_get(p),
                 b = param_object_parameter_do_mmax_get(p), e = p->exponent, width = b - a;
    if (!(e > 0) || std::isinf(e) || x == a || x == b || std::isinf(width))
        return x;
    return clip_value(std::pow((x - a) / width, toreal ? e : 1 / e) * width + a, a, b);
}

double param_object_step(const param_object* p, double x) {
    const double a = p->mmin, b = p->mmax;
    if (p->type == PARAMETER_TYPE_ENUM || a == b)
        return x;
    const double step = (b - a) / (double)(p->steps - 1);
    return clip_value(round_away((x - a) / step) * step + a, a, b);
}

// States: what a value that is on its way is set for, and whether its owner hears of it.

static const eventcontext* context_of(const void* p) {
    const eventcontext* c = eventcontext_get();
    while (c && (c->eventclass != SettingState::context_class || c->object != p))
        c = c->previous;
    return c;
}

static long state_of(const eventcontext* c) {
    const long state = c ? (long)(c->variant & 0xffff) - (long)SettingState::first_state : -1;
    return state >= SETTING_ORDINARY && state <= SETTING_CONVERTING ? state : (long)SETTING_NONE;
}

static bool notifies(const eventcontext* c) {
    return !c || c->variant & SettingState::notice;
}

void param_begin_setting_state(void* p, long state, long notify) {
    if (state == SETTING_NONE)
        state = SETTING_ORDINARY;
    else if (state < SETTING_NONE || state > SETTING_CONVERTING)
        state = SETTING_IGNORED;
    eventcontext_begin(SettingState::context_class, SettingState::word(state, notify), nullptr, p);
}

void param_end_setting_state() {
    eventcontext_end();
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
        if (c->eventclass == SettingState::context_class && c->object == device &&
            (c->variant & 0xffff) == SettingState::first_state + SETTING_PRESET)
            return 1;
    return 0;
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
    const method get =
        known_method(p->getvalueof, p->owner, "getvalueof_ext"_sym, common_sym(getvalueof));
    if (!get)
        return false;
    const long result = (int)(intptr_t)get(p->owner, &count, &atoms, nullptr);
    if (__builtin_expect(atoms != &one && atoms, 0)) { // it has made room of its own
        one = count > 0 ? *atoms : one;
        sysmem_freeptr(atoms);
    }
    if (result || count < 1 || (one.type != ATYPE_LONG && one.type != ATYPE_FLOAT))
        return false;
    *value = one.type == ATYPE_FLOAT ? one.value.as_float : (double)one.value.as_long;
    return true;
}

void param_object_setownervalue(param_object* p, atom* value) {
    const method set = setter_of(p);
    if (!set)
        return;
    const ObjectWatch alive(p);
    void* const owner = p->owner;
    set(owner, 1, value, nullptr);
    if (alive.x && p->owner == owner && is_followed(owner))
        tell_followers(owner, common_sym(setvalueof), nullptr);
}

void param_object_readowner(param_object* p) {
    double real;
    if (!is_numeric(p) || !p->owner || !param_object_ownervalue(p, &real))
        return;
    param_object_parameter_do_liveval_set(p, param_object_real2linear(p, real));
    param_ramp_put(&p->automation, p->liveval);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
