// What becomes one step of undo. Steps are begun and ended by messages and by `Transaction`
// (controller.h).
#pragma once

#include "patcher/keptpatcher.h"

class KeptCorners;
class KeptPorts;
struct jpatchercontroller;
struct undoable_command;

// While this lives, edits are no steps, nor part of one that somebody has begun.
class WithoutSteps {
public:
    explicit WithoutSteps(jpatchercontroller* controller);
    ~WithoutSteps();
    WithoutSteps(const WithoutSteps&) = delete;

private:
    jpatchercontroller* const x;
    const EditedPatcher kept;
    undoable_command* const command; // of the step that is open, as the next ones
    KeptCorners* const corners;
    KeptPorts* const ports;
    const long continued, recorded, depth;
};

void free_transaction(jpatchercontroller* x); // that is open when the controller goes

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
