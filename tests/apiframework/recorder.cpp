// A framework that writes down what the program hands over.
#include <string>
#include <vector>

static std::vector<std::pair<std::string, void (*)()>> s_heard;

extern "C" const std::vector<std::pair<std::string, void (*)()>>* heard() {
    return &s_heard;
}

#ifndef OLDER_FRAMEWORK
extern "C" void abi_set(int value) {
    s_heard.push_back({"abi_set " + std::to_string(value), nullptr});
}
#endif

#define SLOT(name)                                                                                 \
    extern "C" void fset_##name(void (*function)()) {                                              \
        s_heard.push_back({#name, function});                                                      \
    }
#ifdef OLDER_FRAMEWORK // which knows few functions, and one that is gone
SLOT(atom_getlong)
SLOT(gensym)
SLOT(gone_since)
#else
#define REPEATED_SLOT(name)
#include "apibinding/slots.inc"
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
