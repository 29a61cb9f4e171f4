/*
 * Runs the audio engine inside the test process with no device: the library is loaded once, the
 * driver is set to "None", and samples come from asking the "dsp" object for blocks. A patcher is
 * built from lines of text, and its boxes are kept by name, so that later edits and messages find
 * them. Edits leave work in the main thread's queue, which is emptied before samples are taken.
 * When a test ends, steady sound is compared with that of a program made anew.
 */
#include "tests/audio/engine.h"

#include "kernel/object/symbol_literal.h"
#include "tests/audio/audiothreadrules.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <dlfcn.h>
#include <functional>
#include <sstream>
#include <utility>

// The static local keeps the outcome for the whole process: prepare and dlopen run for the first
// test that comes here. The lambda uses EXPECT, as ASSERT can't return from a function with a
// value.
static void load_engine(const std::function<void()>& prepare) {
    static const bool loaded = [&] {
        prepare();
        void* const code = dlopen(AUDIOENGINE_FILE, RTLD_NOW | RTLD_LOCAL);
        EXPECT_TRUE(code) << dlerror();
        void* engine = nullptr;
        for (int i = 0; code && i < 2; ++i) { // the second time does nothing
            ((void (*)(long))dlsym(code, "z_sysinit"))(0);
            void* const now = "dsp"_sym->thing;
            EXPECT_TRUE(!engine || now == engine);
            engine = now;
        }
        EXPECT_EQ("##mixerengineinstance##"_sym->thing, engine);
        return code != nullptr;
    }();
    ASSERT_TRUE(loaded);
}

void* EngineTest::dsp() {
    return "dsp"_sym->thing;
}

// "dsp" has its object only once the engine is loaded, and the driver is chosen before the sound
// is switched on.
void EngineTest::SetUp() {
    ViewTest::SetUp();
    start_objects();
    load_engine([this] { prepare(); });
    object_attr_setsym(dsp(), "driver"_sym, "None"_sym);
    object_attr_setlong(dsp(), "samplerate"_sym, 44100);
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 1);
    ::heard();
}

void EngineTest::change_rate() {
    for (const long rate : {48000L, 44100L}) {
        object_attr_setlong(dsp(), "samplerate"_sym, rate);
        sched_dequeue();
    }
}

// Whatever was edited: a program that is made anew sounds the same. Only what goes on evenly can be
// compared.
void EngineTest::expect_asanew() {
    const auto levels = [this] {
        // Rounded to steps of 0.02, so 0.997 counts as 1. Each channel is measured over 4410 new
        // frames.
        std::vector<double> all;
        for (long channel = 0; channel < 4; ++channel)
            all.push_back(std::round(peak(render(4410, channel)) * 50) / 50);
        return all;
    };
    render(4410); // until the last edit has faded
    const std::vector<double> left = levels();
    if (levels() != left)
        return;
    // Two measures agreed, so the sound is steady. The change of rate has the program made anew,
    // and half a second lets it rise again.
    change_rate();
    render(22050);
    EXPECT_EQ(levels(), left);
}

void EngineTest::TearDown() {
    EXPECT_EQ(broken_audiothreadrules(), "");
    if (p && object_attr_getsym(dsp(), "driver"_sym) == "None"_sym)
        expect_asanew();
    broken_audiothreadrules(); // of plug-ins that may break them
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
    // The names go before the boxes they point to, and p is null already while the patcher is
    // freed. What that leaves in the queue runs before the listeners go.
    boxes.clear();
    if (p)
        object_free(std::exchange(p, nullptr));
    sched_dequeue();
    for (void* const each : listeners)
        object_free(each);
    ViewTest::TearDown();
}

// "osc 0 -> out 0" reads as name, number, word, name, number and becomes a cord; "osc: cycle~ 441"
// fails at the first number and becomes a box. Boxes must come before their cords, since connect
// throws on an unknown name.
void EngineTest::make(const std::string& lines, const char* patcher) {
    if (p) {
        boxes.clear();
        object_free(p);
    }
    p = new_patcher(patcher);
    std::istringstream all(lines);
    for (std::string line; std::getline(all, line);) {
        std::string from, arrow, to;
        long outlet, inlet;
        if (std::istringstream cord(line); cord >> from >> outlet >> arrow >> to >> inlet) {
            connect(from, outlet, to, inlet);
            continue;
        }
        const size_t colon = line.find(": ");
        add(line.substr(0, colon), line.substr(colon + 2));
    }
    sched_dequeue();
}

void EngineTest::add(const std::string& name, const std::string& text) {
    boxes[name] = newobject_fromboxtext(p, text.c_str());
    ASSERT_NE((*this)[name], nullptr) << text;
}

void EngineTest::add_record(const std::string& name, const char* json) {
    _dictionary* const d = parse(json);
    boxes[name] = newobject_fromdictionary(p, d);
    object_free(d);
    ASSERT_NE((*this)[name], nullptr) << json;
}

void* EngineTest::operator[](const std::string& name) const {
    return jbox_get_object(boxes.at(name));
}

void EngineTest::remove(const std::string& name) {
    object_free(boxes.at(name));
    boxes.erase(name);
}

void EngineTest::connect(const std::string& from, long outlet, const std::string& to, long inlet) {
    ASSERT_NE(ViewTest::connect(boxes.at(from), outlet, boxes.at(to), inlet), nullptr)
        << from << " " << outlet << " -> " << to << " " << inlet;
}

void EngineTest::disconnect(const std::string& from, long outlet, const std::string& to,
                            long inlet) {
    // Like connect, this leaves the queue alone: edits pile up until the next send or render.
    object_free(jpatcher_getpatchline(p, boxes.at(from), outlet, boxes.at(to), inlet));
}

void EngineTest::send(const std::string& name, const std::string& message, long inlet) {
    send_text((*this)[name], inlet, message);
    sched_dequeue();
    asked |= name != "out";
}

void EngineTest::listen(const std::string& name) {
    void* const x = (*this)[name];
    for (long i = 0; i < outlet_count(x); ++i) {
        void* const listener = receiver_new(name + " " + std::to_string(i));
        if (outlet_canadd(outlet_nth(x, i), listener))
            outlet_add(outlet_nth(x, i), listener);
        listeners.push_back(listener);
    }
}

std::vector<double> EngineTest::render(long frames, long channel) {
    static const bool changes = getenv("ZUB_TEST_OTHERRATE");
    if (changes && asked && !std::exchange(changed, true))
        change_rate();
    // One channel more than the one asked for is rendered, and time passes for all: a second call
    // for another channel gets later frames.
    std::vector<std::vector<double>> all((size_t)channel + 2, std::vector<double>((size_t)frames));
    std::vector<double*> places(all.size());
    constexpr long block = 64;
    for (long done = 0; done < frames; done += block) {
        for (size_t c = 0; c < all.size(); ++c)
            places[c] = all[c].data() + done;
        sched_dequeue();
        object_method(dsp(), "render"_sym, places.data(), (long)places.size(),
                      std::min(frames - done, block));
    }
    return all[channel];
}

double EngineTest::peak(const std::vector<double>& samples) {
    double highest = 0;
    for (const double each : samples)
        highest = std::max(highest, std::fabs(each));
    return highest;
}

double EngineTest::roughness(const std::vector<double>& samples) {
    double highest = 0;
    // A straight slope gives 0 and a jump from 0 to 1 gives 1, as do fewer than three samples give
    // 0.
    for (size_t i = 2; i < samples.size(); ++i)
        highest = std::max(highest, std::fabs(samples[i] - 2 * samples[i - 1] + samples[i - 2]));
    return highest;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
