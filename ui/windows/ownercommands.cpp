#include "ui/windows/ownercommands.h"

#include "kernel/object/symbol_literal.h"
#include "zub/attr.h"
#include "zub/typedmess.h"

long owner_updatecommand(void* x, symbol* command, long* handled) {
    method enabler;
    if (object_getenabler(x, command, &enabler))
        return 0;
    if (handled)
        *handled = 1;
    return object_commandenabled(x, command);
}

long commandenabled_withowner(void* x, object* owner, symbol* name, long* handled) {
    if (const method update = owner ? zgetfn(owner, "updatecommand"_sym) : nullptr) {
        long answered = 0;
        const long enabled = (long)update(owner, name, &answered);
        if (answered) {
            if (handled)
                *handled = 1;
            return enabled;
        }
    }
    return object_commandenabled(x, name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
