/*
 * Loads plug-in libraries and calls the entry function of each, so that their classes are there
 * for tests. Each loader does its work in the initializer of a static, which runs on the first
 * call only.
 */
#include "tests/patcher/support/shippedboxes.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <filesystem>
#include <string>

void load_shippedboxes() {
    static const bool loaded = [] {
        for (const auto& each : std::filesystem::directory_iterator(EXTERNALS_FOLDER)) {
            // The stem names the library, too: a.b holds a.b/Contents/Linux/a.so.
            const std::string name = each.path().stem();
            const std::string file = each.path() / "Contents/Linux" / (name + ".so");
            void* const code = dlopen(file.c_str(), RTLD_LAZY | RTLD_LOCAL); // no windows
            EXPECT_TRUE(code) << dlerror();
            if (code)
                ((void (*)(void*))dlsym(code, "ext_main"))(nullptr);
        }
        return true;
    }();
    (void)loaded;
}

void load_soundingboxes() {
#ifndef __SANITIZE_THREAD__ // the engine's own tests do without it, too
    // With the thread sanitizer this function does nothing.
    static const bool loaded = [] {
        void* const code = dlopen(AUDIOENGINE_FILE, RTLD_LAZY | RTLD_LOCAL);
        EXPECT_TRUE(code) << dlerror();
        if (code)
            ((void (*)(long))dlsym(code, "z_sysinit"))(0);
        return true;
    }();
    (void)loaded;
#endif
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
