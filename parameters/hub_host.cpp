// What a host asks of the parameters, how it drives them, and what it is told.
#include "kernel/attributes/registry.h"
#include "kernel/checks.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/obex.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/watch.h"
#include "objects/midi/sysmidi.h"
#include "parameters/hub.h"
#include "parameters/mapping.h"
#include "parameters/parameters.h"
#include "patcher/functions.h"
#include "system/schedulerregion.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/jbox.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>

long param_hub_is_in_Rondo(param_hub* hub) {
    main_thread_only();
    return param_plugdevice_is_Rondo(object_parameter_getplugdevice(hub, nullptr));
}

long param_hub_is_in_kdev(param_hub* hub) {
    main_thread_only();
    return object_parameter_is_in_zubtilde(hub);
}

// This case is defined by the other two: it holds only when both deny. Nothing is remembered, so
// each call asks both again, and it is bound to the main thread as they are.
long param_hub_is_in_zub(param_hub* hub) {
    main_thread_only();
    return !param_hub_is_in_Rondo(hub) && !param_hub_is_in_kdev(hub);
}

// The way from a host's number to a parameter, on which the questions by number rest. Null comes
// back for a negative number, for one past the end, for a gap and before a first record exists.
// With three entries, 2 is looked up, while 3 and -1 give null.
param_object* param_hub_atindex(param_hub* hub, long index) {
    const param_record* const r = hub->data->current;
    return r && index >= 0 && index < (long)r->indexed.size() ? r->indexed[index] : nullptr;
}

// The count tells a record that was never gathered (-1) from one that was gathered and found empty
// (0). The second is left alone, so a patcher without parameters is not gathered anew at each
// question.
void param_hub_gatherfirst(param_hub* hub) {
    if (!hub->data->current || hub->data->current->count < 0)
        param_hub_gatherandswap(hub);
}

// Questions by number.

static long param_hub_getparamcount(param_hub* hub, long* count) {
    // Gathering comes first, so that a host that asks for the count before anything else gets a
    // real answer. The count is the length of the table with its gaps, so a host that walks from 0
    // to count - 1 must expect single numbers to fail.
    param_hub_gatherfirst(hub);
    *count = hub->data->current ? (long)hub->data->current->indexed.size() : 0;
    return KERR_NONE;
}

// The pointer to member chooses between the long and the short name. The text is written in either
// case, so the caller has a string to read even on failure. A parameter whose name is ps_ also
// counts as a failure.
static long give_text(const param_object* p, symbol* const param_object::*name, const char** text) {
    *text = p ? (p->*name)->name : "";
    return p && p->*name != ps_ ? KERR_NONE : KERR_GENERIC;
}

static long param_hub_getparamname(param_hub* hub, long index, const char** name) {
    return give_text(param_hub_atindex(hub, index), &param_object::longname, name);
}

static long param_hub_getparamshortname(param_hub* hub, long index, const char** name) {
    return give_text(param_hub_atindex(hub, index), &param_object::shortname, name);
}

// A missing parameter yields the type -1 besides the error code.
static long param_hub_getparamtype(param_hub* hub, long index, int32_t* type) {
    const param_object* const p = param_hub_atindex(hub, index);
    *type = p ? p->type : -1;
    return p ? KERR_NONE : KERR_GENERIC;
}

static long param_hub_getparamvaluerange(param_hub* hub, long index, float* min, float* max) {
    const param_object* const p = param_hub_atindex(hub, index);
    *min = p ? (float)param_object_parameter_do_mmin_get(p) : 0;
    *max = p ? (float)param_object_parameter_do_mmax_get(p) : 0;
    return p ? KERR_NONE : KERR_GENERIC;
}

// The mode is read through the attribute and not from a field, which is why the parameter is not
// const here as it is in the neighbouring questions.
static long param_hub_getparammodmode(param_hub* hub, long index, int32_t* mode) {
    param_object* const p = param_hub_atindex(hub, index);
    *mode = p ? (int32_t)object_attr_getlong(p, param_sym(parameter_modmode)) : 0;
    return p ? KERR_NONE : KERR_GENERIC;
}

static long param_hub_getparammodrange(param_hub* hub, long index, float* min, float* max) {
    const param_object* const p = param_hub_atindex(hub, index);
    *min = p ? (float)p->modmin : 0;
    *max = p ? (float)p->modmax : 0;
    return p ? KERR_NONE : KERR_GENERIC;
}

