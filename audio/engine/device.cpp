/*
 * Plays the engine's blocks through a driver's wrapper object, or from a thread of its own when no
 * device can be used. open() walks through the attempts until prepare() accepts one; the silent
 * one at the end is accepted unconditionally, so the walk ends. start() then sets the blocks
 * going, and close() stops them and frees the wrappers. Wrappers of failed attempts stay until
 * then, as isBetterThere() asks them for their present names to notice a device that has come
 * back.
 */
#include "device.h"

#include "engine.h"
#include "zub/audiodevice.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <ctime>
#include <utility>

static void* wrapper_new(symbol* driver) {
    if (!class_getifloaded(gensym("nobox"), gensym("jaudiowrapper")))
        return nullptr;
    return object_new(gensym("nobox"), gensym("jaudiowrapper"), engine().object(),
                      driver ? driver : gensym(""));
}

static std::vector<symbol*> names_of(void* wrapper) {
    symbol** names = nullptr;
    long count = 0;
    object_method(wrapper, gensym("getdevicenames"), 1L, &names, &count);
    std::vector<symbol*> all(names, names + (names ? count : 0));
    sysmem_freeptr(names);
    return all;
}

std::vector<symbol*> Device::types() {
    std::vector<symbol*> all;
    if (!class_getifloaded(gensym("nobox"), gensym("jaw_typelist")))
        return all;
    void* const list = object_new(gensym("nobox"), gensym("jaw_typelist"));
    symbol** names = nullptr;
    long count = 0;
    object_method(list, gensym("gettypes"), &names, &count);
    if (names)
        all.assign(names, names + count);
    object_free(list);
    return all;
}

// Without a name: all of them, in the order in which they are tried.
static std::vector<symbol*> drivers_of(symbol* name) {
    return name ? std::vector{name} : Device::types();
}

std::vector<symbol*> Device::names(symbol* driver) {
    for (symbol* const each : drivers_of(driver))
        if (void* const wrapper = wrapper_new(each)) {
            std::vector<symbol*> all = names_of(wrapper);
            object_free(wrapper);
            // Entry 0 is "None", so a driver that lists nothing else is passed over for the next
            // one.
            if (all.size() > 1)
                return {all.begin() + 1, all.end()}; // without "None"
        }
    return {};
}

static void play_block(void*, const float* const*, int, float* const* out, int outs, int frames) {
    engine().playBlock(out, outs, frames);
}

// Drivers may choose a near rate for one that the device doesn't have: all would sound out of tune.
static bool can_play(void* wrapper, double rate) {
    double* rates = nullptr;
    long count = 0;
    object_method(wrapper, gensym("getsamplerates"), &rates, &count);
    // Rates are compared exactly. A rate of 0, which leaves the choice to the device, isn't found
    // among real rates, so prepare() takes the default one.
    const bool possible = std::find(rates, rates + count, rate) != rates + count;
    sysmem_freeptr(rates);
    return possible;
}

// 0 when there are several, or none is known.
template <class Number> static long only_one(void* wrapper, const char* message) {
    Number* all = nullptr;
    long count = 0;
    object_method(wrapper, gensym(message), &all, &count);
    const long only = count == 1 ? (long)*all : 0;
    sysmem_freeptr(all);
    return only;
}

// Drivers list some that can't be opened.
static bool can_open(symbol* driver, symbol* device) {
    // A wrapper of its own, freed again below, leaves the one that the driver keeps for watching
    // its names untouched.
    void* const wrapper = wrapper_new(driver);
    long outputs = 0;
    if (wrapper) {
        object_method(wrapper, gensym("createdevice"), nullptr, device);
        object_method(wrapper, gensym("getnumoutputchannels"), &outputs);
        object_free(wrapper);
    }
    return outputs > 0;
}

static symbol* default_of(void* wrapper, const std::vector<symbol*>& names) {
    long index = 0;
    object_method(wrapper, gensym("getdefaultdeviceindex"), 1L, &index);
    // Index 0 would be "None", which counts as having no default device.
    return index >= 1 && index < (long)names.size() ? names[index] : nullptr;
}

