// What the search sidebar asks: a script that runs beside the program, in a patcher that nobody
// sees. It starts with the first sidebar and ends with the program.
//
// Main thread.
#pragma once

#include "zub/base.h"

#include <string>
#include <utility>
#include <vector>

struct sidebarsearchserver {
    object header;
    object* patcher;
    object* script;
    int64_t port;   // where the script listens. Its attribute tells sidebars when it changes
    int64_t status; // 1 once the script has said so: until then anybody may listen there
    std::string* token;
    std::vector<std::pair<std::string, std::string>>* folders; // that it searches: kind and path
};

void sidebarsearchserver_initclass();
sidebarsearchserver* sidebarsearchserver_get(); // the only one. Null when it can't be made
void sidebarsearchserver_start(sidebarsearchserver* x);
// What was opened lately, and which packages have come or gone.
void sidebarsearchserver_tellfiles(sidebarsearchserver* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