static long param_hub_getparamdefault(param_hub* hub, long index, float* value, int32_t* known) {
    const param_object* const p = param_hub_atindex(hub, index);
    *value = p ? (float)p->liveval : 0;
    *known = p != nullptr;
    return p ? KERR_NONE : KERR_GENERIC;
}

// Reads liveval, whereas param_hub_getparamvalue reads the value held by the automation, the one
// that param_hub_create_param_automation sends to the host.
static long param_hub_getparamcurrentvalue(param_hub* hub, long index, double* value) {
    const param_object* const p = param_hub_atindex(hub, index);
    *value = p ? (double)p->liveval : 0;
    return p ? KERR_NONE : KERR_GENERIC;
}

static long param_hub_getparamvalue(param_hub* hub, long index, float* value) {
    const param_object* const p = param_hub_atindex(hub, index);
    // Here the caller's number stays as it was on failure, while the neighbouring questions write
    // a 0.
    if (!p)
        return KERR_GENERIC;
    *value = (float)p->automation.value;
    return KERR_NONE;
}

// The value to be put into words comes from the caller. The parameter's own value is not consulted
// here.
static long param_hub_getparamvaluestring(param_hub* hub, long index, const char** text,
                                          double value) {
    param_object* const p = param_hub_atindex(hub, index);
    *text = p ? param_object_parameter_string_get(p, nullptr, value) : "";
    return p ? KERR_NONE : KERR_GENERIC;
}

static long param_hub_getparamvalueeditstring(param_hub* hub, long index, const char** text,
                                              double value) {
    param_object* const p = param_hub_atindex(hub, index);
    *text = p ? param_object_parameter_editstring_get(p, nullptr, value) : "";
    return p ? KERR_NONE : KERR_GENERIC;
}

// A null text is no error as long as the parameter exists: the result is then 0 with KERR_NONE.
// The same holds for the edit string below.
static long param_hub_getstringparamvalue(param_hub* hub, long index, float* value,
                                          const char* text) {
    param_object* const p = param_hub_atindex(hub, index);
    *value = p && text ? (float)param_object_parameter_value_get(p, text) : 0;
    return p ? KERR_NONE : KERR_GENERIC;
}

static long param_hub_geteditstringparamvalue(param_hub* hub, long index, float* value,
                                              const char* text) {
    param_object* const p = param_hub_atindex(hub, index);
    *value = p && text ? (float)param_object_parameter_value_get_editstring(p, text) : 0;
    return p ? KERR_NONE : KERR_GENERIC;
}

// The array handed out is the storage of the hub's own vector. It holds until the next question
// that fills the same vector, so a caller must copy what it wants to keep. Names and icons have a
// vector each, and asking for one leaves the other intact. With no texts the result is null, the
// count 0 and the answer KERR_GENERIC.
static long give_texts(std::vector<const char*>& texts, const atom* atoms, long size,
                       const char*** result, long* count) {
    texts.clear();
    for (long i = 0; i < size; ++i)
        texts.push_back(atom_getsym(atoms + i)->name);
    *result = texts.empty() ? nullptr : texts.data();
    *count = size;
    return size ? KERR_NONE : KERR_GENERIC;
}

static long param_hub_getparamenumnames(param_hub* hub, long index, const char*** texts,
                                        long* count) {
    const param_object* const p = param_hub_atindex(hub, index);
    // A parameter of another type is treated like a missing one: it hands on a size of 0, which
    // give_texts turns into a failure.
    const bool listed = p && p->type == PARAMETER_TYPE_ENUM;
    return give_texts(hub->data->enumnames, listed ? p->enumeration : nullptr,
                      listed ? p->enumcount : 0, texts, count);
}

static long param_hub_getparamenumicons(param_hub* hub, long index, const char*** texts,
                                        long* count) {
    const param_object* const p = param_hub_atindex(hub, index);
    const bool listed = p && p->type == PARAMETER_TYPE_ENUM;
    return give_texts(hub->data->enumicons, listed ? p->icons : nullptr, listed ? p->iconcount : 0,
                      texts, count);
}

// Sets or clears the given bits and leaves the others. From a state of 5, bits 2 with set give 7,
// and bits 4 without set give 1. A number without a parameter is passed over, and the answer is
// KERR_NONE all the same.
static long param_hub_paramautomationstate(param_hub* hub, long index, long bits, long set) {
    if (param_object* const p = param_hub_atindex(hub, index))
        object_attr_setlong(p, param_sym(parameter_automation_state),
                            set ? p->automation_state | bits : p->automation_state & ~bits);
    return KERR_NONE;
}

