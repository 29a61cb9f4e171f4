// The pages that a box has shown: each once, with how often and when, and those that lead back and
// forward.
//
// Main thread.
#pragma once

#include "zub/path.h"

#include <cstdint>
#include <string>
#include <vector>

struct symbol;
struct outlet;

struct rudi_historyentry {
    symbol* url;
    symbol* title;
    int64_t views;
    int64_t last_access; // seconds since 1904, in local time
};

struct rudi_history {
    std::vector<rudi_historyentry> entries; // the latest first
    std::vector<symbol*> stack;             // the newest first
    size_t position = 0;                    // in the stack: how many places back
    bool record = true;                     // the next page belongs on the stack
};

// The address as it is kept, with a slash behind a host's bare name. Empty: nothing was added.
symbol* rudi_history_add(rudi_history* x, std::string url, symbol* title);

// The address to go to, or null.
symbol* rudi_history_back(rudi_history* x);
symbol* rudi_history_forward(rudi_history* x);
bool rudi_history_canback(const rudi_history* x);
bool rudi_history_canforward(const rudi_history* x);

// "history" with address, title, count and time for each page, then "history done". The box, and
// what it holds, may be gone then.
void rudi_history_get(const rudi_history* x, outlet* to);

// "_default" and "_documentation" stand for files in the maker's folder, where other names go, too.
// Null asks the user. The whole file appears, or none.
void rudi_history_write(const rudi_history* x, void* box, symbol* name);
t_pathid rudi_history_getpath(); // "Velloc", the maker's folder; 0 after an error was posted

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
