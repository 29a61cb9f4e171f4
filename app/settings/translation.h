// What only the application itself uses of translations. A translation is a folder of texts; it is
// chosen at start-up, for as long as the process runs.
#pragma once

#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/translation.h"

#include <juce_core/juce_core.h>

juce::String String_tr(const char* text);

extern "C" {
struct _hashtab;

void translation_init();
void translation_initpreferences();
void translation_initpaths(); // when the search path stands
void translation_set(symbol* name);
// New texts: sysmem_freeptr.
void translation_getpreferredlanguage(char** code, char** name);

// The table from texts to translations, which is only read from then on.
void translation_core_map(_hashtab* table);
void localize_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
