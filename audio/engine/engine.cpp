#include "engine.h"

#include "answers.h"
#include "hosttime.h"
#include "patcherbus.h"
#include "pulse.h"
#include "reader.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/systhread.h"
#include "zub/timerthread.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <utility>

static Engine* s_engine;

Engine& engine() {
    return *s_engine;
}

void engine_init() {
    s_engine = new Engine;
}

static double milliseconds_now() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return (double)now.tv_sec * 1000 + (double)now.tv_nsec / 1e6;
}

// --- What the main thread does

static void* engine_newobject();

static void run_member(void* x, void (Engine::*function)()) {
    (((Engine*)x)->*function)();
}

Engine::Engine() {
    edits = qelem_new(
        this, (method) + [](void* x) { run_member(x, &Engine::compile); });
    power = qelem_new(
        this, (method) + [](void* x) { run_member(x, &Engine::switchDevice); });
    dsp = engine_newobject();
}

void Engine::edited() {
    dirty = true;
    qelem_set(edits);
}

void Engine::powered() {
    qelem_set(power);
}

double Engine::rampTime() const {
    void* const zub = gensym("zub")->thing;
    const double ms = zub ? object_attr_getfloat(zub, gensym("mixerramptime")) : 10;
    return std::clamp(ms, 0.0, 1000.0);
}

void Engine::compile() {
    if (active) {
        unfinished = dirty || again;
        if (next.load(std::memory_order_acquire))
            return; // the last one still waits
        if (coming)
            playing = std::move(coming);
        if (playing && !playing->faded.load(std::memory_order_acquire))
            return;
    }
    if (!dirty.exchange(false) && !again)
        return;
    if (!renders && !device.isSilent())
        graph_tellmissing(device.getOutputs(), device.getName().c_str());
    std::unique_ptr<Program> made = graph.compile(active, rate, rampTime());
    again = made && (made->fades || !graph.isComplete());
    unfinished = again;
    if (!made)
        return;
    if (active) {
        coming = std::move(made);
        settled = false;
        next.store(coming.get(), std::memory_order_release);
    } else {
        playing = std::move(made);
        current = playing.get();
    }
}

void Engine::takeOver(bool on) {
    auto* const record = (takeover*)gensym("__takeover")->thing;
    if (!record || on == taken)
        return;
    const std::lock_guard hold(takelock);
    record->settakeover(on);
    taken = on;
}

void Engine::start(bool following) {
    renders = settings.driver == gensym("None");
    if (renders) {
        rate = settings.rate > 0 ? (double)settings.rate : 44100;
    } else {
        device.open(settings, following);
        rate = device.getRate();
    }
    substitute = !renders && device.isSubstitute();
    if (const bool found = renders || !device.isSilent(); heard.exchange(found) != found)
        patcherbus_tellmissing();
    dirty = true; // for the rate, too
    compile();
    time = systimer_gettime();
    systemahead = ahead = time - milliseconds_now();
    lastblock = milliseconds_now();
    load = 0;
    blocks = late = 0;
    settled = true;
    quiet = lost = looks = hangs = waits = toldofhanging = false;
    active = true;
    if (!renders) {
        if (device.isSilent())
            object_warn(dsp, "no audio device: nothing is heard");
        else if (substitute && device.getName() != settings.output->name) // the default may be it
            object_warn(dsp, "audio device \"%s\" can't be used now: \"%s\" plays",
                        settings.output->name, device.getName().c_str());
        device.start(); // some take seconds
        lastblock = milliseconds_now();
    }
    if (audioclock)
        takeOver(true);
    if (!renders)
        pulse_start();
}

// Whoever closes a device waits for its block to end, and an object or a plug-in may never come
// back from one. Once the block has had its time, the pulse tells when it is over. Others may begin
// meanwhile: a block says that it is `computing` before it asks whether the device is `closing`.
bool Engine::isBlockStuck(int patience) {
    const long count = blocks;
    const auto stuck = [&] { return computing && blocks == count; };
    for (int i = 0; i < patience && !hangs && !waits && stuck(); ++i)
        systhread_sleep(1);
    waits = stuck();
    return waits;
}

constexpr int moment = 20, last_patience = 500; // ms

