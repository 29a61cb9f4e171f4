#include "apibinding/binding.h"

#include "kernel/checks.h"
#include "platform/bundle.h"

#include <dlfcn.h>
#include <iterator>
#include <string>

const char* g_frameworkfolders[2] = {nullptr, "/usr/local/lib/zub"};

// Only addresses are handed over, so the functions are declared by what the linker calls them.
#define error zub_error // the C library has a function of this name, and plug-ins of these two
#define setup zub_setup
#define alias zub_alias
#define LINK_NAME(name) #name
#define SLOT(name) extern "C" void api_##name() __asm__(LINK_NAME(name));
#define REPEATED_SLOT(name)
#include "apibinding/slots.inc"
#undef SLOT
#undef REPEATED_SLOT

// Constant data: the slots are filled before anything else in the program stands.
#define SLOT(name) {"fset_" #name, api_##name},
#define REPEATED_SLOT SLOT
static const api_slot s_slots[] = {
#include "apibinding/slots.inc"
};

const api_slot* api_slots(long* count) {
    *count = std::size(s_slots);
    return s_slots;
}

bundle* machoglue_get(const char* name) {
    for (const char* folder : g_frameworkfolders)
        if (bundle* found =
                bundle_get((folder ? folder : bundle_frameworks(bundle_main())) + "/" + name))
            return found;
    return nullptr;
}

void machoglue_init() {
    main_thread_only();
    bundle* const framework = machoglue_get("ZubAPI.framework");
    if (!framework)
        return;
    // Not by bundle_load: a bundle's information needs symbols and dictionaries. Plug-ins may still
    // call through the code at the very end, so it stays.
    const std::string file = bundle_folder(framework) + "/Contents/Linux/ZubAPI.so";
    void* const code = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (!code)
        return;
    if (auto set = (void (*)(int))dlsym(code, "abi_set"))
        set(1);
    for (const api_slot& slot : s_slots)
        if (auto set = (void (*)(void (*)()))dlsym(code, slot.setter); set && slot.function)
            set(slot.function);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
