// A plug-in that takes down whoever loads it.
#include <cstdlib>

extern "C" {
bool ModuleEntry(void*) {
    abort();
}
bool ModuleExit() {
    return true;
}
void* GetPluginFactory() {
    return nullptr;
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
