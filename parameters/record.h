// The hidden companion of an object that is a parameter: its settings, its place among the other
// parameters and its present value.
//
// The object is the companion's owner. It finds it under "_parameter" in its extension, and carries
// an attribute "valueof", whose own attributes are the settings. When the owner goes, the companion
// stays under its name, so that an object that takes the owner's place takes over the rest.
//
// Values change on any thread; all else changes on the main thread. No lock is held while an owner
// gets its value.
#pragma once

#include "kernel/codecs/parametersyms.h"
#include "kernel/containers/wordlock.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/parameter.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <atomic>
#include <cmath>
#include <cstdint>
#include <utility>

struct _jbox;
struct _jpatcher;
struct param_hub;
struct dataclock;
struct dataqelem;

#define param_sym(name) (s_param_syms[PARAM_##name])

// A number that several threads read and write, each time as a whole.
template <class T> struct shared_number {
    T number;
    operator T() const { return __atomic_load_n(&number, __ATOMIC_RELAXED); }
    T operator=(T value) {
        __atomic_store_n(&number, value, __ATOMIC_RELAXED);
        return value;
    }
};
template <> struct shared_number<double> {
    double number;
    operator double() const {
        double value;
        __atomic_load(&number, &value, __ATOMIC_RELAXED);
        return value;
    }
    double operator=(double value) {
        __atomic_store(&number, &value, __ATOMIC_RELAXED);
        return value;
    }
};

// What parameter_bogus says.
enum {
    BOGUS_LIVE = 0,
    BOGUS_OFF = 1,      // the owner is no parameter just now
    BOGUS_FREED = 2,    // the owner is gone
    BOGUS_REPLACED = 3, // the same, in an edit that replaces boxes
};

enum { VISIBLE_AUTOMATED = 0, VISIBLE_STORED = 1, VISIBLE_HIDDEN = 2 };

enum {
    MODULATION_NONE = 0,
    MODULATION_UNIPOLAR = 1,
    MODULATION_BIPOLAR = 2,
    MODULATION_ADDITIVE = 3,
    MODULATION_ABSOLUTE = 4,
};

enum {
    UNITS_INT = 0,
    UNITS_FLOAT = 1,
    UNITS_TIME = 2,
    UNITS_FREQUENCY = 3,
    UNITS_LOUDNESS = 4,
    UNITS_PERCENT = 5,
    UNITS_PAN = 6,
    UNITS_SEMITONE = 7,
    UNITS_NOTE = 8,
    UNITS_CUSTOM = 9,
    UNITS_NATIVE = 10,
};

constexpr long PARAMETER_MOST_VALUES = 256; // of an enumeration, and of the range of integers

// A value on its way. Without a ramp it is there at the next step.
struct param_ramp {
    wordlock lock; // guards all but the value
    shared_number<double> value;
    double target;
    shared_number<double> increment; // per millisecond, or the whole way; 0: it has arrived
    double lasttime;
    double remaining; // milliseconds
};

// What each change of a value needs comes first, then what loading needs: a patcher has thousands
// of parameters, and the memory of their records takes longer than the work.
struct param_object {
    object ob;
    void* obex;
    void* owner; // null once it was freed
    int32_t type;
    int8_t enabled;
    int8_t registered;
    int8_t invisible;
    int8_t defer;   // the owner gets its values on the main thread
    param_hub* hub; // that holds it

    double mmin;
    double mmax;
    double exponent;
    int64_t steps;
    int64_t enumcount;
    shared_number<double> liveval;
    shared_number<double> held; // handed to the owner last
    int64_t index;              // for the host, or -1

    param_ramp automation;
    shared_number<double> lastoutput; // when the owner got a value
    double speedlim;                  // milliseconds between two values that the owner gets

