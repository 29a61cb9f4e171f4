// The one step of undo that a gesture leaves: open from its first change until it ends.
#pragma once

#include "view/canvas/PatcherComponent.h"

class UndoStep {
public:
    // `name` is a key of the "transactions", or a command whose label names the step.
    UndoStep(PatcherComponent& canvas, symbol* name);
    ~UndoStep() { close(); }

    // The patcher's controller; null when the patcher has gone.
    void* open();
    void* getController() const;
    void setName(symbol* key) { name = key; }

    void close();    // keeps what was done; without any changes it leaves no trace
    void takeBack(); // undoes it

private:
    _jpatcher* const patcher;
    symbol* const id;
    symbol* name;
    bool isOpen = false;

    JUCE_DECLARE_NON_COPYABLE(UndoStep)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
