// Names that the code editor colours apart: the functions that a script object offers.
//
// Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// The syntax is ".js", ".expr" or ".lua"; others are ignored. Kind 0: a function of the language
// itself, else one of an object or of the user. Editors that open later know the name.
void syntax_addtoken(symbol* syntax, const char* name, long kind);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
