// Around an edit that changes the settings of parameters: one setting brings others along, as well
// as attributes of the object and the name of its box. Undo and redo put all of them back at once.
#pragma once

#include "patcher/editing/controller.h"

#include <memory>
#include <vector>

// Whether it is such an attribute of an object.
bool changes_parameter(void* object, symbol* name);

class KeptParameters {
public:
    KeptParameters(jpatchercontroller* x, long count, const atom* objects);
    ~KeptParameters(); // records what differs, in the open transaction
    KeptParameters(const KeptParameters&) = delete;

    struct state;

private:
    jpatchercontroller* controller;
    std::vector<std::unique_ptr<state>> before;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