    shared_number<uint32_t> pushing; // the owner is getting a value: see push_value
    uint32_t newer;                  // what threads that came meanwhile have left to this one
    void* valueof;                   // the owner's attribute
    method getvalueof;               // the owner's, as the next one
    method setvalueof;
    scheduler* clocks;     // of a patcher that has its own; else null
    dataclock* speedclock; // made at first use
    int32_t modmode;
    int32_t bogus;
    shared_number<int8_t> pending; // the value moved, and the owner doesn't have it yet
    shared_number<int8_t> gesture;
    shared_number<int8_t> restoreallowed;
    std::atomic<int8_t> devicecached;
    int8_t readonly; // lies in a subpatcher with a file of its own
    uint8_t listed;  // in which data records of the hub it stands: a bit for each
    uint8_t skipped; // the last gathering gave it no index
    int8_t marked;   // in the hub's list of changes
    int8_t early;    // named before the owner's box was ready: see object_parameter_ownerready

    symbol* longname;
    symbol* shortname;
    symbol* oldname;      // before the change that nobody knows yet
    symbol* registryname; // of the registry that holds it, or the empty symbol
    symbol* registeredas; // its name there; or null
    long since;           // edits recorded up to this number know its first name from another one
    _jpatcher* patcher;   // it is attached to
    _atomarray* initial;
    int64_t order;

    param_ramp modulation;
    std::atomic<void*> plugdevice;  // asked for once, by any thread
    shared_number<int64_t> clients; // that follow the automation
    dataqelem* deferqueue;          // made at first use
    int8_t type_enable;             // 0 and 3: fixed by the object; 1 and 2: for the user to choose
    int8_t initial_enable;
    int8_t linknames;
    int8_t focus;
    int8_t naming; // the box gets its scripting name from here
    int8_t dirty;
    int8_t filedecoding; // the end of a restore leaves the file alone
    int8_t noblobcache;
    int8_t orphaned;   // the hub counts it among those without an owner
    atom* enumeration; // symbols
    atom* icons;
    int64_t iconcount;
    double lmin; // on the linear scale, as the value
    double lmax;
    wordlock valuelock; // guards the next one, for as long as it takes to exchange or copy it
    _atomarray* value;  // of parameters that are stored but not automated
    double modmin;
    double modmax;
    int32_t unitstyle;
    int32_t automation_state;
    int32_t learning_mode;
    symbol* units;
    symbol* info;
    symbol* annotation_name;
    symbol* assignment_midi;
    symbol* assignment_key;
    symbol* assignment_macro;
    int64_t mapping_index;
    symbol* fileref_path;
    symbol* fileref_displaypath;
    symbol* fileref_displayname;
    symbol* deadpath;       // of the owner's box when it was freed
    _atomarray* cached;     // the value then; until a box is ready, the one that it took over
    _dictionary* overrides; // settings that differ from those in the subpatcher's file
    char text[256];
};

inline bool is_numeric(const param_object* p) {
    return p->type <= PARAMETER_TYPE_ENUM;
}

inline bool has_initial(const param_object* p) {
    return p->initial_enable && p->initial && p->initial->ac > 0;
}

inline bool is_bogus(const param_object* p) {
    return p->bogus >= BOGUS_FREED;
}

inline double round_away(double x) {
    return std::round(x);
}

// --- States. They tell what a thread is doing with a parameter, and alone end loops between an
// object and its parameter.
enum {
    SETTING_NONE = -1,
    SETTING_ORDINARY = 0,
    SETTING_AUTOMATION = 1, // a change from the host
    SETTING_IGNORED = 2,    // the parameter knows about it
    SETTING_PUSHING = 3,    // the owner is getting the value
    SETTING_CONVERTING = 4, // nothing is set
    SETTING_PRESET = 5,     // a device restores a preset: its context, not the parameter's
    SETTING_FILE = 6,
};

extern "C" {
void param_begin_setting_state(void* p, long state, long notify);
void param_end_setting_state();
long param_get_setting_state(void* p);
long param_get_notify_state(void* p);
}