// The kinds count from 1: 1 is midi, 2 is key and 3 is macro. The test of the range must stay
// ahead of names[kind - 1], since another kind would read outside the table. A null text sets ps_.
static void param_hub_assignment_changed(param_hub* hub, long index, long kind, const char* text) {
    const int names[] = {PARAM_parameter_assignment_text_midi, PARAM_parameter_assignment_text_key,
                         PARAM_parameter_assignment_text_macro};
    param_object* const p = param_hub_atindex(hub, index);
    if (p && kind >= 1 && kind <= 3)
        object_attr_setsym(p, s_param_syms[names[kind - 1]], text ? gensym(text) : ps_);
}

// Automation.

void param_hub_schedule_param_change(param_hub* hub, param_object* p) {
    // Whoever takes the mark off looks at the ramps afterwards.
    if (__atomic_exchange_n(&p->marked, 1, __ATOMIC_SEQ_CST))
        return;
    // Taken now and kept with the entry, because the tick that works it off comes later and needs
    // the state that held when the change was made.
    const bool notify = param_get_notify_state(p);
    const std::lock_guard hold(hub->data->lock);
    // The mark was clear until the exchange above, so a parameter that is set many times between
    // two ticks is entered here once.
    hub->data->changes.push_back({p, notify});
}

static double scheduler_time(void* x) {
    double now;
    object_getftime(x, &now);
    return now;
}

void param_hub_set_automation_value_imp(param_hub* hub, param_object* p, double value, double time,
                                        double now, double ramptime, uint64_t extra, long host) {
    // Clipped before anything else, so that an open restore, a ramp, the parameter and its
    // followers all get the same number.
    const double x = param_object_clip_and_step(p, value);
    // While a restore is open the value is stored under the long name and takes effect when the
    // restore ends. The restore may end between the two tests. Then nothing is kept, and the value
    // is set below in the ordinary way.
    if (hub->data->restore == RESTORE_OPEN &&
        param_hub_keep_for_restore(hub, p->longname, one_value(x)))
        return;
    // Written as a comparison so that NaN becomes 0 as well as negative times.
    ramptime = ramptime > 0 ? ramptime : 0;
    const ObjectWatch alive(p);
    // Ramps and values whose time has passed go to the ramp, the rest is set at once. With now at
    // 100 and no ramp time, a time of 100 or 120 is set directly, and 80 goes to the ramp. The
    // negated comparison sends a time that is NaN to the ramp too.
    if (ramptime > 0 || !(time >= now)) {
        param_ramp_set(&p->automation, x, time, ramptime);
    } else {
        // For a host's value the state is SETTING_AUTOMATION, which
        // param_hub_update_values_for_param reads in order not to send the value back to the host
        // it came from.
        SettingState state(p, host ? SETTING_AUTOMATION : SETTING_ORDINARY,
                           param_get_notify_state(p));
        param_object_put(p, x, state.notifies());
        param_object_tick(p, false, time, state, alive);
    }
    // Setting the value may have freed the parameter or moved it to another hub, so both are
    // tested before it is touched. The event is built only when somebody follows.
    if (alive.x && p->hub == hub && p->clients) {
        param_event event = {time, p->index, (float)x, ramptime, extra};
        param_object_automate(p, &event);
    }
    // Tested once more, as the followers have run in between. Only a ramp that is still under way
    // needs the tick, and from there on the tick enters it again by itself.
    if (alive.x && p->hub == hub && param_ramp_runs(&p->automation))
        param_hub_schedule_param_change(hub, p);
}

static long param_hub_setautomationvalue(param_hub* hub, long index, double value, double time,
                                         double ramptime, uint64_t extra) {
    // A number without a parameter is ignored without an error. The final 1 marks the value as
    // coming from the host.
    if (param_object* const p = param_hub_atindex(hub, index))
        param_hub_set_automation_value_imp(hub, p, value, time, scheduler_time(p), ramptime, extra,
                                           1);
    return KERR_NONE;
}

