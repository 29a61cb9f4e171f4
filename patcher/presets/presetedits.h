// Slots that people store and clear by hand: undo takes it back. What messages do is no step.
// Main thread.
#pragma once

#include "kernel/object/owned.h"
#include "kernel/object/watch.h"
#include "patcher/presets/jpreset.h"

// Lives while the slot changes.
class SlotEdit {
public:
    SlotEdit(jpreset* preset, long changedSlot);
    ~SlotEdit();
    SlotEdit(const SlotEdit&) = delete;

private:
    const ObjectWatch there; // storing asks others, who may free the box
    jpreset* const x;
    const long slot;
    Owned<_dictionary> before;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
