// Pictures of old patchers, whose class a plug-in may bring.
#include "kernel/object/symbol_literal.h"
#include "objects/constructors.h"
#include "zub/object.h"

void* qpicture_new(symbol*, long, atom*) {
    return object_new("nobox"_sym, "picture"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
