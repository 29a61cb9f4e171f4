// The names of new documents: "Untitled1", "Untitled2" and so on.
#include "zub/symbol.h"
#include "zub/window.h"

#include <string>

static long s_untitled = 1;
constexpr const char* untitled_prefix = "Untitled";

symbol* jwind_nextuntitled() {
    return gensym((untitled_prefix + std::to_string(s_untitled++)).c_str());
}

void jwind_setuntitlednum_inuse(long number) {
    if (number >= s_untitled)
        s_untitled = number + 1;
}

const char* jwind_getuntitledprefix() {
    return untitled_prefix;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