// Both, found in one walk through the contexts.
struct param_setting {
    long state;
    bool notify;
};
param_setting param_object_setting(const void* p);

// What this thread does with the parameter for as long as it lives: an event context, here as each
// change of a value needs one. The steps of a change hand it on, and nobody searches the contexts
// again. The last two states can't be begun with param_begin_setting_state.
class SettingState {
public:
    SettingState(void* p, long state, bool notify)
        : context{context_class, word(state, notify), nullptr, p, 0, nullptr, 1} {
        context.previous = eventcontext_set(&context);
    }
    SettingState(void* p, param_setting s) : SettingState(p, s.state, s.notify) {}
    ~SettingState() { eventcontext_set(context.previous); }
    SettingState(const SettingState&) = delete;

    long state() const { return (long)(context.variant & 0xffff) - (long)first_state; }
    bool notifies() const { return context.variant & notice; }
    void become(long state) { become(state, notifies()); } // from here on
    void become(long state, bool notify) { context.variant = word(state, notify); }

    // Class, then state and notice in one word.
    static constexpr uint64_t context_class = 9;
    static constexpr uint64_t first_state = 0x900;
    static constexpr uint64_t notice = 0x10000000;
    static uint64_t word(long state, bool notify) {
        return (first_state + (uint64_t)state) | (notify ? notice : 0);
    }

private:
    eventcontext context;
};

// Whether this thread is handing the owner its value, so that what the owner says is no news.
inline bool pushes_here(param_object* p) {
    return p->pushing && param_get_setting_state(p) >= SETTING_PUSHING;
}