static long param_hub_setmodulationvalue(param_hub* hub, long index, double value, double time,
                                         double ramptime, uint64_t extra) {
    param_object* const p = param_hub_atindex(hub, index);
    // Modulation that arrives during an open restore is dropped, not kept for its end as an
    // automation value is.
    if (!p || hub->data->restore == RESTORE_OPEN)
        return KERR_NONE;
    const double now = scheduler_time(p);
    ramptime = ramptime > 0 ? ramptime : 0;
    // Unlike automation, modulation goes through the ramp even without a ramp time, and the value
    // is neither clipped nor stepped here.
    param_ramp_set(&p->modulation, value, time, ramptime);
    ObjectWatch alive(p), there(hub);
    // A change without a ramp that is not late is applied here and now. A late one, or one with a
    // ramp, is left to param_hub_tick if the ramp runs. The exact comparison with 0 works because
    // the ramp time was brought to 0 or above before.
    if (ramptime == 0 && time >= now)
        param_object_tick(p, 0, time);
    if (!alive.x || !there.x)
        return KERR_NONE;
    param_event event = {time, index, (float)value, ramptime, extra};
    param_object_modulate(p, &event);
    // The followers may have freed the parameter or the hub, hence the second look at both.
    if (alive.x && there.x && param_ramp_runs(&p->modulation))
        param_hub_schedule_param_change(hub, p);
    return KERR_NONE;
}

// The patches run without the lock: another thread may be setting a value. What is freed meanwhile
// leaves both lists.
static void param_hub_tick(param_hub* hub) {
    hubdata& d = *hub->data;
    if (!d.owner)
        return;
    const SchedulerRegion region(d.owner); // as for the clocks, so that nothing is freed meanwhile
    {
        // Held only while the entries change lists, so that a thread that reports a change waits
        // for a moment and not for the patches.
        const std::lock_guard hold(d.lock);
        // The working list is taken from its end, so the new entries go to the front and in
        // reverse. If B, A are left and C, D have come, the list becomes D, C, B, A and is worked
        // off as A, B, C, D: oldest first.
        d.working.insert(d.working.begin(), d.changes.rbegin(), d.changes.rend());
        d.changes.clear();
    }
    // A patch that runs below may free the hub, and d refers to its data. The loop therefore looks
    // at this watch before it touches d again.
    ObjectWatch there(hub);
    double now = 0;
    while (there.x) {
        changed_parameter next;
        {
            const std::lock_guard hold(d.lock);
            if (d.working.empty())
                return;
            next = d.working.back();
            d.working.pop_back();
        }
        param_object* const p = next.parameter;
        // The mark must fall before the ramps are looked at. A change that another thread makes
        // from here on gets an entry of its own. If the mark fell after the tick, a change in
        // between would find it standing and be left without one.
        __atomic_exchange_n(&p->marked, 0, __ATOMIC_SEQ_CST);
        // Read once, from the first parameter, so that all those of one tick are worked out for
        // the same moment.
        if (now == 0)
            now = scheduler_time(p);
        ObjectWatch alive(p);
        SettingState state(p, SETTING_AUTOMATION, next.notify);
        param_object_tick(p, 0, now, state, alive);
        // A ramp under way goes to the list of changes and not to the one being worked off. That
        // puts it off to a later tick and lets this loop come to an end.
        if (alive.x && there.x &&
            (param_ramp_runs(&p->automation) || param_ramp_runs(&p->modulation)))
            param_hub_schedule_param_change(hub, p);
    }
}

// To the host.

static long param_hub_write_param_automation(param_hub* hub, long index, float value) {
    // The output is looked up anew for each value. Without an interface, or without an output on
    // it, there is nothing to write to and the call fails quietly.
    void* const host = hub->data->pluginterface;
    void* const output = host ? object_method(host, "automationoutput"_sym) : nullptr;
    if (!output)
        return KERR_GENERIC;
    // The host time stays 0 when there is no audio buffer to ask for it.
    param_output record = {0, index, value, 0, {}};
    if (void* const audio = object_method(host, "audiobuffer"_sym))
        object_method(audio, "server_getschedtime"_sym, &record.hosttime);
    // A result other than 0 means that the record was taken. On 0 the value is not tried again
    // here, only reported.
    if (object_method(output, "write"_sym, 1, 1, &record))
        return KERR_NONE;
    cpost("create_param_automation: parambuffer is full!\n");
    return KERR_GENERIC;
}

