// The name of the folder in which a document without a file writes, for what goes on with it after
// a crash. See untitled_ownfolder in zub/objectfiles.h. Main thread.
#pragma once

#include "zub/symbol.h"

symbol* untitled_foldername(void* document); // null: it has written nothing
void untitled_goonwith(symbol* name);        // the next document that asks; null: none does

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
