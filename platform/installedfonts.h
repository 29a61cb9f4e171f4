// The families of fonts that are installed. The system keeps an index of them: no font is opened.
//
// Any thread.
#pragma once

#include <string>
#include <vector>

struct installedfamily {
    std::string name;
    bool fixedwidth; // each of its faces
};

std::vector<installedfamily> installed_families(); // by name; only those that can be drawn

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