// Hands the automation's value to the host, except while a restore is being applied. An open
// restore does not hold it back. The look by number stops parameters that have none yet, whose
// index would mean nothing to the host.
long param_hub_create_param_automation(param_hub* hub, param_object* p) {
    const hubdata& d = *hub->data;
    return d.pluginterface && d.restore != RESTORE_APPLIES && param_hub_atindex(hub, p->index)
               ? param_hub_write_param_automation(hub, p->index, (float)p->automation.value)
               : (long)KERR_GENERIC;
}

// A gesture travels in the same record as a value: under this number, 1 begins it and 0 ends it.
// It is written directly, since param_hub_create_param_automation would look for a parameter of
// that number.
constexpr long gesture_index = 999999;

static void param_hub_begingesture(param_hub* hub) {
    // The question about Rondo is for the main thread only, so with an interface present a gesture
    // must be reported from there. The same goes for its end.
    if (hub->data->pluginterface && param_hub_is_in_Rondo(hub))
        param_hub_write_param_automation(hub, gesture_index, 1);
}

static void param_hub_endgesture(param_hub* hub) {
    if (hub->data->pluginterface && param_hub_is_in_Rondo(hub))
        param_hub_write_param_automation(hub, gesture_index, 0);
}

// Changes.

void param_hub_blobchanged(param_hub* hub, param_object* p) {
    const hubdata& d = *hub->data;
    // The device hears of a change only if the parameter has a gesture and an owner and keeps its
    // value, and not while a blob is being set or a restore is under way. The message itself is
    // left to the qelem, as it belongs to the main thread.
    if (d.plugdevice && !d.insetblob && p->gesture && p->owner && !is_restoring(hub) &&
        param_object_keeps_value(p))
        qelem_set(d.blobchanged);
}

void param_hub_blobchanged_qfn(param_hub* hub) {
    main_thread_only();
    // The device may have gone since the qelem was set.
    if (hub->data->plugdevice)
        object_method(hub->data->plugdevice, param_sym(blob_changed));
}

void param_hub_valuechanged_qfn(param_hub* hub) {
    main_thread_only();
    // Taken off before anybody is told. A change that a listener makes then raises the mark again
    // and sets the qelem anew, and is not swallowed by this round.
    const bool visible = __atomic_exchange_n(&hub->data->visiblechanged, false, __ATOMIC_SEQ_CST);
    ObjectWatch there(hub);
    if (hub->data->owner)
        jpatcher_notify(hub->data->owner, nullptr, param_sym(param_valuechanged), hub,
                        (void*)(intptr_t)visible);
    // The listeners of the patcher come first and may free the hub, so its own are told only if it
    // is still there.
    if (there.x)
        object_notify(hub, param_sym(param_valuechanged), (void*)(intptr_t)visible);
}

void param_hub_value_output(param_hub* hub, param_object* p) {
    hubdata& d = *hub->data;
    if (d.plugdevice)
        param_hub_blobchanged(hub, p);
    // While the mark stands, the main thread has yet to look: handing over the value was a barrier.
    if (p->invisible == VISIBLE_HIDDEN) {
        // Sets the qelem without raising the mark. If only hidden parameters have changed, the
        // listeners are told 0; one visible change among them makes it 1.
        qelem_set(d.valuechanged);
    } else if (!__atomic_load_n(&d.visiblechanged, __ATOMIC_SEQ_CST)) {
        // The mark goes up before the qelem is set, so that the main thread finds it when it comes
        // to look.
        __atomic_store_n(&d.visiblechanged, true, __ATOMIC_SEQ_CST);
        qelem_set(d.valuechanged);
    }
    // Both are fetched before the listeners run, which may free the hub or the parameter. The
    // mapping below then works with these copies and touches neither.
    _jpatcher* const owner = d.owner;
    symbol* const name = p->longname;
    if (object_heard(hub))
        registry_tell(hub, param_sym(parameter_valuemodified), name);
    if (sysmidi_has_outgoing_mapping())
        parameter_map_valueof_set(owner, name);
}

void param_hub_update_values_for_param(param_hub* hub, param_object* p) {
    if (param_get_setting_state(p) != SETTING_AUTOMATION) // the host knows
        param_hub_create_param_automation(hub, p);
    param_hub_value_output(hub, p);
}

// States.