extern "C" {
// --- Life

void param_object_init();
param_object* param_object_new(void* owner); // null for null
void param_object_notify(param_object* p, symbol* name, symbol* message, void* sender, void* data);

param_hub* param_object_get_hub(param_object* p);
void* param_object_find_valueof(param_object* p);
inline void* param_object_get_valueof(param_object* p) {
    return p->owner && p->valueof ? p->valueof : param_object_find_valueof(p);
}
void* param_object_get_plugdevice(param_object* p);
long param_plugdevice_is_Rondo(void* device);

// --- Values

// The three forms: real, linear and the distance from the minimum. A range without a width has one
// value, its minimum, whose distance is 0. What is no number counts as the minimum, and an exponent
// that bends nothing as 1.

inline double param_object_parameter_do_mmin_get(const param_object* p) { // of the real range
    return p->type == PARAMETER_TYPE_ENUM ? 0 : p->mmin;
}

inline double param_object_parameter_do_mmax_get(const param_object* p) {
    return p->type != PARAMETER_TYPE_ENUM ? p->mmax
           : p->enumcount > 0             ? (double)(p->enumcount - 1)
                                          : 0;
}

inline double clip_value(double x, double a, double b) {
    return !(x > a) ? a : x >= b ? b : x;
}

double param_object_bend(const param_object* p, double within, bool toreal);

inline double param_object_linear2real(const param_object* p, double linear) {
    const double x = clip_value(linear, param_object_parameter_do_mmin_get(p),
                                param_object_parameter_do_mmax_get(p));
    return p->exponent == 1 ? x : param_object_bend(p, x, true);
}

inline double param_object_real2linear(const param_object* p, double real) {
    const double x = clip_value(real, param_object_parameter_do_mmin_get(p),
                                param_object_parameter_do_mmax_get(p));
    return p->exponent == 1 ? x : param_object_bend(p, x, false);
}

inline double param_object_distance2real(const param_object* p, double distance) {
    const double a = param_object_parameter_do_mmin_get(p),
                 b = param_object_parameter_do_mmax_get(p);
    const double real = param_object_linear2real(p, (b - a) * clip_value(distance, 0, 1) + a);
    return p->type == PARAMETER_TYPE_FLOAT ? real : round_away(real);
}

// Goes by the real form when that has to be whole.
inline double param_object_distance2linear(const param_object* p, double distance) {
    if (p->type != PARAMETER_TYPE_FLOAT)
        return param_object_real2linear(p, param_object_distance2real(p, distance));
    return (p->mmax - p->mmin) * clip_value(distance, 0, 1) + p->mmin;
}

inline double param_object_linear2distance(const param_object* p, double linear) {
    const double a = param_object_parameter_do_mmin_get(p),
                 b = param_object_parameter_do_mmax_get(p);
    return a == b ? 0 : clip_value((linear - a) / (b - a), 0, 1);
}

inline double param_object_real2distance(const param_object* p, double real) {
    return param_object_linear2distance(p, param_object_real2linear(p, real));
}

double param_object_linear2owner(const param_object* p, double linear); // as the owner gets it
double param_object_step(const param_object* p, double within);

inline double param_object_clip_and_step(const param_object* p, double linear) {
    if (!is_numeric(p))
        return linear;
    const double x = clip_value(linear, param_object_parameter_do_mmin_get(p),
                                param_object_parameter_do_mmax_get(p));
    return p->steps < 2 ? x : param_object_step(p, x);
}

inline bool is_whole(const param_object* p) {
    return p->type == PARAMETER_TYPE_INT || p->type == PARAMETER_TYPE_ENUM;
}

// The nearest value that the settings allow. On a curve, whole numbers don't stand at whole places.
inline double param_object_allowed(const param_object* p, double linear) {
    const double x = param_object_clip_and_step(p, linear);
    if (!is_whole(p))
        return x;
    return p->exponent == 1
               ? round_away(x)
               : param_object_real2linear(p, round_away(param_object_linear2real(p, x)));
}

void param_object_parameter_setliveval(param_object* p, double linear);
long param_object_parameter_liveval_setter(param_object* p, double linear);
double param_object_parameter_do_liveval_set(param_object* p, double linear);
long param_object_parameter_needs_update(param_object* p, double linear);
void param_object_parameter_setblobval(param_object* p, long count, const atom* atoms);
void param_object_update_values(param_object* p);
// Hand on what is on its way, no more often than the owner wants it; the second one now.
void param_object_tick(param_object* p, long force, double now);
void param_object_tick_finish(param_object* p, double now);
long param_object_is_visible(const param_object* p);
long param_object_is_automated(const param_object* p);
long param_object_keeps_value(const param_object* p); // as atoms: stored, but not automated

// Hands the owner a value, and tells those who listen to it.
void param_object_setownervalue(param_object* p, atom* value);
// Takes over the value that the owner has.
void param_object_readowner(param_object* p);
void param_object_ownerready(param_object* p); // its box is, see object_parameter_ownerready
// The owner's value as one number. False when it has none.
bool param_object_ownervalue(param_object* p, double* value);

// Copies one atom so that it can be kept. Dictionaries are cloned, texts become symbols.
void parameter_atom_fix_objects(const atom* source, atom* destination, long freestrings);

void object_parameter_forgetrecent(void* x); // the object or its parameter is going

// --- Settings

void param_object_addattributes(zubclass* c);
// The user has changed it. One that differs from the file of the subpatcher that the owner lies in
// is kept by the patcher around it.
void param_object_keepsetting(param_object* p, symbol* name);
void param_object_keepenabled(param_object* p); // that it is a parameter
long param_object_display_enabled(param_object* p, symbol* name);
// Neither asks the owner. A type that changes takes the range along unless `first` is set.
void param_object_setrange(param_object* p, double min, double max);
void param_object_settype(param_object* p, long type, bool first);
void param_object_takelimits(param_object* p); // of the linear scale, from its range and type
void param_object_setmodmode(param_object* p, long mode); // which begins without modulation
void param_object_followowner(param_object* p);           // its range has changed
void param_object_keepwithin(param_object* p);            // the value, after a change of the range
void param_object_keepreal(param_object* p); // the owner's value, after a change of the curve
void param_object_setenum(param_object* p, long count, const atom* atoms);
void param_object_seticons(param_object* p, long count, const atom* atoms);
symbol* param_object_textof(long count, const atom* atoms); // several words are one text
symbol* param_object_get_boxpath(param_object* p);
symbol* object_parameter_boxpath(void* x); // from the top patcher on; or the empty symbol
void param_object_fileref_changed(param_object* p);

// --- Texts: see valuetext.cpp

const char* param_object_parameter_string_get(param_object* p, char** out, double linear);
const char* param_object_parameter_editstring_get(param_object* p, char** out, double linear);
double param_object_parameter_value_get(param_object* p, const char* text);
double param_object_parameter_value_get_editstring(param_object* p, const char* text);
long param_object_parameter_valuetostring(param_object* p, char* text, long size, double linear);
long param_object_parameter_valuetoeditstring(param_object* p, char* text, long size,
                                              double linear);
long param_object_parameter_stringtovalue(param_object* p, double* value, const char* text);
long param_object_parameter_editstringtovalue(param_object* p, double* value, const char* text);
void param_object_get_value_and_unit(const char* text, double* value, char* unit); // 4 bytes
void param_object_parameter_cnote2str(long note, char* text, long size, long offset);
void param_object_parameter_num2note(long note, char* text, long size);
long param_object_parameter_note2num(const char* text);

// --- Names and places: see registration.cpp

void param_object_loadfn(param_object* p);
void param_object_forgetplace(); // of those that load: a hub goes, or a patch has run
void param_object_bogusify(param_object* p, void* owner);
void param_object_forget(param_object* p); // leaves its registry
void param_object_copy(const param_object* from, param_object* to);
long param_object_determine_readonly(param_object* p);
void param_object_get_automation_state(param_object* p);
_jpatcher* param_object_toplevelpatcher(param_object* p);
symbol* param_object_patcher_to_hashtab_name(void* patcher);

// --- Time: see automation.cpp

void param_datatimers_init();
void param_object_defer_set(param_object* p, const int8_t* data);
void param_object_output_after(param_object* p, double delay, const int8_t* data);
void param_object_cancel_output(param_object* p);
long param_object_automate(param_object* p, void* record);
long param_object_modulate(param_object* p, void* record);
void param_object_rondo_gesture_begin(param_object* p);
void param_object_freetimers(param_object* p);
void param_object_usescheduler(param_object* p, void* x); // the one of that object
}