bool Engine::stop() {
    return stopWithin(moment);
}

bool Engine::stopWithin(int patience) {
    if (!active)
        return true;
    closing = true;
    if (!renders && isBlockStuck(patience)) {
        closing = false;
        return false;
    }
    takeOver(false);
    device.close();
    closing = false;
    pulse_stop();
    active = false;
    if (next.exchange(nullptr) || coming)
        playing = std::move(coming);
    current = playing.get();
    patcherbus_silence();
    dirty = true;
    compile();
    return true;
}

// No queue element runs any more, and plug-ins have to go before their code does.
void Engine::end() {
    waits = false;
    const bool stopped = stopWithin(last_patience);
    pulse_end();
    if (!stopped)
        return;
    dirty = true;
    compile();
}

// The first blocks only fill the device's buffer.
bool Engine::hasPlayed() const {
    return blocks > 4;
}

// The device may have recovered before the main thread had time for it.
bool Engine::isLost() const {
    return lost && blocks == counted;
}

// Blocks stay away, or another device may do better.
void Engine::followDevice() {
    if (isLost()) {
        const bool played = hasPlayed();
        object_error(dsp,
                     played ? "audio device \"%s\" stopped" : "audio device \"%s\" doesn't play",
                     device.getName().c_str());
        if (stop())
            start(!played);
    } else if (looks.exchange(false) && device.isBetterThere() && stop()) {
        start(false);
        object_post(dsp, "audio device \"%s\" is back", device.getName().c_str());
    }
}

void Engine::switchDevice() {
    const bool on = patcherbus_isanyon();
    if (changed && stop())
        changed = false;
    if (hangs) { // the pulse calls again when it is over
        if (!toldofhanging.exchange(true))
            object_error(dsp, "the sound stands still: an object or a plug-in hangs");
        return;
    }
    if (on && !active)
        start(false);
    else if (active && !on && (quiet || isLost()))
        stop();
    else if (active && !renders)
        followDevice();
}

void Engine::settingsChanged() {
    changed = true;
    powered();
}

void Engine::setAudioClock(bool on) {
    audioclock = on;
    if (active)
        takeOver(on);
}

void Engine::status() {
    if (active)
        object_post(dsp, "audio device \"%s\": %.0f Hz, load %.0f %%, %ld late blocks",
                    device.getName().c_str(), rate.load(), 100 * load, late.load());
    void* const zub = gensym("zub")->thing;
    atom category;
    atom_setsym(&category, gensym("Audio"));
    if (zub && zgetfn(zub, gensym("preferences")))
        typedmess(zub, gensym("preferences"), 1, &category);
}

// --- Blocks

// Whether the main thread can make the next one.
bool Engine::hasLeftPrograms() const {
    return !next.load(std::memory_order_relaxed) && (swapped.load(std::memory_order_relaxed) ||
                                                     (unfinished.load(std::memory_order_relaxed) &&
                                                      settled.load(std::memory_order_relaxed)));
}

// The clock is read once a block, as that takes long on some machines.
void Engine::beginBlock() {
    systhread_markasaudiothread_begin();
    systhread_eliminatedenormals(); // the device's thread is none of ours
    const double now = milliseconds_now();
    if (now - began > 2 * length)
        late.fetch_add(blocks > 0, std::memory_order_relaxed);
    began.store(now, std::memory_order_relaxed);
    computing = true;
    if (!renders && !blocks) {
        time = now + ahead; // the device took its time to start
    } else if (!taken && !renders) {
        time += blocktime.correct(now + systemahead.load(std::memory_order_relaxed) - time);
    }
    if (taken && !renders && time - now > ahead.load(std::memory_order_relaxed) + 1)
        pulse_wake(); // clocks are due earlier
    ahead.store(time - now, std::memory_order_relaxed);
    scheduler_setaudioschedulertime(scheduler_getglobal(), time);
}