void param_hub_gather_automation_state(param_hub* hub) {
    main_thread_only();
    if (!hub->data->current)
        return;
    ObjectWatch there(hub);
    // A copy, because asking for a state may lead to a new record while the loop runs. Each
    // pointer from the copy is then searched for in the record that is current at that moment, and
    // it is used only if it is still listed.
    const std::vector<param_object*> all = hub->data->current->indexed;
    for (param_object* p : all) {
        if (!there.x || !hub->data->current)
            return;
        const auto& now = hub->data->current->indexed;
        if (p && std::find(now.begin(), now.end(), p) != now.end())
            param_object_get_automation_state(p);
    }
}

static void param_hub_devicestate(param_hub* hub, long bits, long set) {
    uint32_t& state = hub->data->devicestate;
    // With a state of 6, bits 1 with set give 7, and bits 2 without set give 4. Bits that are
    // already as wanted change nothing, and then nobody is told.
    const uint32_t changed = set ? state | (uint32_t)bits : state & ~(uint32_t)bits;
    if (changed == state)
        return;
    // Stored before the parameters are told, so that the hub already holds the new state when they
    // react.
    state = changed;
    const std::vector<param_object*> all = param_hub_parameters(hub);
    for (param_object* p : all)
        object_notify(p, param_sym(devicestatechanged), (void*)(intptr_t)changed);
}

// With a device, its answer also replaces the remembered state, but the parameters are not
// notified of a difference. Without one, the last known state is given.
static long param_hub_getdevicestate(param_hub* hub) {
    if (void* const device = hub->data->plugdevice) {
        // Starts out zeroed, so that a device that writes no answer does not leave a random value
        // to be read.
        atom state = {};
        object_method_typed(device, param_sym(getdevicestate), 0, nullptr, &state);
        hub->data->devicestate = (uint32_t)atom_getlong(&state);
    }
    return hub->data->devicestate;
}

static void param_hub_setsr(param_hub* hub, double rate) {
    hub->data->samplerate = rate;
    // At 48000 a sample lasts about 0.0208 ms. A rate of 0 or below gives a period of 0 instead of
    // a division by zero.
    hub->data->sampleperiod = rate > 0 ? 1000 / rate : 0;
}

// Focus.

static void param_hub_unselect_selected_parameter(param_hub* hub) {
    // The hub lets go of the parameter before it changes the attribute. Should that lead back
    // here, there is nothing left to unselect.
    param_object* const p = std::exchange(hub->data->selected, nullptr);
    if (p && p->focus)
        object_attr_setlong(p, param_sym(parameter_focus), 0);
}

static void param_hub_wantsfocus(param_hub* hub, param_object* p) {
    // The old parameter loses the focus before the new one gains it. With a null parameter this is
    // all that happens.
    param_hub_unselect_selected_parameter(hub);
    if (!p)
        return;
    object_attr_setlong(p, param_sym(parameter_focus), 1);
    hub->data->selected = p;
    void* const device = hub->data->plugdevice;
    // A parameter without a number cannot be named to the device, which is then told only that it
    // is selected as a whole.
    if (device && p->index < 0)
        object_method(device, param_sym(deviceselected));
    else if (device)
        object_method(device, param_sym(focus), p->index);
}

static void param_hub_boxclicked(param_hub* hub, void* box) {
    void* const x = box ? jbox_get_object(box) : nullptr;
    const bool takesfocus = x && zgetfn(x, "focusgained"_sym);
    // A user interface object that takes the focus and is itself a parameter leaves the present
    // selection as it is, and the device hears nothing from here.
    if (takesfocus && class_is_ui(object_class(x)) && object_parameter_is_parameter(x))
        return;
    param_hub_unselect_selected_parameter(hub);
    if (!hub->data->plugdevice)
        return;
    // Only for a box that does not take the focus is the first view of its patcher selected.
    if (void* const patcher = takesfocus ? nullptr : patcher_around(x))
        if (void* const view = jpatcher_get_firstview(patcher))
            object_method(view, "select"_sym);
    object_method(hub->data->plugdevice, param_sym(deviceselected));
}

static long set_learning(void* flag, void* box) {
    // The walk reaches all sorts of boxes at every depth, so those without the attribute are
    // passed over. The flag arrives as a pointer, of which only null or not null counts.
    if (object_attr_get(box, param_sym(learning)))
        object_attr_setlong(box, param_sym(learning), flag != nullptr);
    return 0;
}

static void param_hub_enablemapping(param_hub* hub, long on) {
    if (hub->data->owner)
        jpatcher_iterate(hub->data->owner, (method)set_learning, (void*)(intptr_t)(on != 0),
                         PI_DEEP | PI_WANTBOX, nullptr);
}