void param_ramp_set(param_ramp* r, double target, double time, double milliseconds);
void param_ramp_jump(param_ramp* r, double value);  // out of a ramp that runs
bool param_ramp_advance(param_ramp* r, double now); // whether it moved
inline bool param_ramp_runs(const param_ramp* r) {
    return r->increment != 0;
}
// It is there at once. A ramp that begins just now goes on to its own target.
inline void param_ramp_put(param_ramp* r, double value) {
    if (param_ramp_runs(r))
        param_ramp_jump(r, value);
    else
        r->value = value;
}

// The same as their namesakes above, in a state that is open already. The caller watches the
// parameter.
void param_object_tick(param_object* p, long force, double now, SettingState& state,
                       const ObjectWatch& alive);
// Puts a value on its way, for the next tick to hand on. `notify`: the owner doesn't have it yet.
void param_object_put(param_object* p, double linear, bool notify);
void param_object_repeat(param_object* p); // the next value, also when the owner has it already
// At once, and as it comes from the owner or from users.
void param_object_set_automation_value(param_object* p, double linear, SettingState& state,
                                       const ObjectWatch& alive);

// Atoms that can be kept: the array owns what they hold. Null when memory runs out.
_atomarray* keep_atoms(long count, const atom* atoms);
void append_kept(_dictionary* d, symbol* key, long count, const atom* atoms);

inline void free_atoms(_atomarray*& array) {
    if (array)
        object_free(std::exchange(array, nullptr));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