void Engine::endBlock(long frames) {
    const double passed = (double)frames * 1000 / rate.load(std::memory_order_relaxed);
    length.store(passed, std::memory_order_relaxed);
    time += passed;
    if (blocks.fetch_add(1, std::memory_order_relaxed) % 16 == 0)
        load.store(load.load(std::memory_order_relaxed) * 0.8 +
                       (milliseconds_now() - began) / passed * 0.2,
                   std::memory_order_relaxed);
    computing.store(false, std::memory_order_relaxed);
    if (!renders && (quiet.load(std::memory_order_relaxed) || hasLeftPrograms()))
        pulse_wake();
    systhread_markasaudiothread_end();
}

long Engine::getDelay(double asked) const {
    constexpr double way = 5; // ms that a message may take over the main thread
    const double late = length + (renders ? 0 : way);
    const double wait = asked + late - getBlockTime();
    // Other schedulers have times of their own.
    return wait > 0 && wait <= late + 1
               ? std::lround(wait * rate.load(std::memory_order_relaxed) / 1000)
               : 0;
}

// At most SIGNAL_FRAMES, which are added.
void Engine::compute(double* const* channels, int count, long frames) {
    if (next.load(std::memory_order_relaxed))
        if (Program* const program = next.exchange(nullptr, std::memory_order_acq_rel)) {
            current = program;
            swapped.store(true, std::memory_order_relaxed);
        }
    if (!current)
        return;
    quiet.store(!current->run(channels, count, frames), std::memory_order_relaxed);
    settled.store(current->faded.load(std::memory_order_relaxed), std::memory_order_relaxed);
}

void Engine::playBlock(float* const* channels, int count, int frames) {
    static Vector sums[most_channels];
    double* places[most_channels];
    const int used = std::clamp(count, 0, most_channels);
    beginBlock();
    const bool silent = closing;
    for (int done = 0; done < frames;) {
        const int length = std::min(frames - done, (int)SIGNAL_FRAMES);
        for (int c = 0; c < used; ++c) {
            places[c] = sums[c].samples;
            std::fill_n(places[c], length, 0.0);
        }
        part = done * 1000 / rate.load(std::memory_order_relaxed);
        if (!silent)
            compute(places, used, length);
        for (int c = 0; c < count; ++c)
            if (float* const out = channels[c])
                for (int i = 0; i < length; ++i)
                    out[done + i] = c < used ? (float)places[c][i] : 0;
        done += length;
    }
    part = 0;
    endBlock(frames);
}

void Engine::render(double* const* channels, long count, long frames) {
    for (long c = 0; c < count; ++c)
        std::fill_n(channels[c], std::max(frames, 0L), 0.0);
    if (!renders)
        return;
    double* places[most_channels];
    const int used = (int)std::clamp(count, 0L, (long)most_channels);
    for (long done = 0; done < frames && active;) {
        const long length = std::min(frames - done, (long)SIGNAL_FRAMES);
        for (int c = 0; c < used; ++c)
            places[c] = channels[c] + done;
        reader_fill();
        beginBlock();
        compute(places, used, length);
        endBlock(length);
        done += length;
        pulse();
    }
}

// When none ends for a while, either the device is gone or an object hangs. Without a device the
// machine is busy. A sound server whose device idled may play 2 s later.
void Engine::lookForBlocks(double now) {
    const long count = blocks;
    const bool inside = computing;
    const double passed =
        now - (inside ? std::max(lastblock.load(), began.load()) : lastblock.load());
    if (counted.exchange(count) != count) {
        lastblock = now;
        lost = false;
        if (hangs.exchange(false) | waits.exchange(false)) {
            toldofhanging = false;
            qelem_set(power); // for what was asked meanwhile
        }
    } else if (passed > (inside || hasPlayed() ? 500 : 3000) && (inside || !device.isSilent()) &&
               !(inside ? hangs : lost).exchange(true)) {
        qelem_set(power);
    }
}

void Engine::pulse() {
    const double now = milliseconds_now();
    systemahead = systimer_gettime() - now;
    if (taken) {
        const std::lock_guard hold(takelock);
        auto* const record = (takeover*)gensym("__takeover")->thing;
        if (taken) {
            std::atomic_ref(record->time) = renders ? time : now + ahead; // others set clocks
            systimer_notifystartiovector();
            record->takeaction();
        }
    }
    if (!next.load(std::memory_order_relaxed) &&
        (swapped.exchange(false) || (unfinished && settled)))
        qelem_set(edits);
    hosttime_refresh();
    pulse_look();
    if (quiet)
        qelem_set(power);
    if (renders)
        return;
    lookForBlocks(milliseconds_now()); // what ran above may have taken long
    if (substitute && now - lastlook > 2000) {
        lastlook = now;
        looks = true;
        qelem_set(power);
    }
}