// Chooses the device of this attempt. False when there is none.
bool Device::prepare() {
    if (isSilent()) {
        // Whoever closes it waits for a block to end: none lasts longer than 100 ms. Shorter ones
        // than 1 ms would only cost time.
        rate = settings.rate > 0 ? (double)std::max(settings.rate, 8000L) : 44100;
        // At 44100 Hz a wanted size is kept between 44 and 4410 frames.
        frames = settings.frames > 0
                     ? std::clamp(settings.frames, (long)rate / 1000, (long)rate / 10)
                     : 512;
        name = "none";
        return true;
    }
    // Reached only when there are drivers, since without any the first attempt is already the
    // silent one. With 3 drivers, attempts 1 and 4 share driver 1 and thus its wrapper.
    Driver& driver = getDriver();
    if (!driver.wrapper)
        driver.wrapper = wrapper_new(driver.name);
    void* const wrapper = driver.wrapper;
    if (!wrapper)
        return false;
    const std::vector<symbol*> all = names_of(wrapper);
    symbol* const device = isChosen() ? settings.output : default_of(wrapper, all);
    // A chosen device that is unplugged is missing from the names, and the attempt fails before
    // anything is created.
    if (!device || std::find(all.begin(), all.end(), device) == all.end())
        return false;
    object_method(wrapper, gensym("createdevice"), nullptr, device);
    outputs = 0;
    object_method(wrapper, gensym("getnumoutputchannels"), &outputs);
    if (!outputs)
        return false;
    rate = (double)settings.rate;
    if (!can_play(wrapper, rate))
        object_method(wrapper, gensym("getdefaultsamplerate"), &rate);
    frames = settings.frames;
    if (settings.frames <= 0)
        object_method(wrapper, gensym("getdefaultvectorsize"), &frames);
    object_method(wrapper, gensym("setsamplerate"), (long)rate);
    object_method(wrapper, gensym("setvectorsize"), frames);
    fixed.rate = only_one<double>(wrapper, "getsamplerates");
    fixed.frames = only_one<long>(wrapper, "getvectorsizes");
    name = device->name;
    return true;
}

void Device::open(const DeviceSettings& wanted, bool next) {
    // Has to come before the list of drivers is replaced: the wrappers are freed through it.
    close();
    settings = wanted;
    const std::vector<symbol*> names = drivers_of(settings.driver);
    drivers.assign(names.begin(), names.end());
    // With 2 drivers, attempts 0 and 1 are for the chosen device, 2 and 3 for the defaults, and 4
    // is silent. Without a chosen output it begins at 2. After 4 it stays at 4.
    attempt = next ? std::min(attempt + 1, nobody()) : first();
    // Only a failure of what was really wanted marks the driver as missed, not that of a default
    // device standing in for a chosen one. Attempts skipped by `next` aren't marked either, so a
    // device that is present but doesn't play isn't taken up again at once.
    for (; !prepare(); ++attempt)
        getDriver().missed |= !isSubstitute();
}

void Device::start() {
    if (!isSilent()) {
        object_method(getDriver().wrapper, gensym("setiocallback"), (void*)play_block);
        object_method(getDriver().wrapper, gensym("start"));
        return;
    }
    // Reset before the thread exists, or its loop could end at once after an earlier close().
    stops = false;
    systhread_create((method) +
                         [](void* x) -> void* { return ((Device*)x)->runSilently(), nullptr; },
                     this, 0, 0, 0, &thread);
}

void Device::close() {
    fixed = {};
    // Taking each wrapper out of its driver lets close() run again, as it does in open() and in
    // the destructor.
    for (Driver& each : drivers)
        if (void* const wrapper = std::exchange(each.wrapper, nullptr)) {
            object_method(wrapper, gensym("stop"));
            object_free(wrapper);
        }
    if (thread) {
        // The thread looks at this once per block, so the join may wait for the rest of one.
        stops = true;
        systhread_join(thread, nullptr);
        thread = nullptr;
    }
}

bool Device::isBetterThere() {
    return isSubstitute() && std::any_of(drivers.begin(), drivers.end(),
                                         [this](Driver& each) { return isBetterIn(each); });
}

bool Device::isBetterIn(Driver& driver) {
    if (!driver.wrapper)
        return false;
    // The names are asked for anew each time. A device that is absent now sets `missed`; a later
    // call that finds it listed again tries to open it.
    const std::vector<symbol*> all = names_of(driver.wrapper);
    symbol* const better = settings.output ? settings.output : default_of(driver.wrapper, all);
    if (!better || std::find(all.begin(), all.end(), better) == all.end())
        driver.missed = true;
    else if (driver.missed) // one that was there all the time, and doesn't play, is left alone
        return can_open(driver.name, better);
    return false;
}

void Device::runSilently() {
    timespec due;
    clock_gettime(CLOCK_MONOTONIC, &due);
    while (!stops) {
        engine().playBlock(nullptr, 0, (int)frames);
        // The due time is absolute and advances by the length of a block, so time spent computing
        // doesn't add up as drift. 512 frames at 44100 Hz are 11609977 ns; from 995000000 ns that
        // gives 1006609977, which carries one second and leaves 6609977.
        const auto nanoseconds = due.tv_nsec + (long)((double)frames * 1e9 / rate);
        due.tv_sec += nanoseconds / 1'000'000'000;
        due.tv_nsec = nanoseconds % 1'000'000'000;
        // Returns at once when the due time has passed, so late blocks are caught up.
        clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &due, nullptr);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
