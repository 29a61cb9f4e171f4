#include "ui/windows/ownercommands.h"

#include "zub/attr.h"

long owner_updatecommand(void* x, symbol* command, long* handled) {
    method enabler;
    if (object_getenabler(x, command, &enabler))
        return 0;
    if (handled)
        *handled = 1;
    return object_commandenabled(x, command);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