// Clocks that follow the device are run here. And plug-ins hear that the transport starts: so the
// time is looked up just before each block.
double Engine::getPulseRest() {
    double rest = 100;
    if (taken) {
        const std::lock_guard hold(takelock);
        const auto* const record = (takeover*)gensym("__takeover")->thing;
        const double wait = record->getnext(pulse_wake) - milliseconds_now() - ahead;
        rest = std::min(rest, wait > 0 ? wait : 1); // clocks that are late need some time
    }
    const double now = milliseconds_now();
    if (hosttime_isRead())
        lastread = now;
    if (now - lastread < 200) {
        const double block = std::max(length.load(), 1.0);
        rest = std::min(rest, block - std::fmod(now + 1 - began, block));
    }
    return rest;
}

// --- The object

namespace {

zubclass* s_class;

void dsp_getsr(void*, double* rate) {
    *rate = engine().getRate();
}

void dsp_status(void* x) {
    defer(
        x, (method) + [](void*, symbol*, long, atom*) { engine().status(); }, nullptr, 0, nullptr);
}

void dsp_render(void*, double** channels, long count, long frames) {
    engine().render(channels, count, frames);
}

long dsp_getstate(void*, void*, long* count, atom** atoms) {
    return give_atoms(count, atoms, {to_atom((long)patcherbus_getpower())});
}

// Attributes are set on any thread.
template <void (*set)(const atom&)> long set_on_main(void* x, void*, long count, atom* atoms) {
    const atom none{};
    defer(
        x, (method) + [](void*, symbol*, long, atom* value) { set(*value); }, nullptr, 1,
        count ? atoms : &none);
    return KERR_NONE;
}

// 0 at the end of the program, too, whose clocks have to stop now.
void set_state(const atom& value) {
    patcherbus_setpower(atom_getlong(&value));
    if (!patcherbus_getpower())
        engine().stop();
}

long dsp_getclock(void*, void*, long* count, atom** atoms) {
    return give_atoms(count, atoms, {to_atom((long)engine().getAudioClock())});
}

void set_clock(const atom& value) {
    engine().setAudioClock(atom_getlong(&value));
}

// The device's settings, which the preferences hold, too.

constexpr const char* automatic = "Automatic"; // as is no name at all

template <symbol* DeviceSettings::*place> long get_name(void*, void*, long* count, atom** atoms) {
    symbol* const name = engine().getSettings().*place;
    return give_atoms(count, atoms, {to_atom(name ? name : gensym(automatic))});
}

template <symbol* DeviceSettings::*place> void set_name(const atom& value) {
    symbol* const name = atom_getsym(&value);
    symbol*& setting = engine().getSettings().*place;
    symbol* const wanted = *name->name && name != gensym(automatic) ? name : nullptr;
    // The same one anew: it may play by now.
    if (std::exchange(setting, wanted) != wanted || engine().hasSubstitute())
        engine().settingsChanged();
}

template <long DeviceSettings::*place> long get_number(void*, void*, long* count, atom** atoms) {
    return give_atoms(count, atoms, {to_atom(engine().getSettings().*place)});
}

// 0 leaves it to the device. What the playing one can't do is kept for others.
template <long DeviceSettings::*place, long least, long most> void set_number(const atom& value) {
    const long given = atom_getlong(&value);
    const long wanted = given > 0 ? std::clamp(given, least, most) : 0;
    const bool changes = std::exchange(engine().getSettings().*place, wanted) != wanted;
    const Device& device = engine().getDevice();
    const long fixed = engine().isChanging() ? 0 : device.getFixed().*place;
    if (fixed && wanted && wanted != fixed)
        object_warn(engine().object(), "audio device \"%s\" decides that itself: it stays at %ld",
                    device.getName().c_str(), fixed);
    else if (changes && !fixed)
        engine().settingsChanged();
}

// What there is to choose from is looked up when somebody asks: that takes a while.
long give_names(long* count, atom** atoms, const std::vector<symbol*>& names) {
    std::vector<atom> all{to_atom(gensym(automatic))};
    for (symbol* const each : names)
        all.push_back(to_atom(each));
    return give_atoms(count, atoms, all);
}

// Without "None", which plays only when somebody renders.
long get_drivers(void*, void*, long* count, atom** atoms) {
    return give_names(count, atoms, Device::types());
}

// Tells inspectors whether the second choice of a preference can be chosen.
void enable_second(const char* preference, bool enabled) {
    void *const zub = gensym("zub")->thing, *flags = nullptr;
    symbol* const key = gensym("enumenabled");
    object_obex_lookup(zub, key, &flags);
    if (!flags)
        object_obex_store(zub, key, flags = dictionary_new());
    atom choices[] = {to_atom(1L), to_atom((long)enabled)};
    dictionary_appendatoms((_dictionary*)flags, gensym(preference), 2, choices);
}

long get_outputs(void*, void*, long* count, atom** atoms) {
    std::vector<symbol*> all = Device::names(engine().getSettings().driver);
    enable_second("audiooutput", !all.empty());
    if (all.empty())
        all.push_back(gensym(str_tr("No Device Found"))); // a menu of one item wouldn't open
    return give_names(count, atoms, all);
}

const struct {
    const char *name, *preference, *type, *label, *style;
    method get, set, choices;
} s_settings[] = {
    {"driver", "audiodriver", "symbol", "Driver", "enum", (method)get_name<&DeviceSettings::driver>,
     (method)set_on_main<set_name<&DeviceSettings::driver>>, (method)get_drivers},
    {"output", "audiooutput", "symbol", "Output Device", "enum",
     (method)get_name<&DeviceSettings::output>,
     (method)set_on_main<set_name<&DeviceSettings::output>>, (method)get_outputs},
    {"samplerate", "audiosamplerate", "long", "Sampling Rate (0: Automatic)", nullptr,
     (method)get_number<&DeviceSettings::rate>,
     (method)set_on_main<set_number<&DeviceSettings::rate, 8000, 1'000'000>>, nullptr},
    {"vectorsize", "audiovectorsize", "long", "Samples in a Block (0: Automatic)", nullptr,
     (method)get_number<&DeviceSettings::frames>,
     (method)set_on_main<set_number<&DeviceSettings::frames, 1, 8192>>, nullptr},
    {"audioclock", "audioclock", "long", "Clocks Follow the Audio Device", "onoff",
     (method)dsp_getclock, (method)set_on_main<set_clock>, nullptr},
};

} // namespace