// Remotes.

static void param_hub_getremotecount(param_hub* hub, long* count) {
    // As with the parameters, the count includes the gaps of remotes that are gone.
    param_hub_gatherfirst(hub);
    *count = hub->data->current ? (long)hub->data->current->remotes.size() : 0;
}

static void param_hub_getremoteindex(param_hub* hub, symbol* path, long* index) {
    *index = -1;
    void* const remote =
        hub->data->owner ? jpatcher_resolveobj_boxpath(hub->data->owner, path) : nullptr;
    // No gathering here: before a first record the answer is -1, as it is for a path that leads
    // nowhere or to something that is not a remote.
    if (!remote || !hub->data->current)
        return;
    const auto& all = hub->data->current->remotes;
    const auto place = std::find(all.begin(), all.end(), remote);
    if (place != all.end())
        *index = place - all.begin();
}

static void param_hub_resendremotes(param_hub* hub) {
    if (!hub->data->current)
        return;
    // Walked as a copy, since relinking may change the record. Gaps are skipped.
    const std::vector<void*> all = hub->data->current->remotes;
    for (void* remote : all)
        if (remote)
            object_method(remote, param_sym(relink));
}

static void* param_hub_getscheduler(param_hub* hub) {
    return hub->data->owner ? scheduler_fromobject(hub->data->owner) : nullptr;
}

// By name.

static param_object* indexed_parameter(param_hub* hub, symbol* name) {
    // Numbers exist only once a record is gathered, so this precedes the search by name. A name
    // without a valid number ends up as null.
    param_hub_gatherfirst(hub);
    return param_hub_atindex(hub, param_hub_get_param_index(hub, name));
}

static long param_hub_setparamvaluebyname(param_hub* hub, symbol* name, double value) {
    const param_object* const p = indexed_parameter(hub, name);
    double normalised = 0;
    return p ? object_parameter_value_set(p->owner, PARAMETER_SET_REAL, &normalised, &value, 1)
             : (long)KERR_GENERIC;
}

static long param_hub_getparamvaluebyname(param_hub* hub, symbol* name, double* value) {
    const param_object* const p = indexed_parameter(hub, name);
    if (!p)
        return KERR_GENERIC;
    object_parameter_value_get(p->owner, PARAMETER_CURRENT, PARAMETER_FORM_REAL, value);
    return KERR_NONE;
}

// Gives three pairs of name and value: min, max and units. The memory passes to the caller, who
// has to free it. An unknown name also returns KERR_NONE, so the count of 0 or the null pointer is
// what tells the caller.
static long param_hub_getparaminfobyname(param_hub* hub, symbol* name, long* count, atom** atoms) {
    *count = 0;
    *atoms = nullptr;
    const param_object* const p = indexed_parameter(hub, name);
    auto* const info = p ? (atom*)sysmem_newptr(6 * sizeof(atom)) : nullptr;
    if (!info)
        return KERR_NONE;
    atom_setsym(info, "min"_sym);
    atom_setfloat(info + 1, param_object_parameter_do_mmin_get(p));
    atom_setsym(info + 2, "max"_sym);
    atom_setfloat(info + 3, param_object_parameter_do_mmax_get(p));
    atom_setsym(info + 4, "units"_sym);
    atom_setsym(info + 5, p->units);
    *atoms = info;
    *count = 6;
    return KERR_NONE;
}

// The one test behind the api calls. The count, the names and the search by name share it, so they
// agree on which parameters exist.
static bool is_known(const param_object* p) {
    return p && is_numeric(p) && p->bogus == BOGUS_LIVE;
}

// Searches the registry of names and not the host's record, so it works before anything is
// gathered. A name that is registered but fails the test counts as unknown.
static param_object* known_parameter(param_hub* hub, symbol* name) {
    void* found = nullptr;
    if (hub->data->names && name)
        hashtab_lookup(hub->data->names, name, &found);
    return is_known((param_object*)found) ? (param_object*)found : nullptr;
}

static long param_hub_api_getparamcount(param_hub* hub) {
    const auto& all = param_hub_parameters(hub);
    return std::count_if(all.begin(), all.end(), is_known);
}

