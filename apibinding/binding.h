// Hands the program's functions to the framework that plug-ins may link with.
//
// The framework knows the names of slots.txt and forwards each to what it was given. This happens
// before symbols, threads and objects exist. Main thread.
#pragma once

struct bundle;

extern "C" {
// Finds and loads the framework, and fills its slots. Without one nothing happens.
void machoglue_init();

// The framework with this file name in the first folder that has it; null when none has.
bundle* machoglue_get(const char* name);
}

// Where frameworks are looked for, in this order. Null stands for the program's own frameworks.
extern const char* g_frameworkfolders[2];

// A function that plug-ins reach through the framework.
struct api_slot {
    const char* setter; // the framework's function that takes it: "fset_" and the name
    void (*function)();
};
const api_slot* api_slots(long* count); // in the order in which they are filled

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
