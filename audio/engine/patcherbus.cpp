/*
 * Keeps an owner object for each top patcher that was asked for, and with it the Bus that the
 * audio thread reads. Switching works out who is on, writes that into the buses, informs the
 * engine and only then tells listeners. Level and mute live in the patcher's attributes: commands
 * and gain controls write there, and the patcher's notification carries the change to the bus and
 * the displays. Gain controls and meters look their owner up by name at each use, so they may
 * outlive it.
 */
#include "patcherbus.h"

#include "answers.h"
#include "engine.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace {

struct mixerowner {
    object ob;
    void* patcher; // at the top, which owns this
    symbol* name;
    long exclusive; // switched alone
    bool own;       // its own switch
    // Made in owner_new and deleted in owner_free. Whoever got a copy from patcherbus_of keeps the
    // Bus alive after the owner is gone.
    std::shared_ptr<Bus>* bus;
};

struct gaincontrol {
    object ob;
    symbol* name; // of the patcher's owner
};

struct audiometer {
    object ob;
    symbol* name;
};

zubclass *s_owner_class, *s_global_class, *s_gain_class, *s_meter_class;
// Neither list is ever deleted, so objects that are freed while the program ends can still take
// themselves out.
auto& s_owners = *new std::vector<mixerowner*>;
auto& s_gains = *new std::vector<gaincontrol*>;
bool s_power;

mixerowner* find_owner(const symbol* name) {
    const auto found = std::find_if(s_owners.begin(), s_owners.end(),
                                    [=](const mixerowner* x) { return x->name == name; });
    return found == s_owners.end() ? nullptr : *found;
}

bool is_alone(const mixerowner* x) {
    return x->exclusive || object_attr_getchar(x->patcher, gensym("isolateaudio"));
}

// With the common power on, a patcher that is alone and has own off stays off, and the other way
// round.
bool is_on(const mixerowner* x) {
    return is_alone(x) ? x->own : s_power;
}

void tell_attribute(void* x, const char* name) {
    object_notify(x, gensym("attr_modified"), object_attr_get(x, gensym(name)));
}

// The patcher keeps how loud it is, in decibels; -200 are silence.

constexpr double silence = -200;

// Rounded to hundredths: a gain of 0.5 gives round(-602.06) / 100 = -6.02. Zero has no logarithm
// and becomes silence.
double to_decibels(double gain) {
    return gain > 0 ? std::max(std::round(2000 * std::log10(gain)) / 100, silence) : silence;
}

double to_gain(double decibels) {
    return decibels > silence ? std::pow(10, decibels / 20) : 0;
}

void take_level(mixerowner* x) {
    Bus& bus = **x->bus;
    const double level = object_attr_getfloat(x->patcher, gensym("outputlevel"));
    // The rounded level would spoil the exact gain. After a gain of 0.5 the patcher is given
    // -6.02, which would come back as about 0.50003, so a level that matches the bus leaves it as
    // it is.
    if (level != to_decibels(bus.gain)) // which knows it better
        bus.gain = to_gain(level);
    bus.muted = object_attr_getchar(x->patcher, gensym("outputmuted")) != 0;
}

// Their switches have changed.
void update_owners() {
    std::vector<mixerowner*> changed;
    for (mixerowner* const each : s_owners) {
        const bool on = is_on(each);
        // Of the two writes below, emerges comes before on, since Program::run reads on first:
        // once it sees a patcher on, it also sees how to fade it in.
        if ((*each->bus)->on == on)
            continue;
        (*each->bus)->emerges = on;
        (*each->bus)->on = on;
        changed.push_back(each);
    }
    engine().powered();
    // A listener may close patchers, which takes owners out of the list. Each pointer is looked up
    // again before it is used.
    for (mixerowner* const each : changed)
        if (std::find(s_owners.begin(), s_owners.end(), each) != s_owners.end())
            tell_attribute(each, "started");
}

// Without its own switch a patcher turns the common one, and so all others that share it.
void switch_owner(mixerowner* x, bool on) {
    if (is_alone(x))
        x->own = on;
    else
        s_power = on;
    update_owners();
}

// --- The owner

void* owner_new(void*, void* patcher) {
    auto* const x = (mixerowner*)object_alloc(s_owner_class);
    if (!x)
        return nullptr;
    x->patcher = patcher;
    x->name = symbol_unique();
    x->bus = new std::shared_ptr<Bus>(std::make_shared<Bus>());
    s_owners.push_back(x);
    // Needs patcher and bus, both set above. Level, mute and switch are in the bus before the
    // engine hears of it.
    take_level(x);
    (*x->bus)->begin();
    (*x->bus)->on = is_on(x);
    engine().edited();
    engine().powered();
    object_attach_byptr_register(x, patcher, gensym("nobox"));
    // Commands of the windows can be used from now on.
    if (void* const view = jpatcher_get_firstview(patcher))
        defer_low(
            view, (method) + [](void* v) { object_method(v, gensym("commandupdate")); }, nullptr, 0,
            nullptr);
    return x;
}