void engine_initclass() {
    zubclass* const c =
        class_new("audioengine", nullptr, nullptr, sizeof(::object), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)dsp_getsr, "getsr", ATYPE_CANT, 0);
    class_addmethod(c, (method)dsp_render, "render", ATYPE_CANT, 0);
    class_addmethod(c, (method)dsp_status, "status", 0);
    class_addattr(c, attribute_new("attr_dspstate", gensym("long"), 0, (method)dsp_getstate,
                                   (method)set_on_main<set_state>));
    for (const auto& each : s_settings)
        class_addattr(c, attribute_new(each.name, gensym(each.type), 0, each.get, each.set));
    class_register(gensym("nobox"), c);
    s_class = c;
}

static void* engine_newobject() {
    return object_alloc(s_class);
}

void engine_definepreferences() {
    if (!preferences_class())
        return;
    // Edits fade by themselves, and all patchers are computed on one thread.
    if (void* const zub = gensym("zub")->thing)
        for (const char* const name : {"setmixergbitmode", "setmixerlatency", "setmixerparallel"})
            object_attr_setdisabled(zub, gensym(name), 1);
    for (const auto& each : s_settings) {
        preferences_define(each.preference, each.type, each.label, each.style, "Audio", 0, each.get,
                           each.set, 0);
        if (each.choices)
            class_attr_addattr(
                preferences_class(), gensym(each.preference),
                attribute_new("enumvals", gensym("symbol"), 0, each.choices, nullptr));
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
