// Objects that write down the messages they get, and can react to them.
#pragma once

#include "zub/inlet.h"
#include "zub/outlet.h"

#include <functional>
#include <string>

enum class Understands {
    everything, // "bang", "int", "float", "list" and anything else
    numbers,    // "int", "float", and the same through inlets 1 to 9
    floats,
    list, // and nothing else
};

struct receiver {
    object ob;
    long inlet; // for proxies
    struct receiver_data* data;
};

receiver* receiver_new(const std::string& name, Understands what = Understands::everything);

// Runs after each message is written down. It may free the receiver.
void receiver_react(receiver* x, std::function<void()> react);

// Gets the messages instead, with their names.
void receiver_take(receiver* x, std::function<void(const std::string&, long, const atom*)> take);

// What all receivers heard since the last call, one message a line: "name: int 3".
std::string heard();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