// Several controls may show the same patcher. The copy lets the list change while they are told.
void tell_gain(const mixerowner* x) {
    for (gaincontrol* const each : std::vector(s_gains))
        if (std::find(s_gains.begin(), s_gains.end(), each) != s_gains.end() &&
            each->name == x->name)
            tell_attribute(each, "gain");
}

void owner_notify(mixerowner* x, symbol*, symbol* message, void*, void* data) {
    if (message != gensym("attr_modified") || !data)
        return;
    void* const name = object_method(data, gensym("getname"));
    if (name == gensym("isolateaudio")) {
        // The attribute has already changed, so is_on would answer by the new rule. The bus still
        // has the old state: a patcher that was on through the common power gets own set and stays
        // on.
        x->own = (*x->bus)->on; // it goes on as it was
        update_owners();
        tell_attribute(x, "started"); // it looks different when it is the patcher's own
    } else if (name == gensym("outputlevel")) {
        take_level(x);
        tell_gain(x);
    } else if (name == gensym("outputmuted")) {
        take_level(x);
        tell_attribute(x, "muted");
    }
}

// The patcher is half gone by now.
void owner_free(mixerowner* x) {
    // Out of the list first, so that patcherbus_all no longer hands out this bus when the engine
    // is told below.
    std::erase(s_owners, x);
    delete x->bus;
    engine().edited();
    engine().powered();
}

void owner_audiopower(mixerowner* x, symbol*, long count, atom* atoms, atom*) {
    switch_owner(x, count ? atom_getlong(atoms) : !is_on(x));
}

void owner_audiomute(mixerowner* x, symbol*, long count, atom* atoms, atom*) {
    const bool muted = count ? atom_getlong(atoms) != 0 : !(*x->bus)->muted;
    // The bus isn't touched here. The patcher's notification leads through owner_notify to
    // take_level, which sets it, and then tells "muted".
    object_attr_setchar(x->patcher, gensym("outputmuted"), muted);
}

long answer_enabled(void*, symbol*) {
    return 1;
}

long owner_getstarted(mixerowner* x, void*, long* count, atom** atoms) {
    return give_atoms(count, atoms, {to_atom((long)is_on(x))});
}

long owner_getmuted(mixerowner* x, void*, long* count, atom** atoms) {
    return give_atoms(count, atoms, {to_atom((long)(*x->bus)->muted)});
}

// Why nothing is heard though it is on.
long owner_getmissing(mixerowner* x, void*, long* count, atom** atoms) {
    const bool silent = is_on(x) && !engine().isHeard();
    return give_atoms(count, atoms,
                      {to_atom(gensym(silent ? str_tr("No audio device: nothing is heard") : ""))});
}

long owner_setexclusive(mixerowner* x, void*, long count, atom* atoms) {
    // Asked before exclusive changes, as that decides which switch is_on reads.
    const bool on = is_on(x);
    x->exclusive = count && atom_getlong(atoms);
    x->own = on; // it goes on as it was
    update_owners();
    return KERR_NONE;
}

long refuse(void*, void*, long, atom*) {
    return KERR_GENERIC;
}

// --- What toolbars hold

void* global_new() {
    return object_alloc(s_global_class);
}

// Toolbars tell which controls belong to a patcher. The controls' own names say so already.
void ignore(void*, symbol*, long, atom*) {
}

void* gain_new(symbol* name) {
    auto* const x = (gaincontrol*)object_alloc(s_gain_class);
    if (!x)
        return nullptr;
    const std::string text = name ? name->name : "";
    // Cuts the ending off to get the owner's name: "u12.OutputGain" becomes "u12". Without that
    // ending rfind gives npos and the whole text stays.
    x->name = gensym(text.substr(0, text.rfind(".OutputGain")).c_str());
    s_gains.push_back(x);
    return x;
}

void gain_free(gaincontrol* x) {
    std::erase(s_gains, x);
}

long gain_get(gaincontrol* x, void*, long* count, atom** atoms) {
    const mixerowner* const owner = find_owner(x->name);
    return give_atoms(count, atoms, {to_atom(owner ? (*owner->bus)->gain.load() : 0)});
}

long gain_set(gaincontrol* x, void*, long count, atom* atoms) {
    const mixerowner* const owner = find_owner(x->name);
    if (!owner || !count)
        return KERR_GENERIC;
    const double gain = atom_getfloat(atoms);
    // Put as a negation so that NaN, which fails both comparisons, is refused too.
    if (!(gain >= 0 && gain <= 1000))
        return KERR_GENERIC;
    // The exact gain goes into the bus first, then the rounded level into the patcher. When that
    // level comes back through owner_notify, take_level finds it equal and keeps the gain, and
    // tell_gain updates the controls. An unchanged gain stops here, so controls that answer each
    // other don't go round.
    if ((*owner->bus)->gain.exchange(gain) != gain)
        object_attr_setfloat(owner->patcher, gensym("outputlevel"), to_decibels(gain));
    return KERR_NONE;
}

void* meter_new() {
    return object_alloc(s_meter_class);
}

void meter_patcher(audiometer* x, symbol*, long count, atom* atoms) {
    x->name = count ? atom_getsym(atoms) : nullptr;
}

