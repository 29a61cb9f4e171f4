// A class to register, attach and give attributes to.
#pragma once

#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <atomic>
#include <functional>
#include <string>
#include <vector>

struct thing {
    object ob;
    void* on_notify; // std::function<void(symbol* message)>*, may be null
    int64_t count;
    int64_t numbers[4];
    double level;
    symbol* label;
    unsigned char small;
};

inline std::atomic<int> g_things_alive;
// What things heard: "message sender-name", in the order of the calls.
inline std::vector<std::string> g_heard;

inline void* thing_notify(thing* x, symbol* name, symbol* message, void* sender, void* data) {
    g_heard.push_back(std::string(message->name) + " " + (name ? name->name : "(none)"));
    if (x->on_notify)
        (*(std::function<void(symbol*)>*)x->on_notify)(message);
    return nullptr;
}

zubclass* thing_class();       // "test_thing"
zubclass* other_thing_class(); // "test_other_thing"

inline thing* thing_new(zubclass* c = thing_class()) {
    ++g_things_alive;
    return (thing*)object_alloc(c);
}

// Registers objects by C strings.
void* enter(const char* name, void* x, const char* name_space = "nobox");
void* find(const char* name, const char* name_space = "nobox");

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
