// Messages to whoever supplies a list, if there is anybody, and lists as attributes.
#pragma once

#include "kernel/attributes/attributetable.h"
#include "zub/typedmess.h"

// As object_method. Without a target nothing happens, and the answer is null.
template <class... Arguments> void* ask(void* target, symbol* selector, Arguments... arguments) {
    void* const w[8] = {zub_word(arguments)...};
    return target
               ? object_method_imp(target, selector, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7])
               : nullptr;
}

// For getters, as give_atoms: a list without atoms is no error.
template <class Set> long give_list(long count, long* ac, atom** av, Set set) {
    if (count)
        return give_atoms(count, ac, av, set);
    *ac = 0;
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