long meter_getpeak(audiometer* x, void*, long* count, atom** atoms) {
    const mixerowner* const owner = find_owner(x->name);
    std::vector<atom> peaks(owner ? (*owner->bus)->channels.load() : 0);
    for (size_t i = 0; i < peaks.size(); ++i)
        peaks[i] = to_atom(engine().isHeard() ? (*owner->bus)->meters[i].decibels() : -200.0);
    return give_atoms(count, atoms, peaks);
}

void add_attribute(zubclass* c, const char* name, const char* type, method get, method set) {
    // Passing refuse as the setter also marks the attribute as read-only.
    const long flags = set == (method)refuse ? ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET : 0;
    class_addattr(c, attribute_new(name, gensym(type), flags, get, set));
}

} // namespace

void patcherbus_initclasses() {
    zubclass* c = class_new("mixerpatcherowner", (method)owner_new, (method)owner_free,
                            sizeof(mixerowner), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)owner_notify, "notify", ATYPE_CANT, 0);
    class_addcommand(c, (method)owner_audiopower, (method)answer_enabled, nullptr, "audiopower");
    class_addcommand(c, (method)owner_audiomute, (method)answer_enabled, nullptr, "audiomute");
    class_addattr(c, attr_offset_new("uniquename", gensym("symbol"),
                                     ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET, nullptr,
                                     (method)refuse, offsetof(mixerowner, name)));
    add_attribute(c, "started", "long", (method)owner_getstarted, (method)refuse);
    add_attribute(c, "muted", "long", (method)owner_getmuted, (method)refuse);
    add_attribute(c, "missing", "symbol", (method)owner_getmissing, (method)refuse);
    class_addattr(c, attr_offset_new("exclusivepatcher", gensym("long"), 0, nullptr,
                                     (method)owner_setexclusive, offsetof(mixerowner, exclusive)));
    class_register(gensym("nobox"), s_owner_class = c);

    c = class_new("mixer_global", (method)global_new, nullptr, sizeof(object), nullptr, 0);
    class_addmethod(c, (method)ignore, "patcher", ATYPE_GIMME, 0);
    class_register(gensym("nobox"), s_global_class = c);

    c = class_new("mixer_gaincontrol", (method)gain_new, (method)gain_free, sizeof(gaincontrol),
                  nullptr, ATYPE_SYM, 0);
    add_attribute(c, "gain", "float64", (method)gain_get, (method)gain_set);
    class_register(gensym("nobox"), s_gain_class = c);

    c = class_new("mixer_audiometer", (method)meter_new, nullptr, sizeof(audiometer), nullptr, 0);
    class_addmethod(c, (method)meter_patcher, "patcher", ATYPE_GIMME, 0);
    add_attribute(c, "peakvalue", "float64", (method)meter_getpeak, (method)refuse);
    class_register(gensym("nobox"), s_meter_class = c);
}

// Made as soon as it is asked for. It goes with the patcher.
static mixerowner* owner_of(void* x) {
    // Owners belong to top patchers, so objects in nested patchers share the one of the patcher
    // around them all.
    void* const top = object_top_patcher(x);
    if (!top)
        return nullptr;
    for (mixerowner* const each : s_owners)
        if (each->patcher == top)
            return each;
    auto* const owner = (mixerowner*)owner_new(nullptr, top);
    if (owner)
        object_obex_store(top, gensym("##mixerpatcherowner##"), owner);
    return owner;
}

std::shared_ptr<Bus> patcherbus_of(void* x) {
    const mixerowner* const owner = owner_of(x);
    return owner ? *owner->bus : nullptr;
}

std::vector<std::shared_ptr<Bus>> patcherbus_all() {
    std::vector<std::shared_ptr<Bus>> all;
    for (const mixerowner* const each : s_owners)
        all.push_back(*each->bus);
    return all;
}

void patcherbus_setpower(bool on) {
    s_power = on;
    // Off clears own everywhere, also where it isn't in use now; on leaves it as it is.
    for (mixerowner* const each : s_owners)
        each->own &= on;
    update_owners();
}

bool patcherbus_getpower() {
    return s_power;
}

void patcherbus_switch(void* x, bool on) {
    if (mixerowner* const owner = owner_of(x))
        switch_owner(owner, on);
}

bool patcherbus_isanyon() {
    return std::any_of(s_owners.begin(), s_owners.end(), is_on);
}

void patcherbus_tellmissing() {
    for (mixerowner* const each : std::vector(s_owners))
        if (std::find(s_owners.begin(), s_owners.end(), each) != s_owners.end())
            tell_attribute(each, "missing");
}

void patcherbus_silence() {
    // The switch itself stays as it is: when playing starts again, Program::run finds power at 0
    // and fades in from silence. Program::run moves this ramp without a lock, so it must have
    // stopped before.
    for (const mixerowner* const each : s_owners) {
        (*each->bus)->sounds = false;
        (*each->bus)->power = Ramp(0);
        for (Meter& meter : (*each->bus)->meters)
            meter.clear();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
