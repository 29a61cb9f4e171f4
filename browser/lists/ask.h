// Messages to whoever supplies a list, if there is anybody.
#pragma once

#include "zub/typedmess.h"

// As object_method. Without a target nothing happens, and the answer is null.
template <class... Arguments> void* ask(void* target, symbol* selector, Arguments... arguments) {
    void* const w[8] = {zub_word(arguments)...};
    return target
               ? object_method_imp(target, selector, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7])
               : nullptr;
}
