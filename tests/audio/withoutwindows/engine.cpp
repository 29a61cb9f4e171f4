/*
 * Runs the audio engine inside the test process and takes each test's patcher through its life.
 * SetUp starts the kernel and registers the sound file and audio classes before the engine library
 * is loaded. The library is loaded once and serves the later tests of the process, while the
 * patcher is made and freed with each test. The files it is loaded from and the scanner script
 * share one folder that outlives the tests.
 */
#include "tests/audio/withoutwindows/engine.h"

#include "kernel/object/symbol_literal.h"
#include "kernel/quittasks.h"
#include "patcher/startupclasses.h"
#include "tests/support/objects.h"
#include "tests/ui/support/display.h"
#include "zub/attr.h"
#include "zub/audioplugin.h"
#include "zub/object.h"
#include "zub/qelem.h"

#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <functional>

namespace fs = std::filesystem;

// The program keeps there which plug-ins it knows.
long audioplugin_folder(char* path) {
    strcpy(path, "/tmp");
    return 0;
}
long audioplugin_isknown(const char*, int64_t) {
    return EngineWithoutWindows::pluginsareknown;
}

// As in the program, where its helpers lie beside it.
static const fs::path& program() {
    // Made at the first call and kept until the process ends, so the loaded library and a later
    // write_scanner meet in the same folder. The folder a fixture inherits is a different one.
    static const TestFolder files;
    return files.folder;
}

static void load_engine(const std::function<void()>& prepare) {
    // The initializer runs at the first call, so prepare() of the first test in the process is the
    // one that counts. A failure is remembered as well and fails the later tests here.
    static const bool loaded = [&] {
        prepare();
        const fs::path place = program() / "Frameworks/Audio.framework/Contents/Linux";
        fs::create_directories(place);
        fs::copy_file(AUDIOENGINE_FILE, place / "audio.so");
        void* const code = dlopen((place / "audio.so").c_str(), RTLD_LAZY | RTLD_LOCAL);
        EXPECT_TRUE(code) << dlerror();
        if (code)
            ((void (*)(long))dlsym(code, "z_sysinit"))(0);
        return code != nullptr;
    }();
    ASSERT_TRUE(loaded);
}

// A thread of the engine may outlast the test, which waits for none.
struct EndedEngine : testing::Environment {
    void TearDown() override { quittask_exec(); }
};
[[maybe_unused]] static auto* const s_ended = testing::AddGlobalTestEnvironment(new EndedEngine);

void EngineWithoutWindows::write_scanner(const std::string& script) {
    const fs::path place = program() / "Resources/pluginscanner";
    fs::create_directories(place.parent_path());
    // Beside it first: one that runs can't be written.
    const fs::path made = place.string() + ".new";
    // The temporary stream closes at the end of this statement, so the whole script is on disk
    // before it is renamed into place.
    std::ofstream(made) << "#!/bin/sh\n" << script;
    fs::permissions(made, fs::perms::owner_all);
    fs::rename(made, place);
}

void EngineWithoutWindows::SetUp() {
    start_juce();
    CordTest::SetUp();
    start_objects();
    static const bool started = [] {
        jsoundfile_initclass();
        jaudiowrapper_initclass();
        return true;
    }();
    ASSERT_TRUE(started);
    // The flag is static and would otherwise carry a previous test's value into this one.
    pluginsareknown = true;
    load_engine([this] { prepare(); });
    p = new_patcher();
}

void EngineWithoutWindows::TearDown() {
    // Audio stops before the patcher it plays is freed, and the turn afterwards runs what both
    // have queued.
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
    object_free(p);
    turn();
    CordTest::TearDown();
}

void* EngineWithoutWindows::dsp() {
    return "dsp"_sym->thing;
}

_jbox* EngineWithoutWindows::add(const std::string& text) const {
    _jbox* const box = newobject_fromboxtext(p, text.c_str());
    EXPECT_TRUE(box) << text;
    return box;
}

void EngineWithoutWindows::turn() {
    sched_dequeue();
    juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