static _atomarray* param_hub_api_getparamnames(param_hub* hub) {
    // If no array could be made, the loop adds nothing and null is returned. Otherwise the array
    // belongs to the caller.
    _atomarray* const names = atomarray_new(0, nullptr);
    for (const param_object* p : param_hub_parameters(hub))
        if (atom a; names && is_known(p)) {
            atom_setsym(&a, p->longname);
            atomarray_appendatom(names, &a);
        }
    return names;
}

static long param_hub_api_verify_paramname(param_hub* hub, symbol* name) {
    return known_parameter(hub, name) != nullptr;
}

static void* param_hub_api_box_fromparamname(param_hub* hub, symbol* name) {
    const param_object* const p = known_parameter(hub, name);
    void* box = nullptr;
    if (p)
        object_obex_lookup(p->owner, common_sym(hash_B), &box);
    // An owner that is not held by a box is given itself. Null is left for an unknown name.
    return p && !box ? p->owner : box;
}

static long param_hub_api_getinfo(param_hub* hub, symbol* name, param_apiinfo* info) {
    const param_object* const p = known_parameter(hub, name);
    if (!p || !info)
        return KERR_GENERIC;
    *info = {p->owner,
             p->longname,
             p->shortname,
             p->type,
             param_object_parameter_do_mmin_get(p),
             param_object_parameter_do_mmax_get(p)};
    return KERR_NONE;
}

void param_hub_addhostmethods(zubclass* c) {
    main_thread_only();
    // The cast to method drops the types of the arguments, so the compiler does not notice a
    // mismatch. Whoever changes the signature of one of these functions must change those who send
    // the message as well.
    class_addmessages(c, {
                             {"getparamcount", (method)param_hub_getparamcount},
                             {"getparamname", (method)param_hub_getparamname},
                             {"getparamshortname", (method)param_hub_getparamshortname},
                             {"getparamtype", (method)param_hub_getparamtype},
                             {"getparamvaluerange", (method)param_hub_getparamvaluerange},
                             {"getparammodmode", (method)param_hub_getparammodmode},
                             {"getparammodrange", (method)param_hub_getparammodrange},
                             {"getparamdefault", (method)param_hub_getparamdefault},
                             {"getparamcurrentvalue", (method)param_hub_getparamcurrentvalue},
                             {"getparamvaluestring", (method)param_hub_getparamvaluestring},
                             {"getparamvalueeditstring", (method)param_hub_getparamvalueeditstring},
                             {"getstringparamvalue", (method)param_hub_getstringparamvalue},
                             {"geteditstringparamvalue", (method)param_hub_geteditstringparamvalue},
                             {"getparamenumnames", (method)param_hub_getparamenumnames},
                             {"getparamenumicons", (method)param_hub_getparamenumicons},
                             {"getparamvalue", (method)param_hub_getparamvalue},
                             {"paramautomationstate", (method)param_hub_paramautomationstate},
                             {"assignment_changed", (method)param_hub_assignment_changed},
                             {"setautomationvalue", (method)param_hub_setautomationvalue},
                             {"setmodulationvalue", (method)param_hub_setmodulationvalue},
                             {"tick", (method)param_hub_tick},
                             {"setsr", (method)param_hub_setsr},
                             {"devicestate", (method)param_hub_devicestate},
                             {"getdevicestate", (method)param_hub_getdevicestate},
                             {"getremotecount", (method)param_hub_getremotecount},
                             {"getremoteindex", (method)param_hub_getremoteindex},
                             {"resendremotes", (method)param_hub_resendremotes},
                             {"begingesture", (method)param_hub_begingesture},
                             {"endgesture", (method)param_hub_endgesture},
                             {"wantsfocus", (method)param_hub_wantsfocus},
                             {"boxclicked", (method)param_hub_boxclicked},
                             {"unselectdevice", (method)param_hub_unselect_selected_parameter},
                             {"getscheduler", (method)param_hub_getscheduler},
                             {"setparamvaluebyname", (method)param_hub_setparamvaluebyname},
                             {"getparamvaluebyname", (method)param_hub_getparamvaluebyname},
                             {"getparaminfobyname", (method)param_hub_getparaminfobyname},
                             {"enablemapping", (method)param_hub_enablemapping},
                             {"api_getparamcount", (method)param_hub_api_getparamcount},
                             {"api_getparamnames", (method)param_hub_api_getparamnames},
                             {"api_verify_paramname", (method)param_hub_api_verify_paramname},
                             {"api_box_fromparamname", (method)param_hub_api_box_fromparamname},
                             {"api_getinfo", (method)param_hub_api_getinfo},
                         });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
