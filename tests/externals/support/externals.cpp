/*
 * Opens each plug-in's shared object by its class name and runs its ext_main with null. The set of
 * names makes a repeated call for the same name return at once.
 */
#include "tests/externals/support/externals.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <filesystem>
#include <set>
#include <unistd.h>

void load_external(const std::string& name) {
    static std::set<std::string> loaded;
    if (!loaded.insert(name).second)
        return;
    const std::string code_of = "/" + name + ".zbo/Contents/Linux/" + name + ".so";
    std::string file = EXTERNALS_FOLDER + code_of;
    // Plug-ins missing from the main folder are looked for in mididrivers beside it, under the
    // same inner path.
    if (access(file.c_str(), F_OK))
        file = EXTERNALS_FOLDER "/../mididrivers" + code_of;
    void* const code = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(code) << dlerror();
    ((void (*)(void*))dlsym(code, "ext_main"))(nullptr);
}

void load_externals() {
    for (const auto& each : std::filesystem::directory_iterator(EXTERNALS_FOLDER))
        load_external(each.path().stem());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
